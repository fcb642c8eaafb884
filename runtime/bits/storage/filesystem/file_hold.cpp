#include "runtime/bits/storage/filesystem/file_hold.hpp"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace orvan::rt::bits::fs
{

os::FileDescriptor HoldFile(const boost::filesystem::path& path)
{
    os::FileDescriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NONBLOCK, 0666));
    if (file)
        ::flock(file.Get(), LOCK_SH);
    return file;
}

void RemoveUnlessHeld(const boost::filesystem::path& path)
{
    const os::FileDescriptor file(::open(path.c_str(), O_RDWR | O_CLOEXEC | O_NONBLOCK));
    if (file && ::flock(file.Get(), LOCK_EX | LOCK_NB) == 0)
        ::unlink(path.c_str());
}

} // namespace orvan::rt::bits::fs
