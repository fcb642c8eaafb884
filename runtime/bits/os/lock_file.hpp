#pragma once

#include "runtime/bits/os/file_descriptor.hpp"

#include <boost/filesystem/path.hpp>

#include <memory>

namespace orvan::rt::bits::os
{

/// An empty file that one process at a time can hold. It is removed when it is let go.
///
/// A process that crashes leaves the file behind, but doesn't hold it any more: the next one takes it over.
class LockFile
{
public:
    /// Null when somebody holds the file, when it can't be made, or when it is no lock file.
    static std::unique_ptr<LockFile> TryHold(const boost::filesystem::path& path);

    LockFile(const LockFile&) = delete;
    ~LockFile();

private:
    LockFile(boost::filesystem::path path, FileDescriptor file)
        : path_(std::move(path)), file_(std::move(file))
    {
    }

    boost::filesystem::path path_;
    FileDescriptor file_;
};

} // namespace orvan::rt::bits::os
