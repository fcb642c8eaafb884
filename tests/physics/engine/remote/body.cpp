/*
 * Drives a rigid, a guided and a cloth body of a scene whose other end is played by a RemotePeer.
 * A test calls Start first, which builds the scene and looks up the bodies; then it operates on
 * them, takes the messages they have sent and compares their content. Where results are needed, it
 * advances the scene, takes the message and replies to it before it reads the body. The last tests
 * pass positions through named shared memory, guarded by named mutexes, instead of through
 * messages.
 */
#include "physics/engine/body.hpp"

#include "physics/engine/grip.hpp"
#include "physics/engine/remote/shared_memory.hpp"
#include "tests/numeric/mesh.hpp"
#include "tests/physics/engine/remote/peer.hpp"
#include "tests/support/failure.hpp"

#include <mutex>

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using geometry::kNormals;
using geometry::kPositions;
using geometry::kPressures;
using geometry::kTensions;
using geometry::MakeMask;
using numeric::Triangle;
using testing::FailureOf;

namespace
{

/// A right triangle, and a vertex that belongs to none.
TagTree Corner()
{
    // The second face names vertex 9 of only 4, so whatever walks the faces has to pass over it.
    // Vertex 3 shows what a vertex without a face gets.
    return geometry::MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {5, 5, 5}}, {{0, 1, 2}, {0, 1, 9}});
}

/// One body of each kind.
class RemoteBodyTest : public ::testing::Test
{
protected:
    // All three bodies get the same mesh and, unless it is empty, the same region of shared
    // memory. Tests rely on that when they write through one body and read through another.
    void Start(const TagTree& mesh, const TagTree& region = {}, const TagTree& ipc = {})
    {
        TagTree graph;
        for (const char* const kind : {"Rigid", "Guided", "Cloth"})
        {
            // The kind also serves as the name, so a command can be matched by "Body=Rigid" and
            // the body found under the same key.
            TagTree& node = Assign(graph.Append(kind).tree, kind);
            DocComposer{node}("Name", kind)("Mesh", mesh);
            if (region.Size() > 0)
                node.Append("Ipc", region);
        }
        scene_ = peer_.CreateReadyScene(std::move(graph), ipc);
        // Get dereferences the bodies, so Start must not go on without them.
        ASSERT_NE(scene_->GetBodies(), nullptr);
        rigid_ = Get<RigidBody>("Rigid");
        guided_ = Get<GuidedBody>("Guided");
        cloth_ = Get<ClothBody>("Cloth");
    }

    template <typename Kind>
    Kind* Get(const char* name) const
    {
        // Yields null if the body under that name is of another kind.
        return dynamic_cast<Kind*>(GetBody(Resolve(*scene_->GetBodies(), name)));
    }

    /// What the next step asks of the cloth.
    std::string TakeStep()
    {
        scene_->Advance(1);
        // Throws if the step has sent nothing. The step isn't replied to, and the next one can be
        // taken all the same.
        const TagTree message = peer_.Take().at(0);
        return ToText(Resolve(message, Tag("Content") / "Bodies" / "Cloth"));
    }

    RemotePeer peer_;
    std::unique_ptr<Scene> scene_;
    RigidBody* rigid_ = nullptr;
    GuidedBody* guided_ = nullptr;
    ClothBody* cloth_ = nullptr;
};

// The leaves are short texts, so a message turned into text shows at once which of them were sent.
// Component b has no streams, and region r has a node besides its properties, to show what is
// picked from each.
const TagTree kGarment = Tree(
    "Streams{Vertices{SnapHeights=h, Positions=p}}, Details{Seams{'0'}, Pleats=d}, Topology{Sets{Pleats=s, "
    "PhysicsDomains{'0'{PhysicalProperties=d0}}, PhysicsRegions{r{PhysicalProperties=r0, Rest}}}}, "
    "Components{a{Streams{Vertices{Mapping=m, Uv0s=u}}, Properties{Physical{PhysicalProperties=pa}}}, "
    "b{Properties{Physical{PhysicalProperties=pb}}}}");

} // namespace

