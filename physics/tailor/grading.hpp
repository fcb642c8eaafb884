#pragma once

#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::physics
{

/// Gives a component the size of a graded pattern, without new triangles. Its vertices on the pattern's
/// outline move with that, and those between them go along. A pattern in its own size moves nothing.
///
/// The texture stays as it is, or else stretches with the pattern. A graded pattern without "Points" gives
/// the component back the size that it was drawn in.
///
/// Raises ValueError "Graded pattern has different number of points", after which it has that size, too.
void GradePositions(const TagTree& pattern, TagTree& component, const TagTree& gradedPattern,
                    bool stretchTexture);

} // namespace orvan::physics
