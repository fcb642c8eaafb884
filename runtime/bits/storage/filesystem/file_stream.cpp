#include "runtime/bits/storage/filesystem/file_stream.hpp"

#include "runtime/bits/storage/filesystem/error.hpp"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <cassert>
#include <cerrno>

namespace orvan::rt::bits::fs
{

namespace detail
{

/// On failure `errno` tells why.
bool FileBufferMemory::Open(std::filebuf& file, const boost::filesystem::path& path,
                            std::ios_base::openmode mode, std::int64_t bufferSize)
{
    boost::system::error_code ignored;
    if (boost::filesystem::is_directory(path, ignored))
    {
        // The system opens a folder for reading and fails at the first read.
        errno = EISDIR;
        return false;
    }
    if (bufferSize != kDefaultFileBuffer && !file.is_open())
    {
        // The standard buffer takes a size only together with the memory, and only before it opens a file.
        // One byte is its way of having none.
        const std::int64_t size = std::max<std::int64_t>(bufferSize, 1);
        auto memory = std::make_unique_for_overwrite<char[]>(size);
        file.pubsetbuf(memory.get(), size);
        memory_ = std::move(memory);
    }
    errno = EINVAL; // For the refusals of the standard library itself.
    return file.open(path.c_str(), mode) != nullptr;
}

void FileBufferMemory::Open(std::ios& stream, std::filebuf& file, const boost::filesystem::path& path,
                            std::ios_base::openmode mode, std::int64_t bufferSize)
{
    if (Open(file, path, mode, bufferSize))
    {
        stream.clear();
        return;
    }
    const int code = errno;
    try
    {
        stream.setstate(std::ios_base::failbit);
    }
    catch (const std::ios_base::failure& failure)
    {
        ORVAN_RAISE(diag::IoError, const_string::Copy(failure.what()), PathInfo(path),
                    diag::MakeErrorCodeInfo(code));
    }
}

} // namespace detail

filebuf::filebuf(const boost::filesystem::path& path, std::ios_base::openmode mode, std::int64_t bufferSize)
{
    open(path, mode, bufferSize);
}

void filebuf::open(const boost::filesystem::path& path, std::ios_base::openmode mode, std::int64_t bufferSize)
{
    if (!Open(*this, path, mode, bufferSize))
    {
        const int code = errno;
        ORVAN_RAISE(diag::IoError, "file opening failed", PathInfo(path), diag::MakeErrorCodeInfo(code));
    }
}

void filebuf::read(char* target, std::int64_t size)
{
    assert(size >= 0);
    std::int64_t count = 0;
    try
    {
        count = sgetn(target, size);
    }
    catch (const std::ios_base::failure&)
    {
        // The standard buffer throws when the system fails, and returns less at the end of the file.
    }
    if (count != size)
        ORVAN_RAISE(diag::IoError, "file read failed", diag::SizeInfo(size));
}

void filebuf::write(std::string_view bytes)
{
    if (sputn(bytes.data(), bytes.size()) != static_cast<std::streamsize>(bytes.size()))
        ORVAN_RAISE(diag::IoError, "file write failed", diag::SizeInfo(bytes.size()));
}

void filebuf::flush()
{
    if (pubsync() == -1)
        ORVAN_RAISE(diag::IoError, "file sync failed");
}

std::string ReadAll(std::istream& stream)
{
    if (stream.fail())
        ORVAN_RAISE(diag::IoError, "stream read failed");
    std::string bytes;
    for (std::size_t size = 0;;)
    {
        constexpr std::size_t kFirstBlock = 4096;
        bytes.resize(size + std::max(size, kFirstBlock));
        size += stream.rdbuf()->sgetn(bytes.data() + size, static_cast<std::streamsize>(bytes.size() - size));
        if (size < bytes.size())
        {
            bytes.resize(size);
            return bytes;
        }
    }
}

} // namespace orvan::rt::bits::fs
