/*
 * Tests the completion, transformation and averaging of meshes held as trees. CompleteStreams adds
 * the streams that a mask names, Transform changes positions and normals in place, and
 * AverageComponentsPositions brings the vertices of the pieces back to the garment. The meshes are
 * so small that the expected numbers can be worked out by hand.
 */
#include "numeric/geometry/mesh.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/numeric/mesh.hpp"
#include "tests/numeric/near.hpp"
#include "tests/support/tree.hpp"

namespace orvan::numeric::geometry
{

namespace
{

TagTree MakeTriangle()
{
    // The sides from the first corner are (2, 0, 0) and (0, 4, 0), so the normal that isn't
    // normalized is (0, 0, 8).
    return MakeMesh({{2, 4, 0}, {4, 4, 0}, {2, 8, 0}}, {{0, 1, 2}});
}

} // namespace

TEST(Mesh, CompleteStreamsAddsWhatTheLayoutNames)
{
    TagTree mesh = MakeTriangle();
    const TagTree before = mesh;
    CompleteStreams(mesh, TagTree());
    EXPECT_EQ(mesh, before);

    // The texture is the picture from above, scaled to the size 1.
    CompleteStreams(mesh, MakeMask({kWeldingMapping, kNormals, kTangents, kBitangents, kUv2s}));
    EXPECT_THAT(Fetch(mesh, kWeldingMapping), testing::ElementsAre(0, 1, 2));
    EXPECT_THAT(Fetch(mesh, kNormals), testing::Each(Vector3{0, 0, 8}));
    EXPECT_THAT(Fetch(mesh, kTangents), testing::Each(Vector3{2, 0, 0}));
    EXPECT_THAT(Fetch(mesh, kBitangents), testing::Each(Vector3{0, -4, 0}));
    // The extents are 2 and 4, so (4, 4) becomes (4 / 2, 4 / 4) = (2, 1). The corner isn't moved
    // to the origin.
    EXPECT_THAT(Fetch(mesh, kUv2s), testing::ElementsAre(Vector2{1, 1}, Vector2{2, 1}, Vector2{1, 2}));
    EXPECT_EQ(Find(mesh, kUv0s), nullptr);

    // What is there is kept, and serves for what is missing.
    Fetch(mesh, kNormals)[0] = {7, 7, 7};
    Fetch(mesh, kUv2s)[0] = {7, 7};
    CompleteStreams(mesh, MakeMask({kNormals, kUv0s, kPlanarPositions}));
    EXPECT_EQ(Fetch(mesh, kNormals)[0], (Vector3{7, 7, 7}));
    EXPECT_EQ(Fetch(mesh, kUv0s)[0], (Vector2{7, 7}));
    EXPECT_EQ(Fetch(mesh, kPlanarPositions)[0], (Vector2{7, 7}));
}

TEST(Mesh, CompleteStreamsMakesTheMeshItsOwnComponent)
{
    TagTree mesh = MakeTriangle();
    MergeAssign(mesh, kVertexMapping, {5, 5, 5});
    TagTree component = mesh;
    // The component is a copy of the mesh whose maps lead to itself: vertices 0, 1, 2 and face 0.
    // The old vertex mapping of the mesh stays as it was.
    CompleteStreams(mesh, MakeMask({kComponents}));
    MergeAssign(component, kVertexMapping, {0, 1, 2});
    MergeAssign(component, kFaceMapping, {0});
    ASSERT_EQ(Resolve(mesh, kComponents).Size(), 1u);
    EXPECT_EQ(Resolve(mesh, kComponents).at(0).tag, "");
    EXPECT_EQ(Resolve(mesh, kComponents).at(0).tree, component);
    EXPECT_EQ(Fetch(mesh, kVertexMapping)[0], 5);
}

TEST(Mesh, AFlatSideMakesNoUndefinedTexture)
{
    // The x extent is 0, which must not become a divisor: u is 0 at each corner. The texture then
    // has no area, and the tangents are zero.
    TagTree mesh = MakeMesh({{2, 4, 0}, {2, 8, 0}, {2, 4, 9}}, {{0, 1, 2}});
    CompleteStreams(mesh, MakeMask({kUv0s, kTangents}));
    EXPECT_THAT(Fetch(mesh, kUv0s), testing::ElementsAre(Vector2{0, 1}, Vector2{0, 2}, Vector2{0, 1}));
    EXPECT_THAT(Fetch(mesh, kTangents), testing::Each(Vector3{}));
}

TEST(Mesh, TransformsPositionsAndNormals)
{
    TagTree mesh = MakeTriangle();
    MergeAssign(mesh, kNormals, {{1, 1, 0}});
    TagTree node = Tree("Scaling{x=2, y=1, z=1}, Translation{z=5}");
    Transform(mesh, node, true);
    EXPECT_THAT(Fetch(mesh, kPositions)[1], Near(Vector3{8, 4, 5}));
    // A normal is divided by the scaling, 1 / 2 = 0.5, and isn't moved or normalized.
    EXPECT_THAT(Fetch(mesh, kNormals)[0], Near(Vector3{0.5f, 1, 0}));

    // The node now holds a matrix itself. Only that is applied: z goes from 5 to 0, while x stays
    // 8 in spite of the Scaling below the node.
    Assign(node, Array<Matrix34>{{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, -5}}}});
    Transform(mesh, node, false);
    EXPECT_THAT(Fetch(mesh, kPositions)[1], Near(Vector3{8, 4, 0}));
    TagTree empty;
    Transform(empty, node, true);
    EXPECT_EQ(empty, TagTree());
}

TEST(Mesh, AveragesTheVerticesOfComponents)
{
    TagTree garment;
    MergeAssign(garment, kPositions, Array<Vector3, PositionsTag>(3, {7, 7, 7}));
    const auto add = [&](std::initializer_list<Vector3> positions, std::initializer_list<int> mapping)
    {
        TagTree& component = Merge(garment, kComponents).Append("piece").tree;
        MergeAssign(component, kPositions, positions);
        MergeAssign(component, kVertexMapping, mapping);
    };
    // Garment vertex 2 gets (1, 0, 0) from this piece and (3, 2, 0) from the next, on average (2,
    // 1, 0). Vertex 1 is in no piece and becomes zero instead of keeping its 7s.
    add({{1, 0, 0}, {5, 6, 7}}, {2, 0});
    add({{3, 2, 0}}, {2});
    AverageComponentsPositions(garment);
    EXPECT_THAT(Fetch(garment, kPositions),
                testing::ElementsAre(Vector3{5, 6, 7}, Vector3{0, 0, 0}, Vector3{2, 1, 0}));

    // Too short, one past the last vertex, and negative. The garment must be unchanged after the
    // exception.
    for (const std::initializer_list<int>& mapping : {std::initializer_list<int>{}, {3}, {-1}})
    {
        TagTree wrong = garment;
        MergeAssign(Resolve(wrong, kComponents).FindNth(1)->tree, kVertexMapping, mapping);
        const TagTree before = wrong;
        EXPECT_THROW(AverageComponentsPositions(wrong), rt::diag::LookupError);
        EXPECT_EQ(wrong, before);
    }
}

} // namespace orvan::numeric::geometry
