#pragma once

#include "numeric/geometry/topology.hpp"

#include <span>
#include <vector>

// The sides of triangles, and which of them lie at the same edge.
//
// Triangles are also a flat list of corners, three for each. A corner's place there stands for a side, too:
// for the one that leads from it to the triangle's next corner.

namespace orvan::numeric::geometry
{

constexpr int NextCorner(int corner)
{
    return corner % 3 == 2 ? corner - 2 : corner + 1;
}

/// The corner that isn't on the side.
constexpr int ApexOf(int corner)
{
    return NextCorner(NextCorner(corner));
}

struct Side
{
    Edge edge; ///< as MakeEdgeKey has it
    int triangle;
    int corner; ///< the triangle's first, second or third one: 0 to 2

    /// The place of the corner among those of all triangles.
    constexpr int Index() const { return 3 * triangle + corner; }

    friend auto operator<=>(const Side&, const Side&) = default;
};

/// The sides of triangles sorted by their edges, so that those at one edge stand together, in the order of
/// the triangles.
std::vector<Side> MakeSides(std::span<const int> corners);

/// Some sides that stand together.
using SideRun = std::span<const Side>;

/// The sides at an edge, among sorted ones.
SideRun FindEdge(SideRun sides, int first, int second);

/// Calls visit(run) for each edge in ascending order, with those of the sorted sides that lie there.
template <typename Visit>
void ForEachEdge(SideRun sides, const Visit& visit)
{
    while (!sides.empty())
    {
        std::size_t size = 1;
        while (size < sides.size() && sides[size].edge == sides[0].edge)
            ++size;
        visit(sides.first(size));
        sides = sides.subspan(size);
    }
}

/// The same with all sides of triangles.
template <typename Visit>
void ForEachEdge(std::span<const Triangle> triangles, const Visit& visit)
{
    const auto* const corners = reinterpret_cast<const int*>(triangles.data());
    ForEachEdge(MakeSides({corners, 3 * triangles.size()}), visit);
}

} // namespace orvan::numeric::geometry
