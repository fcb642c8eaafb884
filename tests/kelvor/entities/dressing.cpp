// A character walks in a garment, driven as scripts drive it.

#include "Source/Kelvor/entities/character.hpp"
#include "Source/Kelvor/services/geometry_cache_composer.hpp"
#include "Source/Kelvor/services/messaging.hpp"
#include "Source/Kelvor/services/numeric.hpp"
#include "numeric/geometry/schema.hpp"
#include "physics/common/vector_tree.hpp"
#include "physics/engine/scene.hpp"
#include "physics/tailor/draping.hpp"
#include "physics/tailor/fasteners.hpp"
#include "physics/tailor/tailoring.hpp"
#include "runtime/model/data/serializer.hpp"
#include "samples/studio/mannequin.hpp"
#include "tests/kelvor/services/simulated_project.hpp"
#include "tests/physics/tailor/shirt.hpp"
#include "tests/support/tree.hpp"

#include <boost/filesystem/operations.hpp>
#include <gmock/gmock.h>

namespace orvan
{

namespace
{

using testing::SimulatedProject;

/// Of the second grade, compared with the first one.
constexpr float kLargerSize = 1.08f;

// Puts a garment on a figure the way scripts do: the constructor writes the shirt to disk, and
// both entities are set up by calling their functions by name. The destructor expects that no
// message is left, so a test that provokes an error has to take it with TakeMessages.
class DressingTest : public ::testing::Test
{
protected:
    explicit DressingTest(std::string_view configuration = SimulatedProject::kSimulation)
        : project(configuration)
    {
        physics::Shirt shirt = physics::MakeShirt(4);
        physics::TailorGarment(shirt.garment);
        physics::ArrangeShirt(shirt);
        physics::GatherComponentsPositions(shirt.garment);
        rt::SaveDocument(project.folder / "mesh0.tbn", shirt.garment);
        // The first file is already written, so the two grades differ in nothing but the lengths
        // that their edges should have, which are 8 % longer in the second.
        for (float& length : Fetch(shirt.garment, numeric::geometry::kEdgesLengths))
            length *= kLargerSize;
        rt::SaveDocument(project.folder / "mesh1.tbn", shirt.garment);

        component = AddFigure();
        // Only plain pointers of the fixture refer to the entities, so they are rooted to survive
        // garbage collections until the destructor lets them go.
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
        // LeavesNothingBehind sets both pointers to null after it has given the entities up.
        if (character)
            character->RemoveFromRoot();
        if (garment)
            garment->RemoveFromRoot();
        EXPECT_EQ(project.messages, "");
    }

    USkeletalMeshComponent* AddFigure()
    {
        auto* const figure = NewObject<USkeletalMeshComponent>(project.world.SpawnActor<AActor>());
        figure->skeletalMesh = studio::MakeSkeletalMesh(studio::MakeFigure());
        figure->SetBoneTransforms(studio::MakePose(0));
        figure->RegisterComponent();
        return figure;
    }

    // Plays frames of 1/30 second, while speed scales the clock of the walk alone. At 0 the figure
    // stands and the garment can settle; at 1, 30 frames are one second of walking; Run(1, 30)
    // makes the figure go a whole second's way in a single frame.
    void Run(int frames, float speed = 0)
    {
        for (int frame = 0; frame < frames; ++frame)
        {
            time += speed / 30;
            TArray<FTransform> pose = studio::MakePose(time);
            // All bones get the same transform, which moves and turns the figure as a whole.
            for (FTransform& bone : pose)
                bone = place * bone;
            component->SetBoneTransforms(pose);
            RunFrame(1.0 / 30);
        }
    }

