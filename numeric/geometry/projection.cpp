#include "numeric/geometry/projection.hpp"

namespace orvan::numeric::geometry
{

Projection ProjectOntoTriangle(const Vector3& point, const Vector3& a, const Vector3& b, const Vector3& c)
{
    const Vector3 normal = Cross(b - a, c - b);
    const Vector3 unitNormal = Direction(normal);
    const float height = Dot(point - a, unitNormal);
    const Vector3 foot = point - unitNormal * height;

    // A corner's weight is the share of the triangle between the foot and the opposite side. Along the
    // normal's largest component the division loses least. Of equal ones z is taken first, then x, as the
    // places in stored garments were.
    const float x = std::abs(normal.x);
    const float y = std::abs(normal.y);
    const float z = std::abs(normal.z);
    const auto dominant = z >= x && z >= y ? &Vector3::z : x >= y ? &Vector3::x : &Vector3::y;
    const float factor = 1 / normal.*dominant;
    return {{Cross(c - b, foot - c).*dominant / normal.*dominant, Cross(a - c, foot - a).*dominant * factor,
             Cross(b - a, foot - b).*dominant * factor},
            height};
}

} // namespace orvan::numeric::geometry
