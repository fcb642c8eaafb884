#include "runtime/bits/os/lock_file.hpp"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orvan::rt::bits::os
{

namespace
{

/// A file that is there may be another user's, whose process was killed. Such files are for all, and the
/// system may refuse to open one with O_CREAT.
FileDescriptor OpenOrMake(const char* path)
{
    constexpr int kFlags = O_NOFOLLOW | O_CLOEXEC | O_NONBLOCK;
    for (;;)
    {
        FileDescriptor found(::open(path, O_RDWR | kFlags));
        if (found || errno != ENOENT)
            return found;
        FileDescriptor made(::open(path, O_RDWR | O_CREAT | O_EXCL | kFlags, 0666));
        if (made)
            ::fchmod(made.Get(), 0666); // the process may make its files private
        if (made || errno != EEXIST)
            return made;
    }
}

} // namespace

std::unique_ptr<LockFile> LockFile::TryHold(const boost::filesystem::path& path)
{
    for (;;)
    {
        FileDescriptor file = OpenOrMake(path.c_str());
        struct stat held;
        if (!file || ::fstat(file.Get(), &held) != 0 || !S_ISREG(held.st_mode) || held.st_size != 0 ||
            ::flock(file.Get(), LOCK_EX | LOCK_NB) != 0)
            return nullptr;

        // Whoever held the file until now may have removed it since it was opened.
        if (file.IsAt(path.c_str()))
            return std::unique_ptr<LockFile>(new LockFile(path, std::move(file)));
    }
}

LockFile::~LockFile()
{
    // Removed while it is still held, else it could be another one's by then.
    ::unlink(path_.c_str());
}

} // namespace orvan::rt::bits::os