    /// Where the garment hangs, in the editor's axes.
    FBoxSphereBounds Yield()
    {
        // Expects the four patterns of the shirt, so tests that change their number or provoke an
        // error here call "Yield" themselves. The bounds are those of all patterns together.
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
    UKelvorSkeletalCharacterEntity* character = NewObject<UKelvorSkeletalCharacterEntity>();
    UKelvorGarmentEntity* garment = NewObject<UKelvorGarmentEntity>();
    // Position in the walk in seconds. Run advances it, and tests set it to make the pose jump.
    float time = 0;
    FTransform place; // where it walks
};

TEST_F(DressingTest, WalksInAShirt)
{
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    // Two seconds without walking let the shirt settle, so that the bounds after it can serve as a
    // reference.
    Run(60);
    const FBoxSphereBounds standing = Yield();
    EXPECT_NEAR(standing.origin.z, 113, 6) << "on the shoulders";
    Run(200, 1);
    const FBoxSphereBounds walking = Yield();
    EXPECT_NEAR(walking.origin.z, 113, 8);
    // The figure walks along y, so the middle of the shirt has to stay near the first bone there.
    EXPECT_NEAR(walking.origin.y, character->GetMasterPose()->GetBoneTransforms()[0].translation.y, 20);

    EKelvorResult result{};
    CallFunction(garment, "Grade", result, 1.f);
    EXPECT_EQ(result, EKelvorResult::then);
    Run(60);
    EXPECT_GT(Yield().boxExtent.z, standing.boxExtent.z) << "a larger size hangs lower";
    // There are two files, so grades go from 0 to 1, and 1.5 is beyond the last one.
    CallFunction(garment, "Grade", result, 1.5f);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: index is out of range.|");

    // Sends a ray from a point beside the shirt towards its middle. From (0, 100, 0) it starts 100
    // in front and points to (0, -100, 0). The frame after it lets the simulation take the grip
    // before it is asked about.
    const auto isPicked = [&](const FVector& from)
    {
        UKelvorSimulationEntity* entity = nullptr;
        const FVector chest = Yield().origin;
        CallFunction(project.service, "AcquireGrip", result, entity, chest + from, from * -1.0);
        Run(1);
        return CallFunction<bool>(project.service, "Gripped");
    };
    EXPECT_TRUE(isPicked({0, 100, 0}));
    const float wide = static_cast<float>(Yield().boxExtent.y);
    // The target lies 60 in front of the middle, so the held spot is pulled away from the rest and
    // the bounds grow along y.
    CallFunction(project.service, "DragGripByPosition", result, Yield().origin + FVector{0, 60, 0});
    Run(20);
    EXPECT_GT(Yield().boxExtent.y, wide + 5) << "drawn forward";

    EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
    // The garment must yield its shape while nothing is simulated, too. The next start goes on
    // from that shape.
    Yield();
    EXPECT_EQ(project.Call("Start"), EKelvorResult::then) << "again, as it was left";
    Run(30);
    EXPECT_NEAR(Yield().origin.z, 113, 12);
}

TEST_F(DressingTest, LeavesNothingBehind)
{
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    Run(2);
    Yield();
    // Weak pointers don't keep the entities alive, so they show whether something else still does
    // once the roots are removed.
    const TWeakObjectPtr<UKelvorGarmentEntity> weakGarment = garment;
    const TWeakObjectPtr<UKelvorSkeletalCharacterEntity> weakCharacter = character;
    garment->RemoveFromRoot();
    character->RemoveFromRoot();
    CollectGarbage(); // while the simulation has their bodies
    EXPECT_EQ(weakGarment.GetEvenIfDying(), nullptr);
    EXPECT_EQ(weakCharacter.GetEvenIfDying(), nullptr);
    // The objects are gone, and the fixture's destructor may not touch them.
    garment = nullptr;
    character = nullptr;
    // The simulation has to go on, and stop, without the entities whose bodies it was given.
    RunFrame(1.0 / 30);
    EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
}

TEST_F(DressingTest, SnapsAndFollowsTheBody)
{
    EKelvorResult result{};
    // Nothing is simulated in this test. Snap notes where the garment is on the body, and Resnap
    // alone moves it after the pose has jumped by three seconds.
    CallFunction(character, "Snap", result, garment);
    ASSERT_EQ(result, EKelvorResult::then) << project.messages;
    const FBoxSphereBounds standing = Yield();
    component->SetBoneTransforms(studio::MakePose(3));
    RunFrame(1.0 / 30);
    CallFunction(character, "Resnap", result, garment, false, false);
    ASSERT_EQ(result, EKelvorResult::then) << project.messages;
    const double way = studio::MakePose(3)[0].translation.y;
    EXPECT_NEAR(Yield().origin.y, standing.origin.y + way, 12);
    // Its places are looked for again where it is. The figure has no texture to find them by.
    CallFunction(character, "Resnap", result, garment, false, true);
    ASSERT_EQ(result, EKelvorResult::then) << project.messages;
    EXPECT_NEAR(Yield().origin.y, standing.origin.y + way, 12);

    // The cast gives the null argument the type of an entity pointer.
    CallFunction(character, "Snap", result, static_cast<UKelvorGarmentEntity*>(nullptr));
    EXPECT_EQ(project.TakeMessages(), "Error occurred: garment entity is invalid.|");
}

/// A triangle that stands on one bone, with a texture.
USkeletalMesh* MakeFlag()
{
    auto* const mesh = NewObject<USkeletalMesh>();
    mesh->bones = {{FName("Bone", 1), -1, {}}};
    FSkeletalMeshLOD& lod = mesh->lods.emplace_back();
    lod.positions = {{0, 0, 0}, {1, 0, 0}, {0, 0, 1}};
    lod.normals = {{0, 1, 0}, {0, 1, 0}, {0, 1, 0}};
    lod.uvs = {{0, 0}, {1, 0}, {0, 1}};
    lod.boneIndices.resize(3);
    // Each vertex hangs on bone 0 with its full weight, so the triangle moves exactly as that bone
    // does.
    lod.boneWeights.resize(3, {1, 0, 0, 0});
    lod.triangles = {{0, 1, 2}};
    return mesh;
}

TEST_F(DressingTest, WearsAnotherBodyWhenItsMeshIsExchanged)
{
    EKelvorResult result{};
    UKelvorDocumentReference* mesh = nullptr;
    TArray<UKelvorNumericGeometry*> geometries;
    const auto yield = [&](const FTransform& transform) -> const UKelvorNumericGeometry&
    {
        CallFunction(character, "Yield", result, mesh, geometries, transform);
        EXPECT_EQ(result, EKelvorResult::then) << project.messages;
        return *geometries.at(0);
    };
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    component->skeletalMesh = MakeFlag();
    component->SetBoneTransforms({{.translation = {5, 0, 0}}});
    RunFrame(1.0 / 30);
    EXPECT_THAT(project.TakeMessages(),
                ::testing::StartsWith("Error occurred: simulated body has another topology. ("));
    // The three corners of the flag, moved by the bone's 5 along x. The character yields the new
    // mesh, even though the simulation has refused it as a body.
    EXPECT_EQ(yield({}).vertices, (TArray<float>{5, 0, 0, 6, 0, 0, 5, 0, 1}));
    // Rotations are written with w first, so w = 0 and z = 1 are the half turn. It takes x = 5 to
    // -5, the normal from +y to -y, and the tangent from +x to -x.
    const UKelvorNumericGeometry& turned = yield({{0, 0, 0, 1}, {}, {1, 1, 1}}); // half a turn about z
    EXPECT_NEAR(turned.vertices[0], -5, 1e-6);
    EXPECT_NEAR(turned.normals[1], -1, 1e-6);
    EXPECT_NEAR(turned.tangents[0], -1, 1e-6);

    component->skeletalMesh = nullptr;
    component->SetBoneTransforms({{.translation = {7, 0, 0}}});
    RunFrame(1.0 / 30);
    // Without a mesh there is nothing to pose, so the vertices stay at 5 and don't follow the bone
    // to 7.
    EXPECT_EQ(yield({}).vertices[0], 5) << "as it was last";
    EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
}

/// What editors do with characters while a garment is simulated, in either engine.
class EditingTest : public DressingTest, public ::testing::WithParamInterface<const char*>
{
protected:
    EditingTest() : DressingTest(Configure(GetParam())) {}

