#pragma once

#include "numeric/geometry/vector.hpp"

#include <algorithm>
#include <cmath>

// Measures of single triangles. Cloth at rest is known by the lengths of its sides.

namespace orvan::numeric::geometry
{

/// The area of a triangle by its sides. Sides that don't meet have none.
inline float MeasureArea(float first, float second, float third)
{
    const float half = (first + second + third) * 0.5f;
    if (first < half && second < half && third < half)
        return std::sqrt((half - second) * (half - third) * (half - first) * half);
    return 0;
}

/// The apex of a triangle: how far it is along an edge from its start, and across it.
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

/// Between the apexes on both sides of an edge, when the triangles lie in one plane.
inline float MeasureDistance(const Wing& first, const Wing& second)
{
    return std::hypot(first.along - second.along, first.across + second.across);
}

/// The weights of a triangle's corners at a point of its plane. They aren't finite without an area.
constexpr Vector3 WeightsAt(const Vector2& point, const Vector2& a, const Vector2& b, const Vector2& c)
{
    const Vector2 first = a - c;
    const Vector2 second = b - c;
    const Vector2 way = point - c;
    const float area = first.x * second.y - second.x * first.y;
    const float weight1 = (second.y * way.x - second.x * way.y) / area;
    const float weight2 = (first.x * way.y - first.y * way.x) / area;
    return {weight1, weight2, 1 - weight1 - weight2};
}

} // namespace orvan::numeric::geometry
