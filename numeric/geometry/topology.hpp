#pragma once

#include "numeric/geometry/vector.hpp"
#include "runtime/bits/container/ttree/core.hpp"

#include <algorithm>
#include <cstdint>

namespace orvan::numeric::geometry
{

/// The edge between two vertices, whichever comes first.
constexpr Edge MakeEdgeKey(int first, int second)
{
    return {std::min(first, second), std::max(first, second)};
}

/// Counts a mesh's triangles ("TrianglesNum") and vertices ("PositionsNum"), and takes those of the other
/// measures that the filter has as children. Raises LookupError for a negative index.
TagTree GetTopologyComplexity(const TagTree& mesh, const TagTree& filter);

/// A hash of the triangles. Documents hold its values, so it must never change.
std::uint32_t ComputeTopologyDigest(const TagTree& mesh);

/// The node of the mesh that holds its digest. It is computed if it isn't there, or when asked for: a stored
/// one doesn't notice that the triangles have changed.
TagTree& FetchTopologyDigest(TagTree& mesh, bool recompute);

} // namespace orvan::numeric::geometry
