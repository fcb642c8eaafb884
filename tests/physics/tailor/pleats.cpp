/*
 * Checks how pleats and angled seams of a garment become sets of folded edges, and how seams of
 * more than two patterns become connections instead. The helpers write pleats and seams into a
 * garment tree, MakePleatsAndConnections derives the sets from them, and the tests read faces,
 * shapes and angles back. Repeated calls on one garment show that the results are made anew each
 * time. The last test covers a separate query that collects the vertices of regions by kind.
 */
#include "physics/tailor/pleats.hpp"

#include "tests/physics/tailor/garment.hpp"

namespace orvan::physics
{

namespace
{

using Shape = sda::Vector<4, int>;

TagTree MakePath(int pattern, std::initializer_list<int> indices)
{
    TagTree path = MakePolyline(indices);
    MergeAssign(path, "Pattern", pattern);
    return path;
}

void AddPleat(TagTree& garment, std::initializer_list<int> indices, const char* fold)
{
    TagTree pleat = Tree(fold);
    Merge(pleat, "Path", MakePath(0, indices));
    Merge(garment, kPleats).Append("pleat", std::move(pleat));
}

/// Two patterns of one square, sewn together with vertices 1 and 3 of the first, or a third one, too.
TagTree MakeSewnGarment(int patternsNum)
{
    TagTree garment;
    TagTree& seam = Merge(garment, kSeams).Append("seam", MakePolyline({1, 3})).tree;
    MergeAssign(seam, "Precedence", 4);
    AddComponent(garment, MakePattern(1, 1));
    Merge(seam, "Paths").Append("", MakePath(0, {1, 3}));
    for (int pattern = 1; pattern < patternsNum; ++pattern)
    {
        // Corners 0 and 2 of the added pattern become vertices 1 and 3 of the garment, which are
        // the seam. Its other two corners get new vertices: 4 and 5 for the second pattern, 6 and
        // 7 for the third.
        AddComponent(garment, MakePattern(1, 1), {{0, 1}, {2, 3}});
        Merge(seam, "Paths").Append("", MakePath(pattern, {0, 2}));
    }
    return garment;
}

TEST(Pleats, FoldAPatternAlongALine)
{
    // Four squares in a row above four others. The last segment is on the pattern's edge.
    TagTree garment;
    AddComponent(garment, MakePattern(4, 2));
    // Three angles are spread over five segments, so they fall on segments 0, 2 and 4. The one
    // without a value counts as pi. Segment 1 gets (1 + 3.1416) / 2 = 2.0708. Segment 3 takes the
    // short way around from pi to -1, which gives -2.0708 and not 1.0708. Segment 4 has only one
    // triangle and is left out.
    AddPleat(garment, {5, 6, 7, 8, 9, 14}, "Angles{='1', x, ='-1'}, Precedence=3{x}");
    // An angle that is NaN falls back to the single Angle.
    AddPleat(garment, {7, 6}, "Angle=2, Angles{='nan'}, Precedence");
    AddPleat(garment, {0, 1}, "Precedence");
    MakePleatsAndConnections(garment);
    MakePleatsAndConnections(garment); // over what is there

    const TagTree& sets = Resolve(garment, kPleatSets);
    ASSERT_EQ(sets.Size(), 3u);
    const TagTree& first = sets.at(0).tree;
    EXPECT_THAT(Fetch<Array<Edge>>(first, "Faces"),
                ElementsAre(Edge{8, 1}, Edge{10, 3}, Edge{12, 5}, Edge{14, 7}));
    // A shape has the two vertices of the folded edge, then the opposite corner of the first
    // triangle and that of the second.
    EXPECT_EQ(Fetch<Array<Shape>>(first, "Shapes")[1], (Shape{6, 7, 12, 1}));
    EXPECT_THAT(Fetch(first, kPleatsAngles),
                ::testing::Pointwise(::testing::FloatNear(1e-4f), {1.f, 2.0708f, 3.1416f, -2.0708f}));
    EXPECT_EQ(Resolve(first, "Precedence"), Resolve(Tree("a=3{x}"), "a"));

    // The triangle whose side runs along comes first.
    const TagTree& second = sets.at(1).tree;
    // This is the same edge as the second one of the first pleat, walked the other way, so its
    // triangles change places.
    EXPECT_THAT(Fetch<Array<Edge>>(second, "Faces"), ElementsAre(Edge{3, 10}));
    EXPECT_THAT(Fetch(second, kPleatsAngles), ElementsAre(2));
    // A pleat with no inner edge still has its set, so the sets stay in step with the pleats.
    EXPECT_EQ(Text(Resolve(sets.at(2).tree, "Faces")), "");
    EXPECT_EQ(Find(garment, kConnections), nullptr);
}

TEST(Pleats, FoldSeamsThatArentFlat)
{
    TagTree garment = MakeSewnGarment(2);
    MakePleatsAndConnections(garment);
    // A seam without an angle is flat and needs no set.
    EXPECT_EQ(Resolve(garment, kPleatSets).Size(), 0u);

    MergeAssign(Resolve(garment, kSeams / "seam"), "Angle", 2);
    MakePleatsAndConnections(garment);
    const TagTree& set = Resolve(garment, kPleatSets / "seam");
    // Triangle 0 runs along the seam from 1 to 3 and triangle 3 runs back. Their opposite corners
    // are vertices 0 and 5.
    EXPECT_THAT(Fetch<Array<Edge>>(set, "Faces"), ElementsAre(Edge{0, 3}));
    EXPECT_THAT(Fetch<Array<Shape>>(set, "Shapes"), ElementsAre(Shape{1, 3, 0, 5}));
    EXPECT_THAT(Fetch(set, kPleatsAngles), ElementsAre(2));
}

TEST(Pleats, TieTogetherWhatMeetsAtOneEdge)
{
    TagTree garment = MakeSewnGarment(3);
    MergeAssign(Resolve(garment, kSeams / "seam"), "Angle", 2);
    MakePleatsAndConnections(garment);
    EXPECT_EQ(Resolve(garment, kPleatSets).Size(), 0u);
    // Three triangles meet at the seam, which no single fold can describe. Their opposite corners
    // 0, 5 and 7 are tied in pairs, even though the seam has an angle.
    EXPECT_THAT(Fetch(garment, kConnections), ElementsAre(Edge{0, 5}, Edge{0, 7}, Edge{5, 7}));
    EXPECT_THAT(Fetch(garment, kConnectionsStiffness), ElementsAre(0, 0, 0));
}

TEST(Pleats, RefuseWhatIsNotThere)
{
    // The message names the pleat first, then what is missing: the pattern that the path refers
    // to, or the reference itself.
    const std::pair<TagTree, const char*> cases[] = {
        {MakePath(1, {0, 1}), "path resolution failed: Details.Pleats.*[0]: Components.*[1]"},
        {MakePolyline({0, 1}), "path resolution failed: Details.Pleats.*[0]: Pattern"},
    };
    for (const auto& [path, failure] : cases)
    {
        TagTree garment;
        AddComponent(garment, MakePattern(1, 1));
        Merge(garment, kPleats).Append("", Tree("Precedence")).tree.Append("Path", path);
        EXPECT_EQ(FailureOf<NavigationError>([&] { MakePleatsAndConnections(garment); }), failure);
    }
}

TEST(Pleats, RegionsAreTheirVertices)
{
    TagTree garment;
    const auto add = [&](const char* kind, std::initializer_list<int> vertices)
    {
        TagTree& region = Merge(garment, kPhysicsRegions).Append("", Tree(kind)).tree;
        MergeAssign(region, kSetVertices, vertices);
    };
    add("Kind=stiff", {5, 3});
    add("Kind=Stiff", {1});
    add("", {2});
    add("Kind=stiff", {4, 3});
    // The vertices are sorted and 3 appears once, though two regions have it. The kind is compared
    // with its case, so vertex 1 of "Stiff" stays out.
    EXPECT_THAT(GetPhysicsRegionsVertices(garment, "stiff"), ElementsAre(3, 4, 5));
    EXPECT_THAT(GetPhysicsRegionsVertices(garment, "soft"), ElementsAre());
}

} // namespace

} // namespace orvan::physics
