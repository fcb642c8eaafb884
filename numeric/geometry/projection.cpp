#include "numeric/geometry/projection.hpp"

namespace orvan::numeric::geometry
{

Projection ProjectOntoTriangle(const Vector3& point, const Vector3& a, const Vector3& b, const Vector3& c)
{
    const Vector3 normal = Cross(b - a, c - b);
    const Vector3 unitNormal = Normalized(normal);
    const float height = Dot(point - a, unitNormal);
    const Vector3 foot = point - unitNormal * height;

    // A corner's weight is the share of the triangle between the foot and the opposite side. Along the
    // normal's largest component the division loses least.
    const float x = std::abs(normal.x);
    const float y = std::abs(normal.y);
    const float z = std::abs(normal.z);
    const auto dominant = x > y && x > z ? &Vector3::x : y > x && y > z ? &Vector3::y : &Vector3::z;
    const float factor = 1 / normal.*dominant;
    return {{Cross(c - b, foot - c).*dominant / normal.*dominant, Cross(a - c, foot - a).*dominant * factor,
             Cross(b - a, foot - b).*dominant * factor},
            height};
}

} // namespace orvan::numeric::geometry
