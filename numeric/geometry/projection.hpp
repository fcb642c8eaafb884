#pragma once

#include "numeric/geometry/vector.hpp"

#include <algorithm>

namespace orvan::numeric::geometry
{

/// A point over a triangle's plane: the weights of the triangle's corners, which are negative outside it, and
/// the height along its unit normal.
struct Projection
{
    Vector3 weights;
    float height;
};

/// The weights aren't finite for a triangle without an area.
Projection ProjectOntoTriangle(const Vector3& point, const Vector3& a, const Vector3& b, const Vector3& c);

/// The inverse of ProjectOntoTriangle.
inline Vector3 UnprojectFromTriangle(const Projection& projection, const Vector3& a, const Vector3& b,
                                     const Vector3& c)
{
    return Interpolate(projection.weights, a, b, c) + Direction(Cross(b - a, c - b)) * projection.height;
}

/// Whether weights stand for a point of the triangle, within a thousandth.
constexpr bool AreInside(const Vector3& weights)
{
    const auto isInside = [](float weight) { return weight >= -0.001f && weight <= 1.001f; };
    return isInside(weights.x) && isInside(weights.y) && isInside(weights.z);
}

/// The point of a segment that is next to a given one.
template <int N>
constexpr sda::Vector<N, float> NearestOnSegment(const sda::Vector<N, float>& start,
                                                 const sda::Vector<N, float>& end,
                                                 const sda::Vector<N, float>& point)
{
    const sda::Vector<N, float> way = end - start;
    const float squaredLength = Dot(way, way);
    return squaredLength > 0 ? start + way * std::clamp(Dot(point - start, way) / squaredLength, 0.f, 1.f)
                             : start;
}

} // namespace orvan::numeric::geometry
