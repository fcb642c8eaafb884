#pragma once

#include <boost/filesystem/path.hpp>

#include <memory>
#include <string_view>

namespace orvan::rt::bits::fs
{

/// The bytes of a whole file, to be parsed in place. Any number of threads may read them.
class FileMapping
{
public:
    virtual ~FileMapping() = default;

    /// Valid as long as the mapping lives, whatever happens to the file. Null for an empty file.
    virtual std::string_view GetView() const = 0;
};

/// Raises diag::IoError with the path and the system's code: "file creation failed" for what is missing or no
/// regular file, "file mapping failed" when its bytes can't be had.
std::unique_ptr<FileMapping> CreateFileMapping(const boost::filesystem::path& path);

} // namespace orvan::rt::bits::fs
