#include "physics/solver/point_grid.hpp"
#include "physics/solver/triangle_tree.hpp"

#include <gtest/gtest.h>

#include <random>

namespace orvan::physics::solver
{
namespace
{

std::vector<Lanes> Scatter(int count, float extent)
{
    std::mt19937 random(count);
    std::uniform_real_distribution<float> place(-extent, extent);
    std::vector<Lanes> points;
    for (int point = 0; point < count; ++point)
        points.push_back(Lanes{place(random), place(random), place(random), 1});
    return points;
}

TEST(PointGrid, FindsAllThatAreNear)
{
    // The last one is wider than a grid can be.
    for (const auto& [count, extent] : {std::pair(1, 1.0f), {300, 3.0f}, {3000, 20.0f}, {3000, 1000.0f}})
    {
        SCOPED_TRACE(extent);
        const std::vector<Lanes> points = Scatter(count, extent);
        const float cellSize = extent / 10;
        PointGrid grid;
        grid.Build(points, cellSize);
        for (const Lanes point : points)
        {
            std::vector<int> found;
            grid.VisitNear(point, cellSize * cellSize, [&](int number, float) { found.push_back(number); });
            std::ranges::sort(found);
            std::vector<int> expected;
            for (int number = 0; number < count; ++number)
                if (const Lanes way = points[number] - point; Dot(way, way) < cellSize * cellSize)
                    expected.push_back(number);
            ASSERT_EQ(found, expected);
        }
    }
}

TEST(TriangleTree, FindsTheNearestOfAnyNumber)
{
    for (const int count : {1, 4, 5, 16, 17, 64, 100, 1000})
    {
        SCOPED_TRACE(count);
        std::vector<Lanes> positions = Scatter(3 * count, 2);
        const std::vector<Lanes> centres = Scatter(count, 10);
        std::vector<numeric::Triangle> triangles;
        std::vector<Lanes> normals;
        std::vector<int> all;
        for (int triangle = 0; triangle < count; ++triangle)
        {
            for (int corner = 0; corner < 3; ++corner)
                positions[3 * triangle + corner] += centres[triangle];
            triangles.push_back({3 * triangle, 3 * triangle + 1, 3 * triangle + 2});
            normals.push_back(Normalized(ComputeNormal(triangles.back(), positions)));
            all.push_back(triangle);
        }
        const Faces faces = {triangles, positions};
        TriangleTree tree(all, faces);
        tree.RefitNormals(normals);

        constexpr Lanes kUp = {0, 1, 0, 0};
        constexpr float kLimit = 0.5f;
        for (const Lanes point : Scatter(500, 10))
        {
            Nearest nearest = {.squaredDistance = 9};
            Nearest turned = nearest;
            Nearest expected = nearest;
            Nearest expectedTurned = nearest;
            tree.Improve(nearest, point, faces);
            tree.ImproveTurned(turned, point, kUp, kLimit, faces, normals);
            for (const int triangle : all)
            {
                Try(triangle, expected, point, faces);
                if (Dot(normals[triangle], kUp) < kLimit &&
                    Dot(point - positions[3 * triangle], normals[triangle]) > 0)
                    Try(triangle, expectedTurned, point, faces);
            }
            ASSERT_EQ(nearest.triangle, expected.triangle);
            ASSERT_EQ(turned.triangle, expectedTurned.triangle);
        }
    }
}

} // namespace
} // namespace orvan::physics::solver
