#include "runtime/bits/storage/filesystem/file_writer.hpp"

#include "runtime/bits/storage/filesystem/error.hpp"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orvan::rt::bits::fs
{

namespace
{

/// The file that a path means in the end, which need not exist.
boost::filesystem::path FollowLinks(boost::filesystem::path path)
{
    constexpr int kMaxLinks = 40; // as many as the system follows
    for (int count = 0; count < kMaxLinks; ++count)
    {
        boost::system::error_code noLink;
        const boost::filesystem::path next = boost::filesystem::read_symlink(path, noLink);
        if (noLink)
            break;
        path = next.is_absolute() ? next : path.parent_path() / next;
    }
    return path;
}

} // namespace

FileWriter::FileWriter(boost::filesystem::path target, std::int64_t bufferSize)
    : target_(std::move(target)),
      bufferSize_(std::max<std::int64_t>(bufferSize, 0)),
      buffer_(std::make_unique_for_overwrite<char[]>(bufferSize_))
{
    Open();
    if (!file_)
        Fail("file opening failed", errno);
    setp(buffer_.get(), buffer_.get() + bufferSize_);
}

/// Leaves `file_` empty on failure, and the reason in `errno`.
void FileWriter::Open()
{
    struct stat old;
    const bool exists = ::stat(target_.c_str(), &old) == 0;
    if (!exists && (errno != ENOENT || target_.empty()))
        return;
    if (exists && !S_ISREG(old.st_mode))
    {
        file_ = os::OpenToWrite(target_.c_str());
        return;
    }
    // Replacing needs no right to the file itself, so a write-protected one would be lost.
    if (exists && ::faccessat(AT_FDCWD, target_.c_str(), W_OK, AT_EACCESS) != 0)
        return;

    replaced_ = FollowLinks(target_);
    file_ = OpenBeside(exists ? 0600 : 0666);
    if (!file_ && exists)
    {
        // Its folder is closed. It is written in place then, from bytes that are finished.
        file_ = os::FileDescriptor(::memfd_create("document", MFD_CLOEXEC));
    }
    if (file_ && exists)
    {
        // Only root can give a file away. For everybody else the new file is their own, but it can stay with
        // a group that they are in, whose other members would be locked out.
        [[maybe_unused]] const bool isShared =
            ::fchown(file_.Get(), old.st_uid, old.st_gid) == 0 || ::fchown(file_.Get(), -1, old.st_gid) == 0;
        ::fchmod(file_.Get(), old.st_mode & 0777);
    }
}

/// Makes a new file in the target's folder, without a name where the file system can do that: nothing is left
/// of it then, however this process ends.
os::FileDescriptor FileWriter::OpenBeside(int mode)
{
    const boost::filesystem::path folder = replaced_.parent_path();
    os::FileDescriptor unnamed(
        ::open(folder.empty() ? "." : folder.c_str(), O_RDWR | O_TMPFILE | O_CLOEXEC, mode));
    if (unnamed)
        return unnamed;

    boost::filesystem::path name = MakeTemporaryName();
    os::FileDescriptor named(::open(name.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    if (named)
        temporary_ = std::move(name);
    return named;
}

boost::filesystem::path FileWriter::MakeTemporaryName() const
{
    return replaced_.parent_path() / boost::filesystem::unique_path(".%%%%%%%%%%%%%%%%.tmp");
}

FileWriter::~FileWriter()
{
    if (!temporary_.empty())
        ::unlink(temporary_.c_str());
}

void FileWriter::Write(std::string_view bytes)
{
    if (xsputn(bytes.data(), bytes.size()) != static_cast<std::streamsize>(bytes.size()))
        Fail("file write failed", writeError_);
}

void FileWriter::Commit()
{
    if (!Flush())
        Fail("file write failed", writeError_);
    setp(buffer_.get(), buffer_.get());
    writeError_ = EBADF;

    // A pipe or a terminal has no disk to wait for, which is EINVAL.
    if (::fsync(file_.Get()) != 0 && errno != EINVAL)
        Fail("file sync failed", errno);
    if (!replaced_.empty() && !Replace())
        Overwrite();
    if (!file_.Close())
        Fail("file sync failed", errno);
}

/// Puts the new file in the target's place. On failure `errno` tells why: the target may be somebody else's
/// in a folder for all, or mounted by itself.
bool FileWriter::Replace()
{
    if (temporary_.empty())
    {
        boost::filesystem::path name = MakeTemporaryName();
        const std::string unnamed = "/proc/self/fd/" + std::to_string(file_.Get());
        if (::linkat(AT_FDCWD, unnamed.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) != 0)
            return false;
        temporary_ = std::move(name);
    }
    if (std::rename(temporary_.c_str(), replaced_.c_str()) != 0)
        return false;
    temporary_.clear();
    return true;
}

/// Copies the new file over a target that can't be replaced.
void FileWriter::Overwrite()
{
    const int reason = errno;
    const os::FileDescriptor target(::open(replaced_.c_str(), O_WRONLY | O_CLOEXEC));
    struct stat old, written;
    if (!target || ::fstat(target.Get(), &old) != 0 || ::fstat(file_.Get(), &written) != 0)
        Fail("file sync failed", reason);

    // The old bytes are only touched once there is room for the new ones.
    const off_t growth = written.st_size - old.st_size;
    if (const int error = growth > 0 ? ::posix_fallocate(target.Get(), old.st_size, growth) : 0)
    {
        [[maybe_unused]] const int ignored = ::ftruncate(target.Get(), old.st_size);
        Fail("file write failed", error);
    }
    for (off_t position = 0; position < written.st_size;)
    {
        if (::sendfile(target.Get(), file_.Get(), &position, written.st_size - position) <= 0)
            Fail("file write failed", errno);
    }
    if (::ftruncate(target.Get(), written.st_size) != 0 || ::fsync(target.Get()) != 0)
        Fail("file sync failed", errno);
}

void FileWriter::Fail(const const_string& phrase, int code) const
{
    ORVAN_RAISE(diag::IoError, phrase, PathInfo(target_), diag::MakeErrorCodeInfo(code));
}

FileWriter::int_type FileWriter::overflow(int_type character)
{
    if (traits_type::eq_int_type(character, traits_type::eof()))
        return Flush() ? traits_type::not_eof(character) : character;
    const char byte = traits_type::to_char_type(character);
    return xsputn(&byte, 1) == 1 ? character : traits_type::eof();
}

int FileWriter::sync()
{
    return Flush() ? 0 : -1;
}

std::streamsize FileWriter::xsputn(const char* bytes, std::streamsize size)
{
    if (size > epptr() - pptr())
    {
        if (!Flush())
            return 0;
        if (size >= bufferSize_)
            return WriteThrough(bytes, size) ? size : 0;
    }
    // The free part of the buffer is moved up, as pbump takes no more than an int.
    setp(std::copy_n(bytes, size, pptr()), epptr());
    return size;
}

bool FileWriter::Flush()
{
    if (!WriteThrough(buffer_.get(), pptr() - buffer_.get()))
        return false;
    setp(buffer_.get(), buffer_.get() + bufferSize_);
    return true;
}

bool FileWriter::WriteThrough(const char* bytes, std::streamsize size)
{
    while (size > 0 && writeError_ == 0)
    {
        const ssize_t count = ::write(file_.Get(), bytes, size);
        if (count >= 0)
        {
            bytes += count;
            size -= count;
        }
        else if (errno != EINTR)
        {
            writeError_ = errno;
        }
    }
    return writeError_ == 0;
}

} // namespace orvan::rt::bits::fs
