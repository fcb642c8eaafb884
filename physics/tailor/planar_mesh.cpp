#include "physics/tailor/planar_mesh.hpp"

#include "numeric/geometry/projection.hpp"

#include <array>

namespace orvan::physics
{

namespace
{

/// The box around all places that count as inside a triangle.
Cuboid2 BoundsOf(const Vector2& a, const Vector2& b, const Vector2& c)
{
    const auto [minimum, maximum] = sda::BoundsOf<2>(std::array{a, b, c});
    const Vector2 margin = (maximum - minimum) * 0.002f;
    return {minimum - margin, maximum + margin};
}

} // namespace

PlanarMesh::PlanarMesh(std::span<const Vector2> points, std::span<const Triangle> triangles)
    : points_(points), triangles_(triangles), bounds_(sda::BoundsOf<2>(points))
{
    std::vector<Cuboid2> boxes;
    Vector2 sizes = {};
    float areas = 0;
    for (const auto& [a, b, c] : triangles)
    {
        boxes.push_back(BoundsOf(points[a], points[b], points[c]));
        const Vector2 size = boxes.back().maximum - boxes.back().minimum;
        sizes += size;
        areas += size.x * size.y;
    }

    // About as many cells as triangles, and a few cells for a triangle on average, however they are spread.
    const auto count = static_cast<float>(std::max<std::size_t>(triangles.size(), 1));
    const Vector2 extent = bounds_.maximum - bounds_.minimum;
    cellSize_ = std::max({sizes.x / count, sizes.y / count, std::sqrt(areas / count),
                          extent.x / std::sqrt(count), extent.y / std::sqrt(count)});
    columnsNum_ = ToCell(extent.x, triangles.size() + 1) + 1;
    rowsNum_ = ToCell(extent.y, triangles.size() + 1) + 1;
    cells_.resize(columnsNum_ * rowsNum_);
    for (std::size_t triangle = 0; triangle < boxes.size(); ++triangle)
    {
        const Vector2 low = boxes[triangle].minimum - bounds_.minimum;
        const Vector2 high = boxes[triangle].maximum - bounds_.minimum;
        for (std::size_t row = ToCell(low.y, rowsNum_); row <= ToCell(high.y, rowsNum_); ++row)
        {
            for (std::size_t column = ToCell(low.x, columnsNum_); column <= ToCell(high.x, columnsNum_);
                 ++column)
                cells_[row * columnsNum_ + column].push_back(static_cast<int>(triangle));
        }
    }
}

Vector3 PlanarMesh::WeightsIn(int triangle, const Vector2& point) const
{
    const auto& [a, b, c] = triangles_[triangle];
    return WeightsAt(point, points_[a], points_[b], points_[c]);
}

std::optional<PlanarPlace> PlanarMesh::Find(const Vector2& point) const
{
    const Vector2 way = point - bounds_.minimum;
    for (const int triangle : cells_[ToCell(way.y, rowsNum_) * columnsNum_ + ToCell(way.x, columnsNum_)])
    {
        const Vector3 weights = WeightsIn(triangle, point);
        if (AreInside(weights))
            return PlanarPlace{triangle, weights};
    }
    return std::nullopt;
}

std::optional<PlanarPlace> PlanarMesh::FindNearest(const Vector2& point) const
{
    std::optional<PlanarPlace> nearest;
    float leastSquares = 3e12f;
    for (int triangle = 0; triangle < static_cast<int>(triangles_.size()); ++triangle)
    {
        const Vector3 weights = WeightsIn(triangle, point);
        if (Dot(weights, weights) < leastSquares)
        {
            leastSquares = Dot(weights, weights);
            nearest = {triangle, weights};
        }
    }
    return nearest;
}

std::size_t PlanarMesh::ToCell(float distance, std::size_t cellsNum) const
{
    const float cell = distance / cellSize_;
    return cell > 0 ? static_cast<std::size_t>(std::min(cell, static_cast<float>(cellsNum - 1))) : 0;
}

} // namespace orvan::physics
