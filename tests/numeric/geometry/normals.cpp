/*
 * Tests the sums of triangle frames at the vertices, and the gathering of normals through index
 * maps. Both are tried with indices that lead nowhere: the accumulation leaves such triangles out,
 * while GatherNormalized throws and changes nothing. The expected values come from the two
 * triangles of the roof below.
 */
#include "numeric/geometry/normals.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/numeric/near.hpp"

#include <vector>

namespace orvan::numeric::geometry
{

namespace
{

//  2---3      The left triangle lies in the plane z = 0, the right one stands on
//  |\  |      the edge between 1 and 2. Vertex 4 has no triangle.
//  | \ |
//  0---1
constexpr Vector3 kRoof[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 2}, {9, 9, 9}};
constexpr Triangle kRoofTriangles[] = {{0, 1, 2}, {1, 3, 2}};
// The cross products of the sides, not normalized, so that a larger triangle weighs more in a sum.
// For the right one, (0, 1, 2) x (-1, 1, 0) = (-2, -2, 1).
constexpr Vector3 kLeft = {0, 0, 1};
constexpr Vector3 kRight = {-2, -2, 1};

} // namespace

TEST(Normals, AreTheSumsOfTheirTriangles)
{
    // The 7s show that old contents don't get into the sums: vertex 4 ends at zero.
    std::vector<Vector3> normals(5, {7, 7, 7});
    AccumulateTriangleFrames({.normals = normals}, kRoofTriangles, kRoof);
    EXPECT_THAT(normals, testing::ElementsAre(kLeft, kLeft + kRight, kLeft + kRight, kRight, Vector3{}));

    AccumulateTriangleNormals(normals, kRoofTriangles, kRoof);
    EXPECT_EQ(normals[0], kLeft);
    EXPECT_THAT(normals[1], Near((kLeft + kRight) / std::sqrt(12.f)));
    // A vertex without triangles has no direction to normalize and gets the x axis, not a division
    // by zero.
    EXPECT_EQ(normals[4], (Vector3{1, 0, 0}));
}

TEST(Normals, TangentsFollowTheTexture)
{
    // The texture lies on the left triangle as it is, and has no area on the right one.
    const Vector2 uvs[] = {{0, 0}, {1, 0}, {0, 1}, {0.5f, 0.5f}, {}};
    std::vector<Vector3> tangents(5);
    std::vector<Vector3> bitangents(5);
    AccumulateTriangleFrames({.tangents = tangents, .bitangents = bitangents}, kRoofTriangles, kRoof, uvs);
    const Vector3 zero = {};
    const Vector3 u = {1, 0, 0};
    // Bitangents point against the direction in which v grows.
    const Vector3 againstV = {0, -1, 0};
    EXPECT_THAT(tangents, testing::ElementsAre(u, u, u, zero, zero));
    EXPECT_THAT(bitangents, testing::ElementsAre(againstV, againstV, againstV, zero, zero));
}

TEST(Normals, TrianglesWithMissingVerticesAreLeftOut)
{
    // Only the first triangle counts. Vertex 5 and vertex -1 don't exist, and vertex 3 has a
    // position but no place among the three normals.
    constexpr Triangle triangles[] = {{0, 1, 2}, {0, 1, 5}, {-1, 1, 2}, {0, 3, 2}};
    std::vector<Vector3> normals(3);
    AccumulateTriangleFrames({.normals = normals}, triangles, kRoof);
    EXPECT_THAT(normals, testing::ElementsAre(kLeft, kLeft, kLeft));
}

TEST(Normals, GatherNormalizedPicksThroughMaps)
{
    const int indices[] = {1, 0};
    const int mapping[] = {2, 3};
    std::vector<Vector3> target(3, {7, 7, 7});
    // Read from the inside out: the first place takes index 1, mapping[1] = 3 and so vertex 3, (1,
    // 1, 2). The third place has no index and stays.
    GatherNormalized(target, indices, mapping, kRoof);
    EXPECT_THAT(target, testing::ElementsAre(Near(Vector3{1, 1, 2} / std::sqrt(6.f)), Near(Vector3{0, 1, 0}),
                                             Vector3{7, 7, 7}));
    target[1] = {7, 7, 7};
    // The last argument says where results go: the first to place 2, the second to place 0.
    GatherNormalized(target, indices, mapping, kRoof, std::array{2, 0});
    EXPECT_THAT(target, testing::ElementsAre(Near(Vector3{0, 1, 0}), Vector3{7, 7, 7},
                                             Near(Vector3{1, 1, 2} / std::sqrt(6.f))));

    const std::vector<Vector3> before = target;
    // 5 is past the end of each of the arrays that it is used on: two mappings, five vertices and
    // three targets.
    for (const int wrong : {-1, 5})
    {
        EXPECT_THROW(GatherNormalized(target, std::array{0, wrong}, mapping, kRoof), rt::diag::LookupError);
        EXPECT_THROW(GatherNormalized(target, indices, std::array{0, wrong}, kRoof), rt::diag::LookupError);
        EXPECT_THROW(GatherNormalized(target, indices, mapping, kRoof, std::array{0, wrong}),
                     rt::diag::LookupError);
    }
    EXPECT_THROW(GatherNormalized(target, std::array{0, 0, 0, 0}, mapping, kRoof), rt::diag::LookupError);
    EXPECT_EQ(target, before);
}

} // namespace orvan::numeric::geometry
