#include "runtime/bits/os/lock_file.hpp"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orvan::rt::bits::os
{

std::unique_ptr<LockFile> LockFile::TryHold(const boost::filesystem::path& path)
{
    for (;;)
    {
        FileDescriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0666));
        struct stat held;
        if (!file || ::fstat(file.Get(), &held) != 0 || !S_ISREG(held.st_mode) || held.st_size != 0 ||
            ::flock(file.Get(), LOCK_EX | LOCK_NB) != 0)
            return nullptr;

        // Whoever held the file until now may have removed it since it was opened.
        struct stat named;
        if (::lstat(path.c_str(), &named) == 0 && named.st_dev == held.st_dev && named.st_ino == held.st_ino)
            return std::unique_ptr<LockFile>(new LockFile(path, std::move(file)));
    }
}

LockFile::~LockFile()
{
    // Removed while it is still held, else it could be another one's by then.
    ::unlink(path_.c_str());
}

} // namespace orvan::rt::bits::os
