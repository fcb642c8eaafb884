/*
 * Checks the numeric service's conversion between mesh documents and engine geometries, along with
 * mesh files, line traces and topology measures. Yield turns a document into geometries and
 * Construe turns them back, so one triangle with known values serves as input and as expectation.
 * Documents and the editor differ in axes, texture origin and tangent layout, and the expected
 * arrays spell these differences out. Tests that provoke reports must take them, since the base
 * fixture expects none to be left at its end.
 */
#include "numeric/geometry/schema.hpp"
#include "tests/kelvor/services/numeric_test.hpp"
#include "tests/support/tree.hpp"

#include <limits>

namespace orvan
{

namespace
{

using testing::NumericTest;
namespace geo = numeric::geometry;

/// Three vertices with everything that can be drawn.
TagTree MakeTriangle()
{
    TagTree mesh;
    MergeAssign(mesh, geo::kIndices, {0, 1, 2});
    MergeAssign(mesh, geo::kPositions, {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}});
    MergeAssign(mesh, geo::kNormals, {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}});
    MergeAssign(mesh, geo::kTangents, {{1, 0, 0}, {1, 0, 0}, {1, 0, 0}});
    // The middle bitangent points the other way, so the sign stored with the tangents has to
    // differ between vertices.
    MergeAssign(mesh, geo::kBitangents, {{0, 1, 0}, {0, -1, 0}, {0, 1, 0}});
    MergeAssign(mesh, geo::kUv1s, {{0.25f, 0.25f}, {0, 0}, {1, 1}});
    return mesh;
}

const TagTree kTriangle = MakeTriangle();

/// A triangle across the x axis at a distance.
UKelvorNumericGeometry* MakeWall(float x)
{
    auto* const wall = NewObject<UKelvorNumericGeometry>();
    wall->vertices = {x, -1, -1, x, 2, -1, x, -1, 2};
    wall->triangles = {0, 1, 2};
    FBoxSphereBounds ignored;
    // The box that comes back is not needed. The corners at -1 and 2 put the x axis inside the
    // triangle, so a trace along it can hit.
    EXPECT_TRUE(CallFunction<bool>(UKelvorNumericService::StaticClass(), "Bounds", ignored,
                                   TArray<UKelvorNumericGeometry*>{wall}, true));
    return wall;
}

TEST_F(NumericTest, YieldsTheWholeMesh)
{
    const auto geometries = Yield(MakeTriangle());
    ASSERT_EQ(geometries.size(), 1u);
    const UKelvorNumericGeometry& geometry = *geometries[0];
    // Y and Z change places: the position 1, 2, 3 becomes 1, 3, 2. Normals and tangents are
    // swapped in the same way.
    EXPECT_EQ(geometry.vertices, (TArray<float>{1, 3, 2, 4, 6, 5, 7, 9, 8}));
    EXPECT_EQ(geometry.normals, (TArray<float>{0, 1, 0, 0, 1, 0, 0, 1, 0}));
    // The fourth element is the side of the bitangent. Where it equals the cross product of normal
    // and tangent in the document, as at the first vertex, the sign is -1; the flipped one in the
    // middle gives 1.
    EXPECT_EQ(geometry.tangents, (TArray<float>{1, 0, 0, -1, 1, 0, 0, 1, 1, 0, 0, -1}));
    EXPECT_EQ(geometry.uv0s, TArray<float>());
    // V is counted from the other end: 0.25 becomes 0.75, and 0 becomes 1. The mesh has no first
    // set of coordinates, so that array stays empty.
    EXPECT_EQ(geometry.uv1s, (TArray<float>{0.25f, 0.75f, 0, 1, 1, 0}));
    EXPECT_EQ(geometry.bounds.origin, (FVector{4, 6, 5}));
    EXPECT_TRUE(kelvor::IsValidGeometry(&geometry));
}

