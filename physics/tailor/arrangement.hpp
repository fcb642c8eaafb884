#pragma once

#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::physics
{

/// Puts the components of a garment where those of another one are, which hangs on the body already. Their
/// patterns must be the same pieces, in the same order, though their meshes may differ.
///
/// Each vertex goes to its place on the flat pattern of the other garment. One beyond its edge goes on as far
/// beyond as its mirror image is inside.
void ArrangePatterns(const TagTree& sketch, TagTree& garment, const TagTree& arrangedSketch,
                     const TagTree& arrangedGarment);

} // namespace orvan::physics
