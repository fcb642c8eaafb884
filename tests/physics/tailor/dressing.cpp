// The whole way of a garment, from its flat patterns to a figure that wears it.

#include "numeric/geometry/schema.hpp"
#include "physics/solver/solver.hpp"
#include "physics/tailor/arrangement.hpp"
#include "physics/tailor/draping.hpp"
#include "physics/tailor/tailoring.hpp"
#include "samples/studio/figure.hpp"
#include "tests/physics/tailor/shirt.hpp"

#include <gtest/gtest.h>

namespace orvan::physics
{

namespace
{

using namespace numeric;
using namespace numeric::geometry;

/// What the longest, compared with its length at rest, of all sides of a garment's triangles is.
float MeasureStretch(const TagTree& garment)
{
    // Positions are shared by the triangles, while lengths are stored per triangle, three in a
    // row. A result of 1 means that no side is longer than at rest; a garment without triangles
    // gives 0.
    const auto& positions = Fetch(garment, kPositions);
    const auto& lengths = Fetch(garment, kEdgesLengths);
    const auto& triangles = Fetch(garment, kTriangles);
    float most = 0;
    for (std::size_t triangle = 0; triangle < triangles.size(); ++triangle)
    {
        const auto& [a, b, c] = triangles[triangle];
        const float* const atRest = &lengths[3 * triangle];
        // The order of the sides, ab, bc, ca, has to be that of the stored lengths, or a diagonal
        // would be compared with a short side.
        most = std::max({most, Length(positions[b] - positions[a]) / atRest[0],
                         Length(positions[c] - positions[b]) / atRest[1],
                         Length(positions[a] - positions[c]) / atRest[2]});
    }
    return most;
}

} // namespace

TEST(Dressing, DrapesAShirtInStagesAndHandsItsPlaceToAFinerOne)
{
    constexpr float kMostStretch = 1.15f;
    // Where a finer garment is laid, nothing has drawn it smooth yet.
    constexpr float kMostStretchWhereLaid = 1.3f;
    Shirt shirt = MakeShirt(3);
    TagTree& garment = shirt.garment;
    // The order matters: the garment is tailored first, then arranged, and only then prepared for
    // its stages, since the cloth below starts from these positions.
    TailorGarment(garment);
    ArrangeShirt(shirt);
    const std::uint32_t stagesNum = PrepareDrapingStages(garment);
    EXPECT_EQ(stagesNum, 3u);

    const studio::Figure figure = studio::MakeFigure();
    const auto solver = solver::CreateSolver();
    solver->AddCollider(figure.positions, figure.triangles);
    // A reference into the garment: what the solver writes here is what the measurements and the
    // finer garment read later.
    auto& positions = Fetch(garment, kPositions);
    solver::Cloth& cloth = solver->AddCloth(positions, Fetch(garment, kTriangles));
    const solver::Parameters parameters;
    // Until the last stage is through, there is no gravity and more drag. The default parameters
    // come back before the garment is left to hang.
    solver::Parameters sewing = parameters;
    sewing.gravity = {};
    sewing.drag = 20;
    solver->SetParameters(sewing);
    const auto simulate = [&](int stepsNum)
    {
        for (int step = 0; step < stepsNum; ++step)
            solver->Step(0.01f);
        // The positions are copied back once after all steps, not after each one.
        cloth.GetPositions(positions);
    };
    for (std::uint32_t stage = 0; stage < stagesNum; ++stage)
    {
        TagTree changes;
        EXPECT_EQ(ApplyDrapingStage(garment, stage, changes), stage + 1 == stagesNum);
        EXPECT_NE(Find(changes, kEdgesLengths), nullptr);
        // A stage only changes the garment, so the cloth has to be given the new lengths before
        // the next steps.
        cloth.SetEdgeLengths(Fetch(garment, kEdgesLengths));
        simulate(30);
    }
    solver->SetParameters(parameters);
    simulate(100);
    EXPECT_LT(MeasureStretch(garment), kMostStretch);
    // It hangs from the shoulders.
    const auto [lowest, highest] = std::ranges::minmax(positions, {}, &Vector3::y);
    EXPECT_NEAR(lowest.y, 78, 5);
    EXPECT_NEAR(highest.y, 148, 5);

    Shirt finer = MakeShirt(1.5f);
    TailorGarment(finer.garment);
    // The finer garment takes its place from the draped positions, so this has to follow the
    // simulation.
    ArrangePatterns(finer.sketch, finer.garment, shirt.sketch, garment);
    // Halving the number given to MakeShirt from 3 to 1.5 has to yield more than three times the
    // vertices.
    EXPECT_GT(Fetch(finer.garment, kPositions).size(), 3 * positions.size());
    EXPECT_LT(MeasureStretch(finer.garment), kMostStretchWhereLaid);
}

} // namespace orvan::physics
