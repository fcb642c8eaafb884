// What commands do to what is simulated.

#include "physics/engine/grip.hpp"
#include "runtime/bits/os/scoped_change.hpp"
#include "samples/physics/advance.hpp"
#include "tests/physics/simulator/module.hpp"

#include <boost/filesystem/directory.hpp>
#include <boost/filesystem/operations.hpp>
#include <gmock/gmock.h>

#include <fstream>
#include <numbers>
#include <numeric>
#include <sys/resource.h>
#include <unistd.h>

namespace orvan::physics
{

using ::testing::Each;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

namespace
{

/// A sheet of 16 by 16 cm that nothing is below.
TagTree Sheet()
{
    TagTree shapes;
    // Vertices 0 to 80 are 2 cm apart, and vertex 40 is the middle. Tests below count on these
    // indices.
    AddShape(shapes, "Sheet", "Cloth", MakeSheet(8, 16, 0));
    return shapes;
}

// Needs at least one position, as it divides by their number.
Vector3 MeanOf(std::span<const Vector3> positions)
{
    Vector3 sum = {};
    for (const Vector3& position : positions)
        sum += position;
    return sum / static_cast<float>(positions.size());
}

// Gives each test a hosted module and looks bodies up by path at each use, so that helpers follow
// the scene started last.
class CommandTest : public ::testing::Test
{
protected:
    CommandTest() { module_.Host(); }

    ClothBody& Cloth(const char* path = "Sheet") const { return module_.Get<ClothBody>(path); }

    /// The middle of a cloth.
    Vector3 Place(const char* path = "Sheet") const { return MeanOf(PositionsOf(Cloth(path))); }

    /// How wide the sheet is.
    float Width() const
    {
        // This is the extent along x, so a sheet that folds gets narrower though its cloth keeps
        // its length.
        const std::vector<Vector3> positions = PositionsOf(Cloth());
        const auto [least, greatest] = std::ranges::minmax(positions, {}, &Vector3::x);
        return greatest.x - least.x;
    }

