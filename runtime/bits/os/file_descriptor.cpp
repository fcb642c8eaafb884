#include "runtime/bits/os/file_descriptor.hpp"

#include <sys/stat.h>
#include <unistd.h>

namespace orvan::rt::bits::os
{

bool FileDescriptor::IsAt(const char* path) const noexcept
{
    struct stat own, found;
    return ::fstat(value_, &own) == 0 && ::stat(path, &found) == 0 && own.st_dev == found.st_dev &&
           own.st_ino == found.st_ino;
}

bool FileDescriptor::Close() noexcept
{
    const int value = std::exchange(value_, -1);
    return value == -1 || ::close(value) == 0;
}

} // namespace orvan::rt::bits::os
