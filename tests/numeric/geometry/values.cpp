/*
 * Checks the small value types beneath the geometry code: vectors, matrices, quaternions, Srt
 * transforms and bounds. Most tests compare two ways to the same result, such as a quaternion
 * against its matrix or a composed transform against two applied in turn. The others fix what
 * happens at the edges, where a length, a determinant or a coordinate is zero, tiny or NaN.
 */
#include "numeric/geometry/cuboid.hpp"
#include "numeric/geometry/transform.hpp"
#include "tests/numeric/near.hpp"

#include <numbers>

namespace orvan::numeric::sda
{

namespace
{

constexpr float kPi = std::numbers::pi_v<float>;
// The scalar part comes first.
constexpr Quaternion kIdentity = {1, 0, 0, 0};
constexpr Matrix33 kIdentityMatrix = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
// Not constexpr, because std::nanf isn't.
const float kNan = std::nanf("");

} // namespace

TEST(Vector, NormalizedNeedsALength)
{
    constexpr float kShort = 0x1p-12f; // twice its square is the least squared length
    EXPECT_THAT(Normalized(Vector3{3, 4, 0}), Near(Vector3{0.6f, 0.8f, 0}));
    EXPECT_THAT(Normalized(Vector3{0, kShort, kShort}), Near(Vector3{0, std::sqrt(0.5f), std::sqrt(0.5f)}));
    // One float step below the limit, the x axis is returned instead. NaN gets the same answer, so
    // callers receive a unit vector in either case.
    EXPECT_EQ(Normalized(Vector3{0, kShort, std::nextafter(kShort, 0.f)}), (Vector3{1, 0, 0}));
    EXPECT_EQ(Normalized(Vector3{0, kNan, 9}), (Vector3{1, 0, 0}));
}

TEST(Vector, BlendWeighsTheFirst)
{
    // 0.75 * 1 + 0.25 * 5 = 2.
    EXPECT_EQ(Blend(Vector2{1, 2}, Vector2{5, 6}, 0.75f), (Vector2{2, 3}));
}

TEST(Matrix, ProductsApplyTheirRightSideFirst)
{
    const Matrix44 move = ToMatrix({.translation = {5, 6, 7}});
    const Matrix44 scale = ToMatrix({.scaling = {2, 3, 4}});
    // Scaled first: 1 * 2 + 5 = 7. The other way round, (1 + 5) * 2 = 12.
    EXPECT_EQ(TransformPoint(Affine(move * scale), {1, 1, 1}), (Vector3{7, 9, 11}));
    EXPECT_EQ(TransformPoint(Affine(scale * move), {1, 1, 1}), (Vector3{12, 21, 32}));
    EXPECT_EQ((move * scale).columns[3], (Vector4{5, 6, 7, 1}));
}

TEST(Matrix, InverseAndNormalMatrix)
{
    const Matrix33 matrix = {{{2, 1, 0}, {0, 3, 1}, {1, 0, 4}}};
    EXPECT_THAT(Inverse(matrix) * matrix, Near(kIdentityMatrix));
    EXPECT_THAT(NormalMatrix(matrix), Near(Transpose(Inverse(matrix))));

    // The determinant is 0. Inverse divides by it and isn't finite, whereas NormalMatrix gives
    // zeros, which stay harmless when they are weighted and summed.
    const Matrix33 flattening = Diagonal({1, 1, 0});
    EXPECT_FALSE(std::isfinite(Inverse(flattening).columns[2].z));
    EXPECT_EQ(NormalMatrix(flattening), Matrix33{});
}

TEST(Quaternion, MatricesAndQuaternionsAreTheSameRotations)
{
    EXPECT_EQ(RotationMatrix(kIdentity), kIdentityMatrix);
    // A quaternion of length 0 counts as no rotation.
    EXPECT_EQ(RotationMatrix({0, 0, 0, 0}), kIdentityMatrix);

    // One for each component that may be the largest, and a tie of the last two.
    const Quaternion rotations[] = {
        kIdentity,          {0, 1, 0, 0},
        {0, 0, 1, 0},       {0, 0, 0, 1},
        {0, 0, 0.6f, 0.8f}, {0.1f, 0.7f, 0.5f, 0.5f},
        {0, 0.6f, 0.8f, 0}, {0.5f, 0.5f, 0.5f, 0.5f},
    };
    // The quaternions have length 1, such as 0.01 + 0.49 + 0.25 + 0.25, as a rotation matrix
    // couldn't give back another length.
    for (const Quaternion& rotation : rotations)
    {
        const Matrix33 matrix = RotationMatrix(rotation);
        EXPECT_THAT(RotationQuaternion(matrix), Near(rotation));
        EXPECT_THAT(Rotate(rotation, {1, 2, 3}), Near(matrix * Vector3{1, 2, 3}));
    }
}

TEST(Quaternion, EulerAnglesTurnAboutYThenXThenZ)
{
    // Sine and cosine of 45 degrees: a quaternion holds half of the angle, here of a quarter turn.
    const float half = std::sqrt(0.5f);
    EXPECT_EQ(EulerRotation({0, 0, 0}), kIdentity);
    // The first angle is the one about y, the second about x and the third about z.
    const Quaternion y = EulerRotation({kPi / 2, 0, 0});
    const Quaternion x = EulerRotation({0, kPi / 2, 0});
    const Quaternion z = EulerRotation({0, 0, kPi / 2});
    EXPECT_THAT(y, Near(Quaternion{half, 0, half, 0}));
    EXPECT_THAT(x, Near(Quaternion{half, half, 0, 0}));
    EXPECT_THAT(z, Near(Quaternion{half, 0, 0, half}));
    EXPECT_THAT(EulerRotation({kPi / 2, kPi / 2, kPi / 2}), Near(y * x * z));
}

TEST(Srt, TransformsLikeItsMatrix)
{
    const Srt transform = {{2, 3, 4}, {0.1f, 0.7f, 0.5f, 0.5f}, {5, 6, 7}};
    const Matrix44 matrix = ToMatrix(transform);
    EXPECT_THAT(TransformPoint(transform, {1, 2, 3}), Near(TransformPoint(Affine(matrix), {1, 2, 3})));
    EXPECT_THAT(SrtFromMatrix(matrix), Near(transform));
    // The sign of a mirroring scale is lost on the way through the matrix.
    EXPECT_THAT(SrtFromMatrix(ToMatrix({.scaling = {-2, 1, 1}})).scaling, Near(Vector3{2, 1, 1}));
}

TEST(Srt, ComposeAppliesTheInnerTransformFirst)
{
    // The outer scale is uniform. An uneven one over a rotated inner transform would shear, which
    // an Srt can't express.
    const Srt outer = {{2, 2, 2}, {0, 1, 0, 0}, {5, 6, 7}};
    const Srt inner = {{1, 3, 4}, {0.6f, 0, 0.8f, 0}, {1, 1, 1}};
    EXPECT_THAT(TransformPoint(Compose(outer, inner), {1, 2, 3}),
                Near(TransformPoint(outer, TransformPoint(inner, {1, 2, 3}))));
    // Scales multiply by magnitude: 2 * |-2| = 4.
    EXPECT_EQ(Compose(outer, {.scaling = {-2, 1, 1}}).scaling, (Vector3{4, 2, 2}));
}

TEST(Cuboid, BoundsPoints)
{
    const Vector2 points[] = {{1, 5}, {kNan, 4}, {-2, 7}};
    // NaN is skipped for its own coordinate only: the 4 beside it still sets the lower bound of y.
    EXPECT_EQ(BoundsOf<2>(points), (Cuboid2{{-2, 4}, {1, 7}}));
}

} // namespace orvan::numeric::sda