    // Puts one more setting directly behind the opening brace of the simulation parameters. The
    // configuration must contain that text, for its position decides where the setting goes. The
    // limit of half a second is short enough for ChangesWhatIsAtRest to find the scene suspended
    // after two seconds.
    static std::string Configure(const std::string& backend)
    {
        std::string configuration = SimulatedProject::Configure(backend);
        const std::string_view parameters = "SimulationParameters: {";
        return configuration.insert(configuration.find(parameters) + parameters.size(),
                                    "SuspensionTimeLimit: 0.5, ");
    }

    /// How far the garment is behind a figure after some steps of its way.
    double MeasureDistance(const USkeletalMeshComponent& figure)
    {
        // Measured along y only, the direction of the walk, from the middle of the garment to the
        // figure's first bone.
        return std::abs(Yield().origin.y - figure.GetBoneTransforms()[0].translation.y);
    }

    /// How long an edge of the garment is against what it should be.
    float MeasureLongestEdge()
    {
        // Yielding first brings the positions in the document up to date.
        Yield();
        const TagTree& document = *garment->GetDocument();
        const auto& positions = Fetch(document, numeric::geometry::kPositions);
        // The lengths are stored three to a triangle, in the order ab, bc, ca, so the pointer
        // moves on by one with each edge. A result of 1 means that no edge is longer than it
        // should be, and 1.5 that one is stretched by half.
        const float* length = Fetch(document, numeric::geometry::kEdgesLengths).data();
        float longest = 0;
        for (const auto& [a, b, c] : Fetch(document, numeric::geometry::kTriangles))
            for (const auto& [start, end] : {numeric::Edge{a, b}, numeric::Edge{b, c}, numeric::Edge{c, a}})
                longest = std::max(longest, Length(positions[end] - positions[start]) / *length++);
        return longest;
    }

    /// Of all garments, in documents' axes.
    numeric::Vector3 MeasureMiddle()
    {
        UKelvorDocument* statistics = nullptr;
        for (int frame = 0; frame < 2; ++frame) // the first one asks for it
        {
            EKelvorResult result{};
            CallFunction(project.service, "YieldSummaryStatistics", result, statistics, true, false, false,
                         false, false);
            EXPECT_EQ(result, EKelvorResult::then) << project.messages;
            Run(1);
        }
        return physics::ReadVectorTree(
            Resolve(UKelvorDocumentReference::Dereference(statistics), "Position"));
    }
};

TEST_P(EditingTest, KeepsTheGarmentOnItsWearer)
{
    // A garment within this distance of a figure counts as worn by it. One that is left behind
    // must be at least twice as far away.
    constexpr double kWorn = 15;
    // The shape that is written last is the one that is simulated.
    USkeletalMeshComponent* const otherFigure = AddFigure();
    auto* const other = NewObject<UKelvorSkeletalCharacterEntity>();
    other->AddToRoot();
    EKelvorResult result{};
    CallFunction(other, "Setup", result, project.tarsk.Get(), otherFigure);
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    Run(30, 1);
    // Run moves only the first figure, while the other one stands still. The shirt stays with the
    // one that stands, since its shape was written last.
    EXPECT_GT(MeasureDistance(*component), 2 * kWorn);
    EXPECT_LT(MeasureDistance(*otherFigure), kWorn);
    EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);

    otherFigure->DestroyComponent();
    // Sets the clock and the pose back together. Otherwise the figure would start a second's way
    // from the garment, which had stayed behind.
    component->SetBoneTransforms(studio::MakePose(time = 0));
    Run(1);
    // The other entity has lost its figure. That is reported, but may not keep the simulation from
    // starting with the remaining one.
    EXPECT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    EXPECT_EQ(project.TakeMessages(), "Error occurred: skeletal mesh is invalid.|");
    Run(30, 1);
    EXPECT_LT(MeasureDistance(*component), kWorn);

    // A different object with the same topology. It must be accepted without a message, unlike the
    // triangle further down.
    component->skeletalMesh = studio::MakeSkeletalMesh(studio::MakeFigure());
    Run(30, 1);
    EXPECT_LT(MeasureDistance(*component), kWorn) << "with an identical mesh";
    USkeletalMesh* const figure = std::exchange(component->skeletalMesh, MakeFlag());
    Run(2);
    EXPECT_THAT(project.TakeMessages(),
                ::testing::StartsWith("Error occurred: simulated body has another topology. ("));
    component->skeletalMesh = nullptr;
    Run(2);
    component->skeletalMesh = figure;
    Run(30, 1);
    EXPECT_LT(MeasureDistance(*component), kWorn) << "with its own again";
    component->skeletalMesh = nullptr;
    Run(2);
    // One message in all since the last one was taken, although the mesh was missing twice, for
    // two frames each time.
    EXPECT_EQ(project.TakeMessages(), "Error occurred: skeletal mesh is invalid.|") << "once";
    component->skeletalMesh = figure;