    // Must stay above module_, which is constructed with it and has to be destroyed first.
    testing::LogCapture log_{rt::diag::log::Severity::Info};
    Module module_{log_};
};

} // namespace

TEST_F(CommandTest, ParametersHoldForAllStepsOrForOneAdvance)
{
    module_.Start(Sheet());
    // The question has only names, and the answer adds the values that hold by default.
    EXPECT_EQ(module_.scene->GetParameters(Tree("TimeStep, Gravity")),
              Tree("TimeStep=0.01, Gravity{y=-981.0}"));

    // Gravity without components is none, so the sheet stays where it is. As an argument of
    // Advance it holds for these ten steps only.
    const TagTree weightless = Tree("Gravity");
    module_.Advance(10, &weightless);
    EXPECT_NEAR(Place().y, 0, 1e-3f);
    const TagTree windy = Tree("Gravity, Wind{Velocity{x=300}}");
    module_.Advance(10, &windy);
    EXPECT_GT(Place().x, 0.1f);
    // The default gravity is back: 5 steps of 0.01 s give a fall of about 981 * 0.05² / 2 = 1.2
    // cm.
    module_.Advance(5);
    EXPECT_LT(Place().y, -0.5f);

    // Set on the scene, it holds for later advances too. The sheet must be stopped, or it would
    // drift on with the speed it has from wind and fall.
    module_.scene->SetParameters(weightless);
    Cloth().Stop();
    const Vector3 place = Place();
    module_.Advance(5);
    EXPECT_NEAR(Length(Place() - place), 0, 0.1f);

    for (const char* const impossible :
         {"TimeStep=0", "TimeStep=1e-40", "TimeStep=2", "TimeStep=nan", "Gravity{y=inf}"})
    {
        module_.scene->SetParameters(Tree(impossible));
        module_.Advance(1);
        // Taking the errors out leaves an empty list, so that each value has to cause exactly one
        // of its own.
        EXPECT_EQ(std::exchange(module_.errors, {}).size(), 1u) << impossible;
    }
}

TEST_F(CommandTest, AnswersWithAMeshWhatIsNotShared)
{
    module_.Start(SheetOverBox());
    ClothBody& cloth = Cloth("Garments.7");
    // The mask names the three arrays that are fetched below from what YieldMesh fills in.
    cloth.SetMesh(geometry::MakeMask({kPositions, geometry::kTensions, geometry::kPressures}));
    module_.Advance(40);
    TagTree mesh;
    cloth.YieldMesh(mesh);
    EXPECT_NEAR(Fetch(mesh, kPositions)[100].y, 5.4f, 0.3f);
    EXPECT_THAT(Fetch(mesh, geometry::kTensions), Each(::testing::FloatNear(1, 0.1f)));
    const auto& pressures = Fetch(mesh, geometry::kPressures);
    EXPECT_EQ(pressures.size(), 17u * 17u);
    // Cloth at rest needn't press everywhere, so only the greatest pressure is sure to be above
    // zero.
    EXPECT_GT(*std::ranges::max_element(pressures), 0);
}

TEST_F(CommandTest, MeasuresWhatIsAskedFor)
{
    module_.Start(Sheet());
    // Persist keeps the measuring on over the following advance, so that the later call can ask
    // with an empty tree.
    module_.scene->Statistics(Tree("Persist{AdvanceDuration, SimulateDuration, SolverDuration, CdDuration, "
                                   "CrDuration, OtherDuration, Position, LinearVelocity, ParticlesVelocity, "
                                   "ParticlesVelocityOverLimit, Stitching, Unknown}"));
    module_.Advance(10);
    const TagTree stats = module_.scene->Statistics({});
    // Twelve names were asked for, and the unknown one gets no entry.
    EXPECT_EQ(stats.Size(), 11u);
    const auto duration = [&](const char* name)
    { return rt::bits::ttree::FetchDuration<std::chrono::nanoseconds>(Resolve(stats, name)); };
    EXPECT_GT(duration("SolverDuration").count(), 0);
    EXPECT_GE(duration("AdvanceDuration"), duration("SimulateDuration"));
    EXPECT_LT(Fetch<float>(stats, Tag("Position") / "y"), -1);
    // Ten steps of free fall would give 981 * 0.1 = 98 cm/s. The tolerance leaves room for drag.
    EXPECT_NEAR(Fetch<float>(stats, Tag("LinearVelocity") / "y"), -80, 20);
    // This one is a magnitude, hence positive for a falling sheet.
    EXPECT_NEAR(Fetch<float>(stats, "ParticlesVelocity"), 80, 20);
    EXPECT_EQ(Fetch<float>(stats, "ParticlesVelocityOverLimit"), 0);
}

// Raises a guided box by 4 cm in several ways. Each time the cloth that lies on it has to come up
// with it, which shows that the movement reached the simulation and not just the body.
TEST_F(CommandTest, MovesBodies)
{
    constexpr float kWay = 4;
    // The last of the four vectors is the translation.
    const Matrix34 up = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, kWay, 0}}};
    const std::vector<Vector3> box = MakeBox({10, 5, 10}).positions;
    std::vector<Vector3> raised = box;
    for (Vector3& position : raised)
        position.y += kWay;
    TagTree skin;
    Store(skin, kPositions, box);
    // Zeros bind each vertex to bone 0, the only one, with full weight. It has no parent, and its
    // bind pose changes nothing, so the pose below moves the box as a whole.
    Store(skin, geometry::kBoneIndices, std::vector<numeric::Bytes4>(box.size()));
    Store(skin, geometry::kBoneWeights, std::vector<numeric::Vector4>(box.size(), {1, 0, 0, 0}));
    Store(skin, geometry::kBoneParents, std::vector{-1});
    Store(skin, geometry::kPoseAdjustments, std::vector<numeric::Srt>(1));
    Store(skin, geometry::kInverseBindPose, std::vector<numeric::Srt>(1));
    Store(skin, geometry::kPose, std::vector<numeric::Srt>(1));
    TagTree pose;
    Store(pose, geometry::kPose, std::vector<numeric::Srt>{{.translation = {0, kWay, 0}}});

    const std::function<void(GuidedBody&)> cases[] = {
        [&](GuidedBody& body) { body.Transform(up, false, false); },
        [&](GuidedBody& body)
        {
            // Together the two calls have to raise the box by 4 and not by 8.
            body.Transform(up, true, true);
            body.Transform(up, false, true);
        },
        [&](GuidedBody& body)
        {
            body.Transform({}, false, true); // flattens it, which can't be undone by an inverse
            body.MoveParticle(0, {});
            // Has to start from the shape before the flattening, or the box would stay flat.
            body.Transform(up, false, true);
        },
        [&](GuidedBody& body) { body.Morph(raised, 0.1f); },
        [&](GuidedBody& body) { body.Morph(raised, std::nullopt); },
        [&](GuidedBody& body)
        {
            body.SetupAnimation(skin, args::SkinningProvider::Engine);
            body.Animate(pose);
        },
        [&](GuidedBody& body)
        {
            // The vector is a way and not a place: the same one for each corner keeps the box in
            // shape.
            for (unsigned particle = 0; particle < box.size(); ++particle)
                body.MoveParticle(particle, {0, kWay, 0});
        },
    };
    for (const auto& raise : cases)
    {
        TagTree shapes;
        AddShape(shapes, "Sheet", "Cloth", MakeSheet(8, 16, 6));
        // The triangles don't depend on the size, so a box of size zero will do for them.
        AddShape(shapes, "Box", "Guided", {box, MakeBox({}).triangles});
        module_.Start(shapes);
        module_.Advance(20);
        // The sheet starts at 6, above the top of the box at 5, and comes to rest a little over
        // it.
        EXPECT_NEAR(Place().y, 5.4f, 0.3f);
        raise(module_.Get<GuidedBody>("Box"));
        module_.Advance(60);
        // The difference of the addresses is the index of the case that failed.
        EXPECT_NEAR(Place().y, 5.4f + kWay, 0.5f) << &raise - cases;
        EXPECT_THAT(module_.errors, IsEmpty());
    }
}

