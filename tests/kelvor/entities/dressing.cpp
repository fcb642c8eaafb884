// A character walks in a garment, driven as scripts drive it.

#include "Source/Kelvor/entities/character.hpp"
#include "Source/Kelvor/services/numeric.hpp"
#include "numeric/geometry/schema.hpp"
#include "physics/tailor/draping.hpp"
#include "physics/tailor/tailoring.hpp"
#include "runtime/model/data/serializer.hpp"
#include "samples/studio/mannequin.hpp"
#include "tests/kelvor/services/simulated_project.hpp"
#include "tests/physics/tailor/shirt.hpp"

namespace orvan
{

namespace
{

using testing::SimulatedProject;

class DressingTest : public ::testing::Test
{
protected:
    DressingTest()
    {
        physics::Shirt shirt = physics::MakeShirt(4);
        physics::TailorGarment(shirt.garment);
        physics::ArrangeShirt(shirt);
        physics::GatherComponentsPositions(shirt.garment);
        rt::SaveDocument(project.folder / "mesh0.tbn", shirt.garment);

        AActor* const actor = project.world.SpawnActor<AActor>();
        component = NewObject<USkeletalMeshComponent>(actor);
        component->skeletalMesh = studio::MakeSkeletalMesh(studio::MakeFigure());
        component->SetBoneTransforms(studio::MakePose(0));
        component->RegisterComponent();
        character->AddToRoot();
        garment->AddToRoot();
        EKelvorResult result{};
        CallFunction(character, "Setup", result, project.tarsk.Get(), component);
        EXPECT_EQ(result, EKelvorResult::then) << project.messages;
        CallFunction(garment, "Setup", result, project.tarsk.Get(), FPaths::projectUserDir);
        EXPECT_EQ(result, EKelvorResult::then) << project.messages;
    }

    ~DressingTest() override
    {
        character->RemoveFromRoot();
        garment->RemoveFromRoot();
        EXPECT_EQ(project.messages, "");
    }

    void Run(int frames, float speed = 0)
    {
        for (int frame = 0; frame < frames; ++frame)
        {
            time += speed / 30;
            component->SetBoneTransforms(studio::MakePose(time));
            RunFrame(1.0 / 30);
        }
    }

    /// Where the garment hangs, in the editor's axes.
    FBoxSphereBounds Yield()
    {
        EKelvorResult result{};
        UKelvorDocumentReference* mesh = nullptr;
        TArray<UKelvorNumericGeometry*> geometries, boundaries;
        CallFunction(garment, "Yield", result, mesh, geometries, boundaries);
        EXPECT_EQ(result, EKelvorResult::then) << project.messages;
        EXPECT_EQ(geometries.size(), 4u);
        EXPECT_TRUE(kelvor::AreValidGeometries(geometries));
        FBoxSphereBounds bounds;
        UKelvorNumericService::Bounds(bounds, geometries, false);
        return bounds;
    }

    SimulatedProject project;
    USkeletalMeshComponent* component = nullptr;
    UKelvorSkeletalCharacterEntity* const character = NewObject<UKelvorSkeletalCharacterEntity>();
    UKelvorGarmentEntity* const garment = NewObject<UKelvorGarmentEntity>();
    float time = 0;
};

TEST_F(DressingTest, WalksInAShirt)
{
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    Run(60);
    EXPECT_NEAR(Yield().origin.z, 113, 6) << "on the shoulders";
    Run(60, 1);
    const FBoxSphereBounds bounds = Yield();
    EXPECT_NEAR(bounds.origin.z, 113, 8);
    EXPECT_GT(bounds.origin.y, 100) << "two seconds ahead";
}

} // namespace

} // namespace orvan
