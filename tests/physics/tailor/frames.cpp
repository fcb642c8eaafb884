/*
 * Checks how reference frames place patterns in a sketch and components in space. LocalizeSketch
 * takes the points of patterns and buttons back through the inverse of their pattern's frame,
 * DeriveReferenceFrame gives a component the frame of its pattern as long as it wasn't translated,
 * and SetDefaultArrangements with GetArrangementFrame puts unmoved components in front. The
 * matrices are lists of columns, the last of which is the origin.
 */
#include "physics/tailor/frames.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/physics/tailor/garment.hpp"

namespace orvan::physics
{

namespace
{

TagTree MakeFramedPattern(const Matrix23& frame, std::initializer_list<Vector2> points = {})
{
    TagTree pattern;
    MergeAssign(pattern, "ReferenceFrame", Array<Matrix23>{frame});
    MergeAssign(pattern, "Points", Array<Vector2>(points));
    return pattern;
}

TagTree MakeButtonPoint(int pattern, const Vector2& vertex)
{
    TagTree point;
    MergeAssign(point, "Pattern", pattern);
    MergeAssign(point, "Vertex", Array<Vector2>{vertex});
    return point;
}

const Matrix23 kDoubled = {{{2, 0}, {0, 2}, {4, 6}}};
const Matrix23 kQuarterTurn = {{{0, 1}, {-1, 0}, {5, 7}}};
// The second column is twice the first, so the determinant is 1 * 4 - 2 * 2 = 0 and the frame
// can't be inverted.
const Matrix23 kSingular = {{{1, 2}, {2, 4}, {3, 3}}};

TEST(Frames, SketchPointsGoBackIntoTheirPatterns)
{
    TagTree sketch;
    TagTree& patterns = Merge(sketch, "Patterns");
    patterns.Append("", MakeFramedPattern(kDoubled, {{6, 8}, {4, 6}}));
    patterns.Append("", MakeFramedPattern(kQuarterTurn, {{5, 8}}));
    patterns.Append("", MakeFramedPattern(kSingular, {{5, 8}}));
    patterns.Append("", MakeFramedPattern(kDoubled, {{5, 8}}));
    // With two frames in one pattern neither is used, and its points stay as they are.
    patterns.FindNth(3)->tree.Append("ReferenceFrame"); // ambiguous
    TagTree& button = Merge(sketch, Tag("Buttons") / "b" / "Points");
    button.Append("", MakeButtonPoint(0, {6, 8}));
    // There are only the patterns 0 to 3, so this point makes LocalizeSketch throw after the
    // patterns and the first point are done. The third point is never reached and keeps (6, 8).
    button.Append("", MakeButtonPoint(4, {6, 8}));
    button.Append("", MakeButtonPoint(0, {6, 8}));

    EXPECT_THROW(LocalizeSketch(sketch), rt::diag::LookupError);
    const auto pointsOf = [&](int pattern) -> auto&
    {
        return Fetch<Array<Vector2>>(sketch, Tag("Patterns") / Nth(pattern) / "Points");
    };
    // The origin is taken off first and the scale after it: (6 - 4) / 2 = 1 and (8 - 6) / 2 = 1.
    EXPECT_THAT(pointsOf(0), ElementsAre(Vector2{1, 1}, Vector2{0, 0}));
    // From the origin (5, 7) to (5, 8) is (0, 1), which is the first column, hence (1, 0).
    EXPECT_THAT(pointsOf(1), ElementsAre(Vector2{1, 0}));
    EXPECT_THAT(pointsOf(2), ElementsAre(Vector2{5, 8}));
    EXPECT_THAT(pointsOf(3), ElementsAre(Vector2{5, 8}));
    EXPECT_EQ(Fetch<const Vector2&>(button.FindNth(0)->tree, "Vertex"), (Vector2{1, 1}));
    EXPECT_EQ(Fetch<const Vector2&>(button.FindNth(2)->tree, "Vertex"), (Vector2{6, 8}));

    TagTree targets;
    // The frame comes from the first argument. The singular one of the target itself plays no
    // part, and a target without points is passed over.
    targets.Append("", MakeFramedPattern(kSingular, {{6, 8}}));
    targets.Append("without points");
    ApplyInverseReferenceFrameToChildren(MakeFramedPattern(kDoubled), targets);
    EXPECT_THAT(Fetch<Array<Vector2>>(targets, Nth(0) / "Points"), ElementsAre(Vector2{1, 1}));
}

TEST(Frames, OfAComponentFollowItsPattern)
{
    TagTree component;
    // A move along z alone doesn't count as a translation here, so the component still takes the
    // origin (5, 7) of its pattern.
    MergeAssign(component, kTranslation, {0, 0, 3});
    DeriveReferenceFrame(MakeFramedPattern({{{1, 0}, {0, 1}, {5, 7}}}), component);
    const Matrix34 moved = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {5, 7, 0}}};
    EXPECT_EQ(Fetch(component, kReferenceFrame), moved);