// Changes a garment's tree after the start and passes it to UpdateMesh with a mask of what to take
// over: first a button is closed, then the cloth is moved, shrunk and unbuttoned.
TEST_F(CommandTest, ObeysUpdatesOfTheGarment)
{
    // Without gravity the sheet stays in place, and the drag calms its movements.
    const TagTree weightless = Tree("Gravity, Wind{Drag=20}");
    Mesh sheet = MakeSheet(8, 16, 0);
    for (Vector3& position : sheet.positions)
        position.y = position.x * position.x / 50; // or it wouldn't know which way to bend
    TagTree shapes;
    TagTree& garment = AddShape(shapes, "Sheet", "Cloth", sheet);
    std::vector<int> vertices(81);
    std::iota(vertices.begin(), vertices.end(), 0);
    // Each vertex maps to itself, so that the button's points with Index 0 and 8 are vertices 0
    // and 8, the ends of the first row, 16 cm apart.
    Store(garment, geometry::kComponents / "0" / geometry::kVertexMapping, vertices);
    Merge(garment, geometry::kButtons / "0",
          Tree("Points{'0'{Pattern=0, Index=0}, '1'{Pattern=0, Index=8}}"));
    Store(garment, geometry::kButtonSets / geometry::kSetVertices, std::vector{0});
    // The state 0 is open and 1 is closed.
    Store(garment, geometry::kButtonSets / geometry::kFastenersStates, std::vector<unsigned char>{0});
    const auto widthAtBorder = [&]
    {
        const std::vector<Vector3> positions = PositionsOf(Cloth());
        return Length(positions[8] - positions[0]);
    };
    module_.Start(shapes);
    module_.scene->SetParameters(weightless);
    module_.Advance(20);
    EXPECT_NEAR(widthAtBorder(), 16, 0.5f);

    // The garment is still the test's own tree, so the change has no effect until UpdateMesh is
    // given it.
    Store(garment, geometry::kButtonSets / geometry::kFastenersStates, std::vector<unsigned char>{1});
    Cloth().UpdateMesh(garment, geometry::MakeMask({geometry::kButtons, geometry::kZippers}));
    module_.Advance(100);
    EXPECT_LT(widthAtBorder(), 2);

    Store(garment, kPositions, MakeSheet(8, 16, 30).positions);
    // There are three lengths for each of the 128 triangles. Edges of 2 cm and diagonals of 2.8 cm
    // shall all become 1 cm, which makes the sheet much narrower than 16.
    Store(garment, geometry::kEdgesLengths, std::vector<float>(3 * 128, 1));
    Store(garment, geometry::kButtonSets / geometry::kFastenersStates, std::vector<unsigned char>{0});
    Cloth().UpdateMesh(garment,
                       geometry::MakeMask({kPositions, geometry::kEdgesLengths, geometry::kButtons}));
    module_.Advance(100);
    // Without gravity the cloth remains at its new height while it shrinks around its middle.
    EXPECT_NEAR(Place().y, 30, 1);
    EXPECT_LT(Width(), 10);
    EXPECT_THAT(module_.errors, IsEmpty());
}

