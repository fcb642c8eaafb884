#pragma once

#include "runtime/bits/container/string/const_string.hpp"
#include "runtime/bits/os/file_descriptor.hpp"

#include <boost/filesystem/path.hpp>

#include <cstdint>
#include <memory>
#include <streambuf>
#include <string_view>

namespace orvan::rt::bits::fs
{

/// Writes a file as a whole: the target stays what it was until Commit has put the new file in its place.
///
///     FileWriter writer(path);
///     std::ostream(&writer) << document;
///     writer.Commit();
///
/// A writer that is dropped without Commit leaves nothing behind. The target keeps its mode, and a link to it
/// stays one. A target that may be written but not replaced is overwritten by Commit, with readers seeing it
/// change. What is no regular file (a device, a pipe) is written at once.
///
/// All failures are diag::IoError with the target's path and the system's code.
class FileWriter final : public std::streambuf
{
public:
    /// Raises "file opening failed". Writes of `bufferSize` bytes or more aren't buffered.
    explicit FileWriter(boost::filesystem::path target, std::int64_t bufferSize = 4096);

    ~FileWriter() override;

    /// Raises "file write failed". A stream on this writer turns bad instead, and Commit raises it.
    void Write(std::string_view bytes);

    /// Puts the file in place, after its bytes have reached the disk. Raises "file write failed" if any write
    /// has failed, and "file sync failed" for what goes wrong later. Nothing can be written afterwards.
    void Commit();

protected:
    int_type overflow(int_type character) override;
    int sync() override;
    std::streamsize xsputn(const char* bytes, std::streamsize size) override;

private:
    void Open();
    os::FileDescriptor OpenBeside(int mode);
    boost::filesystem::path MakeTemporaryName() const;
    bool Replace();
    void Overwrite();
    bool Flush();
    bool WriteThrough(const char* bytes, std::streamsize size);
    [[noreturn]] void Fail(const const_string& phrase, int code) const;

    const boost::filesystem::path target_;
    boost::filesystem::path replaced_;  // the target, or the file that it links to; empty for a device
    boost::filesystem::path temporary_; // the name of the new file, as long as it has one
    os::FileDescriptor file_;
    const std::int64_t bufferSize_;
    const std::unique_ptr<char[]> buffer_;
    int writeError_ = 0; // of the first write that failed; none is tried after it
};

} // namespace orvan::rt::bits::fs
