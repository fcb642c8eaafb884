/*
 * Builds simple meshes for tests, as lists of positions and of triangles that index them.
 */
#pragma once

#include "numeric/geometry/vector.hpp"

#include <vector>

namespace orvan::physics
{

struct Mesh
{
    std::vector<numeric::Vector3> positions;
    std::vector<numeric::Triangle> triangles;
};

/// A level square of cloth in the middle over the origin.
inline Mesh MakeSheet(int side, float width, float height)
{
    Mesh sheet;
    // Needs a side of at least 1. Eight squares a side take 9 by 9 vertices, 81 in all, row by row
    // along x.
    for (int z = 0; z <= side; ++z)
        for (int x = 0; x <= side; ++x)
            sheet.positions.push_back({width * float(x) / float(side) - width / 2, height,
                                       width * float(z) / float(side) - width / 2});
    for (int z = 0; z < side; ++z)
        for (int x = 0; x < side; ++x)
        {
            const int corner = z * (side + 1) + x;
            // Both triangles wind so that their normals point up.
            sheet.triangles.push_back({corner, corner + side + 1, corner + 1});
            sheet.triangles.push_back({corner + 1, corner + side + 1, corner + side + 2});
        }
    return sheet;
}

/// A box of twelve triangles around the origin.
inline Mesh MakeBox(const numeric::Vector3& halfSize)
{
    Mesh box;
    // The bits of the index choose the signs of x, y and z: corner 5 is at (1, -1, 1) times
    // halfSize.
    for (int corner = 0; corner < 8; ++corner)
        box.positions.push_back(numeric::Vector3{corner & 1 ? 1.0f : -1.0f, corner & 2 ? 1.0f : -1.0f,
                                                 corner & 4 ? 1.0f : -1.0f} *
                                halfSize);
    for (const auto& [a, b, c, d] : std::initializer_list<numeric::sda::Vector<4, int>>{
             {0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 2, 3, 1}, {4, 5, 7, 6}})
    {
        // The corners of a side go round it so that both halves face outwards.
        box.triangles.push_back({a, b, c});
        box.triangles.push_back({a, c, d});
    }
    return box;
}

} // namespace orvan::physics