TEST_F(CommandTest, FoldsPleats)
{
    TagTree shapes;
    TagTree& garment = AddShape(shapes, "Sheet", "Cloth", MakeSheet(1, 10, 0));
    const auto pleat = geometry::kPleatSets / "0";
    // First come the ends of the edge to fold, 1 and 2, which both triangles share, then the
    // corners opposite to it, 0 and 3.
    Store(garment, pleat / "Shapes", std::vector<numeric::sda::Vector<4, int>>{{1, 2, 0, 3}});
    Store(garment, pleat / geometry::kPleatsAngles, std::vector{std::numbers::pi_v<float> / 2});
    module_.Start(shapes);
    const TagTree weightless = Tree("Gravity");
    module_.Advance(100, &weightless);
    const std::vector<Vector3> positions = PositionsOf(Cloth());
    // Each of the two corners is 7.07 cm from the fold. At a right angle they are √(7.07² + 7.07²)
    // = 10 cm apart, and flat they would be 14.1.
    EXPECT_NEAR(Length(positions[3] - positions[0]), 10, 0.5f); // across the sheet it was 14
}

TEST_F(CommandTest, HoldsClothAndMaterialsAsDocumentsSay)
{
    TagTree shapes;
    TagTree& garment = AddShape(shapes, "Sheet", "Cloth", MakeSheet(8, 16, 5));
    Mesh box = MakeBox({1, 5, 1});
    for (Vector3& position : box.positions)
        position.x -= 12; // so far beside the sheet that it falls past
    AddShape(shapes, "Wearer", "Guided", box);
    // A vertex with -1 is snapped to nothing, so only vertex 0 is held.
    std::vector<int> triangles(81, -1);
    constexpr int kNearSide = 2;
    // Triangle 2 of the box has corners 1, 3 and 7, on the side that faces the sheet.
    triangles[0] = kNearSide;
    Store(garment, geometry::kSnapIndices, triangles);
    // The weights (1, 0, 0) mean the triangle's first corner, which is the one that distance()
    // measures to. The heights of zero put the vertex right on the surface.
    Store(garment, geometry::kSnapBarycentrics, std::vector<Vector3>(81, {1, 0, 0}));
    Store(garment, geometry::kSnapHeights, std::vector<float>(81));
    TagTree& component = Merge(garment, geometry::kComponents / "0");
    Store(component, geometry::kOrderedIndices, std::vector{0, 1, 2});
    Merge(component, geometry::kPhysicalProperties, Tree("Snapping{Coefficient=0.5}"));
    const auto distance = [&]
    { return Length(PositionsOf(Cloth())[0] - box.positions[box.triangles[kNearSide].x]); };
    module_.Start(shapes);
    module_.Advance(60);
    EXPECT_LT(distance(), 2);
    // Once snapping is off nothing holds the sheet, and in 40 steps it falls far past the wearer.
    module_.scene->SetParameters(Tree("Snapping=false"));
    module_.Advance(40);
    EXPECT_GT(distance(), 10);

    // Cloth of infinite mass doesn't fall.
    module_.Start(Sheet());
    Cloth().SetProperties(Tree("InverseMass=0"));
    module_.Advance(10);
    EXPECT_EQ(Place().y, 0);
    // Empty properties bring back the default mass instead of keeping the one set before, so the
    // sheet falls now.
    Cloth().SetProperties({});
    module_.Advance(10);
    EXPECT_LT(Place().y, -1);
    EXPECT_THAT(module_.errors, IsEmpty());
}

