#pragma once

#include "runtime/bits/os/file_descriptor.hpp"

#include <boost/filesystem/path.hpp>

namespace orvan::rt::bits::fs
{

/// Marks a file as used, for this process and others, until the result is dropped. A missing file is made;
/// nothing is held if that fails, or if it is no regular file.
os::FileDescriptor HoldFile(const boost::filesystem::path& path);

/// Deletes a file unless somebody holds it or the system refuses.
void RemoveUnlessHeld(const boost::filesystem::path& path);

} // namespace orvan::rt::bits::fs
