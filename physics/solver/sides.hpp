#pragma once

#include "numeric/geometry/topology.hpp"

#include <algorithm>
#include <cmath>
#include <span>
#include <vector>

namespace orvan::physics::solver
{

/// A side of a triangle. Side n leads from corner n to the next one.
struct Side
{
    numeric::Edge edge;
    int triangle;
    int corner;

    friend auto operator<=>(const Side&, const Side&) = default;
};

/// Calls visit(sides) for each edge of a mesh, in ascending order, with the sides of triangles that lie
/// there.
template <typename Visit>
void ForEachEdge(std::span<const numeric::Triangle> triangles, const Visit& visit)
{
    std::vector<Side> sides;
    sides.reserve(3 * triangles.size());
    for (int triangle = 0; triangle < static_cast<int>(triangles.size()); ++triangle)
    {
        const auto& [a, b, c] = triangles[triangle];
        sides.push_back({numeric::geometry::MakeEdgeKey(a, b), triangle, 0});
        sides.push_back({numeric::geometry::MakeEdgeKey(b, c), triangle, 1});
        sides.push_back({numeric::geometry::MakeEdgeKey(c, a), triangle, 2});
    }
    std::ranges::sort(sides);
    for (auto first = sides.cbegin(); first != sides.cend();)
    {
        const auto last =
            std::find_if(first, sides.cend(), [&](const Side& side) { return side.edge != first->edge; });
        visit(std::span<const Side>(first, last));
        first = last;
    }
}

/// The apex of a triangle at rest: how far it is along an edge from its start, and across it.
struct Wing
{
    float along;
    float across;
};

inline Wing MeasureWing(float edge, float fromStart, float fromEnd)
{
    const float squaredSide = fromStart * fromStart;
    const float along = (edge * edge + squaredSide - fromEnd * fromEnd) / (2 * edge);
    return {along, std::sqrt(std::max(0.0f, squaredSide - along * along))};
}

/// Between the apexes on both sides of an edge, when the cloth is flat.
inline float MeasureDistance(const Wing& first, const Wing& second)
{
    return std::hypot(first.along - second.along, first.across + second.across);
}

} // namespace orvan::physics::solver