// Lays two sheets on a box, the upper one added last and then first. When it comes first, the
// layers have to be told to repel the other way round. Rays from above then tell which sheet is
// hit in which group.
TEST_F(CommandTest, OrdersLayersAsToldAndFindsTheUppermost)
{
    for (const bool isTurned : {false, true})
    {
        TagTree shapes;
        AddShape(shapes, "Box", "Rigid", MakeBox({10, 5, 10}));
        AddShape(shapes, isTurned ? "Upper" : "Lower", "Cloth", MakeSheet(16, 16, isTurned ? 7 : 6));
        AddShape(shapes, isTurned ? "Lower" : "Upper", "Cloth", MakeSheet(16, 16, isTurned ? 6 : 7));
        module_.Start(shapes);
        if (isTurned)
            Cloth("Upper").SetupLayers(Tree("'0'{InvertedRepulsion}"));
        module_.Advance(60);
        EXPECT_GT(Place("Upper").y, Place("Lower").y + 0.2f);
        // Only the lower sheet gets group 1, so a ray can pick it out though the other one covers
        // it.
        Cloth("Lower").SetGroup(1);

        std::string hits;
        // Connected before the advance, since hits and misses are reported while that runs.
        module_.scene->RayHit.Connect([&](Body& body, unsigned, unsigned)
                                      { hits += &body == &Cloth("Upper") ? "upper " : "lower "; });
        module_.scene->RayMissed.Connect([&](unsigned) { hits += "nothing "; });
        unsigned unused;
        const Ray down = {{1, 50, 1}, {0, -1, 0}};
        // Without a group the ray finds the uppermost sheet, with group 1 the lower one, and with
        // group 2, which no sheet is in, nothing.
        module_.scene->CastRay(down, unused, {}, 0);
        module_.scene->CastRay(down, unused, 1, 0);
        module_.scene->CastRay(down, unused, 2, 0);
        module_.Advance(1);
        EXPECT_EQ(hits, "upper lower nothing ");
    }
}

TEST_F(CommandTest, WeldsVerticesOfOnePlace)
{
    // The sheet's first vertex is there twice, and the second one in its place in a triangle.
    Mesh sheet = MakeSheet(8, 16, 0);
    sheet.positions.push_back(sheet.positions[0]);
    // Vertex 0 was in this triangle only. Now it is in none, and just the welding ties it to the
    // cloth.
    sheet.triangles[0].x = 81;
    TagTree shapes;
    TagTree& garment = AddShape(shapes, "Sheet", "Cloth", sheet);
    std::vector<int> weldings(82);
    std::iota(weldings.begin(), weldings.end(), 0);
    // Vertex 0 is welded to 81, and the others map to themselves.
    weldings[0] = 81;
    Store(garment, geometry::kWeldingMapping, weldings);
    module_.Start(shapes);
    Cloth().MoveParticle(0, {0, 5, 0});
    module_.Advance(5);
    const std::vector<Vector3> positions = PositionsOf(Cloth());
    EXPECT_EQ(positions.size(), 82u);
    // Exactly equal and not just near, because welded vertices share one place.
    EXPECT_EQ(positions[0], positions[81]);
    // The corner was lifted by 5, while vertex 40 in the middle has hardly been pulled along yet.
    EXPECT_GT(positions[0].y, positions[40].y + 1);
}

