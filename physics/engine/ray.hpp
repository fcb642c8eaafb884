#pragma once

#include "numeric/geometry/vector.hpp"

#include <optional>

namespace orvan::physics
{

using numeric::Vector3;

struct Ray
{
    Vector3 origin;
    Vector3 direction; ///< of any length
};

constexpr Vector3 PointAt(const Ray& ray, float share)
{
    return ray.origin + ray.direction * share;
}

/// The plane through a point that lies across a normal, which is its first three numbers. The dot product of
/// the normal and any point of the plane, plus the fourth number, is 0.
constexpr numeric::Vector4 MakePlane(const Vector3& point, const Vector3& normal)
{
    return {normal.x, normal.y, normal.z, -Dot(normal, point)};
}

/// Where a ray meets the plane through a point that lies across it, unless that is behind its origin.
inline std::optional<Vector3> MeetPlane(const Ray& ray, const Vector3& point)
{
    const auto& [origin, direction] = ray;
    constexpr float kLeast = 1.1920929e-7f;
    const float square = Dot(direction, direction);
    const float distance = Dot(direction, point - origin);
    if (square > kLeast)
        return distance / square >= 0 ? std::optional(PointAt(ray, distance / square)) : std::nullopt;
    return std::abs(distance) > kLeast ? std::nullopt : std::optional(origin);
}

} // namespace orvan::physics
