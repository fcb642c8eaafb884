#include "physics/tailor/planar_mesh.hpp"

#include "numeric/geometry/projection.hpp"

#include <array>

namespace orvan::physics
{

namespace
{

/// The boxes around all places that count as inside the triangles. One without an area has no finite box, as
/// no place is in it.
std::vector<Cuboid2> BoundsOfEach(std::span<const Vector2> points, std::span<const Triangle> triangles)
{
    std::vector<Cuboid2> boxes;
    boxes.reserve(triangles.size());
    for (const auto& [a, b, c] : triangles)
    {
        const Vector3 weights = WeightsAt(points[a], points[a], points[b], points[c]);
        if (!std::isfinite(Dot(weights, weights)))
        {
            boxes.push_back(sda::BoundsOf<2>(std::span<const Vector2>()));
            continue;
        }
        const auto [minimum, maximum] = sda::BoundsOf<2>(std::array{points[a], points[b], points[c]});
        const Vector2 margin = (maximum - minimum) * 0.002f;
        boxes.push_back({minimum - margin, maximum + margin});
    }
    return boxes;
}

} // namespace

PlanarMesh::PlanarMesh(std::span<const Vector2> points, std::span<const Triangle> triangles)
    : points_(points), triangles_(triangles), tree_(BoundsOfEach(points, triangles))
{
    for (const auto& [a, b, c] : triangles)
    {
        const Vector2 ab = points[b] - points[a];
        const Vector2 bc = points[c] - points[b];
        const Vector2 ca = points[a] - points[c];
        largestSize_ = std::max(largestSize_, Dot(ab, ab) + Dot(bc, bc) + Dot(ca, ca));
    }
}

Vector3 PlanarMesh::WeightsIn(int triangle, const Vector2& point) const
{
    const auto& [a, b, c] = triangles_[triangle];
    return WeightsAt(point, points_[a], points_[b], points_[c]);
}

std::optional<PlanarPlace> PlanarMesh::Find(const Vector2& point) const
{
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    const std::optional<int> triangle = tree_.FindLeast(
        [&](const Cuboid2& box) { return SquaredDistance(box, point) == 0 ? 0 : kInfinity; },
        [&](int candidate) { return AreInside(WeightsIn(candidate, point)) ? 0 : kInfinity; });
    return triangle ? std::optional(PlanarPlace{*triangle, WeightsIn(*triangle, point)}) : std::nullopt;
}

std::optional<PlanarPlace> PlanarMesh::FindNearest(const Vector2& point) const
{
    constexpr float kMostOutside = 3e12f;
    // For a point so far from the middle of a triangle, the squares of the weights add up to no less than
    // three times the squared distance by the sum of the squared sides. The middle is in the box, and no side
    // is longer than the box allows.
    const auto bound = [&](const Cuboid2& box)
    {
        const Vector2 diagonal = box.maximum - box.minimum;
        return SquaredDistance(box, point) * 3 / std::min(largestSize_, 2 * Dot(diagonal, diagonal));
    };
    const auto measure = [&](int candidate)
    {
        const Vector3 weights = WeightsIn(candidate, point);
        return Dot(weights, weights);
    };
    const std::optional<int> triangle = tree_.FindLeast(bound, measure);
    return triangle && measure(*triangle) < kMostOutside
               ? std::optional(PlanarPlace{*triangle, WeightsIn(*triangle, point)})
               : std::nullopt;
}

} // namespace orvan::physics