TEST_F(NumericTest, YieldsComponentsByTheirMapping)
{
    TagTree mesh = MakeTriangle();
    TagTree component;
    MergeAssign(component, geo::kIndices, {0, 1, 0});
    // Vertex 0 of the component is vertex 2 of the mesh, and vertex 1 is vertex 0. All streams are
    // gathered through this mapping, so the positions start with 7, 9, 8.
    MergeAssign(component, geo::kVertexMapping, {2, 0});
    TagTree& components = Merge(mesh, geo::kComponents);
    components.Append("a", component);
    components.Append("b", MakeTriangle());
    const auto geometries = Yield(mesh);
    ASSERT_EQ(geometries.size(), 2u);
    EXPECT_EQ(geometries[0]->vertices, (TArray<float>{7, 9, 8, 1, 3, 2}));
    EXPECT_EQ(geometries[0]->tangents, (TArray<float>{1, 0, 0, -1, 1, 0, 0, -1}));
    EXPECT_EQ(geometries[0]->uv1s, (TArray<float>{1, 0, 0.25f, 0.75f}));

    // The mesh has vertices 0 to 2, so these are the nearest wrong values on both sides. The bad
    // component is reported and left out, while the other one is still yielded.
    for (const int wrong : {3, -1})
    {
        Fetch(components.FindUnique("a")->tree, geo::kVertexMapping)[0] = wrong;
        EXPECT_EQ(Yield(mesh).size(), 1u);
        EXPECT_EQ(result, EKelvorResult::failed);
        EXPECT_EQ(project.TakeMessages(), "Error occurred: index is out of range.|");
    }
}

TEST_F(NumericTest, LeavesOutTangentsOfAnotherCount)
{
    TagTree mesh = MakeTriangle();
    // Two bitangents for three vertices give no sign for the last one. The tangents are dropped
    // without a report, and the geometry is still made.
    FetchResized(mesh, geo::kBitangents, 2);
    EXPECT_EQ(Yield(mesh)[0]->tangents, TArray<float>());
    // A document without indices is reported, yet one geometry comes back.
    EXPECT_EQ(Yield(TagTree()).size(), 1u);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: path resolution failed. (Topology.Faces.Indices)|");
}

TEST_F(NumericTest, ConstruesWhatItYields)
{
    auto* const geometry = Yield(MakeTriangle())[0];
    constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
    // Four scalars per vertex, which become the bytes of its colour.
    geometry->scalars = {1, 0.5f, 0, 0.999f, 2, -0.1f, 1e30f, kNaN, 0, 0, 0, 0};
    auto* const invalid = NewObject<UKelvorNumericGeometry>();
    // Names vertex 1 in a geometry that has no vertices.
    invalid->triangles = {1};
    const auto construe = [&](TArray<UKelvorNumericGeometry*> geometries) -> TagTree
    {
        auto* const document = CallFunction<UKelvorDocument*>(service, "Construe", result, geometries);
        EXPECT_EQ(result, EKelvorResult::then);
        return UKelvorDocumentReference::Dereference(document);
    };
    const TagTree mesh = construe({geometry});
    EXPECT_EQ(Fetch(mesh, geo::kPositions), Fetch(kTriangle, geo::kPositions));
    EXPECT_EQ(Fetch(mesh, geo::kNormals), Fetch(kTriangle, geo::kNormals));
    const auto& colors = Fetch(mesh, geo::kColors);
    // Values are multiplied by 255 and cut off, not rounded: 0.5 gives 127, and 0.999 gives 254.
    EXPECT_EQ(colors[0], (numeric::Bytes4{255, 127, 0, 254}));
    // Values out of range wrap around instead of being clamped: 2 gives 510, which is 254 modulo
    // 256, and -0.1 gives -25, which is 231. Huge values and NaN become 0.
    EXPECT_EQ(colors[1], (numeric::Bytes4{254, 231, 0, 0}));
    // The invalid and the null geometry are skipped, which leaves two components. With nothing
    // valid at all, the document is empty and the call still succeeds.
    EXPECT_EQ(construe({geometry, invalid, geometry, nullptr}).at(0).tree.Size(), 2u);
    EXPECT_EQ(construe({invalid}), TagTree());
}

