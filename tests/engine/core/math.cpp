/*
 * Checks vectors, rotations, transforms, bounds, intersections and packed normals against results
 * worked out by hand. Computed vectors mostly go through ExpectNear, which forgives rounding,
 * while fallback results such as zero or the identity are compared exactly. Several tests share
 * one quarter turn about z, which keeps the expected numbers easy to follow on paper.
 */
#include "engine/core/math.hpp"

#include "engine/core/color.hpp"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

namespace
{

void ExpectNear(const FVector& actual, const FVector& expected)
{
    // A NaN component fails here too, because no comparison with NaN is true.
    EXPECT_LT(Length(actual - expected), 1e-9)
        << actual.x << ", " << actual.y << ", " << actual.z << " instead of " << expected.x << ", "
        << expected.y << ", " << expected.z;
}

const double kHalf = std::sqrt(0.5);
const FQuat kQuarterTurn = {kHalf, 0, 0, kHalf}; // about z: x becomes y

} // namespace

TEST(Math, NormalisesWhatHasADirection)
{
    ExpectNear(GetSafeNormal({3, 0, 4}), {0.6, 0, 0.8});
    // A length of 1e-5 already counts as no direction, and the result is exactly zero instead of a
    // blown-up unit vector.
    EXPECT_EQ(GetSafeNormal({1e-5, 0, 0}), (FVector{0, 0, 0}));
}

TEST(Math, RebuildsABasis)
{
    FVector x = {1, 1, 3};
    FVector y = {0, 0, 2}; // along z
    FVector z = {0, 0, 5};
    // z sets the direction and x loses its part along z, so {1, 1, 3} becomes {1, 1, 0} before
    // scaling to length 1. The given y is parallel to z and can't help; the new one is z cross x.
    CreateOrthonormalBasis(x, y, z);
    ExpectNear(x, {kHalf, kHalf, 0});
    ExpectNear(y, {-kHalf, kHalf, 0});
    ExpectNear(z, {0, 0, 1});
}

