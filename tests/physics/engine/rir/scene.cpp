// What is simulated in this process, against what the physics process makes of the same.

#include "physics/cloth_library/saved_body.hpp"
#include "physics/common/rir/kernel.hpp"
#include "physics/engine/grip.hpp"
#include "tests/physics/simulator/module.hpp"
#include "tests/support/failure.hpp"

#include <cryptopp/eccrypto.h>
#include <cryptopp/oids.h>
#include <cryptopp/osrng.h>
#include <cryptopp/sha.h>
#include <gmock/gmock.h>

#include <array>
#include <numeric>

namespace orvan::physics
{

using ::testing::Contains;
using ::testing::Each;
using testing::FailureOf;
using ::testing::HasSubstr;

namespace
{

// Lists of unequal length fail the expectation, but the loop then stops at the shorter end instead
// of reading beyond it; two empty lists give 0.
float GreatestDistance(std::span<const Vector3> left, std::span<const Vector3> right)
{
    EXPECT_EQ(left.size(), right.size());
    float greatest = 0;
    for (std::size_t vertex = 0; vertex < std::min(left.size(), right.size()); ++vertex)
        greatest = std::max(greatest, Length(left[vertex] - right[vertex]));
    return greatest;
}

// Twelve squares a side make 13 vertices a side and 169 in all, so kVertices / 2 = 84 = 6 * 13 + 6
// is the one in the middle.
constexpr int kSide = 12;
constexpr int kVertices = (kSide + 1) * (kSide + 1);

/// A cloth of two components over a character, with an elastic, a closed button and a vertex that is held.
TagTree DressedBox()
{
    TagTree shapes;
    AddShape(shapes, "Wearer", "Guided", MakeBox({6, 5, 6}));
    TagTree& garment = AddShape(shapes, "Garments.7", "Cloth", MakeSheet(kSide, 24, 6));
    // Component 0 maps all 169 vertices and component 1 lists 85 of them, from 84 on, so the later
    // half of the sheet is named by both. The elastic below runs along the first 13, outside
    // component 1.
    std::vector<int> vertices(kVertices);
    std::iota(vertices.begin(), vertices.end(), 0);
    const int half = kVertices / 2;
    Store(garment, geometry::kComponents / "0" / geometry::kVertexMapping, vertices);
    Store(garment, geometry::kComponents / "1" / geometry::kOrderedIndices,
          std::span(vertices).subspan(half));
    Merge(garment, geometry::kComponents / "1" / geometry::kPhysicalProperties,
          Tree("BendingConnection{Stiffness=0.9}, InverseMass=4, Snapping{Coefficient=0.5, Height=1}"));
    Merge(garment, geometry::kElastics / "0", Tree("Stiffness=0.3"));
    Store(garment, geometry::kElastics / "0" / "OrderedIndices", std::span(vertices).first(kSide + 1));

    // The button joins vertices 0 and 2, whose distance tells whether it holds. Its state of 1
    // means closed; storing 0 opens it.
    Merge(garment, geometry::kButtons / "0",
          Tree("Points{'0'{Pattern=0, Index=0}, '1'{Pattern=0, Index=2}}"));
    Store(garment, geometry::kButtonSets / geometry::kSetVertices, std::vector{0});
    Store(garment, geometry::kButtonSets / geometry::kFastenersStates, std::vector<unsigned char>{1});

    // An index of -1 leaves a vertex free. Vertex 168 alone is held, by triangle 0 at the weights
    // 0.5 + 0.25 + 0.25 = 1 and the height 0.5. The other two arrays run parallel to the indices
    // and so have an entry for each vertex, held or not.
    std::vector<int> triangles(kVertices, -1);
    triangles[kVertices - 1] = 0;
    Store(garment, geometry::kSnapIndices, triangles);
    Store(garment, geometry::kSnapBarycentrics, std::vector<Vector3>(kVertices, {0.5f, 0.25f, 0.25f}));
    Store(garment, geometry::kSnapHeights, std::vector<float>(kVertices, 0.5f));
    return shapes;
}

/// Two bones, of which the first one holds all particles.
void AddSkeleton(TagTree& mesh, std::size_t particlesNum)
{
    // The second bone is named but weighs 0, so moving bone 0 moves the whole mesh. Bone 0 is the
    // root (-1) and bone 1 hangs on it; each array of transforms therefore has two entries.
    Store(mesh, geometry::kBoneIndices, std::vector<numeric::Bytes4>(particlesNum, {0, 1, 0, 0}));
    Store(mesh, geometry::kBoneWeights, std::vector<numeric::Vector4>(particlesNum, {1, 0, 0, 0}));
    Store(mesh, geometry::kBoneParents, std::vector{-1, 0});
    for (const auto& path :
         {rt::bits::ttree::PathExpr(geometry::kPoseAdjustments),
          rt::bits::ttree::PathExpr(geometry::kInverseBindPose), rt::bits::ttree::PathExpr(geometry::kPose)})
        Store(mesh, path, std::vector<numeric::Srt>(2));
}

// Gives the same calls to two modules, one whose scene is simulated by the physics process and one
// that simulates it itself, so a divergence shows as a distance between their garments.
class RirSceneTest : public ::testing::Test
{
protected:
    RirSceneTest()
    {
        remote_.Host();
        local_.Simulate();
    }

