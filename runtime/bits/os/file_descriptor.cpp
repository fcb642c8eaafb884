#include "runtime/bits/os/file_descriptor.hpp"

#include <unistd.h>

namespace orvan::rt::bits::os
{

bool FileDescriptor::Close() noexcept
{
    const int value = std::exchange(value_, -1);
    return value == -1 || ::close(value) == 0;
}

} // namespace orvan::rt::bits::os