TEST_F(CommandTest, RefusesWhatItDoesNotKnow)
{
    module_.Start(Sheet());
    // The last vertex is 80, so this is the first index that doesn't exist.
    Cloth().MoveParticle(81, {});
    Cloth().PullParticle(0, {std::numeric_limits<float>::infinity(), 0, 0});
    Cloth().UpdateMesh(Tree("Streams{Vertices{Positions=twelve_bytes}}"), Tree("Streams"));
    module_.Advance(1);
    // One error for each of the three commands: an index out of range, an infinite vector, and
    // text where bytes belong.
    EXPECT_EQ(module_.errors.size(), 3u);
    // The refused commands changed nothing. A single step of falling makes about 0.1 cm.
    EXPECT_NEAR(Place().y, 0, 0.2f);

    TagTree shapes;
    AddShape(shapes, "Sheet", "Cloth", {});
    module_.Start(shapes);
    Cloth().CreateGrip(0, "Soft")->SetupPointer({});
    module_.Advance(1);
    // The three errors from above are still in the list, so the grip on an empty mesh adds two.
    EXPECT_EQ(module_.errors.size(), 5u) << "There is no vertex to hold.";

    module_.scene = module_.engine->CreateScene(Tree("a=Gas"));
    // The scene is created without waiting. A refused one still gets its list of bodies, which is
    // empty.
    ASSERT_TRUE(module_.RunUntil([this] { return module_.scene->GetBodies(); }));
    EXPECT_EQ(module_.scene->GetBodies()->Size(), 0u);
    EXPECT_THAT(module_.errors.back(), HasSubstr("invalid body type"));
}

TEST_F(CommandTest, TellsWhichPartsOfAMeshCannotBe)
{
    TagTree content;
    // Refers into content, so that the changed triangles are what the scene gets.
    TagTree& sheet = Resolve(Merge(content, "Graph", Sheet()), "Sheet");
    for (numeric::Triangle& triangle : Fetch(sheet, geometry::kTriangles))
        triangle = triangle + numeric::Triangle{1, 1, 1}; // as in files that number vertices from 1
    simulator::Scene scene(module_.process.objects, content);
    // Only the last triangle, 71, 79, 80, gets an index past the end, 81. It is left out, and the
    // scene is made from the others.
    EXPECT_EQ(Text(Resolve(scene.TakeDescription(), Dotted("Graph.Sheet.TrianglesLeftOut"))), "1");

    for (const auto* const path : {"Streams.Vertices.Positions", "Topology.Faces.Indices"})
    {
        TagTree shapes = Sheet();
        // Replaces the whole array by a list in text. Each path has to give the same single error.
        Merge(shapes, Tag("Sheet") / Dotted(path), Tree("0, 1, 2"), Combiner::ReplaceRoot);
        module_.scene = module_.engine->CreateScene(shapes);
        ASSERT_TRUE(module_.RunUntil([this] { return module_.scene->GetBodies(); }));
        EXPECT_EQ(module_.errors, std::vector<std::string>{"Error occurred: array isn't given as bytes."})
            << path;
        module_.errors.clear();
    }
}

TEST_F(CommandTest, BoundsWhatWaitsForAStep)
{
    module_.Start(Sheet());
    // No step comes between these commands, so they pile up.
    for (int command = 0; command < 12000; ++command)
        Cloth().PullParticle(0, {});
    module_.process.Poll(); // which makes no steps
    module_.scene->Advance(1);
    ASSERT_TRUE(module_.RunUntil([this] { return module_.scene->GetSteps() == 1; }));
    // At least 2000 of the 12000 are refused, so at most 10000 can be waiting.
    EXPECT_GE(module_.errors.size(), 2000u);
    EXPECT_THAT(module_.errors, Each(HasSubstr("queue size limit reached")));
    module_.errors.clear();
    // The step has emptied the queue, so there is room again and no error follows.
    module_.Advance(1);
    EXPECT_THAT(module_.errors, IsEmpty());
}

