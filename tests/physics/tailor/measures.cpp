/*
 * Checks two measurements of a garment: how evenly the paths of its seams are sampled, and how
 * many vertex relations its mesh has. Both tests go through a table of small inputs, build a tree
 * for each one and compare the result with values worked out by hand. The seams index a pattern of
 * five squares in a row, so segment lengths can be read off the indices.
 */
#include "physics/tailor/measures.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/physics/tailor/garment.hpp"

namespace orvan::physics
{

namespace
{

TagTree MakeSeam(std::initializer_list<std::initializer_list<int>> lines)
{
    TagTree seam;
    for (const auto& line : lines)
    {
        TagTree& path = Merge(seam, "Paths").Append("", MakePolyline(line)).tree;
        MergeAssign(path, "Pattern", 0);
    }
    return seam;
}

TEST(Measures, TellHowWellSeamsFit)
{
    // A deviation is the longest of the segments at one place over the shortest. The first seam
    // gives 2 / 1 and 3 / 1, the second gives 1 twice, so the mean is (2 + 3 + 1 + 1) / 4 = 1.75.
    // A segment without length gives infinity. SeamsPaths is the largest number of paths in one
    // seam, not their sum.
    const std::pair<std::vector<TagTree>, const char*> cases[] = {
        {{}, "SeamsPaths=0, MaximumSegmentDeviation=1.0, MeanSegmentDeviation=1.0"},
        {{MakeSeam({{0, 1, 2}})}, "SeamsPaths=1, MaximumSegmentDeviation=1.0, MeanSegmentDeviation=1.0"},
        // The segments of the first seam are 1, 1 and 2 units long, then 1, 3 and 1.
        {{MakeSeam({{0, 1, 2}, {1, 2, 5}, {0, 2, 3}}), MakeSeam({{0, 2, 4}, {1, 3, 5}})},
         "SeamsPaths=3, MaximumSegmentDeviation=3.0, MeanSegmentDeviation='1.75'"},
        {{MakeSeam({{0, 1}, {1, 1}})}, "SeamsPaths=2, MaximumSegmentDeviation=inf, MeanSegmentDeviation=inf"},
    };
    for (const auto& [seams, expected] : cases)
    {
        TagTree garment;
        AddComponent(garment, MakePattern(5, 1));
        for (const TagTree& seam : seams)
            Merge(garment, kSeams).Append("", seam);
        EXPECT_EQ(GetSeamsSamplingDeviation(garment), Tree(expected));
    }

    // One line has fewer points than its partner, the other has an index below zero.
    for (const auto& line : {std::initializer_list<int>{0}, {0, -1}})
    {
        TagTree garment;
        AddComponent(garment, MakePattern(5, 1));
        Merge(garment, kSeams).Append("", MakeSeam({{0, 1}, line}));
        EXPECT_THROW(GetSeamsSamplingDeviation(garment), rt::diag::LookupError);
    }
}

TEST(Measures, CountTheRelationsOfVertices)
{
    const TagTree filter = Tree("VerticesRelationsApproximation");
    // An edge counts once even if two triangles share it: two triangles with a common side have 3
    // + 3 - 1 = 5, and the fan has four spokes and four rim edges.
    const std::pair<std::vector<Triangle>, const char*> cases[] = {
        {std::vector<Triangle>(), "0"},
        {std::vector<Triangle>{{0, 1, 2}}, "3"},
        {{{0, 1, 2}, {2, 1, 3}}, "5"},
        {{{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 1}}, "8"}, // a whole fan
    };
    for (const auto& [triangles, relations] : cases)
    {
        TagTree mesh;
        MergeAssign(mesh, kPositions, Array<Vector3, PositionsTag>(5));
        MergeAssign(mesh, kTriangles, Array<Triangle, TrianglesTag>(triangles.begin(), triangles.end()));
        const TagTree complexity = GetGarmentTopologyComplexity(mesh, filter);
        EXPECT_EQ(Text(Resolve(complexity, "VerticesRelationsApproximation")), relations);
        EXPECT_EQ(GetGarmentTopologyComplexity(mesh, TagTree()).Size(), 2u);
    }
}

} // namespace

} // namespace orvan::physics
