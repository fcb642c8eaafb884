/*
 * Checks how BendPattern rolls a flat strip and folds it along pleats, and how GetPlacementFrame
 * combines a component's transformations. The strips are one square high, so vertex i of the lower
 * side lies at x = i and the upper side starts at columns + 1. Expected positions come from plain
 * geometry of arcs and right angles.
 */
#include "physics/tailor/bending.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/physics/tailor/garment.hpp"

namespace orvan::physics
{

namespace
{

// The sine and cosine of 45 degrees, for a half fold and for the quaternion of a quarter turn.
constexpr float kHalf = std::numbers::sqrt2_v<float> / 2;
constexpr Matrix34 kIdentity = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 0}}};

TagTree MakeFlatComponent(int columns)
{
    TagTree component = MakePattern(columns, 1);
    FetchResized(component, kPositions, Fetch(component, kPlanarPositions).size());
    LieFlat(component);
    return component;
}

/// The positions of a bent component, which must all be defined.
const Array<Vector3, PositionsTag>& Bend(TagTree& component)
{
    // The tests bend one component repeatedly without laying it flat again, so each call has to
    // start from the flat shape and not from the last result.
    BendPattern(component);
    const auto& positions = Fetch(component, kPositions);
    for (const Vector3& position : positions)
        EXPECT_TRUE(std::isfinite(Length(position)));
    return positions;
}

TEST(Bending, RollsAPatternAroundItsAxis)
{
    // Eight squares wide: a full bend makes a circle of radius 4 / 3.14.
    TagTree component = MakeFlatComponent(8);
    EXPECT_THAT(Bend(component)[10], Near(Vector3{1, 1, 0}));

    const float radius = 4 / 3.14f;
    for (const float factor : {1.f, -1.f, 5.f})
    {
        MergeAssign(component, kBendingFactor, factor);
        const auto& positions = Bend(component);
        // A positive factor rolls both ends downwards, a negative one upwards.
        const float side = factor > 0 ? -1 : 1;
        EXPECT_THAT(positions[4], Near(Vector3{4, 0, 0}, 1e-4f));
        EXPECT_THAT(positions[13], Near(Vector3{4, 1, 0}, 1e-4f));
        // Vertex 6 is 2 from the middle, a quarter of the circumference of 8, so it sits one
        // radius out and one radius off the plane. Vertex 8 is half way round, two radii off. A
        // factor of 5 has to give the same circle as 1.
        EXPECT_THAT(positions[6], Near(Vector3{4 + radius, 0, side * radius}, 5e-3f));
        EXPECT_THAT(positions[2], Near(Vector3{4 - radius, 0, side * radius}, 5e-3f));
        EXPECT_THAT(positions[8], Near(Vector3{4, 0, side * 2 * radius}, 5e-3f));
    }

    // Hardly bent, and without a way to bend.
    MergeAssign(component, kBendingFactor, 0.0002f);
    EXPECT_THAT(Bend(component)[0], Near(Vector3{0, 0, -0.08f}, 0.02f));
    // With the full factor back, only the axis can keep the strip flat. One axis stands upright on
    // the cloth and the other has no direction, and neither may give undefined positions.
    MergeAssign(component, kBendingFactor, 1.f);
    for (const Vector3& axis : {Vector3{0, 0, 1}, Vector3{0, 0, 0}})
    {
        MergeAssign(component, kBendingAxis, axis);
        EXPECT_THAT(Bend(component)[0], Near(Vector3{0, 0, 0}));
    }
}

TEST(Bending, FoldsPleats)
{
    // A fold of a right angle along x = 2.
    const std::tuple<const char*, Vector3, Vector3> cases[] = {
        {"None", {0, 0, 0}, {4, 0, 0}},
        {"Positive", {2, 0, 1}, {4, 0, -1}},
        {"Negative", {0, 0, -1}, {2, 0, 1}},
        {"Uniform", {2 - 2 * kHalf, 0, kHalf}, {2 + 2 * kHalf, 0, kHalf}},
    };
    for (const auto& [bending, left, right] : cases)
    {
        TagTree component = MakeFlatComponent(4);
        TagTree& pleat = Merge(component, kPleats).Append("", MakePolyline({2, 7})).tree;
        MergeAssign(pleat, "Bending", bending);
        MergeAssign(pleat, "Angle", std::numbers::pi_v<float> / 2);
        const auto& positions = Bend(component);
        EXPECT_THAT(positions[0], Near(left, 1e-4f)) << bending;
        EXPECT_THAT(positions[4], Near(right, 1e-4f)) << bending;
    }

    // Lines that fold nothing.
    for (const std::initializer_list<int>& line : {std::initializer_list<int>{}, {2}, {2, 2}})
    {
        TagTree component = MakeFlatComponent(4);
        Merge(component, kPleats).Append("", MakePolyline(line)).tree.Append("Bending").tree.payload =
            Array<char>("Uniform");
        EXPECT_THAT(Bend(component)[4], Near(Vector3{4, 0, 0}));
    }
    TagTree component = MakeFlatComponent(4);
    // The strip has vertices 0 to 9, so 10 is the first index out of range.
    MergeAssign(Merge(component, kPleats).Append("", MakePolyline({2, 10})).tree, "Bending", "Uniform");
    EXPECT_THROW(BendPattern(component), rt::diag::LookupError);
}

TEST(Bending, PlacesAComponentByItsTransformations)
{
    TagTree component = MakeFlatComponent(1);
    EXPECT_EQ(GetPlacementFrame(component), kIdentity);

    // Twice as large, a quarter turn in the sketch, another quarter turn about the centroid.
    MergeAssign(component, kReferenceFrame, {{{0, 2, 0}, {-2, 0, 0}, {0, 0, 2}, {10, 0, 0}}});
    MergeAssign(component, kArrangement, {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 15}}});
    MergeAssign(component, kCentroid, {1, 0, 0});
    MergeAssign(component, kRotation, {kHalf, 0, 0, kHalf});
    MergeAssign(component, kTranslation, {0, 100, 0});
    // The two quarter turns make a half turn, so x falls from 12 to 11 as the point moves from 0
    // to 1. The results are one apart, so the frame's scale does not stretch the points. It fits
    // the centroid, which counts as 2: 10 + 2 - 0 = 12.
    EXPECT_THAT(TransformPoint(GetPlacementFrame(component), {0, 0, 0}), Near(Vector3{12, 100, 15}, 1e-4f));
    EXPECT_THAT(TransformPoint(GetPlacementFrame(component), {1, 0, 0}), Near(Vector3{11, 100, 15}, 1e-4f));

    // A frame of zeros has no scale or direction to divide by.
    MergeAssign(component, kReferenceFrame, Matrix34{});
    EXPECT_TRUE(std::isfinite(GetPlacementFrame(component).columns[0].x));
}

} // namespace

} // namespace orvan::physics
