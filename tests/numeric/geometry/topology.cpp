/*
 * Pins down the numbers that describe how a mesh is connected, and the digest that identifies its
 * triangles. Small meshes are given as index triples, mostly without positions, in which case the
 * vertex count follows from the highest index. GetTopologyComplexity takes a filter tree and
 * returns the measures named there, while FetchTopologyDigest keeps its result in the mesh and
 * reuses it until told to compute it anew.
 */
#include "numeric/geometry/topology.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/numeric/mesh.hpp"
#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

namespace orvan::numeric::geometry
{

namespace
{

// The full list serves both as the filter and to fill in the zeros that a case leaves out.
constexpr const char* kMeasures[] = {
    "TrianglesNum",      "PositionsNum",           "VerticesConnectivity",   "VerticesTriangulation",
    "OrphanVerticesNum", "EdgesTriangulation",     "NonManifoldEdgesNum",    "BoundaryEdgesNum",
    "ComponentsNum",     "NonManifoldVerticesNum", "DegenerateTrianglesNum",
};

TagTree MakeTopology(std::initializer_list<Triangle> triangles)
{
    TagTree mesh;
    MergeAssign(mesh, kTriangles, triangles);
    return mesh;
}

} // namespace

TEST(Topology, EdgesHaveOneDirection)
{
    EXPECT_EQ(MakeEdgeKey(5, 2), MakeEdgeKey(2, 5));
    // The comparison is signed: -1 comes first and isn't taken for a huge index.
    EXPECT_EQ(MakeEdgeKey(-1, 3), (Edge{-1, 3}));
}

TEST(Topology, MeasuresAMesh)
{
    // The vertex and edge measures are maxima. Where two triangles share vertex 2, it has
    // neighbours 0, 1, 3 and 4, hence a connectivity of 4. An edge with one triangle is a
    // boundary, one with more than two is non-manifold. Components count the unused vertices up to
    // the highest index: {0, 1, 5} makes one for the triangle and one each for 2, 3 and 4, so 4
    // even with 10 positions. Orphans do count all positions: 10 - 3 = 7.
    const struct
    {
        const char* name;
        std::initializer_list<Triangle> triangles;
        // Empty means that the mesh gets no positions stream, which is not the same as a stream of
        // length 0.
        std::optional<std::size_t> positionsNum;
        const char* expected; // but for zeros
    } cases[] = {
        {"nothing", {}, 0, ""},
        {"a tetrahedron",
         {{0, 1, 2}, {0, 3, 1}, {1, 3, 2}, {2, 3, 0}},
         {},
         "TrianglesNum=4, PositionsNum=4, VerticesConnectivity=3, VerticesTriangulation=3, "
         "EdgesTriangulation=2, ComponentsNum=1"},
        {"a triangle with a side twice",
         {{0, 0, 1}},
         {},
         "TrianglesNum=1, PositionsNum=2, VerticesConnectivity=3, VerticesTriangulation=2, "
         "EdgesTriangulation=2, BoundaryEdgesNum=1, ComponentsNum=1, DegenerateTrianglesNum=1"},
        {"two that share a vertex",
         {{0, 1, 2}, {2, 3, 4}},
         {},
         "TrianglesNum=2, PositionsNum=5, VerticesConnectivity=4, VerticesTriangulation=2, "
         "EdgesTriangulation=1, BoundaryEdgesNum=6, ComponentsNum=1, NonManifoldVerticesNum=1"},
        {"three that share an edge",
         {{0, 1, 2}, {0, 1, 3}, {1, 0, 4}},
         {},
         "TrianglesNum=3, PositionsNum=5, VerticesConnectivity=4, VerticesTriangulation=3, "
         "EdgesTriangulation=3, NonManifoldEdgesNum=1, BoundaryEdgesNum=6, ComponentsNum=1"},
        {"unused vertices",
         {{0, 1, 5}},
         10,
         "TrianglesNum=1, PositionsNum=10, VerticesConnectivity=2, VerticesTriangulation=1, "
         "OrphanVerticesNum=7, EdgesTriangulation=1, BoundaryEdgesNum=3, ComponentsNum=4"},
        {"a huge index",
         {{0, 1, 2147483647}},
         {},
         "TrianglesNum=1, PositionsNum=2147483648, VerticesConnectivity=2, VerticesTriangulation=1, "
         "OrphanVerticesNum=2147483645, EdgesTriangulation=1, BoundaryEdgesNum=3, ComponentsNum=2147483646"},
        {"fewer positions than indices",
         {{0, 1, 5}},
         1,
         "TrianglesNum=1, PositionsNum=1, VerticesConnectivity=2, VerticesTriangulation=1, "
         "EdgesTriangulation=1, BoundaryEdgesNum=3, ComponentsNum=4"},
    };

    for (const auto& [name, triangles, positionsNum, expected] : cases)
    {
        TagTree mesh = MakeTopology(triangles);
        if (positionsNum)
            FetchResized(mesh, kPositions, *positionsNum);
        const TagTree nonZero = Tree(expected);
        TagTree all;
        for (const char* const measure : kMeasures)
            MergeAssign(all, measure, FetchOr<std::string>(nonZero, measure, "0"));
        EXPECT_EQ(GetTopologyComplexity(mesh, all), all) << name;
    }
}

TEST(Topology, TakesOnlyTheMeasuresOfTheFilter)
{
    TagTree mesh = MakeTopology({{0, 1, 2}});
    // Thirteen bytes are no whole number of vectors of twelve, so the count comes from the
    // indices.
    Merge(mesh, kPositions).payload.Resize(13, 0); // no positions
    // The numbers of triangles and positions come unasked. A name that stands twice in the filter
    // yields nothing, an unknown one is dropped, and the value given in the filter is ignored.
    EXPECT_EQ(GetTopologyComplexity(mesh, Tree("ComponentsNum, BoundaryEdgesNum=x, ComponentsNum, Other")),
              Tree("TrianglesNum=1, PositionsNum=3, BoundaryEdgesNum=3"));
    // A negative index is refused even if the filter asks for nothing.
    EXPECT_THROW(GetTopologyComplexity(MakeTopology({{0, -1, 2}}), TagTree()), rt::diag::LookupError);
}

TEST(Topology, DigestsAreStoredValues)
{
    EXPECT_EQ(ComputeTopologyDigest(MakeTopology({})), 0u);
    EXPECT_EQ(ComputeTopologyDigest(MakeTopology({{0, 1, 2}})), 4216857150u);
    // The order of the corners counts: the same triangle turned over has another digest.
    EXPECT_EQ(ComputeTopologyDigest(MakeTopology({{0, 2, 1}})), 4216857214u);

    TagTree mesh = MakeTopology({{0, 1, 2}});
    EXPECT_EQ(Fetch<std::uint32_t>(FetchTopologyDigest(mesh, false)), 4216857150u);
    // A digest that is already there is returned as it stands, whatever it contains. Forcing
    // replaces the whole node, so the child disappears too.
    Resolve(mesh, kDigest) = Tree("child");
    EXPECT_EQ(FetchTopologyDigest(mesh, false), Tree("child"));
    EXPECT_EQ(Fetch<std::uint32_t>(FetchTopologyDigest(mesh, true)), 4216857150u);
    EXPECT_EQ(Resolve(mesh, kDigest).Size(), 0u);
}

} // namespace orvan::numeric::geometry
