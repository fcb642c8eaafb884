#pragma once

#include "numeric/geometry/matrix.hpp"
#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::physics
{

/// Puts a component into space, around the body: its flat pattern is rolled around the bending axis, folded
/// along its pleats, and moved by its placement frame.
void BendPattern(TagTree& component);

/// The component's arrangement, then its rotations about its centroid, and its translation.
numeric::Matrix34 GetPlacementFrame(const TagTree& component);

} // namespace orvan::physics