TEST(Math, ReadsARotationOffItsAxes)
{
    // Each row is the image of an axis: x goes to y, and y to minus x.
    const FQuat rotation = ToRotation({{{0, 1, 0, 0}, {-1, 0, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}});
    ExpectNear(Rotate(rotation, FVector{1, 2, 3}), Rotate(kQuarterTurn, FVector{1, 2, 3}));
    // A first row of length 2 makes this no pure rotation, and the identity comes back.
    const FQuat none = ToRotation({{{0, 2, 0, 0}, {-1, 0, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}});
    EXPECT_EQ(none, (FQuat{1, 0, 0, 0}));
}

TEST(Math, TransformsLeadThereAndBack)
{
    const FTransform parent = {kQuarterTurn, {1, 2, 3}, {2, 2, 2}};
    // Scale comes first, then rotation, then translation: {1, 0, 0} becomes {2, 0, 0}, {0, 2, 0}
    // and at last {1, 4, 3}.
    ExpectNear(parent.TransformPosition({1, 0, 0}), {1, 4, 3});
    ExpectNear(parent.Inverse().TransformPosition({1, 4, 3}), {1, 0, 0});

    const FTransform child = {kQuarterTurn, {-4, 5, 0}, {1, 2, -3}};
    // The parent stands on the left of the product. The child's negative scale has to survive the
    // round trip.
    const FTransform back = parent * child.GetRelativeTransform(parent);
    ExpectNear(back.translation, child.translation);
    ExpectNear(back.scale, child.scale);
    ExpectNear(Rotate(back.rotation, FVector{1, 2, 3}), Rotate(child.rotation, FVector{1, 2, 3}));

    const FTransform flat = {{1, 0, 0, 0}, {7, 8, 9}, {4, 0, 1e-9}};
    // Scales of zero or nearly zero invert to 0 instead of a huge number, so 4 / 4 leaves 1 on x
    // and nothing elsewhere.
    ExpectNear(flat.Inverse().TransformVector({4, 4, 4}), {1, 0, 0});
    // With no usable scale on any axis the whole inverse falls back to the default, dropping
    // rotation and translation as well.
    EXPECT_EQ((FTransform{{0, 1, 0, 0}, {7, 8, 9}, {1e-9, 0, 0}}).Inverse(), FTransform());
}

TEST(Math, BoundsHoldBothParts)
{
    const FBoxSphereBounds left = {{0, 0, 0}, {1, 1, 1}, 1};
    const FBoxSphereBounds right = {{4, 0, 0}, {1, 1, 1}, std::sqrt(3)};
    // In x the boxes span -1 to 1 and 3 to 5, together -1 to 5: origin 2, extent 3. The radius is
    // the smaller of the new box's half diagonal, the root of 9 + 1 + 1, and the reach of both
    // spheres.
    const FBoxSphereBounds sum = left + right;
    EXPECT_EQ(sum.origin, (FVector{2, 0, 0}));
    EXPECT_EQ(sum.boxExtent, (FVector{3, 1, 1}));
    EXPECT_DOUBLE_EQ(sum.sphereRadius, std::sqrt(11)); // less than 2 + the root of 3

    // The origin goes from 4 to 12 along x, turns onto y and rises by 5. The extent turns with it
    // but stays positive, and the radius grows by the largest scale, 3.
    const FBoxSphereBounds moved = right.TransformBy({kQuarterTurn, {0, 0, 5}, {3, 1, 1}});
    ExpectNear(moved.origin, {0, 12, 5});
    ExpectNear(moved.boxExtent, {1, 3, 1});
    EXPECT_DOUBLE_EQ(moved.sphereRadius, 3 * std::sqrt(3));
}

TEST(Math, FindsTheSpheresPointByALine)
{
    const FVector center = {10, 0, 0};
    ExpectNear(FMath::SphereDistToLine(center, 2, {0, 0, 0}, {1, 0, 0}), {8, 0, 0});
    // The line also runs backwards from its start, and the crossing nearer to the start wins: 12,
    // not 8.
    ExpectNear(FMath::SphereDistToLine(center, 2, {20, 0, 0}, {1, 0, 0}), {12, 0, 0});
    // This line passes 5 away from the centre and misses, so the result is the sphere's point
    // nearest to it.
    ExpectNear(FMath::SphereDistToLine(center, 2, {0, 5, 0}, {1, 0, 0}), {10, 2, 0});
}

TEST(Math, SegmentsMeetBoxes)
{
    const FBox box = FBox::Around(std::vector<FVector3f>{{3, 1, 0}, {1, 3, 0}, {2, 2, 2}});
    EXPECT_EQ(box.min, (FVector{1, 1, 0}));
    EXPECT_EQ(box.max, (FVector{3, 3, 2}));

    // Touching a face or an edge counts as meeting, as at x = 1 and x = 3. A segment of no length
    // meets the box if its point lies inside, and one that ends at z = 3 stops short of the top at
    // 2.
    const struct
    {
        FVector start, end;
        bool meet;
    } cases[] = {
        {{2, 2, 9}, {2, 2, -9}, true},  {{2, 2, 9}, {2, 2, 3}, false}, {{2, 2, 1}, {2, 2, 1}, true},
        {{0, 2, 9}, {0, 2, -9}, false}, {{0, 0, 1}, {4, 4, 1}, true},  {{1, 2, 9}, {1, 2, -9}, true},
        {{3, 2, 9}, {3, 2, -9}, true},  {{2, 3, 9}, {2, 3, -9}, true}, {{0, 3, 2}, {4, 3, 2}, true},
        {{4, 2, 9}, {4, 2, -9}, false}, {{0, 2, 3}, {4, 2, 3}, false},
    };

    for (const auto& [start, end, meet] : cases)
        EXPECT_EQ(FMath::LineBoxIntersection(box, start, end), meet) << start.x << start.y << start.z;
}

TEST(Math, SegmentsMeetTriangles)
{
    const FVector a = {0, 0, 0};
    const FVector b = {2, 0, 0};
    const FVector c = {0, 2, 0};
    const auto hit = FMath::SegmentTriangleIntersection({0.5, 0.25, 4}, {0.5, 0.25, -4}, a, b, c);
    ASSERT_TRUE(hit);
    ExpectNear(hit->point, {0.5, 0.25, 0});
    // The normal follows the order of the corners: (b - a) cross (c - a) points up z.
    ExpectNear(hit->normal, {0, 0, 1});

    const auto meets = [&](const FVector& start, const FVector& end)
    { return FMath::SegmentTriangleIntersection(start, end, a, b, c).has_value(); };
    EXPECT_TRUE(meets({0.5, 0.25, -4}, {0.5, 0.25, 0})) << "from below, as far as the triangle";
    EXPECT_TRUE(meets({1, 1, 1}, {1, 1, -1})) << "on an edge";
    EXPECT_FALSE(meets({0.5, 0.25, 4}, {0.5, 0.25, 1})) << "too short";
    EXPECT_FALSE(meets({0.5, 0.25, -1}, {0.5, 0.25, -4})) << "leads away";
    EXPECT_FALSE(meets({1.5, 1.5, 1}, {1.5, 1.5, -1})) << "beside it";
    EXPECT_FALSE(meets({-1, 1, 0}, {3, 1, 0})) << "within its plane";
    EXPECT_FALSE(FMath::SegmentTriangleIntersection({1, 0, 1}, {1, 0, -1}, a, b, b)) << "no area";
}

TEST(Math, PacksDirections)
{
    // Components scale by 127, and 0.5 rounds up to 1. The NaN has to be accepted, but what it
    // packs to isn't checked.
    const FPackedNormal packed(orvan::numeric::Vector4{1, -1, 0.5f / 127, std::nanf("")});
    EXPECT_EQ(packed.x, 127);
    EXPECT_EQ(packed.y, -127);
    EXPECT_EQ(packed.z, 1);
    // Out-of-range values are clamped to -1 and 1, -0.5 rounds up to 0, and a missing w counts as
    // 1.
    EXPECT_EQ(FPackedNormal(FVector3f{-2, 9, -0.5f / 127}),
              FPackedNormal(orvan::numeric::Vector4{-9, 1, 0, 1}));
}