    Run(2, 1);
    // Read before the stop, to be compared exactly: stopping has to store the very last state of
    // the particles in the document.
    const numeric::Vector3 last =
        dynamic_cast<physics::ClothBody&>(*garment->GetBody()).GetParticlePosition(0);
    EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
    EXPECT_EQ(Fetch(*garment->GetDocument(), numeric::geometry::kPositions)[0], last);
    other->RemoveFromRoot();
}

TEST_P(EditingTest, ChangesWhatIsAtRest)
{
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    // Lets the shirt hang still for two seconds, which is long enough for the scene to be
    // suspended in the engine that does so.
    const auto rest = [&]
    {
        Run(60);
        if (GetParam() == std::string_view("RIR")) // the other one never sleeps
        {
            EXPECT_EQ(project.service->GetScene()->Statistics(Tree("Suspended")), Tree("Suspended=true"));
        }
        return Yield();
    };
    const FBoxSphereBounds standing = rest();
    EKelvorResult result{};
    CallFunction(garment, "Grade", result, 1.f);
    // The change of grade has to wake a suspended scene, or the shirt would keep its former size.
    EXPECT_GT(rest().boxExtent.z, standing.boxExtent.z + 1) << "a larger size hangs lower";
    CallFunction(project.service, "SelectPhase", result, "Idle", 10);
    // Walking must wake it as well, since the garment was at rest just before.
    Run(30, 1);
    EXPECT_LT(MeasureDistance(*component), 15) << "walking on";
    EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
}

TEST_P(EditingTest, KeepsTheGarmentWhenItsWearerJumps)
{
    // One way in which a script may or may not help the garment through jumps of its wearer.
    struct Case
    {
        const char* name;
        // Whether Snap is called before the start, so that Resnap has places on the body to go by.
        bool withSnap;
        /// When the script calls Resnap.
        bool atJumps;
        // Also call Resnap in the ten frames of walking that follow each jump.
        bool onTheWay;
    };

    EKelvorResult result{};
    // The script is called on each change of the character, and this switch decides whether it
    // then calls Resnap. So the test can limit the calls to certain frames.
    bool isResnapped = false;
    const UClass& scriptClass =
        FScriptClass("/Game/Scrubbing.Scrubbing_C", UObject::StaticClass())
            .Function("Resnap",
                      [&](UObject&)
                      {
                          if (!isResnapped)
                              return;
                          CallFunction(character, "Resnap", result, garment, false, false);
                          // This must succeed in the second case too, where the garment was never
                          // snapped and has no places to return to.
                          EXPECT_EQ(result, EKelvorResult::then) << project.messages;
                      })
            .Make();
    UObject* const script = NewObject(scriptClass);
    script->AddToRoot();
    character->OnChanged.Add(script, "Resnap");
    for (const Case& each :
         {Case{"alone", false, false, false}, Case{"without places to put it", false, true, false},
          Case{"put back", true, true, false}, Case{"put back all the time", true, true, true}})
    {
        SCOPED_TRACE(each.name);
        place = {};
        time = 0;
        Run(1);
        // Loads the garment from its file again, so that no case begins with the shape that the
        // one before has left.
        CallFunction(garment, "Release");
        CallFunction(garment, "Setup", result, project.tarsk.Get(), FPaths::projectUserDir);
        if (each.withSnap)
            CallFunction(character, "Snap", result, garment);
        ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
        Run(30);
        for (const float moment : {3.0f, 0.5f, 5.2f, 1.1f})
        {
            // The moments go back and forth, so the pose jumps along with the place.
            time = moment;
            // Turn and shift happen within one frame. Two such jumps cancel each other: y becomes
            // 500 - y, and then 500 - (500 - y) = y, so the figure changes between two places.
            place = place * FTransform{{0, 0, 0, 1}, {0, 500, 0}, {1, 1, 1}}; // half a turn about z
            isResnapped = each.atJumps;
            Run(1);
            isResnapped = each.onTheWay;
            Run(10, 1);
            isResnapped = false;
            EXPECT_LT(MeasureDistance(*component), 15) << moment;
            // Without snapped places the garment only has to be on its wearer again. With them it
            // may not be stretched much either.
            if (each.withSnap)
            {
                EXPECT_LT(MeasureLongestEdge(), 1.5f) << moment;
            }
        }
        EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
    }
    script->RemoveFromRoot();
}

TEST_P(EditingTest, KeepsTheGarmentOnAWearerWhoIsFasterThanTheLimit)
{
    EKelvorResult result{};
    CallFunction(character, "Snap", result, garment);
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    Run(10);
    // Up to 18 m/s and down again. So fast at once would be a jump.
    constexpr int kFramesNum = 60;
    for (int frame = 1; frame < kFramesNum; ++frame)
    {
        // The step grows by 2 with each frame up to 60 at frame 30, then shrinks again. 60 in 1/30
        // second is 1800 a second, the 18 m/s from above.
        place.translation.y += 2 * std::min(frame, kFramesNum - frame);
        Run(1);
        UKelvorDocument* statistics = nullptr;
        // Asked for in each frame, since an answer belongs to an earlier request, but read only at
        // the highest speed.
        CallFunction(project.service, "YieldSummaryStatistics", result, statistics, false, false, true, true,
                     false);
        if (frame != kFramesNum / 2)
            continue;
        const TagTree& speeds = UKelvorDocumentReference::Dereference(statistics);
        // The particles really move nearly as fast as the wearer, yet only a small part of that
        // may count as over the limit.
        EXPECT_GT(Fetch<float>(speeds, "ParticlesVelocity"), 1500);
        EXPECT_LT(Fetch<float>(speeds, "ParticlesVelocityOverLimit"), 300);
    }
    Run(15);
    EXPECT_LT(MeasureDistance(*component), 15);
    EXPECT_LT(MeasureLongestEdge(), 1.5f);

    // With w first, w = z = sqrt(0.5) is a turn of 90 degrees about z. The place itself is kept,
    // so only the turn can stretch the shirt.
    place = FTransform{{std::sqrt(0.5), 0, 0, std::sqrt(0.5)}, place.translation, {1, 1, 1}};
    Run(15);
    EXPECT_LT(MeasureLongestEdge(), 1.5f) << "after a quarter turn in a frame";
    EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
}

TEST_P(EditingTest, TakesOffOneOfTwoGarments)
{
    auto* const undershirt = NewObject<UKelvorGarmentEntity>();
    undershirt->AddToRoot();
    EKelvorResult result{};
    CallFunction(undershirt, "Setup", result, project.tarsk.Get(), FPaths::projectUserDir);
    CallFunction(character, "Snap", result, undershirt);
    // Gives each pattern a pull towards the body. The test shows later that this pull ends when
    // the garment is taken off.
    for (auto& component : Resolve(*undershirt->GetDocument(), numeric::geometry::kComponents))
        Merge(component.tree, numeric::geometry::kPhysicalProperties / "Snapping",
              Tree("Coefficient=1, Distance=10, Height=100"));
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    Run(2);
    // This reference is used after the garment has been released, as the running simulation still
    // has the body.
    auto& body = dynamic_cast<physics::ClothBody&>(*undershirt->GetBody());
    constexpr unsigned kHeld = 20;
    const numeric::Vector3 place = body.GetParticlePosition(kHeld);
    UKelvorSimulationEntity* entity = nullptr;
    // The same number is the last argument of the grip below.
    CallFunction(undershirt, "SetGroup", result, 1);
    // Documents have y up and the editor has z up, so the two are exchanged: (x, y, z) becomes (x,
    // z, y). The ray starts 50 in front of the particle and points back at it.
    CallFunction(project.service, "AcquireGrip", result, entity, FVector{place.x, place.z + 50, place.y},
                 FVector{0, -1, 0}, 1);
    Run(1);
    EXPECT_TRUE(CallFunction<bool>(project.service, "Gripped"));
    CallFunction(undershirt, "Release");
    undershirt->RemoveFromRoot();
    // Releasing the garment lets go of the grip at once, without a frame in between.
    EXPECT_FALSE(CallFunction<bool>(project.service, "Gripped"));
    Run(2);
    const numeric::Vector3 gone = body.GetParticlePosition(kHeld);
    // A garment that is released during a simulation isn't taken out of it, but put far away along
    // x.
    EXPECT_GT(gone.x, place.x + 10'000) << "out of the other one's way";
    Run(30);
    EXPECT_EQ(body.GetParticlePosition(kHeld), gone) << "nothing draws it back";
    // Both garments have equally many particles, so if the one that is 10'000 away were counted,
    // the mean would be off by about 5000. The height stands in y here, as in documents.
    EXPECT_LT(Length(MeasureMiddle() - numeric::Vector3{0, 113, 0}), 15) << "nor counts it";
    EXPECT_NEAR(Yield().origin.z, 113, 12);
}

// Runs each test of the suite twice, with the name of the backend going into the configuration.
INSTANTIATE_TEST_SUITE_P(Engines, EditingTest, ::testing::Values("Remote", "RIR"));

/// Logs to "log.txt".
class LoggedDressingTest : public DressingTest
{
protected:
    // Replaces the whole configuration of the fixture, so that messages from Info on are written
    // to a file in the project's folder, where the tests read them back.
    explicit LoggedDressingTest(const std::string& backend = "RIR")
        : DressingTest("Runtime: {Diagnostics: {Logging: {Severity: {Inert: Info}, Directory: "
                       "'%ORVAN_KELVOR_PATH%', Sinks: {TextFile: {File: log.txt}}}}, "
                       "Execution: {Proactor: }, Communication: {Router: }}\n"
                       "Physics: {Engine: {Profile: {Backend: " +
                       backend + "}}}\n")
    {
    }
};

/// Nobody waits for the simulation to begin.
class UnawaitedDressingTest : public LoggedDressingTest
{
protected:
    UnawaitedDressingTest() : LoggedDressingTest("Remote") {}
};

TEST_F(UnawaitedDressingTest, JoinsTheNextSimulationWhenItIsSetUpLater)
{
    auto* const messaging = NewObject<UKelvorMessagingService>();
    messaging->AddToRoot();
    EKelvorResult result{};
    CallFunction(messaging, "Setup", result, project.tarsk.Get());
    // The simulation hasn't begun when "Start" returns, and this gap is what the test is about.
    const auto start = [&]
    {
        EXPECT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
        EXPECT_FALSE(project.service->Running());
    };
    const auto wait = [&](const auto& hasHappened)
    {
        // Frames go by until the condition holds. The bound turns an endless wait into a failure.
        for (int frame = 0; frame < 10'000 && !hasHappened(); ++frame)
            Run(1);
        EXPECT_TRUE(hasHappened());
    };
    const auto isRunning = [&] { return project.service->Running(); };
    start();
    // Both entities are set up anew after the start was requested, but before the simulation runs.
    // It begins with the bodies from before, so the new setup has none in it.
    CallFunction(garment, "Release");
    CallFunction(character, "Release");
    CallFunction(garment, "Setup", result, project.tarsk.Get(), FPaths::projectUserDir);
    CallFunction(character, "Setup", result, project.tarsk.Get(), component, 0, true);
    wait(isRunning);
    EXPECT_EQ(garment->GetBody(), nullptr);
    const auto& garments = Resolve(*project.service->GetScene()->GetBodies(), "Garments");
    // The entity no longer leads to its former body, which is therefore looked up in the scene. It
    // has to be put out of the way, like a garment that is taken off.
    auto& former = dynamic_cast<physics::ClothBody&>(*physics::GetBody(garments.at(0).tree));
    wait([&] { return former.GetParticlePosition(0).x > 10'000; });

    EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
    start();
    wait(isRunning);
    // The next start includes the entities as they were set up last.
    EXPECT_NE(garment->GetBody(), nullptr);
    EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
    messaging->RemoveFromRoot();
    CallFunction(project.tarsk.Get(), "Release");
    const std::string log = project.folder.Read("log.txt");
    for (const UObject* const entity : {static_cast<UObject*>(garment), static_cast<UObject*>(character)})
        EXPECT_THAT(log, ::testing::HasSubstr("Simulation runs without this entity until it is started again "
                                              "(Path=" +
                                              std::string(ToConstString(entity->GetPathName()))));
}

TEST_F(LoggedDressingTest, TellsOfAGarmentThatWasLeftBehind)
{
    const auto simulate = [&](int frames)
    {
        EXPECT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
        Run(frames, 1);
        EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
        // This is the whole log since the beginning, not just that of the last run. Once the
        // warning is in it, it stays, so the case that warns has to come last.
        return project.folder.Read("log.txt");
    };
    const auto warns = ::testing::HasSubstr("Garment isn't on the character that it was snapped to.");
    EKelvorResult result{};
    CallFunction(character, "Snap", result, garment);
    simulate(60);
    EXPECT_THAT(simulate(1), ::testing::Not(warns)) << "where it was";
    Run(1, 30); // a second's way
    // Brings the garment after the figure, which went on while nothing was simulated. The second
    // time this is left out, and the warning must come.
    CallFunction(character, "Resnap", result, garment, false, false);
    EXPECT_THAT(simulate(1), ::testing::Not(warns));
    Run(1, 30);
    EXPECT_THAT(simulate(1), warns);
}

TEST_F(DressingTest, TakesThePoseOfItsLeader)
{
    auto* const follower = NewObject<USkeletalMeshComponent>(component->GetOwner());
    follower->skeletalMesh = MakeFlag();
    // The follower never gets a pose of its own, so whatever moves its triangle comes from the
    // leader.
    follower->leaderPoseComponent = component;
    auto* const other = NewObject<UKelvorSkeletalCharacterEntity>();
    other->AddToRoot();
    EKelvorResult result{};
    CallFunction(other, "Setup", result, project.tarsk.Get(), follower, 0, true);
    Run(1, 30);
    // The mesh is only made when it is first asked for, here by the "Yield" in measure.
    EXPECT_EQ(CallFunction<UKelvorDocumentReference*>(other, "GetMesh"), nullptr) << "nobody has needed it";
    const auto measure = [&]
    {
        UKelvorDocumentReference* mesh = nullptr;
        TArray<UKelvorNumericGeometry*> geometries;
        CallFunction(other, "Yield", result, mesh, geometries);
        EXPECT_EQ(result, EKelvorResult::then) << project.messages;
        // Vertices are stored as x, y, z in turn, so index 1 is the y of the first vertex, along
        // the walk.
        return geometries.at(0)->vertices[1];
    };
    const float start = measure();
    Run(1, 30);
    EXPECT_GT(std::abs(measure() - start), 10) << "a second's way";
    other->RemoveFromRoot();
}

TEST_F(DressingTest, PutsOnAnotherGarment)
{
    // Changes the first garment, to show further down that the settings of its patterns don't pass
    // to the next one.
    garment->patterns[0].Thickness = 0.3f;
    const FBoxSphereBounds former = Yield();
    CallFunction(garment, "Release");

    // This one has a button between its front and its back.
    constexpr auto& kButtons = numeric::geometry::kButtons;
    TagTree shirt = rt::SeekDocument(project.folder / "mesh0.tbn");
    // Button 0 joins vertex 10 of pattern 0 with vertex 10 of pattern 1.
    Merge(shirt, kButtons,
          Tree("'0'{Fastened=true, Points{'0'{Pattern=0, Index=10}, '1'{Pattern=1, Index=10}}}"));
    boost::filesystem::create_directory(project.folder / "buttoned");
    rt::SaveDocument(project.folder / "buttoned/mesh0.tbn", shirt);
    EKelvorResult result{};
    CallFunction(garment, "Setup", result, project.tarsk.Get(), FPaths::projectUserDir + "/buttoned");
    ASSERT_EQ(result, EKelvorResult::then) << project.messages;
    ASSERT_EQ(garment->patterns.size(), 4u);
    EXPECT_EQ(garment->patterns[0].Thickness, 0);
    EXPECT_NEAR(Yield().origin.z, former.origin.z, 0.1);

    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    const auto measureGap = [&]
    {
        // Finds the two vertices that the button joins, whose numbers are also those of the
        // particles in the body. Their distance shows whether the button holds.
        const auto [front, back] = physics::FindFasteners(*garment->GetDocument()).at(0).vertices;
        auto& body = dynamic_cast<physics::ClothBody&>(*garment->GetBody());
        return Length(body.GetParticlePosition(front) - body.GetParticlePosition(back));
    };
    Run(40);
    const float closed = measureGap();
    // Opens button 0. The gap has to widen by more than 1 within the next 40 frames.
    CallFunction(garment, "Fasten", result, TMap<std::int32_t, bool>{{0, false}},
                 TMap<std::int32_t, float>{});
    EXPECT_EQ(result, EKelvorResult::then);
    Run(40);
    EXPECT_GT(measureGap(), closed + 1);
    // The shirt has one button, with index 0, so 1 is out of range.
    CallFunction(garment, "Fasten", result, TMap<std::int32_t, bool>{{1, true}}, TMap<std::int32_t, float>{});
    EXPECT_EQ(project.TakeMessages(), "Error occurred: index is out of range. (Details.Buttons)|");
}

TEST_F(DressingTest, IsTheSameWhenItIsStoredAndLoadedAgain)
{
    namespace geo = numeric::geometry;
    EKelvorResult result{};
    const auto setup = [&]
    {
        CallFunction(garment, "Release");
        CallFunction(garment, "Setup", result, project.tarsk.Get(), FPaths::projectUserDir);
        ASSERT_EQ(result, EKelvorResult::then) << project.messages;
    };
    TagTree shirt = rt::SeekDocument(project.folder / "mesh0.tbn");
    // Visible values for bias and thickness would show in the bounds if they were lost, or applied
    // twice, on the way through the file.
    for (auto& component : Resolve(shirt, geo::kComponents))
        Merge(component.tree, geo::kVisualProperties, Tree("Bias=1, PrivateBias=50, Thickness=0.2"));
    rt::SaveDocument(project.folder / "mesh0.tbn", shirt);
    setup();
    CallFunction(garment, "Grade", result, 1.f);
    const FBoxSphereBounds former = Yield();
    // A copy, because setup releases the garment that the document belongs to.
    const TagTree document = *garment->GetDocument();

    // The document of the second grade now stands in the file of the first one.
    rt::SaveDocument(project.folder / "mesh0.tbn", document);
    setup();
    EXPECT_EQ(Yield().boxExtent, former.boxExtent);
    EXPECT_EQ(garment->GetDocument()->Size(), document.Size());
    CallFunction(garment, "Grade", result, 0.f);
    // Though the file was written at grade 1, grade 0 must give back the lengths of the original
    // shirt, so the document has to carry them along.
    EXPECT_EQ(Fetch(*garment->GetDocument(), geo::kEdgesLengths), Fetch(shirt, geo::kEdgesLengths));
    // Storing may not add a grade: there are still two, and 2 is beyond them.
    CallFunction(garment, "Grade", result, 2.f);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: index is out of range.|");
}

TEST_F(DressingTest, FollowsWhatScriptsDoToItsPatterns)
{
    EKelvorResult result{};
    UKelvorDocumentReference* mesh = nullptr;
    TArray<UKelvorNumericGeometry*> geometries, boundaries;
    const auto yield = [&]
    {
        CallFunction(garment, "Yield", result, mesh, geometries, boundaries);
        return geometries.size();
    };
    // A value that isn't a number has to be refused with the index of the pattern. Once it is
    // mended, the garment must yield as before.
    garment->patterns[1].Bias = std::numeric_limits<float>::quiet_NaN();
    yield();
    EXPECT_EQ(project.TakeMessages(), "Error occurred: garment pattern is invalid. (Components.*[1])|");
    garment->patterns[1].Bias = 0;
    EXPECT_EQ(yield(), 4u);

    auto* const components = CallFunction<UKelvorDocumentReference*>(mesh, "Resolve", "Components");
    auto* const sleeve = CallFunction<UKelvorDocumentReference*>(components, "Resolve", "*[2]");
    // Adds a copy of the third pattern to the document by references alone, as a script would. The
    // garment has to notice it and yield five.
    auto* const lining = CallFunction<UKelvorDocumentReference*>(components, "Add", result, "", sleeve);
    EXPECT_EQ(yield(), 5u);
    // Takes away data that the fifth pattern needs, so the message must name both that pattern and
    // the missing path.
    CallFunction(lining, "Erase", result, "Components.Unwelded.Streams.Vertices.Biases");
    yield();
    EXPECT_EQ(project.TakeMessages(), "Error occurred: path resolution failed. (Components.*[4], "
                                      "Streams.Vertices.Biases)|");
    CallFunction(components, "Erase", result, "*[4]");
    EXPECT_EQ(yield(), 4u);

    namespace geo = numeric::geometry;
    // Writes past the entity, directly into its document. The number is beyond the vertices of the
    // pattern, and must be noticed before the geometry is handed out.
    Fetch<Array<int>>(*garment->GetDocument(),
                      geo::kComponents / Nth(3) / geo::kUnwelded / geo::kIndices)[0] = 1000;
    yield();
    EXPECT_EQ(project.TakeMessages(), "Error occurred: index is out of range. (Components.*[3], "
                                      "Components.Unwelded.Topology.Faces.Indices)|")
        << "or it wouldn't be drawn";
}

TEST_F(DressingTest, GivesThickPatternsAnEdge)
{
    ASSERT_EQ(garment->patterns.size(), 4u);
    garment->patterns[0].Thickness = 0.3f;
    garment->patterns[0].BoundaryCurvature = 1;
    EKelvorResult result{};
    UKelvorDocumentReference* mesh = nullptr;
    TArray<UKelvorNumericGeometry*> geometries, boundaries;
    CallFunction(garment, "Yield", result, mesh, geometries, boundaries);
    ASSERT_EQ(result, EKelvorResult::then) << project.messages;
    // There is one entry for each pattern, and it is null where the pattern has no thickness.
    ASSERT_NE(boundaries[0], nullptr);
    EXPECT_EQ(boundaries[1], nullptr);
    EXPECT_TRUE(kelvor::IsValidGeometry(boundaries[0]));
    EXPECT_GT(boundaries[0]->triangles.size(), 0u);

    // Its two faces stand apart, and their edges are the strip's.
    const kelvor::GeometryView faces(*geometries[0]);
    // The vertices of one face are followed by those of the other, so vertex i faces vertex half +
    // i. With 200 vertices, 50 is compared with 150, and their distance should be the thickness.
    const std::size_t half = faces.vertices.size() / 2;
    const std::size_t middle = half / 2;
    EXPECT_NEAR(Length(faces.vertices[middle] - faces.vertices[half + middle]), 0.3f, 0.02f);
    const auto* const former = geometries[0];
    CallFunction(garment, "Yield", result, mesh, geometries, boundaries);
    EXPECT_EQ(geometries[0], former) << "the same one, to be streamed";
}

/// What scripts do with a moving garment by the numeric service alone.
TEST_F(DressingTest, IsTracedSnappedToAndRecorded)
{
    constexpr int kFramesNum = 100;
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    Run(30);
    EKelvorResult result{};
    auto* const numeric = NewObject<UKelvorNumericService>(garment);
    numeric->AddToRoot();
    CallFunction(numeric, "Setup", result, project.tarsk.Get());
    UKelvorDocumentReference* mesh = nullptr;
    TArray<UKelvorNumericGeometry*> patterns, boundaries, sleeves;
    // Yielding the garment first brings its document up to date with the simulation. The numeric
    // service then makes a geometry of the third pattern alone, which replaces the one in sleeves.
    const auto yieldSleeve = [&]
    {
        CallFunction(garment, "Yield", result, mesh, patterns, boundaries);
        auto* const sleeve =
            CallFunction<UKelvorDocumentReference*>(mesh, "Resolve", "Components.*[2].Components.Unwelded");
        CallFunction(numeric, "Yield", result, sleeves, sleeve);
        EXPECT_EQ(result, EKelvorResult::then) << project.messages;
        return kelvor::GeometryView(*sleeves.at(0));
    };

    const kelvor::GeometryView sleeve = yieldSleeve();
    // Chosen once and used in each later frame, as the cloth moves but its triangles keep their
    // vertices.
    const numeric::Triangle triangle = sleeve.triangles[sleeve.triangles.size() / 2];
    const auto findMiddle = [&](const kelvor::GeometryView& view)
    {
        return Convert<double>(view.vertices[triangle.x] + view.vertices[triangle.y] +
                               view.vertices[triangle.z]) *
               (1 / 3.0);
    };
    const FVector middle = findMiddle(sleeve);
    const FVector normal = Convert<double>(sleeve.normals[triangle.x]);
    std::int32_t geometry = 0, primitive = 0;
    FVector hit{}, hitNormal{};
    float distance = 0;
    EXPECT_TRUE(CallFunction<bool>(UKelvorNumericService::StaticClass(), "LineTrace", geometry, primitive,
                                   hit, hitNormal, distance, sleeves, middle + normal, middle - normal));
    // The ray starts one normal's length above the middle of the triangle, so it hits after a
    // distance of 1.
    EXPECT_NEAR(distance, 1, 1e-3);

    auto* const document = CallFunction<UKelvorDocument*>(numeric, "Construe", result, sleeves);
    const FString path = FPaths::projectUserDir + "/sleeve.geo";
    CallFunction(numeric, "Write", result, document, path, "geo");
    auto* const read = CallFunction<UKelvorDocument*>(numeric, "Read", result, path);
    ASSERT_EQ(result, EKelvorResult::then) << project.messages;
    EXPECT_EQ(Fetch(UKelvorDocumentReference::Dereference(read), numeric::geometry::kPositions),
              Fetch(UKelvorDocumentReference::Dereference(document), numeric::geometry::kPositions));

    FKelvorSnapping snapping;
    // Notes where the point lies on the garment. Resnap later tells where that same spot has gone,
    // which is compared with the middle of the triangle as computed from its corners.
    CallFunction(numeric, "Snap", result, snapping, middle, TArray<UKelvorDocumentReference*>{mesh});
    auto* const composer = CallFunction<UGeometryCacheComposer*>(UKelvorNumericService::StaticClass(),
                                                                 "ComposeGeometryCache", "/Game/Walk.Walk");
    composer->AddToRoot();
    CallFunction<std::int32_t>(composer, "AddTrack", "Sleeve", "raw");
    TArray<TArray<float>> frames;
    for (int frame = 0; frame < kFramesNum; ++frame)
    {
        Run(1, 1);
        const FVector expected = findMiddle(yieldSleeve());
        FVector position{};
        FQuat rotation{};
        CallFunction(numeric, "Resnap", result, position, rotation, snapping,
                     TArray<UKelvorDocumentReference*>{mesh});
        ASSERT_EQ(result, EKelvorResult::then) << project.messages;
        ASSERT_LT(Length(position - expected), 0.01) << frame;
        ASSERT_TRUE(CallFunction<bool>(composer, "AddSample", 0, sleeves, time, false, true));
        // A copy, since the next frame overwrites the geometry. It is what the cache is compared
        // with at the end.
        frames.push_back(sleeves[0]->vertices);
    }
    EXPECT_GT(std::abs(frames.back()[1] - frames.front()[1]), 50) << "it has walked";

    auto* const cache = CallFunction<UGeometryCache*>(composer, "Commit", TArray<UMaterialInterface*>());
    for (std::size_t frame = 0; frame < frames.size(); ++frame)
    {
        const FGeometryCacheMeshData data = cache->GetTracks()[0]->ReadFrame(frame);
        // One side holds vectors and the other plain floats, so their bytes are compared. This
        // also demands that the raw track gives back each value exactly.
        ASSERT_TRUE(std::ranges::equal(std::as_bytes(std::span(data.positions)),
                                       std::as_bytes(std::span(frames[frame]))));
        ASSERT_EQ(data.indices.size(), sleeves[0]->triangles.size());
    }
    // The flag keeps an asset alive without references. Without it, the next collection can free
    // the cache.
    cache->ClearFlags(RF_Standalone);
    composer->RemoveFromRoot();
    numeric->RemoveFromRoot();
}

} // namespace

} // namespace orvan