TEST_F(RemoteBodyTest, SendsACommandForEachOperation)
{
    Start({});
    std::unique_ptr<Grip> grip;
    const Ray ray = {{0, 1, 0}, {0, 0, 1}};
    // The order matters: the grip made by one case is used by those after it, until its reset
    // sends a CreateGrip without a particle. Zero components of vectors are left out, so {0, 2, 0}
    // becomes "Force{y=2.0}" and {0, 0, 0} a bare "Displacement". Of the bones only the pose is
    // sent, not the names. A mask of "Details{Pleats}" brings the pleats under Topology.
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[&] { cloth_->SetProperties(Tree("a=1")); }, "SetProperties{Properties{a=1}, Body=Cloth}"},
        {[&] { cloth_->SetupLayers(Tree("0")); }, "SetupLayers{Layers{0}, Body=Cloth}"},
        {[&] { rigid_->SetGroup(4); }, "SetGroup{Group=4, Body=Rigid}"},
        {[&] { rigid_->Stop(); }, "Stop{Body=Rigid}"},
        {[&] {
             cloth_->MoveParticle(2, {0, 0, 0});
         },
         "MoveParticle{Particle=2, Displacement, Body=Cloth}"},
        {[&] {
             cloth_->PullParticle(3, {0, 2, 0});
         },
         "PullParticle{Particle=3, Force{y=2.0}, Body=Cloth}"},
        {[&] { rigid_->Morph(Tree("Streams{Vertices{Positions=twelve_bytes}}"), 0.5f); },
         "Morph{Seconds=0.5, Mesh{Streams{Vertices{Positions=twelve_bytes}}}, Body=Rigid}"},
        {[&]
         { guided_->SetupAnimation(Tree("Streams{Bones{Pose=p, Names=n}}"), args::SkinningProvider::Body); },
         "SetupAnimation{Mesh{Streams{Bones{Pose=p}}}, SkinningProvider=Body, Body=Guided}"},
        {[&] { guided_->Animate(Tree("Streams{Bones{Pose=p, Names=n}}")); },
         "Animate{Mesh{Streams{Bones{Pose=p}}}, Body=Guided}"},
        {[&] { grip = cloth_->CreateGrip(7, "Soft"); }, "CreateGrip{Particle=7, Profile=Soft, Body=Cloth}"},
        {[&] { EXPECT_TRUE(grip->SetupPointer(ray)); },
         "UpdateGrip{Pointer{Origin{y=1.0}, Direction{z=1.0}}, Setup, Body=Cloth}"},
        {[&] { grip->DragByPointer(ray); },
         "UpdateGrip{Pointer{Origin{y=1.0}, Direction{z=1.0}}, Body=Cloth}"},
        {[&] {
             grip->Move({1, 0, 0});
         },
         "UpdateGrip{Position{x=1.0}, Body=Cloth}"},
        {[&] { grip.reset(); }, "CreateGrip{Body=Cloth}"},
        {[&] { cloth_->UpdateMesh(kGarment, Tree("Streams, Unknown")); },
         "UpdateMesh{Mesh{Streams{Vertices{SnapHeights=h, Positions=p}}}, Body=Cloth}"},
        {[&] { cloth_->UpdateMesh(kGarment, Tree("Details{Pleats}")); },
         "UpdateMesh{Mesh{Topology{Sets{Pleats=s}}}, Body=Cloth}"},
    };
    for (const auto& [operation, command] : cases)
    {
        // The message is taken right after its operation, so that each command is compared on its
        // own.
        operation();
        EXPECT_EQ(peer_.TakeText(), command);
    }

    // Twelve different numbers, so that swapped rows or columns would show. The matrix is compared
    // as a value, and the two flags by the mere presence of their nodes.
    const Matrix34 matrix = {{{1, 2, 3}, {4, 5, 6}, {7, 8, 9}, {10, 11, 12}}};
    rigid_->Transform(matrix, true, true);
    const TagTree message = peer_.Take().at(0);
    const TagTree& content = Resolve(message, "Content");
    EXPECT_EQ(Fetch<const Matrix34&>(content, "Transformations"), matrix);
    EXPECT_NE(Find(content, "Relative"), nullptr);
    EXPECT_NE(Find(content, "Teleport"), nullptr);

    // The value 2 is no known provider. The coercion throws before anything goes out, which the
    // empty Take at the end confirms for this call and for GetShape.
    EXPECT_EQ(FailureOf<rt::diag::CastError>(
                  [&] { guided_->SetupAnimation(kGarment, static_cast<args::SkinningProvider>(2)); }),
              "skinning provider coercion failed");
    EXPECT_THROW(cloth_->GetShape(), rt::diag::NotImplementedError);
    EXPECT_TRUE(peer_.Take().empty());
}

