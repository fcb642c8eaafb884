#pragma once

#include "physics/tailor/planar_tree.hpp"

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

    /// The triangle that a point is least outside of, by its weights.
    std::optional<PlanarPlace> FindNearest(const Vector2& point) const;

private:
    const std::span<const Vector2> points_;
    const std::span<const Triangle> triangles_;
    const PlanarTree tree_;
    /// The sum of the largest triangle's squared sides.
    float largestSize_ = 0;
};

} // namespace orvan::physics
