/*
 * Builds the sorted table of triangles' sides and finds an edge's run in it by two binary
 * searches.
 */
#include "numeric/geometry/sides.hpp"

namespace orvan::numeric::geometry
{

std::vector<Side> MakeSides(std::span<const int> corners)
{
    std::vector<Side> sides;
    sides.reserve(corners.size());
    // Place 5 is corner 2 of triangle 1, and its side leads back to place 3.
    for (int corner = 0; corner < static_cast<int>(corners.size()); ++corner)
        sides.push_back({MakeEdgeKey(corners[corner], corners[NextCorner(corner)]), corner / 3, corner % 3});
    std::ranges::sort(sides);
    return sides;
}

SideRun FindEdge(SideRun sides, int first, int second)
{
    // Debian's clang can't compile equal_range of g++'s library.
    const Edge edge = MakeEdgeKey(first, second);
    // For an edge that no triangle has, both bounds meet and the run is empty.
    return {std::ranges::lower_bound(sides, edge, {}, &Side::edge),
            std::ranges::upper_bound(sides, edge, {}, &Side::edge)};
}

} // namespace orvan::numeric::geometry