    // Once the component was translated, its frame stays, and is only turned.
    MergeAssign(component, kTranslation, {2, 0, 0});
    DeriveReferenceFrame(MakeFramedPattern({{{1, 0}, {0, 1}, {9, 9}}}), component);
    EXPECT_EQ(Fetch(component, kReferenceFrame), moved);
    // The columns follow the pattern's quarter turn while the origin stays at (5, 7).
    DeriveReferenceFrame(MakeFramedPattern(kQuarterTurn), component);
    EXPECT_THAT(Fetch(component, kReferenceFrame),
                Near(Matrix34{{{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}, {5, 7, 0}}}));

    // A translated component that has no frame starts at the origin instead of the pattern's (9,
    // 9), and a later half turn leaves it there.
    Erase(component, kReferenceFrame);
    DeriveReferenceFrame(MakeFramedPattern({{{1, 0}, {0, 1}, {9, 9}}}), component);
    EXPECT_EQ(Fetch(component, kReferenceFrame), (Matrix34{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 0}}}));
    DeriveReferenceFrame(MakeFramedPattern({{{-1, 0}, {0, -1}, {9, 9}}}), component);
    EXPECT_THAT(Fetch(component, kReferenceFrame),
                Near(Matrix34{{{-1, 0, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, 0}}}));
}

TEST(Frames, ComponentsThatWerentMovedStandInFront)
{
    // The cosine and sine of 45 degrees, which make a quarter turn, as a quaternion holds half the
    // angle. Its first number is the real part.
    const float half = std::sqrt(0.5f);
    const std::tuple<Vector3, Quaternion, bool> cases[] = {
        {{0, 0, 0}, {1, 0, 0, 0}, true},
        {{0, 0, 0}, {0, 0, 0, 1}, true}, // turned over in its plane
        {{0, 0, 0}, {half, 0, 0, half}, false},
        {{0, 0, 1}, {1, 0, 0, 0}, false},
    };
    for (const auto& [translation, rotation, isArranged] : cases)
    {
        TagTree garment;
        TagTree& component = Merge(garment, kComponents).Append("").tree;
        MergeAssign(component, kTranslation, translation);
        MergeAssign(component, kRotation, rotation);
        SetDefaultArrangements(garment);
        EXPECT_EQ(Find(component, kArrangement) != nullptr, isArranged);
        if (!isArranged)
            continue;
        MergeAssign(component, kReferenceFrame, {{{0, 1, 0}, {-1, 0, 0}, {0, 0, 1}, {1, 2, 3}}});
        // The turn of the reference frame is dropped and its origin kept, 15 further to the front:
        // 3 + 15 = 18.
        EXPECT_EQ(GetArrangementFrame(component), (Matrix34{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 2, 18}}}));
    }
}

} // namespace

} // namespace orvan::physics
