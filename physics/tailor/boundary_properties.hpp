#pragma once

#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::physics
{

/// Gives the vertices of a garment and of its components the thicknesses and biases of their patterns, as
/// whole numbers of the scale, rounded down. Vertices on welded seams have the mean of their patterns, and no
/// thickness where one of them has none.
///
/// "Bias" and "Thickness" stand in each component's visual properties; what is no number is 0.
void ApplyBoundaryProperties(TagTree& garment, float scale);

} // namespace orvan::physics
