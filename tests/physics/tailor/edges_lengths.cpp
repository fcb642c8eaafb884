/*
 * Checks how the lengths at rest of a garment's sides come from its flat patterns.
 * MakeEdgesLengths measures the triangles in the patterns, scales them by the elastics at their
 * vertices and averages what several patterns say about one triangle. The tests build small
 * garments of unit squares, so that the expected numbers can be worked out by hand.
 */
#include "physics/tailor/edges_lengths.hpp"

#include "tests/physics/tailor/garment.hpp"

namespace orvan::physics
{

namespace
{

constexpr float kDiagonal = std::numbers::sqrt2_v<float>;

TagTree MakeElastic(int pattern, const char* ratio, std::initializer_list<int> indices)
{
    TagTree elastic;
    Merge(elastic, "Path", MakePolyline(indices));
    MergeAssign(elastic, Tag("Path") / "Pattern", pattern);
    // Without a ratio the node is left out altogether, which makes the elastic unfinished.
    if (ratio)
        MergeAssign(elastic, "Ratio", ratio);
    return elastic;
}

TEST(EdgesLengths, AreThoseOfTheFlatPatterns)
{
    TagTree garment;
    AddComponent(garment, MakePattern(1, 1));
    // A garment hangs as it likes; its patterns stay as they were cut.
    Fetch(garment, kPositions)[0] = {50, 50, 50};
    // The triangles are 0, 1, 3 and 0, 3, 2. The diagonal is thus the last side of the first and
    // the first side of the second.
    const Array<float, EdgesLengthsTag> flat = {1, 1, kDiagonal, kDiagonal, 1, 1};

    for (const std::size_t size : {0, 1, 4, 24, 400}) // of what is there before
    {
        Merge(garment, kEdgesLengths).payload.Resize(size);
        MakeEdgesLengths(garment);
        EXPECT_EQ(Fetch(garment, kEdgesLengths), flat);
    }
    EXPECT_EQ(Find(garment, kDrapedEdgesLengths), nullptr);

    // Vertex 0 is stretched twice. An elastic of another pattern may be unfinished.
    TagTree& elastics = Merge(garment, kElastics);
    elastics.Append("", MakeElastic(0, "2", {0, 1}));
    elastics.Append("", MakeElastic(0, "0.5", {0}));
    elastics.Append("", MakeElastic(7, nullptr, {}));
    // Where draped lengths are present, they are replaced by a copy of the new ones. Where there
    // were none, as above, none are made.
    MergeAssign(garment, kDrapedEdgesLengths, {9});
    MakeEdgesLengths(garment);
    // The ratios at a vertex are multiplied, and a side takes the mean of its ends. Vertex 0 has 2
    // * 0.5 = 1 and vertex 1 has 2, so the side between them gets (1 + 2) / 2 = 1.5.
    EXPECT_THAT(Fetch(garment, kEdgesLengths), ElementsAre(1.5f, 1.5f, kDiagonal, kDiagonal, 1, 1));
    EXPECT_EQ(Fetch(garment, kDrapedEdgesLengths), Fetch(garment, kEdgesLengths));
}

TEST(EdgesLengths, AreAveragedOverPatternsAndKeptByWhatNoneHas)
{
    TagTree garment;
    AddComponent(garment, MakePattern(1, 1));
    // The other pattern has the same triangle, three times as large. The second triangle is nobody's.
    TagTree larger = MakePattern(1, 1);
    for (Vector2& point : Fetch(larger, kPlanarPositions))
        point = point * 3;
    Merge(garment, kComponents).Append("", larger);
    for (auto& [_, component] : Resolve(garment, kComponents))
    {
        // Both components keep only their first triangle and map it to the garment's first, whose
        // sides become the means of 1 and 3 times their length, such as (1 + 3) / 2 = 2.
        Fetch(component, kTriangles).Resize(1);
        MergeAssign(component, kFaceMapping, {0});
    }
    // The second triangle can only be measured in the garment itself. Moving its vertex 2 makes
    // its sides differ from those of any pattern: 5 from vertex 0, and the root of 17 from vertex
    // 3.
    Fetch(garment, kPositions)[2] = {0, 5, 0};
    MakeEdgesLengths(garment);
    EXPECT_THAT(Fetch(garment, kEdgesLengths),
                ElementsAre(2, 2, 2 * kDiagonal, kDiagonal, Length(Vector3{1, 4, 0}), 5));
}

TEST(EdgesLengths, AreShortenedUntilTheyMakeATriangle)
{
    // The elastic gives the diagonal 3 times its length, and the other sides twice theirs.
    TagTree garment;
    AddComponent(garment, MakePattern(1, 1));
    Merge(garment, kElastics).Append("", MakeElastic(0, "3", {0, 3}));
    MakeEdgesLengths(garment);
    // The sides 2 and 2 are together shorter than 3 * 1.414 = 4.243, so they can't close a
    // triangle. The longest is cut to three quarters of half the perimeter, about 3.09.
    const float shortened = (3 * kDiagonal + 2 + 2) / 2 * 0.75f;
    EXPECT_THAT(Fetch(garment, kEdgesLengths), ElementsAre(2, 2, shortened, shortened, 2, 2));
}

TEST(EdgesLengths, CannotComeFromWrongNumbers)
{
    const auto failure = [](const char* ratio, float place)
    {
        TagTree garment;
        AddComponent(garment, MakePattern(1, 1));
        Fetch(Resolve(garment, kComponents / Nth(0)), kPlanarPositions)[3].x = place;
        Merge(garment, kElastics).Append("", MakeElastic(0, ratio, {0}));
        return FailureOf<rt::diag::ValueError>([&] { MakeEdgesLengths(garment); });
    };
    // A ratio of 0 is allowed; only negative ones and those that are no numbers are refused. The
    // place 1 is where vertex 3 lies anyway, and an empty string means that nothing was thrown.
    EXPECT_EQ(failure("0", 1), "");
    EXPECT_EQ(failure("nan", 1), "number is out of range: Details.Elastics.*[0]: Ratio");
    EXPECT_EQ(failure("-1", 1), "number is out of range: Details.Elastics.*[0]: Ratio");
    EXPECT_EQ(failure("1", NAN), "number is out of range: Components.*[0]: Streams.Vertices.PlanarPositions");
}

} // namespace

} // namespace orvan::physics
