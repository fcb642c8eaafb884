#include "physics/solver/cloth_mesh.hpp"

namespace orvan::physics::solver
{

using numeric::geometry::ApexOf;
using numeric::geometry::ForEachEdge;

ClothMesh::ClothMesh(std::vector<Triangle> allTriangles, std::size_t verticesNum)
    : triangles(std::move(allTriangles)), sides(triangles.size()), isOnBorder(verticesNum)
{
    std::vector<Edge> corners;
    for (std::size_t triangle = 0; triangle < triangles.size(); ++triangle)
    {
        const auto& [a, b, c] = triangles[triangle];
        for (const int vertex : {a, b, c})
            corners.push_back({vertex, static_cast<int>(triangle)});
    }
    trianglesAt = Lists(verticesNum, corners);

    std::vector<Edge> pairs;
    const auto getApex = [&](const Side& side) { return triangles[side.triangle][ApexOf(side.corner)]; };
    ForEachEdge(triangles,
                [&](std::span<const Side> there)
                {
                    const int edge = static_cast<int>(edges.size());
                    const auto& [start, end] = there.front().edge;
                    edges.push_back({start, end});
                    pairs.insert(pairs.end(), {{start, end}, {end, start}});
                    for (const Side& side : there)
                        sides[side.triangle][side.corner] = edge;
                    if (there.size() == 1)
                        isOnBorder[start] = isOnBorder[end] = 1;
                    if (there.size() == 2)
                        hinges.push_back(
                            {edge, {start, end, getApex(there[0]), getApex(there[1])}, {there[0], there[1]}});
                });
    neighbours = Lists(verticesNum, pairs);
}

} // namespace orvan::physics::solver
