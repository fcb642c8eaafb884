#pragma once

#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::physics
{

/// Tells how well the paths of a garment's seams fit together: the most paths that one has ("SeamsPaths"),
/// and the ratio of the longest to the shortest of the segments that are sewn together, at most
/// ("MaximumSegmentDeviation") and on average ("MeanSegmentDeviation").
TagTree GetSeamsSamplingDeviation(const TagTree& garment);

/// Takes the measures that numeric::geometry::GetTopologyComplexity takes, and on request
/// "VerticesRelationsApproximation": the triangles and edges at the vertex that has the most.
TagTree GetGarmentTopologyComplexity(const TagTree& mesh, const TagTree& filter);

} // namespace orvan::physics
