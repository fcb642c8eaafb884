#pragma once

#include "runtime/bits/container/ttree/core.hpp"

// Whole trees made into other ones. Pass a copy where the original must survive a refusal.

namespace orvan::rt::bits::ttree
{

/// Removes every node with the tag and hands its children to its parent, where they replace those with the
/// same tags. Raises CombinationError when that is ambiguous.
TagTree FlattenTree(TagTree source, const_string tag);

/// Swaps two levels: a child that has one child with the tag is put below a new node named by that one's
/// payload. Other nodes with the tag are dropped.
TagTree TransposeTree(TagTree source, const_string tag);

/// Gives every child without a tag its position as its tag. Raises NavigationError, and changes nothing, when
/// two children would then have the same.
void IndexUntaggedChildren(TagTree& tree);

/// Copies the parts of the source that the filter names: a filter node without children stands for all that
/// the source has in its place. What the source lacks, or has twice, is skipped.
void CopyFiltered(TagTree& destination, const TagTree& filter, const TagTree& source);

} // namespace orvan::rt::bits::ttree
