#include "numeric/geometry/topology.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/numeric/mesh.hpp"
#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

namespace orvan::numeric::geometry
{

namespace
{

constexpr const char* kMeasures[] = {
    "VerticesConnectivity", "VerticesTriangulation",  "OrphanVerticesNum",
    "EdgesTriangulation",   "NonManifoldEdgesNum",    "BoundaryEdgesNum",
    "ComponentsNum",        "NonManifoldVerticesNum", "DegenerateTrianglesNum",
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
    EXPECT_EQ(OrderEdge({5, 2, 9}), OrderEdge({2, 5, 9}));
    EXPECT_EQ(OrderEdge({-1, 3, 0}), (sda::Vector<3, int>{-1, 3, 0}));
}

TEST(Topology, MeasuresAMesh)
{
    const struct
    {
        const char* name;
        std::initializer_list<Triangle> triangles;
        std::optional<std::size_t> positionsNum;
        std::vector<std::uint64_t> expected; // triangles, vertices, then kMeasures
    } cases[] = {
        {"nothing", {}, 0, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
        {"a tetrahedron",
         {{0, 1, 2}, {0, 3, 1}, {1, 3, 2}, {2, 3, 0}},
         {},
         {4, 4, 3, 3, 0, 2, 0, 0, 1, 0, 0}},
        {"a triangle with a side twice", {{0, 0, 1}}, {}, {1, 2, 3, 2, 0, 2, 0, 1, 1, 0, 1}},
        {"two that share a vertex", {{0, 1, 2}, {2, 3, 4}}, {}, {2, 5, 4, 2, 0, 1, 0, 6, 1, 1, 0}},
        {"three that share an edge",
         {{0, 1, 2}, {0, 1, 3}, {1, 0, 4}},
         {},
         {3, 5, 4, 3, 0, 3, 1, 6, 1, 0, 0}},
        {"unused vertices", {{0, 1, 5}}, 10, {1, 10, 2, 1, 7, 1, 0, 3, 4, 0, 0}},
        {"a huge index",
         {{0, 1, 2147483647}},
         {},
         {1, 2147483648, 2, 1, 2147483645, 1, 0, 3, 2147483646, 0, 0}},
        {"fewer positions than indices", {{0, 1, 5}}, 1, {1, 1, 2, 1, 0, 1, 0, 3, 4, 0, 0}},
    };

    for (const auto& [name, triangles, positionsNum, expected] : cases)
    {
        TagTree mesh = MakeTopology(triangles);
        if (positionsNum)
            FetchResized(mesh, kPositions, *positionsNum);
        TagTree filter;
        TagTree expectedTree;
        std::size_t next = 0;
        MergeAssign(expectedTree, "TrianglesNum", expected[next++]);
        MergeAssign(expectedTree, "PositionsNum", expected[next++]);
        for (const char* const measure : kMeasures)
        {
            Merge(filter, measure);
            MergeAssign(expectedTree, measure, expected[next++]);
        }
        EXPECT_EQ(GetTopologyComplexity(mesh, filter), expectedTree) << name;
    }
}

TEST(Topology, TakesOnlyTheMeasuresOfTheFilter)
{
    TagTree mesh = MakeTopology({{0, 1, 2}});
    Merge(mesh, kPositions).payload.Resize(13, 0); // no positions
    EXPECT_EQ(GetTopologyComplexity(mesh, Tree("ComponentsNum, BoundaryEdgesNum=x, ComponentsNum, Other")),
              Tree("TrianglesNum=1, PositionsNum=3, BoundaryEdgesNum=3"));
    EXPECT_THROW(GetTopologyComplexity(MakeTopology({{0, -1, 2}}), TagTree()), rt::diag::LookupError);
}

TEST(Topology, DigestsAreStoredValues)
{
    EXPECT_EQ(ComputeTopologyDigest(MakeTopology({})), 0u);
    EXPECT_EQ(ComputeTopologyDigest(MakeTopology({{0, 1, 2}})), 4216857150u);
    EXPECT_EQ(ComputeTopologyDigest(MakeTopology({{0, 2, 1}})), 4216857214u);

    TagTree mesh = MakeTopology({{0, 1, 2}});
    EXPECT_EQ(Fetch<std::uint32_t>(FetchTopologyDigest(mesh, false)), 4216857150u);
    Resolve(mesh, kDigest) = Tree("child");
    EXPECT_EQ(FetchTopologyDigest(mesh, false), Tree("child"));
    EXPECT_EQ(Fetch<std::uint32_t>(FetchTopologyDigest(mesh, true)), 4216857150u);
    EXPECT_EQ(Resolve(mesh, kDigest).Size(), 0u);
}

} // namespace orvan::numeric::geometry
