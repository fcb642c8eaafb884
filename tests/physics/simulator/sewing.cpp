// A shirt that is sewn while it is simulated.

#include "physics/tailor/draping.hpp"
#include "physics/tailor/tailoring.hpp"
#include "samples/studio/figure.hpp"
#include "tests/physics/simulator/module.hpp"
#include "tests/physics/tailor/shirt.hpp"

namespace orvan::physics
{

TEST(Sewing, HandsEachStageToTheSimulation)
{
    Shirt shirt = MakeShirt(4);
    TagTree& garment = shirt.garment;
    TailorGarment(garment);
    ArrangeShirt(shirt);
    const std::uint32_t stagesNum = PrepareDrapingStages(garment);

    const studio::Figure figure = studio::MakeFigure();
    TagTree shapes;
    TagTree& body = MergeAssign(shapes, "Mannequin", "Guided");
    Store(body, kPositions, figure.positions);
    Store(body, geometry::kTriangles, figure.triangles);
    Merge(shapes, Dotted("Garments.1"), std::as_const(garment));
    MergeAssign(shapes, Dotted("Garments.1"), "Cloth");

    testing::LogCapture log(rt::diag::log::Severity::Info);
    Module module(log);
    module.Host();
    module.Start(shapes);
    auto& cloth = module.Get<ClothBody>("Garments.1");
    module.scene->SetParameters(Tree("Gravity, Wind{Drag=20}"));
    for (std::uint32_t stage = 0; stage < stagesNum; ++stage)
    {
        // What a stage changes also says which parts are to be sent.
        TagTree changes;
        ApplyDrapingStage(garment, stage, changes);
        cloth.UpdateMesh(garment, changes);
        module.Advance(30);
    }
    module.scene->SetParameters(Tree("Gravity{y=-981}, Wind{Drag=0.2}"));
    module.Advance(100);
    EXPECT_EQ(module.errors, std::vector<std::string>());

    const std::vector<Vector3> positions = PositionsOf(cloth);
    const auto& lengths = Fetch(garment, geometry::kEdgesLengths);
    const auto& triangles = Fetch(garment, geometry::kTriangles);
    for (std::size_t triangle = 0; triangle < triangles.size(); ++triangle)
    {
        const float length = Length(positions[triangles[triangle].y] - positions[triangles[triangle].x]);
        ASSERT_LT(length, 1.3f * lengths[3 * triangle]) << "torn at " << triangle;
    }
    EXPECT_NEAR(std::ranges::max(positions, {}, &Vector3::y).y, 148, 5) << "it hangs from the shoulders";
}

} // namespace orvan::physics
