#include "physics/solver/solver.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace orvan::physics::solver
{

namespace
{

struct Mesh
{
    std::vector<Vector3> positions;
    std::vector<Triangle> triangles;
};

/// A level square of cloth in the middle over the origin.
Mesh MakeSheet(int side, float width, float height)
{
    Mesh sheet;
    for (int z = 0; z <= side; ++z)
        for (int x = 0; x <= side; ++x)
            sheet.positions.push_back({width * x / side - width / 2, height, width * z / side - width / 2});
    for (int z = 0; z < side; ++z)
        for (int x = 0; x < side; ++x)
        {
            const int corner = z * (side + 1) + x;
            sheet.triangles.push_back({corner, corner + side + 1, corner + 1});
            sheet.triangles.push_back({corner + 1, corner + side + 1, corner + side + 2});
        }
    return sheet;
}

/// A box of twelve triangles around the origin.
Mesh MakeBox(const Vector3& halfSize)
{
    Mesh box;
    for (int corner = 0; corner < 8; ++corner)
        box.positions.push_back(
            Vector3{corner & 1 ? 1.0f : -1.0f, corner & 2 ? 1.0f : -1.0f, corner & 4 ? 1.0f : -1.0f} *
            halfSize);
    for (const auto& [a, b, c, d] : std::initializer_list<numeric::sda::Vector<4, int>>{
             {0, 4, 6, 2}, {1, 3, 7, 5}, {0, 1, 5, 4}, {2, 6, 7, 3}, {0, 2, 3, 1}, {4, 5, 7, 6}})
    {
        box.triangles.push_back({a, b, c});
        box.triangles.push_back({a, c, d});
    }
    return box;
}

std::vector<Vector3> PositionsOf(const Shape& shape)
{
    std::vector<Vector3> positions(shape.GetVerticesNum());
    shape.GetPositions(positions);
    return positions;
}

TEST(Solver, DrapesClothOverABoxOfTwelveTriangles)
{
    const auto solver = CreateSolver();
    const Mesh box = MakeBox({10, 5, 10});
    solver->AddBody(box.positions, box.triangles);
    const Mesh sheet = MakeSheet(16, 16, 8);
    const Cloth& cloth = solver->AddCloth(sheet.positions, sheet.triangles);
    for (int step = 0; step < 60; ++step)
        solver->Step(0.01f);
    for (const Vector3& position : PositionsOf(cloth))
        EXPECT_NEAR(position.y, 5.4f, 0.3f);
}

} // namespace

} // namespace orvan::physics::solver
