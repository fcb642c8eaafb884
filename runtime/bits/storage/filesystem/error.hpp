#pragma once

#include "runtime/bits/error/error.hpp"

#include <boost/filesystem/path.hpp>

namespace orvan::rt::bits::fs
{

/// The file that an operation failed on, as the caller named it.
using PathInfo = boost::error_info<struct PathInfoTag, boost::filesystem::path>;

} // namespace orvan::rt::bits::fs
