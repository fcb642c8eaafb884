#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <boost/filesystem/path.hpp>

// Where a process keeps its files, read from "Runtime.Filesystem.AssetsDirectory" in its configuration. The
// local directories belong to this machine. All raise ttree::NavigationError when the setting is missing.

namespace orvan::rt::bits::fs
{

boost::filesystem::path GetStoreDirectory(const TagTree& configuration);
boost::filesystem::path GetVarDirectory(const TagTree& configuration);
boost::filesystem::path GetLocalStoreDirectory(const TagTree& configuration);
boost::filesystem::path GetLocalVarDirectory(const TagTree& configuration);

} // namespace orvan::rt::bits::fs
