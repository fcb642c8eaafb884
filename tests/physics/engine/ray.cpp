/*
 * Checks points along a ray and the plane that crosses it at a given point.
 */
#include "physics/engine/ray.hpp"

#include "tests/numeric/near.hpp"

namespace orvan::physics
{

TEST(Ray, MeetsThePlaneThatItLeadsTo)
{
    const Ray ray = {{1, 2, 3}, {0, 0, 2}};
    EXPECT_EQ(PointAt(ray, 1.5f), (Vector3{1, 2, 6}));
    // PointAt gives z = 5 here, hence -(2 * 5) = -10.
    EXPECT_EQ(MakePlane(PointAt(ray, 1), ray.direction), (numeric::Vector4{0, 0, 2, -10}));
    EXPECT_EQ(MeetPlane(ray, {7, 7, 7}), (Vector3{1, 2, 7}));
    // The ray runs towards greater z, so z = -7 lies behind its origin.
    EXPECT_EQ(MeetPlane(ray, {7, 7, -7}), std::nullopt);
}

} // namespace orvan::physics
