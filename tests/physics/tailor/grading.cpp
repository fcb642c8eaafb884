/*
 * Checks how a component is resized when the outline of its pattern is graded to another size.
 * GradePositions starts from the drawn positions, moves the outline's vertices with the points of
 * the graded sketch and lets the inner ones follow; its last argument decides whether the texture
 * keeps its size or is stretched along. The sketch and the component made here describe the same
 * square, tied together by a polyline that names for each outline vertex the side it is on.
 */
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

/// As many squares in each direction, with the texture that they were drawn with.
TagTree MakeSquareComponent(int length = 4)
{
    TagTree component = MakePattern(length, length);
    // The drawn positions are kept apart from those that grading overwrites, so that it can be
    // repeated without adding up.
    MergeAssign(component, kUngradedPlanarPositions, Fetch(component, kPlanarPositions));
    MergeAssign(component, kUv1s, Fetch(component, kUv0s));
    std::vector<int> outline{0}, segments;
    // For a length of 4 the steps are 1, 5, -1 and -5, which lead from 0 over 4, 24 and 20 back to
    // 0.
    for (const int step : {1, length + 1, -1, -length - 1}) // to the next vertex of each side
    {
        // The size is read before the insertion, so that the sides get the numbers 0, 1, 2 and 3.
        segments.insert(segments.end(), length, static_cast<int>(segments.size()) / length);
        for (int vertex = 0; vertex < length; ++vertex)
            outline.push_back(outline.back() + step);
    }
    // The outline ends at the vertex where it started. That last entry needs a side as well, or
    // the two arrays would differ in length: 17 each for a length of 4.
    segments.push_back(3);
    TagTree& polyline = Merge(component, kPatternsPolylines).Append("").tree;
    MergeAssign(polyline, "Indices", Array<int>(outline.begin(), outline.end()));
    MergeAssign(polyline, "Segments", Array<int>(segments.begin(), segments.end()));
    return component;
}

void ExpectPoints(const Points& actual, const Points& drawn, float scale)
{
    for (std::size_t vertex = 0; vertex < drawn.size(); ++vertex)
        EXPECT_THAT(actual[vertex], Near(drawn[vertex] * scale, 1e-4f)) << vertex;
}

const Points& UvsOf(const TagTree& component)
{
    // Going through a plain path lets the texture coordinates be read as points, which can be
    // compared with positions directly.
    return Fetch<Points>(component, rt::bits::ttree::Path(kUv1s));
}

TEST(Grading, StretchesAComponentWithItsOutline)
{
    const TagTree pattern = MakeSquareSketch(4);
    TagTree component = MakeSquareComponent();
    const auto drawn = Fetch(component, kUngradedPlanarPositions);
    // With false the texture grows with the cloth, so both end at 6 / 4 = 1.5 times the drawn
    // size.
    GradePositions(pattern, component, MakeSquareSketch(6), false);
    ExpectPoints(Fetch(component, kPlanarPositions), drawn, 1.5f);
    EXPECT_EQ(UvsOf(component), Fetch(component, kPlanarPositions));

    // The texture of the inner vertices follows from that of the outline.
    component = MakeSquareComponent();
    // These are the vertices of the 5 by 5 grid that aren't on its outline. Their wrong values
    // must not show in the result.
    for (const int inner : {6, 7, 8, 11, 12, 13, 16, 17, 18})
        Fetch(component, kUv1s)[inner] = {99, 99};
    GradePositions(pattern, component, MakeSquareSketch(8), true);
    ExpectPoints(Fetch(component, kPlanarPositions), drawn, 2);
    ExpectPoints(UvsOf(component), drawn, 1);

    // Points that can't be read as such are no failure: the component goes back to its drawn size.
    GradePositions(pattern, component, Tree("Points=x"), true);
    EXPECT_EQ(Fetch(component, kPlanarPositions), drawn);
    EXPECT_EQ(UvsOf(component), drawn);
}

/// Far more triangles than the outline's move could be passed on through.
TEST(Grading, KeepsTheShapesOfManyTriangles)
{
    constexpr int kLength = 120;
    const TagTree pattern = MakeSquareSketch(kLength);
    TagTree component = MakeSquareComponent(kLength);
    Points& drawn = Fetch(component, kUngradedPlanarPositions);
    // The index is row 60, column 60 of 121, the vertex in the middle. Grading to the same size
    // has to keep its offset and not even it out.
    drawn[kLength / 2 * (kLength + 2)] += {0.4f, 0.1f}; // not in the middle of its neighbours
    GradePositions(pattern, component, pattern, false);
    ExpectPoints(Fetch(component, kPlanarPositions), drawn, 1);

    TagTree smaller = pattern;
    // One corner is pulled out of square, so the shapes can't all be scaled alike: 100 / 120 is
    // about 0.83, and the tolerance covers the rest.
    Fetch<Points>(smaller, "Points") = Points{{0, 0}, {100, 0}, {99, 101}, {0, 100}};
    GradePositions(pattern, component, smaller, false);
    const Points& positions = Fetch(component, kPlanarPositions);
    for (const auto& [a, b, c] : Fetch(component, kTriangles))
    {
        const Vector2 first = positions[b] - positions[a], second = positions[c] - positions[a];
        // The cross product stays positive as long as a triangle isn't turned over. ASSERT ends
        // the test at the first failure, where 28800 triangles could otherwise each report one.
        ASSERT_GT(first.x * second.y - first.y * second.x, 0);
        for (const auto& [start, end] : {Edge{a, b}, Edge{b, c}, Edge{c, a}})
            ASSERT_NEAR(Length(positions[end] - positions[start]) / Length(drawn[end] - drawn[start]), 0.83f,
                        0.05f);
    }
}

TEST(Grading, StartsFromTheDrawnSizeEvenIfItFails)
{
    TagTree component = MakeSquareComponent();
    const auto drawn = Fetch(component, kUngradedPlanarPositions);
    // A position left by an earlier grading. It has to be gone afterwards, although the three
    // points don't match the four of the pattern and the call throws.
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
        // Only the first five entries of the outline still have a side, and those vertices, 0 to
        // 4, are all on the bottom line.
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
    // The square has the sides 0 to 3 and the vertices 0 to 24, so 4 and 25 are the first numbers
    // past the end.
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
