#include "physics/solver/solver.hpp"

#include "tests/physics/meshes.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace orvan::physics::solver
{

namespace
{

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
