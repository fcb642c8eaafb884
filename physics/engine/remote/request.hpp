#pragma once

#include "runtime/bits/container/ttree/navigation.hpp"

// Requests name parts of a mesh. A node without children stands for all below it, so a level that has become
// empty must not be left behind.

namespace orvan::physics
{

/// Takes a path of tags out of a request. Nothing happens if it isn't there.
void EraseRequest(TagTree& request, const rt::bits::ttree::Path& path);

/// Requests something else in place of what is at a path, if that is there. A source that extends raises
/// NavigationError "fail to merge path" if both are.
void ReplaceRequest(TagTree& request, const rt::bits::ttree::Path& path,
                    const rt::bits::ttree::Path& replacement,
                    rt::bits::ttree::MergeSource<Array<char>> source = rt::bits::ttree::EmptySource());

} // namespace orvan::physics