TEST_F(CommandTest, LeavesNoNamesOfSharedMemoryBehind)
{
    TagTree content;
    content.Append("Graph", Sheet());
    simulator::Scene scene(module_.process.objects, content);
    const TagTree description = scene.TakeDescription();
    const std::string name(Text(Resolve(description, Tag("Ipc") / "Memory")));
    // Throws and so fails the test if the name is already gone.
    SharedMemory::Open(name);
    // An advance with empty Bodies leaves the name in place. The next one, with an entry in
    // Bodies, removes it, though neither makes a step.
    simulator::Advance(scene, Tree("Steps=0, Bodies"));
    SharedMemory::Open(name);
    simulator::Advance(scene, Tree("Steps=0, Bodies{a}"));
    EXPECT_ANY_THROW(SharedMemory::Open(name));
}

TEST(SharedNames, OfAKilledProcessAreRemoved)
{
    const std::string prefix = MakeUniqueName("Kelvor.{}");
    SharedMemory::Create(prefix + ".Memory", 1);
    // A lock file that no process holds a lock on, as a killed one leaves it.
    std::ofstream("/dev/shm/" + prefix + ".Lock");
    const simulator::SharedNames other;
    SharedMemory::Create(other.GetMemory(), 1);
    // Comes when there are names of a dead owner and of a living one. Only the former may be gone
    // afterwards.
    const simulator::SharedNames next;
    EXPECT_ANY_THROW(SharedMemory::Open(prefix + ".Memory"));
    SharedMemory::Open(other.GetMemory());
}

// Lets the creation of a scene fail halfway for want of file descriptors, and then counts the
// files in shared memory to see that what had been created is removed.
TEST_F(CommandTest, LeavesNoNamesBehindIfItCannotShareAll)
{
    // No other test has memory of this size.
    constexpr std::size_t kVertices = 7919;
    TagTree content;
    AddShape(Merge(content, "Graph"), "Box", "Rigid", {std::vector<Vector3>(kVertices), {}});
    const auto countMemories = []
    {
        const boost::filesystem::directory_iterator files("/dev/shm");
        return std::ranges::count_if(
            files, boost::filesystem::directory_iterator(),
            [](const boost::filesystem::path& file)
            {
                // Other processes may remove files during the iteration. With an error code
                // file_size doesn't throw but returns a value that matches no size.
                boost::system::error_code gone;
                return boost::filesystem::file_size(file, gone) == kVertices * sizeof(Vector3);
            },
            &boost::filesystem::directory_entry::path);
    };

    const auto before = countMemories();
    // There are files for the names and the memory, but none for the mutexes.
    rlimit limit;
    ::getrlimit(RLIMIT_NOFILE, &limit);
    // dup returns the lowest free descriptor, which is the next one that the scene would get.
    const int free = ::dup(STDIN_FILENO);
    ::close(free);
    // The limit is one above the highest descriptor allowed. If 7 is free, a limit of 9 allows 7
    // and 8.
    const rlimit low{static_cast<rlim_t>(free) + 2, limit.rlim_max};
    {
        // Set up before the limit is lowered, and run at the end of the block, because
        // countMemories needs a descriptor for the directory.
        const rt::bits::os::ScopedChange restoration([&] { ::setrlimit(RLIMIT_NOFILE, &limit); });
        ::setrlimit(RLIMIT_NOFILE, &low);
        EXPECT_ANY_THROW(simulator::Scene(module_.process.objects, content));
    }
    EXPECT_EQ(countMemories(), before);
    // With the old limit the same content works and adds one file, which proves that the count
    // above would have noticed a leftover. The scene has a name so that it lives until it is
    // counted.
    const simulator::Scene scene(module_.process.objects, content);
    EXPECT_EQ(countMemories(), before + 1);
}

} // namespace orvan::physics