TEST_F(RemoteBodyTest, DescribesAGarmentOnceAndThenItsChanges)
{
    Start({});
    // Positions among the children of a node: -1 counts from the end and so picks b out of a and
    // b, while 5 picks nothing and must fail.
    const int second[] = {-1};
    const int first[] = {0};
    const int none[] = {5};
    // Nothing is sent, so the whole description is still due.
    EXPECT_EQ(FailureOf<rt::bits::ttree::NavigationError>(
                  [&] { cloth_->UpdateProperties(kGarment, none, {}, {}, false); }),
              "path resolution failed: Components.*[5].Properties.Physical.PhysicalProperties");
    EXPECT_EQ(FailureOf<rt::bits::ttree::NavigationError>(
                  [&] { cloth_->UpdateProperties(kGarment, {}, {}, first, false); }),
              "fail to merge path: Topology.Sets.PhysicsRegions.*[0].PhysicalProperties");
    EXPECT_TRUE(peer_.Take().empty());

    // Sends the properties first and then the description, which has the properties of domains and
    // regions but only the names of components without a mapping. Positions, Uv0s and pleats stay
    // out of it.
    cloth_->Setup(Tree("p=1"), kGarment);
    const std::vector<TagTree> messages = peer_.Take();
    ASSERT_EQ(messages.size(), 2u);
    EXPECT_EQ(Resolve(messages[0], "Content"), Tree("Properties{p=1}, Body=Cloth"));
    EXPECT_EQ(Resolve(messages[1], "Content"),
              Tree("Mesh{Streams{Vertices{SnapHeights=h}}, Topology{Sets{PhysicsDomains{'0'{"
                   "PhysicalProperties=d0}}, PhysicsRegions{r{PhysicalProperties=r0, Rest}}}}, "
                   "Details{Seams{'0'}}, Components{a{Streams{Vertices{Mapping=m}}}, b}}, Components, "
                   "Overridden, Body=Cloth"));

    // From now on only what is picked carries its properties: component b and domain 0. Component
    // a and region r are still named, so that -1 counts over the same children at the other end.
    cloth_->UpdateProperties(kGarment, second, first, {}, false);
    TagTree message = peer_.Take().at(0);
    TagTree& content = Resolve(message, "Content");
    EXPECT_EQ(Fetch<Array<int>>(content, "Components"), Array<int>{-1});
    EXPECT_EQ(Fetch<Array<int>>(content, "Domains"), Array<int>{0});
    EXPECT_EQ(Resolve(content, "Mesh"),
              Tree("Components{a, b{Properties{Physical{PhysicalProperties=pb}}}}, "
                   "Topology{Sets{PhysicsDomains{'0'{PhysicalProperties=d0}}, PhysicsRegions{r}}}"));
}

TEST_F(RemoteBodyTest, AsksForWhatItCannotComputeItself)
{
    Start({});
    EXPECT_EQ(TakeStep(), "MeshFilter");
    // Normals are not asked for, since the body derives them from positions, which are requested
    // in their place.
    cloth_->SetMesh(MakeMask({kNormals, kTensions, kPressures}));
    EXPECT_EQ(TakeStep(), "MeshFilter{Streams{Vertices{Tensions, Pressures, Positions}}}, BlurTensions, "
                          "BlurPressures");
    cloth_->SetMeshFilter(false, false);
    EXPECT_EQ(TakeStep(), "MeshFilter{Streams{Vertices{Tensions, Pressures, Positions}}}");
    cloth_->SetMeshFilter(true, false);
    // Weights for the axes make the body compute tensions itself: they leave the request together
    // with their blur, and positions are needed instead.
    cloth_->SetTensionAnisotropy(1, {1, 0});
    EXPECT_EQ(TakeStep(), "MeshFilter{Streams{Vertices{Pressures, Positions}}}");
    // Without weights the other end computes tensions again. Their blur is back as well, since the
    // filter set above still holds.
    cloth_->SetTensionAnisotropy(std::nullopt);
    cloth_->SetMesh(MakeMask({kTensions}));
    EXPECT_EQ(TakeStep(), "MeshFilter{Streams{Vertices{Tensions}}}, BlurTensions");
}