    static ClothBody& Garment(const Module& module) { return module.Get<ClothBody>("Garments.7"); }

    // A reference into the local module's objects: what is merged here reaches the scenes that
    // local_ starts afterwards, and not remote_.
    TagTree& Configuration() { return Fetch<TagTree>(local_.process.objects); }

    float GetDifference() const
    {
        return GreatestDistance(PositionsOf(Garment(remote_)), PositionsOf(Garment(local_)));
    }

    testing::LogCapture log_{rt::diag::log::Severity::Info};
    Module remote_{log_};
    Module local_{log_};
};

} // namespace

TEST_F(RirSceneTest, DrapesDragsAndUnbuttonsAsTheOtherEngineDoes)
{
    constexpr float kTolerance = 0.01f;
    TagTree shapes = DressedBox();
    const auto advance = [&](unsigned steps)
    {
        for (Module* const module : {&remote_, &local_})
            module->Advance(steps);
        EXPECT_LT(GetDifference(), kTolerance);
    };
    // The parameters belong to the scene, which is there after Start().
    for (Module* const module : {&remote_, &local_})
    {
        module->Start(shapes);
        module->scene->SetParameters(Tree("Wind{Velocity{x=200}}, SolverIterations=24"));
    }
    advance(40);
    const auto buttonWidth = [&]
    {
        const std::vector<Vector3> positions = PositionsOf(Garment(local_));
        return Length(positions[2] - positions[0]);
    };
    EXPECT_LT(buttonWidth(), 0.01f);

    std::unique_ptr<Grip> grips[2];
    for (Module* const module : {&remote_, &local_})
    {
        // The comparison yields 0 for remote_ and 1 for local_, which gives each module a grip of
        // its own.
        std::unique_ptr<Grip>& grip = grips[module == &local_];
        grip = Garment(*module).CreateGrip(kVertices / 2, "Mouse");
        // The pointer's rays run level along z: the grip is taken up at y = 5 and dragged at y =
        // 15, so the vertex should end near 15.
        EXPECT_TRUE(grip->SetupPointer({{0, 5, 50}, {0, 0, -2}}));
        grip->DragByPointer({{0, 15, 50}, {0, 0, -1}});
    }
    advance(30);
    EXPECT_NEAR(PositionsOf(Garment(local_))[kVertices / 2].y, 15, 2);
    // The grips are let go before the button is opened, so the last 40 steps show the unfastening
    // and not the drag.
    for (std::unique_ptr<Grip>& grip : grips)
        grip.reset();

    TagTree& garment = Resolve(shapes, Tag("Garments") / "7");
    Store(garment, geometry::kButtonSets / geometry::kFastenersStates, std::vector<unsigned char>{0});
    for (Module* const module : {&remote_, &local_})
    {
        Garment(*module).UpdateMesh(garment, geometry::MakeMask({geometry::kButtons}));
        Garment(*module).UpdateProperties(garment, {}, {}, {}, true);
    }
    advance(40);
    EXPECT_GT(buttonWidth(), 0.1f);
    EXPECT_TRUE(remote_.errors.empty());
}

TEST_F(RirSceneTest, AgreesWithTheOtherEngineWhateverHappens)
{
    TagTree shapes = DressedBox();
    TagTree& wearer = Resolve(shapes, "Wearer");
    const std::vector<Vector3> box = MakeBox({6, 5, 6}).positions;
    AddSkeleton(wearer, box.size());
    AddShape(shapes, "Garments.8", "Cloth", MakeSheet(kSide, 20, 8));
    const TagTree& garment = Resolve(shapes, Tag("Garments") / "7");
    // Shifts are counted from the original box, not from where the wearer is by now, so an empty
    // shift leads back to the start.
    const auto moved = [&](const Vector3& way)
    {
        std::vector<Vector3> positions = box;
        for (Vector3& position : positions)
            position += way;
        return positions;
    };
    const auto poseAt = [](const Vector3& place)
    {
        TagTree pose;
        Store(pose, geometry::kPose, std::vector<numeric::Srt>{{.translation = place}, {}});
        return pose;
    };
    // The step is captured by value, since the returned function outlives this call; 0.004 becomes
    // "TimeStep=0.004000" and holds for a single step.
    const auto advanceBy = [](float timeStep)
    {
        return [timeStep](Module& module)
        {
            const TagTree parameters = Tree("TimeStep=" + std::to_string(timeStep));
            module.Advance(1, &parameters);
        };
    };
    const auto set = [](const char* parameters)
    { return [parameters](Module& module) { module.scene->SetParameters(Tree(parameters)); }; };
    const auto wearerOf = [](Module& module) -> GuidedBody& { return module.Get<GuidedBody>("Wearer"); };

    // The events build on one another, so their order matters: bones have to be set up before a
    // pose, and a halt needs a morph that is still going. Five ordinary steps follow each event.
    const std::pair<const char*, std::function<void(Module&)>> events[] = {
        {"nothing", [](Module&) {}},
        {"a morph that is shorter than a step",
         [&](Module& module) {
             wearerOf(module).Morph(moved({0, 0.5f, 0}), 0.004f);
         }},
        {"a short step", advanceBy(0.004f)},
        {"a morph without a time", [&](Module& module) { wearerOf(module).Morph(moved({}), std::nullopt); }},
        {"a longer step", advanceBy(0.02f)},
        {"a morph of some steps",
         [&](Module& module) {
             // At 0.01 a step, 0.077 would take eight steps. Just five follow, so the next event
             // stops the morph on its way, at about 0.05.
             wearerOf(module).Morph(moved({0, 2, 0}), 0.077f);
         }},
        {"a halt on the way", [&](Module& module) { wearerOf(module).Stop(); }},
        {"a moved particle",
         [&](Module& module) {
             wearerOf(module).MoveParticle(3, {1, 0, 0});
         }},
        {"a push on the character",
         [&](Module& module) {
             wearerOf(module).PullParticle(3, {0, 50, 0});
         }},
        {"bones",
         [&](Module& module) { wearerOf(module).SetupAnimation(wearer, args::SkinningProvider::Body); }},
        {"a pose",
         [&](Module& module) {
             wearerOf(module).Animate(poseAt({0.2f, 0.2f, 0}));
         }},
        {"another short step", advanceBy(0.003f)},
        {"a jump",
         [&](Module& module)
         {
             // UpdateMesh() puts the positions in place without a way between them, unlike a
             // morph, and the mask limits it to them.
             TagTree mesh;
             Store(mesh, kPositions, moved({3, 5, 0}));
             wearerOf(module).UpdateMesh(mesh, geometry::MakeMask({kPositions}));
         }},
        {"a pose after it",
         [&](Module& module) {
             wearerOf(module).Animate(poseAt({0, 0.1f, 0}));
         }},
        {"wind", set("Wind{Velocity{x=200}}")},
        {"wind without drag", set("Wind{Velocity{x=200}, Drag=0}")},
        {"calm", set("Wind")},
        {"no collisions", set("SelfCollision=false")},
        {"collisions", set("SelfCollision=true")},
        {"other gravity for some steps",
         [](Module& module)
         {
             // These parameters hold for this call alone; the scene's own are back for the five
             // steps after it.
             const TagTree parameters = Tree("Gravity{x=300}, VelocityLimit=100, Snapping=false");
             module.Advance(3, &parameters);
         }},
        {"another material", [](Module& module)
         { Garment(module).SetProperties(Tree("Thickness=0.3, InverseMass=9, Damping=nan")); }},
        {"the garment's materials",
         [&](Module& module) { Garment(module).UpdateProperties(garment, {}, {}, {}, true); }},
        {"another fabric that says less",
         [&](Module& module)
         {
             // The new subtree takes the place of the old one, so the bending, mass and snapping
             // values of component 1 are gone and just Thickness is left.
             TagTree changed = garment;
             Merge(changed, geometry::kComponents / "1" / geometry::kPhysicalProperties,
                   Tree("Thickness=0.2"), Combiner::ReplaceRoot);
             Garment(module).SetProperties({});
             Garment(module).UpdateProperties(changed, std::array{1}, std::span<const int>(),
                                              std::span<const int>(), false);
         }},
        {"a softer fabric around an elastic",
         [&](Module& module)
         {
             // This merge adds to component 0 and keeps the rest. The elastic's 13 vertices lie in
             // it, so both engines have to combine the new 0.8 with the elastic's own 0.3 in the
             // same way.
             TagTree changed = garment;
             Merge(changed, geometry::kComponents / "0" / geometry::kPhysicalProperties,
                   Tree("StretchConnection{Stiffness=0.8}"));
             Garment(module).UpdateProperties(changed, std::array{0}, std::span<const int>(),
                                              std::span<const int>(), true);
         }},
        {"layers", [](Module& module) { Garment(module).SetupLayers(Tree("'0'{InvertedRepulsion}")); }},
        {"the same layers",
         [](Module& module) { Garment(module).SetupLayers(Tree("'0'{InvertedRepulsion}")); }},
        {"a push",
         [](Module& module) {
             Garment(module).PullParticle(5, {0, 300, 0});
         }},
        {"a halt", [](Module& module) { Garment(module).Stop(); }},
    };
    for (Module* const module : {&remote_, &local_})
        module->Start(shapes);
    for (const auto& [name, happen] : events)
    {
        for (Module* const module : {&remote_, &local_})
        {
            happen(*module);
            module->Advance(5);
        }
        // Equality is exact, and the test stops at the first event that breaks it, because the
        // later ones would inherit the difference.
        ASSERT_EQ(GetDifference(), 0) << name;
        EXPECT_EQ(std::exchange(remote_.errors, {}), std::vector<std::string>()) << name;
    }
}

TEST_F(RirSceneTest, HoldsGarmentsOnOtherOnes)
{
    TagTree shapes = DressedBox();
    // Two squares a side give nine vertices, with number 4 in the middle; none of them is held by
    // a triangle that is given beforehand.
    TagTree& upper = AddShape(shapes, "Garments.8", "Cloth", MakeSheet(2, 4, 7));
    Store(upper, geometry::kSnapIndices, std::vector<int>(9, -1));
    Store(upper, geometry::kSnapBarycentrics, std::vector<Vector3>(9));
    Store(upper, geometry::kSnapHeights, std::vector<float>(9));
    // Starts the scene anew and returns how far the small sheet's middle lies along x from the
    // middle of the one beneath. Gravity pulls sideways as hard as down, so a sheet that nothing
    // holds slides off.
    const auto slide = [&]
    {
        local_.Start(shapes);
        auto& cloth = local_.Get<ClothBody>("Garments.8");
        cloth.SetProperties(Tree("Snapping{Distance=0.5, Height=5}"));
        cloth.UpdateProperties(upper, {}, {}, {}, false);
        local_.scene->SetParameters(Tree("Gravity{x=900, y=-900}"));
        local_.Advance(30);
        return PositionsOf(cloth)[4].x - PositionsOf(Garment(local_))[kVertices / 2].x;
    };
    EXPECT_GT(slide(), 3);
    // The setting is there when the second slide() starts its scene, and wasn't for the first one.
    // With it the shift stays under 1 instead of passing 3.
    Merge(Configuration(), Dotted("Physics.Rir.Engine.Snapping.Layered"));
    EXPECT_LT(slide(), 1);
}

TEST_F(RirSceneTest, GoesOnFromASavedState)
{
    using Scheme = CryptoPP::ECDSA<CryptoPP::ECP, CryptoPP::SHA384>;
    const std::string key = "some secret";
    MergeAssign(Configuration(), Dotted("Physics.Rir.PrivateKey"), key);
    local_.Start(DressedBox());
    local_.Advance(30);
    // The wearer is changed midway, so that the saved state differs from the one that steps alone
    // would give.
    local_.Get<RigidBody>("Wearer").MoveParticle(0, {0, -1, 0});
    local_.Advance(5);
    TagTree saved;
    Merge(saved, "Wearer", local_.Get<Body>("Wearer").GetShape());
    Merge(saved, Tag("Garments") / "7", Garment(local_).GetShape());

    const TagTree& shape = Resolve(saved, Tag("Garments") / "7");
    // Both are views into saved, which must stay as it is while they are used; the damage below is
    // done to copies.
    const std::string_view chunk = Text(Resolve(shape, "Chunk"));
    const std::string_view signature = Text(Resolve(shape, "Signature"));
    // ECDSA over P-384 gives two numbers of 48 bytes each.
    EXPECT_EQ(signature.size(), 96u);
    CryptoPP::AutoSeededRandomPool random;
    Scheme::PrivateKey privateKey;
    // The bytes of the configured key are read as one big-endian number, which is the private
    // exponent itself.
    privateKey.Initialize(CryptoPP::ASN1::secp384r1(),
                          CryptoPP::Integer(reinterpret_cast<const CryptoPP::byte*>(key.data()), key.size()));
    Scheme::PublicKey publicKey;
    privateKey.MakePublicKey(publicKey);
    // The signature covers as many bytes as GetSignedSize() says, so the verifier is given that
    // number in place of the chunk's length.
    EXPECT_TRUE(Scheme::Verifier(publicKey).VerifyMessage(
        reinterpret_cast<const CryptoPP::byte*>(chunk.data()), rir::GetSignedSize(chunk.size()),
        reinterpret_cast<const CryptoPP::byte*>(signature.data()), signature.size()));
    // Two saves of one unchanged state differ, so comparing shapes can't tell whether two states
    // are equal.
    EXPECT_NE(Garment(local_).GetShape(), shape);

    // The restored scene runs beside the original in the same engine. The positions have to agree
    // exactly at once and after 30 more steps; the latter also covers state that positions don't
    // show, such as velocities.
    const auto restored = local_.engine->CreateScene(saved);
    auto& garment = dynamic_cast<ClothBody&>(*GetBody(Resolve(*restored->GetBodies(), Dotted("Garments.7"))));
    EXPECT_EQ(PositionsOf(garment), PositionsOf(Garment(local_)));
    local_.scene->Advance(30);
    restored->Advance(30);
    EXPECT_EQ(PositionsOf(garment), PositionsOf(Garment(local_)));

    // Any other chunk is refused.
    for (const std::size_t size : {std::size_t{0}, std::size_t{20}, chunk.size() / 2, chunk.size()})
    {
        TagTree damaged = saved;
        Array<char>& bytes = Resolve(damaged, Dotted("Garments.7.Chunk")).payload;
        // The sizes are none, 20 bytes, a half and the whole. Resizing to the whole would leave
        // the chunk intact, so in that case one byte in its middle is changed instead.
        if (size == chunk.size())
            ++bytes[size / 2];
        bytes.Resize(size);
        EXPECT_THROW(local_.engine->CreateScene(std::move(damaged)), RirKernelError) << size;
    }
}

TEST_F(RirSceneTest, RestoresWhatTouchesClothOfInfiniteMass)
{
    TagTree shapes = DressedBox();
    AddShape(shapes, "Garments.8", "Cloth", MakeSheet(kSide, 20, 6.2f));
    local_.Start(shapes);
    local_.Advance(20);
    // An inverse mass of 0 is an infinite mass. It is set after the bodies have had time to meet,
    // and 20 more steps are made with it before the state is saved.
    Garment(local_).SetProperties(Tree("InverseMass=0"));
    local_.Advance(20);
    TagTree saved;
    for (const char* const path : {"Wearer", "Garments.7", "Garments.8"})
        Merge(saved, Dotted(path), local_.Get<Body>(path).GetShape());
    EXPECT_NO_THROW(local_.engine->CreateScene(saved));
}

TEST_F(RirSceneTest, OrdersBodiesAndRefusesOthers)
{
    const auto add = [](TagTree& shapes, const char* path, const char* kind) {
        AddShape(shapes, path, kind, MakeBox({1, 1, 1}));
    };
    TagTree shapes;
    add(shapes, "a.Cloth", "Cloth");
    add(shapes, "a.Rigid", "Rigid");
    add(shapes, "b.World", "World");
    add(shapes, "b.Cloth", "Cloth");
    Scene* ready = nullptr;
    // Connected before Start(), because the scene is made and announced within it.
    local_.engine->SceneReady.Connect([&](Scene& scene) { ready = &scene; });
    local_.Start(shapes);
    EXPECT_EQ(ready, local_.scene.get());
    std::string order;
    // The rigid body gets 0, the cloths 1 and 2 in the order of the graph, and the world 3; read
    // along these paths that gives 1, 0, 3, 2. This number is the native handle of a local body.
    for (const char* const path : {"a.Cloth", "a.Rigid", "b.World", "b.Cloth"})
        order += std::to_string(std::any_cast<unsigned>(local_.Get<Body>(path).GetNative()));
    EXPECT_EQ(order, "1032");

    const auto failureOf = [&](const TagTree& graph)
    { return FailureOf<EngineError>([&] { local_.engine->CreateScene(graph); }); };
    EXPECT_EQ(failureOf({}), "scene shall contain one rigid body");
    EXPECT_EQ(failureOf(Tree("a=cloth{Chunk}")), "invalid shape type");
    // One more body is too many. The Guided one then makes a second rigid body, and that error
    // wins although the number of bodies is still too great, so the rigid ones are counted first.
    add(shapes, "c.World", "World");
    EXPECT_EQ(failureOf(shapes), "too many bodies for simulation");
    add(shapes, "c.Guided", "Guided");
    EXPECT_EQ(failureOf(shapes), "scene shall contain one rigid body");
}

TEST_F(RirSceneTest, FailsOneStepWhenABodyIsLedNowhere)
{
    TagTree shapes = DressedBox();
    TagTree& wearer = Resolve(shapes, "Wearer");
    AddSkeleton(wearer, 8);
    local_.Start(shapes);
    auto& body = local_.Get<GuidedBody>("Wearer");
    const std::vector<Vector3> former = PositionsOf(body);
    const auto advance = [&] { local_.scene->Advance(1, nullptr); };

    // Without a time the morph goes its whole way in the next step, and 1e9 makes that step fail.
    // The target is dropped with it, so the following step works.
    body.Morph(std::vector<Vector3>(8, {1e9f, 0, 0}), std::nullopt);
    EXPECT_THROW(advance(), RirKernelError);
    EXPECT_NO_THROW(advance());

    // The same goes for a pose that puts the root bone that far away. In the end the body stands
    // exactly where it began, so a failed step has not left it half moved.
    body.SetupAnimation(wearer, args::SkinningProvider::Engine);
    TagTree pose;
    Store(pose, geometry::kPose, std::vector<numeric::Srt>{{.translation = {1e9f, 0, 0}}, {}});
    body.Animate(pose);
    EXPECT_THROW(advance(), RirKernelError);
    EXPECT_NO_THROW(advance());
    EXPECT_EQ(PositionsOf(body), former);
}

TEST_F(RirSceneTest, AnswersQuestionsAboutBodies)
{
    local_.Start(SheetOverBox());
    ClothBody& cloth = Garment(local_);
    RigidBody& box = local_.Get<RigidBody>("Solids.8");
    // Nothing has been simulated yet, so the durations have no values. Asking for one of them
    // lists all four, and the unknown name is passed over.
    EXPECT_EQ(local_.scene->Statistics(Tree("CrDuration, Unknown")),
              Tree("SolverDuration, CdDuration, CrDuration, OtherDuration"));
    unsigned advancesNum = 0;
    local_.scene->Advanced.Connect([&] { ++advancesNum; });
    const TagTree parameters = Tree("TimeStep=0.005, SuspensionTimeLimit=0");
    local_.scene->SetParameters(Tree("SuspensionTimeLimit=0.02"));
    // Parameters given to Advance() hold for that call, which is why the scene's time step is 0.01
    // below and not 0.005. A call of 0 steps raises Advanced too, so with the next call there are
    // two signals.
    local_.scene->Advance(0, &parameters);
    local_.scene->Advance(40, nullptr);
    EXPECT_EQ(advancesNum, 2u);
    EXPECT_EQ(local_.scene->GetParameters(parameters), Tree("TimeStep=0.01"));
    // Steps that are left out count, too.
    EXPECT_EQ(local_.scene->GetSteps(), 40u);
    // The sheet has 17 * 17 = 289 particles and the box 8, together 297.
    EXPECT_EQ(local_.scene->Statistics(Tree("Suspended, ParticlesNum")),
              Tree("ParticlesNum=297, Suspended=true"));

    // One more than the sheet's 289 particles. Index 289 is likewise the first one past the end,
    // and 7 positions are one fewer than the box has.
    std::vector<Vector3> positions(290);
    EXPECT_EQ(FailureOf<EngineError>([&] { cloth.GetParticlesPositions(positions); }),
              "number of particles is invalid");
    EXPECT_THROW(cloth.Transform({}, false, false), rt::diag::NotImplementedError);
    EXPECT_THROW(cloth.GetParticlePosition(289), RirKernelError);
    EXPECT_THROW(cloth.CreateGrip(289, ""), rt::diag::LookupError);
    TagTree shorter;
    Store(shorter, kPositions, std::vector<Vector3>(7));
    EXPECT_EQ(FailureOf<EngineError>([&] { box.UpdateMesh(shorter, shorter); }),
              "number of particles is invalid");

    // A limit of 0 switches suspension off, so that the next 60 steps are really simulated.
    local_.scene->SetParameters(Tree("SuspensionTimeLimit=0"));
    local_.Advance(60);
    TagTree mesh;
    cloth.YieldMesh(mesh, {});
    EXPECT_EQ(mesh, TagTree());
    // Triangles come along though the mask doesn't name them: 16 * 16 squares of two make 512.
    // Vertex 144 = 8 * 17 + 8 is the middle of the sheet.
    cloth.YieldMesh(mesh,
                    geometry::MakeMask({geometry::kNormals, geometry::kTensions, geometry::kPressures}));
    EXPECT_EQ(Fetch(mesh, geometry::kTriangles).size(), 512u);
    EXPECT_GT(Fetch(mesh, geometry::kNormals)[144].y, 0);
    EXPECT_THAT(Fetch(mesh, geometry::kTensions), Each(::testing::FloatNear(1, 0.2f)));
    EXPECT_GT(*std::ranges::max_element(Fetch(mesh, geometry::kPressures)), 0);

    // No step follows the push, so the velocity has to change at once. The quotient is asked for
    // as DirectedMovementQuotient and read as MovementQuotient.
    cloth.PullParticle(0, {0, 1000, 0});
    const TagTree stats = cloth.Statistics(Tree("ParticlesNum, LinearVelocity, DirectedMovementQuotient"));
    EXPECT_EQ(Fetch<unsigned>(stats, "ParticlesNum"), 289u);
    EXPECT_GT(Fetch<float>(stats, Tag("LinearVelocity") / "y"), 0);
    EXPECT_EQ(Fetch<float>(stats, "MovementQuotient"), 1);
}

TEST_F(RirSceneTest, TakesNoVerticesOfOtherBodies)
{
    TagTree shapes = SheetOverBox();
    const Mesh sheet = MakeSheet(1, 4, 9);
    TagTree& scrap = AddShape(shapes, "Scrap", "Cloth", sheet);
    // The scrap has the vertices 0 to 3, so the second triangle has no valid index: -1 and the
    // greatest int lie far outside, and 4 is the first one beyond the end.
    Store(scrap, geometry::kTriangles,
          std::vector{sheet.triangles[0], {-1, std::numeric_limits<int>::max(), 4}});
    local_.Start(shapes);
    auto& simulator = std::any_cast<RirKernel*>(local_.scene->GetNative())->GetSimulator();
    numeric::Triangle vertices;
    // The scrap's faces come last, so this is the broken one. It still counts as a face, but its
    // three vertices are set to -1 instead of pointing into another body.
    EXPECT_EQ(simulator.QV_GetFaceGlobal(simulator.GetFacesNum() - 1, vertices), 0u);
    EXPECT_EQ(vertices, (numeric::Triangle{-1, -1, -1}));

    TagTree mesh;
    // The broken triangle must not lead the blurring to vertices outside, and each of the four
    // still gets its value.
    local_.Get<ClothBody>("Scrap").YieldMesh(mesh, geometry::MakeMask({geometry::kTensions})); // blurred
    EXPECT_EQ(Fetch(mesh, geometry::kTensions).size(), 4u);
}

TEST_F(RirSceneTest, FindsWhatARayMeets)
{
    local_.Start(SheetOverBox());
    std::string answers;
    local_.scene->RayHit.Connect(
        [&](Body& body, unsigned particle, unsigned token)
        {
            answers += std::to_string(std::any_cast<unsigned>(body.GetNative())) + ":" +
                       std::to_string(particle) + ":" + std::to_string(token) + " ";
        });
    local_.scene->RayMissed.Connect([&](unsigned token)
                                    { answers += "none:" + std::to_string(token) + " "; });
    // Unlike a remote scene, this one gives the body back from the call and raises the signal as
    // well; the particle is checked through the signal.
    const auto cast = [&](const Ray& ray, std::optional<unsigned> group, unsigned token)
    {
        unsigned particle = 0;
        return local_.scene->CastRay(ray, particle, group, token);
    };
    const Ray down = {{0.1f, 50, 0.1f}, {0, -3, 0}};
    EXPECT_EQ(cast(down, {}, 1), &Garment(local_));
    EXPECT_EQ(cast({{0, 50, 0}, {0, 1, 0}}, {}, 2), nullptr);
    Garment(local_).SetGroup(5);
    cast(down, 5, 3);
    cast(down, 6, 4);
    // A ray without a direction asks what lies at its origin, here particle 7 of body 0, which is
    // still in group 0.
    cast({{10, 5, 10}, {}}, 0, 5); // a corner of the box
    EXPECT_EQ(answers, "1:144:1 none:2 1:144:3 none:4 0:7:5 ");
}

TEST_F(RirSceneTest, MovesACharacterWithItsBones)
{
    const std::vector<Vector3> box = MakeBox({6, 5, 6}).positions;
    TagTree shapes = DressedBox();
    TagTree& wearer = Resolve(shapes, "Wearer");
    AddSkeleton(wearer, box.size());
    const std::vector<numeric::Bytes4> bones(box.size(), {0, 9, 0, 0}); // of which one isn't there
    Store(wearer, geometry::kBoneIndices, bones);
    // Bone 9 gets as much weight as bone 0, but the skeleton has two bones. The rise expected
    // below is the 3 of bone 0 alone, so the missing one adds nothing.
    Store(wearer, geometry::kBoneWeights, std::vector<numeric::Vector4>(box.size(), {1, 1, 0, 0}));
    TagTree pose;
    Store(pose, geometry::kPose, std::vector<numeric::Srt>{{.translation = {0, 3, 0}}, {}});
    std::vector<Vector3> raised = box;
    for (Vector3& position : raised)
        position.y += 3;

    for (const auto provider : {args::SkinningProvider::Engine, args::SkinningProvider::Body})
    {
        local_.Start(shapes);
        auto& body = local_.Get<GuidedBody>("Wearer");
        body.SetupAnimation(wearer, provider);
        body.UpdateMesh(wearer,
                        geometry::MakeMask({geometry::kBoneIndices, geometry::kBoneWeights, kPositions}));
        local_.Advance(2);
        EXPECT_LT(GreatestDistance(PositionsOf(body), box), 1e-4f);
        // A pose takes effect in the next step, not in this call. The three further steps at the
        // end show that it is reached once and not added again.
        body.Animate(pose);
        EXPECT_LT(GreatestDistance(PositionsOf(body), box), 1e-4f);
        local_.Advance(1);
        EXPECT_LT(GreatestDistance(PositionsOf(body), raised), 1e-4f);
        local_.Advance(3);
        EXPECT_LT(GreatestDistance(PositionsOf(body), raised), 1e-4f);

        // Refused are, in turn, one parent for two bones, a parent that comes after its child, and
        // a bone that is its own parent. A parent therefore has to stand before its children.
        for (const std::vector<int>& parents : {std::vector{-1}, std::vector{1, -1}, std::vector{-1, 1}})
        {
            TagTree wrong = wearer;
            Store(wrong, geometry::kBoneParents, parents);
            EXPECT_EQ(FailureOf<EngineError>([&] { body.SetupAnimation(wrong, provider); }),
                      "number of bones is invalid");
        }
        TagTree shorter;
        Store(shorter, geometry::kPose, std::vector<numeric::Srt>(1));
        EXPECT_EQ(FailureOf<EngineError>([&] { body.Animate(shorter); }), "number of bones is invalid");
    }
    EXPECT_EQ(Resolve(local_.Get<Body>("Wearer").GetShape(), "BonesNum").payload.size(), 4u);
}

TEST_F(RirSceneTest, WakesWhenSomethingIsChanged)
{
    TagTree shapes = DressedBox();
    TagTree& wearer = Resolve(shapes, "Wearer");
    const std::vector<Vector3> box = MakeBox({6, 5, 6}).positions;
    AddSkeleton(wearer, box.size());
    std::vector<Vector3> lowered = box;
    for (Vector3& position : lowered)
        position.y -= 20;
    TagTree lower = wearer;
    Store(lower, kPositions, lowered);
    local_.Start(shapes);
    auto& body = local_.Get<GuidedBody>("Wearer");
    body.SetupAnimation(wearer, args::SkinningProvider::Body);
    // Ten steps of 0.01 precede each change, five times this limit, so the scene is suspended
    // again by then.
    local_.scene->SetParameters(Tree("SuspensionTimeLimit=0.02"));
    const auto isSuspended = [&]
    { return local_.scene->Statistics(Tree("Suspended")) == Tree("Suspended=true"); };

    auto& kernel = *std::any_cast<RirKernel*>(local_.scene->GetNative());
    // The change of the mesh has to stay last, since the lines after the loop look for the body
    // where it has jumped.
    const std::function<void()> changes[] = {
        [&] { Garment(local_).SetProperties({}); },
        [&] { Garment(local_).SetupLayers(Tree("'0'{InvertedRepulsion}")); },
        [&] { kernel.EnableMaterial(1, {}); },
        [&]
        {
            Garment(local_).Stop();
            EXPECT_EQ(local_.scene->Statistics(Tree("ParticlesVelocity")), Tree("ParticlesVelocity=0.0"));
        },
        [&] { body.UpdateMesh(lower, geometry::MakeMask({kPositions})); },
    };
    for (const auto& change : changes)
    {
        local_.Advance(10);
        EXPECT_TRUE(isSuspended());
        change();
        // The difference of the addresses is the index of the change that failed to wake the
        // scene.
        EXPECT_FALSE(isSuspended()) << &change - changes;
    }

    // The body is found where it has jumped, and goes on from there.
    unsigned particle = 0;
    // No step has been made since the jump, so the ray has to meet the new positions at once.
    EXPECT_EQ(local_.scene->CastRay({lowered[0], {}}, particle, 0, 0), &body);
    // The pose is applied to the positions that SetupAnimation() was given and not to the lowered
    // ones, so one step brings the body back up by 20.
    body.Animate(wearer);
    local_.Advance(1);
    EXPECT_LT(GreatestDistance(PositionsOf(body), box), 1e-4f);

    for (const auto& path : {rt::bits::ttree::Path(kPositions), rt::bits::ttree::Path(geometry::kBoneIndices),
                             rt::bits::ttree::Path(geometry::kBoneWeights)})
    {
        // One list at a time is emptied and asked for by its own path, so that each length is seen
        // to be checked by itself.
        TagTree shorter = wearer;
        Resolve(shorter, path).payload.Resize(0);
        TagTree request;
        Merge(request, path);
        EXPECT_EQ(FailureOf<EngineError>([&] { body.UpdateMesh(shorter, request); }),
                  "number of particles is invalid");
    }
}

} // namespace orvan::physics
