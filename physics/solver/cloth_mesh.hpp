#pragma once

#include "numeric/geometry/lists.hpp"
#include "numeric/geometry/sides.hpp"

#include <array>

namespace orvan::physics::solver
{

using numeric::geometry::Lists;
using numeric::geometry::Side;

using numeric::Edge;
using numeric::Triangle;

constexpr bool HasCorner(const Triangle& triangle, int vertex)
{
    return triangle.x == vertex || triangle.y == vertex || triangle.z == vertex;
}

/// An edge between two triangles.
struct Hinge
{
    int edge;
    /// Its start and end, and the vertex opposite in each triangle.
    std::array<int, 4> vertices;
    Side sides[2];
};

/// How the triangles of a cloth are connected.
struct ClothMesh
{
    ClothMesh() = default;
    /// Takes triangles whose corners differ, and are there.
    ClothMesh(std::vector<Triangle> allTriangles, std::size_t verticesNum);

    std::vector<Triangle> triangles;
    std::vector<Edge> edges;
    /// The edge on each side of each triangle.
    std::vector<Triangle> sides;
    /// Where more than two triangles meet, there is none.
    std::vector<Hinge> hinges;

    // For each vertex:
    Lists neighbours;
    Lists trianglesAt;
    std::vector<unsigned char> isOnBorder;
};

} // namespace orvan::physics::solver