TEST_F(NumericTest, ReadsAndWritesMeshFiles)
{
    auto* const document = kelvor::MakeDocument(*project.tarsk, MakeTriangle());
    const FString path = FPaths::projectUserDir + "/mesh.geo";
    // With "unknown" as the format, the extension of the path decides, both here and for the
    // second file below.
    CallFunction(service, "Write", result, document, path, "unknown");
    EXPECT_EQ(result, EKelvorResult::then);
    auto* const read = CallFunction<UKelvorDocument*>(service, "Read", result, path);
    ASSERT_EQ(result, EKelvorResult::then) << project.messages;
    EXPECT_EQ(Fetch(UKelvorDocumentReference::Dereference(read), geo::kPositions),
              Fetch(kTriangle, geo::kPositions));

    CallFunction(service, "Write", result, document, FPaths::projectUserDir + "/mesh.tjn", "unknown");
    EXPECT_EQ(project.folder.Read("mesh.tjn").front(), '{') << "the form of the extension";

    EXPECT_EQ(CallFunction<UKelvorDocument*>(service, "Read", result, path, "ply"), nullptr);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: unsupported mesh serialization format.|");
}

TEST_F(NumericTest, TracesTheNearestTriangle)
{
    TArray<UKelvorNumericGeometry*> walls = {MakeWall(5), MakeWall(3), MakeWall(4)};
    // The bad triangle is skipped but keeps its number, so the hit is reported as primitive 1.
    walls[1]->triangles = {0, 1, 7, 0, 1, 2}; // the first one names a vertex that doesn't exist
    std::int32_t geometry = 0, primitive = 0;
    FVector point{}, normal{};
    float distance = 0;
    const auto trace = [&](const FVector& end)
    {
        return CallFunction<bool>(UKelvorNumericService::StaticClass(), "LineTrace", geometry, primitive,
                                  point, normal, distance, walls, FVector{1, 0, 0}, end);
    };
    EXPECT_TRUE(trace({9, 0, 0}));
    EXPECT_EQ(geometry, 1);
    EXPECT_EQ(primitive, 1);
    EXPECT_EQ(point, (FVector{3, 0, 0}));
    // From the start at x = 1 to the wall at x = 3. The walls at 4 and 5 lie behind it, although
    // one of them comes first in the array.
    EXPECT_EQ(distance, 2);

    // The line ends before the first wall. A miss gives -1 as the geometry and the end of the line
    // as the point.
    EXPECT_FALSE(trace({2, 0, 0}));
    EXPECT_EQ(geometry, -1);
    EXPECT_EQ(point, (FVector{2, 0, 0}));
    EXPECT_EQ(normal, (FVector{1, 0, 0}));
    walls[0]->MarkAsGarbage();
    EXPECT_FALSE(trace({9, 0, 0})) << "one invalid geometry refuses the call";
}

TEST_F(NumericTest, MeasuresTopologyByAFilter)
{
    auto* const filter = CallFunction<UKelvorDocument*>(service, "MakeTopologyComplexityFilter", false, false,
                                                        true, false, false, true);
    auto* const mesh = kelvor::MakeDocument(*project.tarsk, MakeTriangle());
    auto* const measures = CallFunction<UKelvorDocument*>(service, "GetTopologyComplexity", mesh, filter);
    // A lone triangle shares no edge, so all three of its edges are boundary edges.
    EXPECT_EQ(ToText(UKelvorDocumentReference::Dereference(measures)),
              "TrianglesNum=1, PositionsNum=3, OrphanVerticesNum=0, BoundaryEdgesNum=3");
}

} // namespace

} // namespace orvan
