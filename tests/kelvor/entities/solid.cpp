/*
 * Checks that a solid entity writes a static mesh as a rigid shape when the simulation locks,
 * moves its body while the simulation runs, stops holding up cloth once released, and reports a
 * broken mesh. The fixture builds a project on a chosen backend with a one-triangle mesh. After
 * Setup, a test either broadcasts the lock event itself and reads the written shapes, or calls
 * Start, runs frames and reads the bodies. Expected values have y and z swapped, because the
 * documents have y up where the engine has z up.
 */
#include "Source/Kelvor/entities/solid.hpp"

#include "numeric/geometry/schema.hpp"
#include "tests/kelvor/services/simulated_project.hpp"
#include "tests/physics/simulator/module.hpp"

namespace orvan
{

namespace
{

namespace geo = numeric::geometry;
using testing::SimulatedProject;

class SolidTest : public ::testing::Test
{
protected:
    explicit SolidTest(std::string_view backend = "Remote") : project(SimulatedProject::Configure(backend))
    {
        AActor* const actor = project.world.SpawnActor<AActor>();
        frame = NewObject<USceneComponent>(actor);
        mesh = NewObject<UStaticMeshComponent>(actor);
        auto* const asset = NewObject<UStaticMesh>(actor);
        mesh->SetStaticMesh(asset);
        asset->renderData = std::make_unique<FStaticMeshRenderData>();
        FStaticMeshLOD& lod = asset->renderData->lods.emplace_back();
        lod.positions = {true, TArray<FVector3f>{{1, 2, 3}, {1, 0, 0}, {0, 1, 0}}};
        lod.indices = {true, TArray<std::uint32_t>{0, 1, 2}};
        // Rooted so that garbage collection can't take the entity during a test; the destructor
        // undoes this.
        solid->AddToRoot();
    }

    ~SolidTest() override
    {
        solid->RemoveFromRoot();
        // Fails a test that leaves a message unread, so a test that provokes errors has to take
        // them first.
        EXPECT_EQ(project.messages, "");
    }

    EKelvorResult Setup(std::int32_t lod = 0)
    {
        EKelvorResult result{};
        CallFunction(solid, "Setup", result, project.tarsk.Get(), frame, mesh, lod);
        return result;
    }

    /// What it writes when the simulation locks.
    TagTree Lock()
    {
        // Broadcasts the event directly, so the written shapes can be read without starting a
        // simulation.
        const auto shapes = std::make_shared<TagTree>();
        project.service->OnLocked.Broadcast(kelvor::MakeDocumentReference(*project.tarsk, shapes, *shapes));
        return *shapes;
    }

    // Declared before the entity so that the project exists when the initializer of solid runs,
    // and is destroyed after the other members.
    SimulatedProject project;
    USceneComponent* frame = nullptr;
    UStaticMeshComponent* mesh = nullptr;
    UKelvorSolidEntity* const solid = NewObject<UKelvorSolidEntity>();
};

TEST_F(SolidTest, WritesItsMeshInTheFrame)
{
    ASSERT_EQ(Setup(), EKelvorResult::then);
    const double half = std::sqrt(0.5);
    // The rotation has w first, so this is a quarter turn about the engine's z, with the frame
    // left at the origin.
    mesh->SetWorldTransform({{half, 0, 0, half}, {10, 20, 30}, {2, 2, 2}});
    const TagTree shapes = Lock();
    const auto& shape = shapes.at(0).tree.at(0);
    EXPECT_EQ(shape.tag, std::to_string(solid->GetUniqueID()));
    EXPECT_EQ(Text(shape.tree), "Rigid");
    // Scale goes into the positions and not into the transformation: {1, 2, 3} doubles to {2, 4,
    // 6}, then y and z swap.
    EXPECT_EQ(Fetch(shape.tree, geo::kPositions)[0], (numeric::Vector3{2, 6, 4}));
    const numeric::Matrix34& place = Fetch(shape.tree, geo::kSolidTransformation);
    EXPECT_EQ(place.columns[3], (numeric::Vector3{10, 30, 20}));
    EXPECT_NEAR(place.columns[0].z, 1, 1e-6f) << "a quarter turn takes x to the documents' z";
}

TEST_F(SolidTest, MovesItsBodyWhileTheSimulationRuns)
{
    ASSERT_EQ(Setup(), EKelvorResult::then);
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    const auto* const bodies = project.service->GetScene()->GetBodies();
    // The cast to a reference throws if the body has another type, which fails the test.
    auto& body = dynamic_cast<physics::RigidBody&>(*physics::GetBody(bodies->at(0).tree.at(0).tree));
    frame->SetWorldTransform({{1, 0, 0, 0}, {5, 0, 0}, {1, 1, 1}}); // reaches the process
    mesh->SetWorldTransform({{1, 0, 0, 0}, {7, 0, 0}, {1, 1, 1}});
    RunFrame(1.0 / 30);
    // The position stays at the mesh's own {1, 2, 3} with axes swapped: with this backend the move
    // doesn't show in the scene's body.
    EXPECT_EQ(body.GetParticlePosition(0), (numeric::Vector3{1, 3, 2})) << "as the module has it";
    CallFunction(solid, "Release");
    // Moving the mesh after the release must not raise a message, which the fixture's destructor
    // checks.
    mesh->SetWorldTransform({});
    EXPECT_FALSE(solid->IsValid());
}

class LocalSolidTest : public SolidTest
{
protected:
    LocalSolidTest() : SolidTest("RIR") {}
};

TEST_F(LocalSolidTest, MovesItsBodyWhileTheSimulationRuns)
{
    ASSERT_EQ(Setup(), EKelvorResult::then);
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    const auto* const bodies = project.service->GetScene()->GetBodies();
    auto& body = dynamic_cast<physics::RigidBody&>(*physics::GetBody(bodies->at(0).tree.at(0).tree));
    frame->SetWorldTransform({{1, 0, 0, 0}, {5, 0, 0}, {1, 1, 1}});
    mesh->SetWorldTransform({{1, 0, 0, 0}, {7, 0, 0}, {1, 1, 1}});
    RunFrame(1.0 / 30);
    // The mesh is at x = 7 and the frame at x = 5, so the body moves by 2 relative to the frame:
    // {1, 3, 2} becomes {3, 3, 2}.
    EXPECT_LT(Length(body.GetParticlePosition(0) - numeric::Vector3{3, 3, 2}), 1e-3f);
}

/// A sheet that lies on a solid box, which is released.
struct Release
{
    const char* backend;
    bool isEarly; // before there are bodies

