#include "runtime/bits/storage/filesystem/file_hold.hpp"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orvan::rt::bits::fs
{

os::FileDescriptor HoldFile(const boost::filesystem::path& path)
{
    for (;;)
    {
        os::FileDescriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NONBLOCK, 0666));
        struct stat status;
        if (!file || ::fstat(file.Get(), &status) != 0 || !S_ISREG(status.st_mode))
            return os::FileDescriptor();
        while (::flock(file.Get(), LOCK_SH) != 0 && errno == EINTR)
            continue;
        // It may have been removed since it was opened.
        if (file.IsAt(path.c_str()))
            return file;
    }
}

void RemoveUnlessHeld(const boost::filesystem::path& path)
{
    const os::FileDescriptor file(::open(path.c_str(), O_RDWR | O_CLOEXEC | O_NONBLOCK));
    if (file && ::flock(file.Get(), LOCK_EX | LOCK_NB) == 0 && file.IsAt(path.c_str()))
        ::unlink(path.c_str());
}

} // namespace orvan::rt::bits::fs
