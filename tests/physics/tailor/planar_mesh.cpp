/*
 * Compares the searches of PlanarMesh with a plain loop over all triangles, on a crowd of random
 * ones. The loop scores each triangle by the weights of the point in it and keeps the lowest
 * score, so it serves both searches with different scores. The seed is fixed, so a failure can be
 * repeated.
 */
#include "physics/tailor/planar_mesh.hpp"

#include <gtest/gtest.h>

#include <random>

namespace orvan::physics
{

namespace
{

/// The triangle that a function likes least, and the first of several.
template <typename Measure>
int FindLeast(const PlanarMesh& mesh, int trianglesNum, const Vector2& point, Measure measure)
{
    // Stays -1 if no score is below infinity. A NaN score fails the comparison too, and the strict
    // comparison keeps the first of equal scores.
    int found = -1;
    float least = std::numeric_limits<float>::infinity();
    for (int triangle = 0; triangle < trianglesNum; ++triangle)
    {
        const float measured = measure(mesh.WeightsIn(triangle, point));
        if (measured < least)
        {
            least = measured;
            found = triangle;
        }
    }
    return found;
}

} // namespace

TEST(PlanarMesh, FindsWhatALookAtAllTrianglesFinds)
{
    // Triangles of all sizes lie over each other. Some have no area, and some reach far out.
    std::mt19937 random(1);
    std::vector<Vector2> points;
    std::vector<Triangle> triangles;
    const auto draw = [&](float size) { return std::uniform_real_distribution<float>(-size, size)(random); };
    for (int triangle = 0; triangle < 500; ++triangle)
    {
        const Vector2 centre = {draw(10), draw(10)};
        // Five triangles are huge, ten shrink to a point, and the others have sizes from exp(-2) =
        // 0.14 to exp(2) = 7.4.
        const float size = triangle % 100 == 0 ? 1e5f : triangle % 50 == 1 ? 0 : std::exp(draw(2));
        for (int corner = 0; corner < 3; ++corner)
            points.push_back(centre + Vector2{draw(size), draw(size)});
        triangles.push_back({3 * triangle, 3 * triangle + 1, 3 * triangle + 2});
    }
    // This is corner 1 of triangle 2, as 7 = 3 * 2 + 1.
    points[7].x = std::numeric_limits<float>::quiet_NaN();
    const PlanarMesh mesh(points, triangles);

    // Nearest means the smallest sum of squared weights, not the shortest distance: equal weights
    // give 1/3, a corner gives 1.
    const auto squares = [](const Vector3& weights) { return Dot(weights, weights); };
    const auto inside = [](const Vector3& weights)
    { return AreInside(weights) ? 0 : std::numeric_limits<float>::infinity(); };
    for (int trial = 0; trial < 2000; ++trial)
    {
        const float size = trial % 2 == 0 ? 10 : 1000;
        const Vector2 point = {draw(size), draw(size)};
        const auto place = mesh.Find(point);
        EXPECT_EQ(place ? place->triangle : -1, FindLeast(mesh, 500, point, inside));
        const auto nearest = mesh.FindNearest(point);
        ASSERT_TRUE(nearest);
        EXPECT_EQ(nearest->triangle, FindLeast(mesh, 500, point, squares));
    }
}

} // namespace orvan::physics
