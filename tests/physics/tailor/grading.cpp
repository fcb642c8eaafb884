#include "physics/tailor/grading.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/physics/tailor/garment.hpp"

namespace orvan::physics
{

namespace
{

using Points = Array<Vector2, PositionsTag>;

TagTree MakeSquareSketch(float size)
{
    TagTree pattern;
    MergeAssign(pattern, "Points", Array<Vector2>{{0, 0}, {size, 0}, {size, size}, {0, size}});
    MergeAssign(pattern, Tag("Primitives") / "outline" / "References", Array<int>{0, 1, 2, 3});
    return pattern;
}

/// Four by four squares, with the texture that they were drawn with.
TagTree MakeSquareComponent()
{
    TagTree component = MakePattern(4, 4);
    MergeAssign(component, kUngradedPlanarPositions, Fetch(component, kPlanarPositions));
    MergeAssign(component, kUv1s, Fetch(component, kUv0s));
    TagTree& polyline =
        Merge(component, kPatternsPolylines)
            .Append("", MakePolyline({0, 1, 2, 3, 4, 9, 14, 19, 24, 23, 22, 21, 20, 15, 10, 5, 0}))
            .tree;
    MergeAssign(polyline, "Segments", Array<int>{0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 3});
    return component;
}

void ExpectPoints(const Points& actual, const Points& drawn, float scale)
{
    for (std::size_t vertex = 0; vertex < drawn.size(); ++vertex)
        EXPECT_THAT(actual[vertex], Near(drawn[vertex] * scale, 1e-4f)) << vertex;
}

const Points& UvsOf(const TagTree& component)
{
    return Fetch<Points>(component, rt::bits::ttree::Path(kUv1s));
}

TEST(Grading, StretchesAComponentWithItsOutline)
{
    const TagTree pattern = MakeSquareSketch(4);
    TagTree component = MakeSquareComponent();
    const auto drawn = Fetch(component, kUngradedPlanarPositions);
    GradePositions(pattern, component, MakeSquareSketch(6), false);
    ExpectPoints(Fetch(component, kPlanarPositions), drawn, 1.5f);
    EXPECT_EQ(UvsOf(component), Fetch(component, kPlanarPositions));

    // The texture of the inner vertices follows from that of the outline.
    component = MakeSquareComponent();
    for (const int inner : {6, 7, 8, 11, 12, 13, 16, 17, 18})
        Fetch(component, kUv1s)[inner] = {99, 99};
    GradePositions(pattern, component, MakeSquareSketch(8), true);
    ExpectPoints(Fetch(component, kPlanarPositions), drawn, 2);
    ExpectPoints(UvsOf(component), drawn, 1);

    GradePositions(pattern, component, Tree("Points=x"), true);
    EXPECT_EQ(Fetch(component, kPlanarPositions), drawn);
    EXPECT_EQ(UvsOf(component), drawn);
}

TEST(Grading, StartsFromTheDrawnSizeEvenIfItFails)
{
    TagTree component = MakeSquareComponent();
    const auto drawn = Fetch(component, kUngradedPlanarPositions);
    Fetch(component, kPlanarPositions)[0] = {99, 99};
    TagTree graded;
    MergeAssign(graded, "Points", Array<Vector2>(3));
    EXPECT_EQ(FailureOf<rt::diag::ValueError>(
                  [&] { GradePositions(MakeSquareSketch(4), component, graded, false); }),
              "Graded pattern has different number of points");
    EXPECT_EQ(Fetch(component, kPlanarPositions), drawn);
}

TEST(Grading, IsDefinedForAnyOutline)
{
    // All points in one place, and all of the component's outline on one line.
    for (const bool isLine : {false, true})
    {
        TagTree component = MakeSquareComponent();
        TagTree& polyline = Resolve(component, kPatternsPolylines / Nth(0));
        if (isLine)
            Fetch<Array<int>>(polyline, "Segments").Resize(5);
        GradePositions(MakeSquareSketch(isLine ? 4 : 0), component, MakeSquareSketch(8), true);
        const Points& positions = Fetch(component, kPlanarPositions);
        for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
            EXPECT_TRUE(
                std::isfinite(positions[vertex].x + positions[vertex].y + UvsOf(component)[vertex].x));
    }
}

TEST(Grading, NamesWhatIsWrong)
{
    const std::tuple<const char*, int> cases[] = {{"Segments", 4}, {"Segments", -1}, {"Indices", 25}};
    for (const auto& [array, wrong] : cases)
    {
        TagTree component = MakeSquareComponent();
        Fetch<Array<int>>(component, kPatternsPolylines / Nth(0) / array)[2] = wrong;
        EXPECT_EQ(FailureOf<rt::diag::LookupError>(
                      [&] { GradePositions(MakeSquareSketch(4), component, MakeSquareSketch(8), false); }),
                  "index is out of range: Primitives.*[0]: " + std::string(array));
    }
}

} // namespace

} // namespace orvan::physics
