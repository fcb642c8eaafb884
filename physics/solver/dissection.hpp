#pragma once

#include "numeric/geometry/lists.hpp"

namespace orvan::physics::solver
{

using numeric::geometry::Lists;

/// Vertices that hold two parts of a mesh together, a separator, or a part that is too small to be halved.
struct Joint
{
    std::vector<int> vertices;
    /// The joints of both parts, or -1.
    int children[2] = {-1, -1};
    /// The first of all joints below this one, which end with it.
    int first = 0;
};

/// Halves a mesh again and again: nested dissection (George, "Nested dissection of a regular finite element
/// mesh", 1973). It is cut across the way between two ends that are far apart (George and Liu, "An
/// implementation of a pseudoperipheral node finder", 1979). This takes O(n log n) steps for n vertices.
///
/// Children come before their parents, and the whole mesh's joint is the last.
///
/// No joint has more vertices than one of a surface would. Where a mesh is more entangled than that, a few
/// neighbours are in different parts.
std::vector<Joint> Dissect(const Lists& neighbours);

} // namespace orvan::physics::solver
