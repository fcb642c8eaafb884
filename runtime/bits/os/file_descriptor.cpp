/*
 * Compares, closes and opens files, with failures told by the result and errno instead of
 * exceptions.
 */
#include "runtime/bits/os/file_descriptor.hpp"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orvan::rt::bits::os
{

bool FileDescriptor::IsAt(const char* path) const noexcept
{
    // Device and inode number together identify a file, whatever path leads to it.
    struct stat own, found;
    return ::fstat(value_, &own) == 0 && ::stat(path, &found) == 0 && own.st_dev == found.st_dev &&
           own.st_ino == found.st_ino;
}

bool FileDescriptor::Close() noexcept
{
    // Given up before the call, so that a failed close isn't repeated on a number that may be in
    // use anew.
    const int value = std::exchange(value_, -1);
    return value == -1 || ::close(value) == 0;
}

FileDescriptor OpenToWrite(const char* path, int flags) noexcept
{
    // Without O_NONBLOCK, opening a pipe would wait for a reader.
    FileDescriptor file(::open(path, O_WRONLY | O_CLOEXEC | O_NONBLOCK | flags, 0666));
    if (file)
        ::fcntl(file.Get(), F_SETFL, ::fcntl(file.Get(), F_GETFL) & ~O_NONBLOCK); // what is written may wait
    return file;
}

} // namespace orvan::rt::bits::os