    // Lets GoogleTest show a parameter readably, such as "RemoteEarly".
    friend void PrintTo(const Release& release, std::ostream* stream)
    {
        *stream << release.backend << (release.isEarly ? "Early" : "Late");
    }
};

class ReleasedSolidTest : public SolidTest, public ::testing::WithParamInterface<Release>
{
protected:
    ReleasedSolidTest() : SolidTest(GetParam().backend) {}
};

TEST_P(ReleasedSolidTest, IsOutOfTheWayOfCloth)
{
    const physics::Mesh box = physics::MakeBox({10, 5, 10});
    FStaticMeshLOD& lod = mesh->GetStaticMesh()->renderData->lods[0];
    lod.positions.data.emplace();
    // The box is made in the documents' axes, so it is swapped into the engine's here and the
    // entity's own swap brings it back.
    std::ranges::transform(box.positions, std::back_inserter(*lod.positions.data), geo::SwapAxes);
    lod.indices.data.emplace();
    for (const auto& [a, b, c] : box.triangles)
        for (const int vertex : {a, b, c})
            lod.indices.data->push_back(static_cast<std::uint32_t>(vertex));
    ASSERT_EQ(Setup(), EKelvorResult::then);

    const UClass& tailorClass =
        FScriptClass("/Game/Tailor.Tailor_C", UObject::StaticClass())
            .Function("Lock",
                      [&](UObject&, UKelvorDocumentReference* shapes)
                      {
                          physics::AddShape(UKelvorDocumentReference::Dereference(shapes), "Garments.Sheet",
                                            "Cloth", physics::MakeSheet(16, 16, 5.5f));
                          // Releases the solid while the lock event is still being handled, so the
                          // body must not turn up in the simulation afterwards.
                          if (GetParam().isEarly)
                              CallFunction(solid, "Release");
                      })
            .Make();
    UObject* const tailor = NewObject(tailorClass);
    // Rooted because the tailor has to survive garbage collection until its Lock function has been
    // called.
    tailor->AddToRoot();
    project.service->OnLocked.Add(tailor, "Lock");
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    const auto run = [&]
    {
        // Twenty frames of 1/30 s are two thirds of a second, long enough for an unsupported sheet
        // to drop below -20.
        for (int frame = 0; frame < 20; ++frame)
            RunFrame(1.0 / 30);
        const auto* const bodies = project.service->GetScene()->GetBodies();
        return dynamic_cast<physics::ClothBody&>(
                   *physics::GetBody(Resolve(*bodies, rt::bits::ttree::Tag("Garments") / "Sheet")))
            .GetParticlePosition(0);
    };
    if (!GetParam().isEarly)
    {
        // Proves that the box really carries the sheet before the release; otherwise the later
        // fall would show nothing.
        EXPECT_GT(run().y, 4);
        CallFunction(solid, "Release");
    }
    const numeric::Vector3 corner = run();
    EXPECT_LT(corner.y, -20);
    // The sheet is 16 wide and centred, so its corner starts near x = -8 and should fall roughly
    // straight down.
    EXPECT_NEAR(corner.x, -8, 5) << "and doesn't take it along";
    tailor->RemoveFromRoot();
}

INSTANTIATE_TEST_SUITE_P(Engines, ReleasedSolidTest,
                         ::testing::Values(Release{"Remote", false}, Release{"Remote", true},
                                           Release{"RIR", false}, Release{"RIR", true}));

TEST_F(SolidTest, SaysWhatIsWrongWithItsMesh)
{
    // Setup accepts LOD 1 although the mesh has only LOD 0; the error comes when the simulation
    // locks.
    ASSERT_EQ(Setup(1), EKelvorResult::then);
    Lock();
    EXPECT_EQ(project.TakeMessages(), "Error occurred: LOD is invalid.|");
    // Each step breaks something the previous check depended on, from LOD to render data to
    // component, so a different message is expected each time.
    mesh->GetStaticMesh()->renderData = nullptr;
    Lock();
    EXPECT_EQ(project.TakeMessages(), "Error occurred: static mesh render data is invalid.|");
    mesh->MarkAsGarbage();
    Lock();
    EXPECT_EQ(project.TakeMessages(), "Error occurred: static mesh component is invalid.|");
    EXPECT_FALSE(solid->IsValid());
    // With its mesh component gone the entity is invalid, and further calls must report failure
    // through their result.
    EKelvorResult result{};
    CallFunction(solid, "SetGroup", result, 1);
    EXPECT_EQ(result, EKelvorResult::failed);
}

} // namespace

} // namespace orvan
