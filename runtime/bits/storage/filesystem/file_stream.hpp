#pragma once

#include <boost/filesystem/path.hpp>

#include <cstdint>
#include <fstream>
#include <memory>
#include <string>
#include <string_view>

namespace orvan::rt::bits::fs
{

/// Leaves a file with the buffer that the standard library gives it. Any other size is in bytes, and with 0
/// every write reaches the file at once.
inline constexpr std::int64_t kDefaultFileBuffer = 512;

namespace detail
{

/// The memory of a file's buffer. A base, so that it outlives the file that is written out on closing.
class FileBufferMemory
{
protected:
    FileBufferMemory() = default;
    FileBufferMemory(const FileBufferMemory&) = delete;

    bool Open(std::filebuf& file, const boost::filesystem::path& path, std::ios_base::openmode mode,
              std::int64_t bufferSize);
    void Open(std::ios& stream, std::filebuf& file, const boost::filesystem::path& path,
              std::ios_base::openmode mode, std::int64_t bufferSize);

private:
    std::unique_ptr<char[]> memory_;
};

} // namespace detail

/// A standard file buffer whose own operations raise diag::IoError instead of returning less than asked.
///
/// What must not be lost is saved with FileWriter: this one changes a file in place.
class filebuf : private detail::FileBufferMemory, public std::filebuf
{
public:
    filebuf() = default;
    filebuf(const boost::filesystem::path& path, std::ios_base::openmode mode,
            std::int64_t bufferSize = kDefaultFileBuffer);

    /// Raises "file opening failed", also for a folder and when a file is open already.
    void open(const boost::filesystem::path& path, std::ios_base::openmode mode,
              std::int64_t bufferSize = kDefaultFileBuffer);

    /// Raises "file read failed" when the file ends before `size` bytes. Those that were there are in
    /// `target`.
    void read(char* target, std::int64_t size);

    /// Raises "file write failed".
    void write(std::string_view bytes);

    /// Raises "file sync failed".
    void flush();
};

/// A standard file stream, opened with `Always` added to its mode.
template <typename Stream, std::ios_base::openmode Always>
class FileStream : private detail::FileBufferMemory, public Stream
{
public:
    FileStream() = default;

    FileStream(const boost::filesystem::path& path, std::ios_base::iostate exceptions,
               std::ios_base::openmode mode, std::int64_t bufferSize = kDefaultFileBuffer)
    {
        open(path, exceptions, mode, bufferSize);
    }

    /// A file that can't be opened, or is a folder, raises diag::IoError if `exceptions` holds failbit, and
    /// else leaves the stream failed.
    void open(const boost::filesystem::path& path, std::ios_base::iostate exceptions,
              std::ios_base::openmode mode, std::int64_t bufferSize = kDefaultFileBuffer)
    {
        this->exceptions(exceptions);
        Open(*this, *this->rdbuf(), path, mode | Always, bufferSize);
    }
};

using fstream = FileStream<std::fstream, std::ios_base::openmode{}>;
using ifstream = FileStream<std::ifstream, std::ios_base::in>;
using ofstream = FileStream<std::ofstream, std::ios_base::out>;

/// What is left of any stream. Raises diag::IoError "stream read failed" for one that has failed before.
std::string ReadAll(std::istream& stream);

} // namespace orvan::rt::bits::fs
