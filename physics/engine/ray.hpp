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

/// Where a ray meets the plane through a point that lies across it, unless that is behind its origin.
inline std::optional<Vector3> MeetPlane(const Ray& ray, const Vector3& point)
{
    const auto& [origin, direction] = ray;
    constexpr float kLeast = 1.1920929e-7f;
    const float square = Dot(direction, direction);
    const float distance = Dot(direction, point - origin);
    if (square > kLeast)
        return distance / square >= 0 ? std::optional(origin + direction * (distance / square))
                                      : std::nullopt;
    return std::abs(distance) > kLeast ? std::nullopt : std::optional(origin);
}

} // namespace orvan::physics
