/*
 * Checks how MakeBoundaryTopology collects a pattern's open sides into chains, rings and loops
 * around cuts. Outline edges refer to wings, and wings to the component's vertices, so the tests
 * translate both into text before comparing. Cuts have to be unwelded beforehand, because the way
 * back along a cut uses the copied vertices.
 */
#include "physics/tailor/boundary_topology.hpp"

#include "physics/tailor/unwelding.hpp"
#include "tests/physics/tailor/garment.hpp"

namespace orvan::physics
{

namespace
{

/// The vertices along each chain and ring of an outline: "0-1-2 5-6-7-5".
std::string DescribeChains(const TagTree& component)
{
    const auto& wings = Fetch(component, kOutlineWings);
    std::string text;
    int last = -1;
    for (const auto& [from, to] : Fetch(component, kOutlineEdges))
    {
        // An edge that does not go on from the last wing starts a new chain. Wings are compared,
        // not vertices, since two wings may share a vertex.
        if (from != last)
            text += (text.empty() ? "" : " ") + std::to_string(wings.at(from).y);
        text += "-" + std::to_string(wings.at(to).y);
        last = to;
    }
    return text;
}

TagTree MakeSeam(std::initializer_list<int> indices, const char* unwelding = nullptr)
{
    TagTree seam = MakePolyline(indices);
    // Without this tag the seam welds its sides.
    if (unwelding)
        MergeAssign(seam, "Unwelding", unwelding);
    return seam;
}

TagTree WithoutSquare(TagTree pattern, int square)
{
    auto& triangles = Fetch(pattern, kTriangles);
    // A square has two triangles in a row, so later ones move down by two and later squares lose
    // one from their number. The vertices stay.
    std::copy(triangles.begin() + 2 * square + 2, triangles.end(), triangles.begin() + 2 * square);
    triangles.Resize(triangles.size() - 2);
    return pattern;
}

TEST(BoundaryTopology, JoinsTheSidesThatNoSeamWelds)
{
    // Two patterns of one square each, sewn together at the garment's vertices 1 and 3.
    TagTree garment;
    const TagTree& first = AddComponent(garment, MakePattern(1, 1));
    const TagTree& second = AddComponent(garment, MakePattern(1, 1), {{0, 1}, {2, 3}});
    Merge(garment, kSeams).Append("welded", MakeSeam({3, 1}));
    // It runs along the welded side as well, but does not weld, so that side stays out of the
    // outline only because of the other seam.
    Merge(garment, kSeams).Append("open", MakeSeam({0, 1, 3, 2, 0}, "none"));
    MakeBoundaryTopology(garment);

    EXPECT_EQ(DescribeChains(first), "3-2-0-1");
    // At either end of a chain the missing neighbour is the vertex itself.
    EXPECT_THAT(Fetch(first, kOutlineWings),
                ElementsAre(Triangle{3, 3, 2}, Triangle{3, 2, 0}, Triangle{2, 0, 1}, Triangle{0, 1, 1}));
    EXPECT_THAT(Fetch(first, kOutlineWeldings), ElementsAre(1, 3));
    EXPECT_EQ(DescribeChains(second), "0-1-3-2");
    // These are the component's own numbers: its vertices 2 and 0 are the garment's 3 and 1.
    EXPECT_THAT(Fetch(second, kOutlineWeldings), ElementsAre(2, 0));

    // An outline that is already there is not replaced, so it must be erased before another run.
    EXPECT_EQ(FailureOf<NavigationError>([&] { MakeBoundaryTopology(garment); }),
              "fail to merge path: Components.*[0]: Topology.Boundary");
}

TEST(BoundaryTopology, ClosesEveryRingOnItself)
{
    const std::tuple<const char*, TagTree, const char*> cases[] = {
        {"a hole", WithoutSquare(MakePattern(3, 3), 4), "0-1-2-3-7-11-15-14-13-12-8-4-0 5-9-10-6-5"},
        // Each side is there once, and no ring leads from one square to the other.
        {"squares that touch in vertex 4", WithoutSquare(WithoutSquare(MakePattern(2, 2), 2), 1),
         "4-5-8-7-4 0-1-4-3-0"},
    };
    for (const auto& [name, pattern, chains] : cases)
    {
        TagTree garment;
        const TagTree& component = AddComponent(garment, pattern);
        MakeBoundaryTopology(garment);
        EXPECT_EQ(DescribeChains(component), chains) << name;
        const auto& wings = Fetch(component, kOutlineWings);
        EXPECT_EQ(wings[0].x, wings[0].y);
        // A ring has as many edges as wings, while an open chain has one fewer.
        EXPECT_EQ(Fetch(component, kOutlineEdges).size(), wings.size());
    }
}

TEST(BoundaryTopology, GoesAroundCuts)
{
    TagTree garment;
    TagTree& component = AddComponent(garment, MakePattern(3, 3));
    TagTree& cuts = Merge(component, kUnweldings);
    cuts.Append("without inner points", MakePolyline({0, 1}));
    cuts.Append("open", MakePolyline({8, 9, 10, 11}));
    cuts.Append("closed", MakePolyline({5, 6, 10, 5}));
    UnweldComponents(component);
    MakeBoundaryTopology(garment);

    // The pattern has 16 vertices, so copies start at 16. The open cut goes out over 9 and 10 and
    // back over 17 and 16; its ends 8 and 11 lie on the pattern's edge and have no copies. The cut
    // from 0 to 1 adds nothing.
    EXPECT_EQ(DescribeChains(component),
              "0-1-2-3-7-11-15-14-13-12-8-4-0 8-9-10-11-17-16-8 5-5-6-10-5-20-19-18-6");
    // The outer ring takes wings 0 to 11, so this one starts the open cut and links back to its
    // last vertex.
    EXPECT_EQ(Fetch(component, kOutlineWings)[12], (Triangle{16, 8, 9}));
    // Inner vertices and copies are listed cut by cut, so vertex 10 appears twice, and each entry
    // has its own bias.
    EXPECT_THAT(Fetch(component, kOutlineUnweldings), ElementsAre(9, 10, 16, 17, 5, 6, 10, 18, 19, 20));
    EXPECT_THAT(Fetch(component, kOutlineBiases), ::testing::Each(0));
    EXPECT_EQ(Fetch(component, kOutlineBiases).size(), 10u);

    // A cut that should have been unwelded.
    cuts.Append("", MakePolyline({5, 6, 7}));
    // Otherwise the old outline would fail first and hide the error of the cut.
    Erase(component, kOutline);
    EXPECT_EQ(FailureOf<NavigationError>([&] { MakeBoundaryTopology(garment); }),
              "path resolution failed: Components.*[0]: Paths.*[0].Indices");
}

} // namespace

} // namespace orvan::physics
