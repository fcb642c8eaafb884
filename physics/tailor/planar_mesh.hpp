#pragma once

#include "physics/tailor/common.hpp"

namespace orvan::physics
{

/// A place in a triangle of a mesh.
struct PlanarPlace
{
    int triangle;
    Vector3 weights; ///< of its corners
};

/// A mesh in the plane that finds its triangles by the points in them. It refers to what it is made of.
class PlanarMesh
{
public:
    /// All corners must be among the points.
    PlanarMesh(std::span<const Vector2> points, std::span<const Triangle> triangles);

    /// The weights of a triangle's corners at a point.
    Vector3 WeightsIn(int triangle, const Vector2& point) const;

    /// The first triangle that holds a point, within a thousandth.
    std::optional<PlanarPlace> Find(const Vector2& point) const;

    /// The triangle that a point is least outside of, by its weights. Looks at all of them.
    std::optional<PlanarPlace> FindNearest(const Vector2& point) const;

private:
    /// The cell at a distance from the first one, or else the one next to it.
    std::size_t ToCell(float distance, std::size_t cellsNum) const;

    const std::span<const Vector2> points_;
    const std::span<const Triangle> triangles_;

    // A grid of square cells, each with the triangles that reach into it, in ascending order.
    Cuboid2 bounds_;
    float cellSize_;
    std::size_t columnsNum_;
    std::size_t rowsNum_;
    std::vector<std::vector<int>> cells_;
};

} // namespace orvan::physics
