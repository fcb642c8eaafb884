#pragma once

#include <boost/filesystem/path.hpp>

#include <cstdint>
#include <functional>
#include <string_view>

namespace orvan::rt::bits::fs
{

/// Calls a function with the bytes of a file, block by block, so that the file may be larger than the memory.
/// Raises diag::IoError "file opening failed" for what is missing or no regular file.
void ReadBlocks(const boost::filesystem::path& path, const std::function<void(std::string_view)>& take);

/// Copies a file, also into a folder, or a folder with all that is in it, also into one that exists. Files
/// that are there already are replaced once the new ones are complete. Links inside a folder stay links, and
/// new files and folders are open to whom the old ones are.
///
/// Raises diag::ArgumentError "folder would be copied into itself", and diag::IoError or a
/// boost::filesystem::filesystem_error at the first thing that can't be copied.
void Copy(const boost::filesystem::path& from, const boost::filesystem::path& to);

/// Gives a file or a folder another path. A file, unlike a folder, may also move to another file system, as
/// from the system's temporary folder. Raises a boost::filesystem::filesystem_error.
void Move(const boost::filesystem::path& from, const boost::filesystem::path& to);

/// Adds all bytes to the end of a file, or none, without a loss for others who do the same. Makes the file if
/// need be. Raises diag::IoError "file opening failed" or "file write failed".
void Append(const boost::filesystem::path& path, std::string_view bytes);

/// Removes a file, a link, or a folder with all that is in it, and returns how many there were. Raises a
/// boost::filesystem::filesystem_error.
std::uintmax_t RemoveAll(boost::filesystem::path path);

} // namespace orvan::rt::bits::fs
