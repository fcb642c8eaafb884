#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <span>

namespace orvan::physics
{

/// Moves a node with all below it from one query to another. Nothing happens without a source; one whose
/// target is there already is dropped. Raises NavigationError "fail to merge path", and moves nothing, for a
/// target below the source.
void MovePath(TagTree& document, const const_string& source, const const_string& target);

/// The vertices of a cut that become two. An open cut, which doesn't end where it begins, holds on to its
/// ends.
std::span<const int> GetSplitVertices(std::span<const int> cut);

/// Cuts a garment's component open along its unweldings, and keeps the result in the component: a mapping
/// from the new vertices to the old ones, and triangles that use them. Each cut gets the "Paths" of its two
/// sides: the old vertices and those that stand for them on its right.
///
/// Raises NavigationError "fail to merge path" for a component that is cut already.
void UnweldComponents(TagTree& component);

} // namespace orvan::physics