TEST_F(RemoteBodyTest, YieldsItsMeshWithFreshNormals)
{
    Start(Corner());
    TagTree all;
    // Without a mask the whole mesh is yielded, including the face that points outside it.
    cloth_->YieldMesh(all);
    EXPECT_EQ(all, Corner());

    cloth_->SetMesh(MakeMask({kNormals}));
    TagTree mesh;
    cloth_->YieldMesh(mesh);
    EXPECT_EQ(Fetch(mesh, kNormals),
              (Array<Vector3, geometry::NormalsTag>{{0, 0, 1}, {0, 0, 1}, {0, 0, 1}, {0, 0, 0}}));

    TagTree moved;
    MergeAssign(moved, Tag("Cloth") / "Mesh" / kPositions,
                Array<Vector3>{{0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {5, 5, 5}});
    TagTree reply;
    reply.Append("Bodies", std::move(moved));
    // The reply answers this step, so the step has to be sent and its message taken first.
    scene_->Advance(1);
    peer_.Take();
    peer_.Reply("Advance", std::move(reply));
    cloth_->YieldMesh(mesh);
    // The normal is the cross product of two edges and isn't scaled to length 1: edges of 2 and 2
    // give 2 * 2 = 4, where those of 1 gave 1.
    EXPECT_EQ(Fetch(mesh, kNormals)[0], (Vector3{0, 0, 4}));
    EXPECT_EQ(cloth_->GetParticlePosition(2), (Vector3{0, 2, 0}));
    EXPECT_EQ(FailureOf<rt::diag::LookupError>([&] { cloth_->GetParticlePosition(4); }),
              "index is out of range");
    // The length must match the 4 particles exactly; 3 is refused rather than filled in part.
    std::vector<Vector3> positions(3);
    EXPECT_EQ(FailureOf<EngineError>([&] { cloth_->GetParticlesPositions(positions); }),
              "number of particles is invalid");
    positions.resize(4);
    cloth_->GetParticlesPositions(positions);
    EXPECT_EQ(positions[3], (Vector3{5, 5, 5}));
}

TEST_F(RemoteBodyTest, ComputesTensionsOfWhatItYields)
{
    TagTree mesh = Corner();
    // Rest lengths of half the actual edges, so the first triangle is stretched twice along both
    // axes. The zeros belong to the face that points outside the mesh.
    MergeAssign(mesh, geometry::kEdgesLengths, {0.5f, std::sqrt(0.5f), 0.5f, 0, 0, 0});
    TagTree& component = Merge(mesh, geometry::kComponents / "a");
    MergeAssign(component, geometry::kUv0s, {{0, 0}, {1, 0}, {0, 1}});
    MergeAssign(component, geometry::kTriangles, {{0, 1, 2}});
    MergeAssign(component, geometry::kFaceMapping, {0});
    Start(mesh);
    cloth_->SetTensionAnisotropy(Vector2{0.5f, 0.5f});
    // Tensions are computed from the tree that is yielded, so a mask without positions leaves the
    // computation without its input.
    cloth_->SetMesh(MakeMask({kTensions}));
    TagTree yielded;
    EXPECT_EQ(FailureOf<rt::bits::ttree::NavigationError>([&] { cloth_->YieldMesh(yielded); }),
              "path resolution failed: Streams.Vertices.Positions");

    cloth_->SetMesh(MakeMask({kTensions, kPositions, geometry::kFaces, geometry::kComponents}));
    cloth_->YieldMesh(yielded);
    const auto& tensions = Fetch(yielded, kTensions);
    ASSERT_EQ(tensions.size(), 4u);
    // Weights of 0.5 and a stretch of 2 give 1.5 on each axis, 2.25 together. Vertex 3 has no
    // triangle and gets 1.
    EXPECT_NEAR(tensions[0], 2.25f, 1e-5f);
    EXPECT_NEAR(tensions[3], 1, 1e-5f);
}

/// Memory that the test's side of the exchange has made.
class SharedRemoteBodyTest : public RemoteBodyTest
{
protected:
    SharedRemoteBodyTest()
    {
        // Start hands these names to the scene, which opens the same memory and mutexes by them.
        DocComposer{ipc_}("Memory", memoryName_)("InputMutex", inputName_)("OutputMutex", outputName_);
    }

    ~SharedRemoteBodyTest() override
    {
        // Names may outlive the objects that were opened by them, so each is removed when the test
        // ends.
        SharedMemory::RemoveName(memoryName_);
        SharedMutex::RemoveName(inputName_);
        SharedMutex::RemoveName(outputName_);
    }

    // The region's 24 bytes hold two vectors of 12 bytes each, so only indices 0 and 1 may be
    // used.
    Vector3* Positions() const { return reinterpret_cast<Vector3*>(region_.bytes.data()); }

    void Step()
    {
        scene_->Advance(1);
        peer_.Take();
        // The reply names the cloth but has no positions, so new ones can only come from the
        // memory.
        peer_.Reply("Advance", Tree("Bodies{Cloth}"));
    }

    // The names must be declared before the region and the mutexes, because members are
    // initialised in the order of declaration and those are created from them.
    const std::string memoryName_ = MakeUniqueName("Test.{}.Memory");
    const std::string inputName_ = MakeUniqueName("Test.{}.Input");
    const std::string outputName_ = MakeUniqueName("Test.{}.Output");
    // Maps bytes 24 to 47 of 100, the same part that tests give to the bodies as "Offset=24,
    // Size=24".
    const SharedRegion region_ = SharedMemory::Create(memoryName_, 100).Map(24, 24);
    SharedMutex input_ = SharedMutex::Create(inputName_);
    SharedMutex output_ = SharedMutex::Create(outputName_);
    TagTree ipc_;
};

TEST_F(SharedRemoteBodyTest, PassesPositionsThroughTheMemory)
{
    Start(Corner(), Tree("Offset=24, Size=24"), ipc_);
    const Vector3 targets[] = {{1, 1, 1}, {2, 2, 2}, {3, 3, 3}};
    // Two vectors fill the region exactly, so the command goes out without a mesh.
    rigid_->Morph(std::span(targets).first(2), {});
    EXPECT_EQ(peer_.TakeText(), "Morph{Body=Rigid}");
    EXPECT_EQ(Positions()[1], targets[1]);
    // Three take 36 bytes, more than the region's 24, so they travel in the message instead.
    rigid_->Morph(targets, {}); // too many for the region
    EXPECT_EQ(Fetch<Array<Vector3>>(peer_.Take().at(0), Tag("Content") / "Mesh" / kPositions).size(), 3u);

    // Only the first particle is overwritten. The second still has what the rigid body's Morph
    // left in the shared region, and the fourth, which lies beyond it, keeps its place from the
    // mesh.
    Positions()[0] = {7, 8, 9};
    Step();
    EXPECT_EQ(cloth_->GetParticlePosition(0), (Vector3{7, 8, 9}));
    EXPECT_EQ(cloth_->GetParticlePosition(1), (Vector3{2, 2, 2}));
    EXPECT_EQ(cloth_->GetParticlePosition(3), (Vector3{5, 5, 5}));
}

TEST_F(SharedRemoteBodyTest, GivesUpTheLockOfADeadProcess)
{
    Start(Corner(), Tree("Offset=24, Size=24"), ipc_);
    // Held for the whole test, so the scene can't get the mutex during the step. It reports an
    // abandoned mutex instead of waiting for ever, and the step isn't counted.
    const std::lock_guard lock(input_);
    Step();
    EXPECT_EQ(scene_->GetSteps(), 0u);
    // Step has already taken the Advance message, so the first one left is the scene's answer to
    // the reply.
    const TagTree answer = peer_.Take().at(0);
    EXPECT_EQ(Text(Resolve(answer, Tag("Exception") / "Message")),
              "Error occurred: shared mutex is abandoned.");
}

TEST_F(SharedRemoteBodyTest, MapsNothingBehindTheEndOfTheMemory)
{
    // The first three end just past the 100 bytes, as 76 + 25 = 101 does. In the last two the sum
    // of offset and size wraps round to 1, so a check of the plain sum would let them through.
    const std::pair<std::uint64_t, std::uint64_t> outside[] = {
        {76, 25}, {100, 1}, {0, 101}, {~std::uint64_t{0}, 2}, {2, ~std::uint64_t{0}}};
    const SharedMemory memory = SharedMemory::Open(memoryName_);
    for (const auto& [offset, size] : outside)
        EXPECT_THROW(memory.Map(offset, size), rt::diag::LookupError) << offset;
    // Ends exactly at 100, which is still inside.
    EXPECT_EQ(memory.Map(76, 24).bytes.size(), 24u);
    // An empty range is allowed at whatever offset, even one far past the end.
    EXPECT_TRUE(memory.Map(1000, 0).bytes.empty());
}

} // namespace orvan::physics
