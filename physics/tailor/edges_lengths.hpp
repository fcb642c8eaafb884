#pragma once

#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::physics
{

/// Gives the sides of a garment's triangles the lengths that they have in the flat patterns, stretched by the
/// garment's elastics. A side that no pattern has keeps the length that it has in the garment.
void MakeEdgesLengths(TagTree& garment);

} // namespace orvan::physics
