/*
 * Follows a garment vertex from its position to a place on a body and back. A place is a triangle
 * index, three barycentric weights, a height along the triangle's normal and a texture coordinate,
 * stored in the Snap streams. SnapByUvs finds places from positions when its last argument is true
 * and completes missing streams from the remaining ones when it is false. Resnap then computes
 * positions from the places and the current body, so snapping has to come first, and its profile
 * decides which vertices move and how they are smoothed. The projection tests cover the arithmetic
 * beneath both.
 */
#include "numeric/geometry/snapping.hpp"

#include "numeric/geometry/projection.hpp"
#include "numeric/geometry/resnapping.hpp"
#include "numeric/geometry/skinning.hpp"
#include "runtime/bits/container/ttree/error.hpp"
#include "tests/numeric/mesh.hpp"
#include "tests/numeric/near.hpp"
#include "tests/support/failure.hpp"
#include "tests/support/tree.hpp"

namespace orvan::numeric::geometry
{

using ::testing::ElementsAre;
using testing::FailureOf;

namespace
{

//  2-------3     The body from above, in the plane z = 0. Its texture is the same picture
//  | \   b |     at half the size.
//  |   \   |
//  | a   \ | c   The garment is one triangle that floats over it: a over the left triangle,
//  0-------1     b over the right one, c beside the body.
TagTree MakeBody()
{
    // Texture coordinates are x / 2 and y / 2, so an expected place in the texture follows
    // directly from a position.
    TagTree body = MakeMesh({{0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {2, 2, 0}}, {{0, 1, 2}, {1, 3, 2}});
    MergeAssign(body, kUv0s, {{0, 0}, {1, 0}, {0, 1}, {1, 1}});
    return body;
}

TagTree MakeGarment()
{
    // The third vertex lies beyond the edge of triangle 1, with weights (0.75, 0.5, -0.25) for its
    // corners 1, 3 and 2, and below the plane, so its height is negative.
    return MakeMesh({{0.5f, 0.5f, 1}, {1.5f, 1.5f, 2}, {2.5f, 0.5f, -1}}, {{0, 1, 2}});
}

// Returns a copy, so that it still holds the old positions after the mesh is resnapped.
std::vector<Vector3> PositionsOf(const TagTree& mesh)
{
    const auto& positions = Fetch(mesh, kPositions);
    return {positions.begin(), positions.end()};
}

} // namespace

TEST(Projection, GivesWeightsAndHeight)
{
    const Vector3 a = {0, 0, 0};
    const Vector3 b = {1, 0, 0};
    const Vector3 c = {0, 1, 0};

    // The first point has weights 1 - 0.25 - 0.25 = 0.5, 0.25 and 0.25. The second lies outside,
    // where a weight may be negative or above 1, but the three still sum up to 1.
    const struct
    {
        Vector3 point;
        Projection expected;
    } cases[] = {
        {{0.25f, 0.25f, 2}, {{0.5f, 0.25f, 0.25f}, 2}},
        {{2, 0, -1}, {{-1, 2, 0}, -1}},
    };

    for (const auto& [point, expected] : cases)
    {
        // The same triangle in all three planes, so that each axis dominates once.
        for (const auto turn : {+[](const Vector3& v) { return v; },
                                +[](const Vector3& v) {
                                    return Vector3{v.y, v.z, v.x};
                                },
                                +[](const Vector3& v) {
                                    return Vector3{v.z, v.x, v.y};
                                }})
        {
            // The turns are cyclic and so keep the winding. A swap of two axes would flip the
            // normal and with it the sign of the height.
            const Projection projection = ProjectOntoTriangle(turn(point), turn(a), turn(b), turn(c));
            EXPECT_THAT(projection, Near(expected));
            EXPECT_THAT(UnprojectFromTriangle(projection, turn(a), turn(b), turn(c)), Near(turn(point)));
        }
    }
    // A triangle shrunk to a point has no normal. The height is then taken along the x axis, which
    // gives 3.
    EXPECT_EQ(ProjectOntoTriangle({3, 4, 5}, a, a, a).height, 3);
}

TEST(Projection, AVertexComesBackToWhereItWas)
{
    // The last wall is so small that the squared length of its cross product, 4e-60, is zero as a
    // float.
    const Vector3 walls[][3] = {
        {{0, 0, 0}, {1, -1, 0}, {0, 0, 1}},        // at 45 degrees
        {{0, 0, 0}, {0.01f, 0, 0}, {0, 0, 0.01f}}, // of a body in metres
        {{0, 0, 0}, {1e-15f, 0, 0}, {0, 2e-15f, 0}},
    };
    for (const auto& [a, b, c] : walls)
    {
        // Adding half of one edge and the whole of the other leaves the triangle but not its
        // plane: the weights become (-1, 0.8, 1.2).
        const Vector3 point = Interpolate({0.5f, 0.3f, 0.2f}, a, b, c) + (b - a) * 0.5f + (c - a);
        const Projection projection = ProjectOntoTriangle(point, a, b, c);
        // Dividing by the size makes the comparison relative. Otherwise the tolerance would accept
        // nearly anything for the wall of 1e-15.
        const float size = Length(point);
        EXPECT_THAT(UnprojectFromTriangle(projection, a, b, c) / size, Near(point / size));
        // The step along y leads straight off the second wall and obliquely off the first, but
        // stays in the plane of the third.
        const Vector3 above = point + Vector3{0, size, 0};
        EXPECT_THAT(UnprojectFromTriangle(ProjectOntoTriangle(above, a, b, c), a, b, c) / size,
                    Near(above / size));
    }
}

TEST(Snapping, AGarmentFollowsThePosedBody)
{
    TagTree body = MakeBody();
    MergeAssign(body, kBoneIndices, Array<Bytes4, PaletteIndicesTag>(4, {0, 0, 0, 0}));
    MergeAssign(body, kBoneWeights, Array<Vector4, PaletteWeightsTag>(4, {1, 0, 0, 0}));
    MergeAssign(body, kBoneParents, {-1});
    MergeAssign(body, kPoseAdjustments, {Srt()});
    MergeAssign(body, kInverseBindPose, {Srt()});
    TagTree garment = MakeGarment();
    const std::vector<Vector3> before = PositionsOf(garment);
    SnapByUvs(garment, body, true);

    // A rotation and a translation keep lengths, so the heights stay valid and each garment vertex
    // must land where the pose itself would take it.
    const Srt pose = {.rotation = sda::EulerRotation({1, 2, 3}), .translation = {4, 5, 6}};
    TagTree posedBody = body;
    Pose(posedBody, body, std::array{pose});
    Resnap(garment, posedBody, PlainResnapping());
    for (std::size_t vertex = 0; vertex < before.size(); ++vertex)
        EXPECT_THAT(PositionsOf(garment)[vertex], Near(TransformPoint(pose, before[vertex])));
    // The plain profile renews the normals too, here from the garment's single triangle.
    EXPECT_THAT(Fetch(garment, kNormals)[0],
                Near(Rotate(pose.rotation, Normalized(Cross(before[1] - before[0], before[2] - before[0])))));

    // The texture finds the places on the same body with other triangles: those across the other diagonal.
    MergeAssign(body, kTriangles, {{0, 1, 3}, {3, 2, 0}});
    // Without indices the triangles are looked up again by SnapUvs. The stored weights belong to
    // corners of the old triangles, so they have to be replaced as well. The heights may stay,
    // because the body is flat.
    Erase(garment, kSnapIndices);
    SnapByUvs(garment, body, false);
    Resnap(garment, body, TagTree());
    for (std::size_t vertex = 0; vertex < before.size(); ++vertex)
        EXPECT_THAT(PositionsOf(garment)[vertex], Near(before[vertex]));
}

TEST(Snapping, CompletesWhatIsThere)
{
    const TagTree garment = MakeGarment();
    TagTree complete = garment;
    SnapByUvs(complete, MakeBody(), true);
    // Outside the body the texture coordinate is extrapolated: (2.5, 0.5) / 2.
    EXPECT_THAT(Fetch(complete, kSnapUvs)[2], Near(Vector2{1.25f, 0.25f}));

    // Whatever is missing, the rest must lead back to the same places. With neither coordinates
    // nor indices left, the positions are the source, since weights mean nothing without a
    // triangle.
    const std::vector<const char*> cases[] = {
        {"SnapUvs"},
        {"SnapUvs", "SnapHeights"},
        {"SnapUvs", "SnapBarycentrics"},
        {"SnapIndices"},
        {"SnapIndices", "SnapBarycentrics"},
        {"SnapUvs", "SnapIndices"},
        {"SnapUvs", "SnapIndices", "SnapBarycentrics", "SnapHeights"},
    };
    for (const auto& missing : cases)
    {
        // A stream of a wrong length is as good as none.
        TagTree erased = complete;
        TagTree shortened = complete;
        for (const char* const stream : missing)
        {
            Erase(erased, kVertices / stream);
            // Eight bytes are too few for three vertices in each of these streams; even indices
            // and heights take twelve.
            Resolve(shortened, kVertices / stream).payload.Resize(8);
        }
        for (TagTree* const mesh : {&erased, &shortened})
        {
            SnapByUvs(*mesh, MakeBody(), false);
            // Clearing the positions proves that Resnap computes them from the places. It has to
            // wait until SnapByUvs is done, which may need them to find a place or a height.
            std::ranges::fill(Fetch(*mesh, kPositions), Vector3{});
            Resnap(*mesh, MakeBody(), TagTree());
            for (int vertex = 0; vertex < 3; ++vertex)
            {
                EXPECT_THAT(Fetch(*mesh, kPositions)[vertex], Near(Fetch(garment, kPositions)[vertex]));
                EXPECT_THAT(Fetch(*mesh, kSnapUvs)[vertex], Near(Fetch(complete, kSnapUvs)[vertex]));
            }
        }
    }
}

TEST(Snapping, AVertexWithoutAPlaceStaysWhereItIs)
{
    // A triangle that isn't there is no place, and neither is one without an area.
    TagTree body = MakeBody();
    MergeAssign(body, kTriangles, {{0, 1, 2}, {3, 3, 3}});
    TagTree garment = MakeGarment();
    MergeAssign(garment, kSnapIndices, {0, 1, 2});
    SnapByUvs(garment, body, false);
    // Index 1 names the triangle without an area and index 2 one past the end. Both become -1, and
    // their weights are set to zero.
    EXPECT_THAT(Fetch(garment, kSnapIndices), ElementsAre(0, -1, -1));
    EXPECT_EQ(Fetch(garment, kSnapBarycentrics)[1], Vector3{});

    const TagTree untouched = MakeGarment();
    // No triangles at all, one without an area, and one whose corner 4 is past the last of four
    // positions. The call has to fail before it changes the garment.
    for (const std::initializer_list<Triangle>& triangles :
         {std::initializer_list<Triangle>{}, {{3, 3, 3}}, {{0, 1, 4}}})
    {
        MergeAssign(body, kTriangles, triangles);
        garment = untouched;
        EXPECT_EQ(FailureOf<rt::diag::ArgumentError>([&] { SnapByUvs(garment, body, true); }),
                  "body has no triangles to snap to");
        EXPECT_EQ(garment, untouched);
    }

    body = MakeBody();
    SnapByUvs(garment, body, true);
    // With the indices gone, the garment has to be placed by its SnapUvs, and a body whose texture
    // coordinates are all equal offers no triangle with an area there.
    Erase(garment, kSnapIndices);
    std::ranges::fill(Fetch(body, kUv0s), Vector2{});
    EXPECT_EQ(FailureOf<rt::diag::ArgumentError>([&] { SnapByUvs(garment, body, false); }),
              "body has no texture to snap by");
}

TEST(Snapping, ASliverIsNoPlace)
{
    // Far from the origin, and under the sliver's box. So it is in the texture.
    TagTree body =
        MakeMesh({{50, 50, 0}, {52, 50, 0}, {50, 52, 0}, {51.5f, 50.49999f, 0}}, {{1, 2, 3}, {0, 1, 2}});
    MergeAssign(body, kUv0s, {{0, 0}, {1, 0}, {0, 1}, {0.75f, 0.249999f}});
    TagTree garment = MakeMesh({{50.9f, 50.9f, 0}}, {});
    // The sliver comes first in the list and its corners miss the line x + y = 102 by about 1e-5,
    // only a few float steps at this distance from the origin. The vertex, at x + y = 101.8,
    // belongs to triangle 1.
    SnapByUvs(garment, body, true);
    EXPECT_THAT(Fetch(garment, kSnapIndices), ElementsAre(1));
    Erase(garment, kSnapIndices);
    SnapByUvs(garment, body, false);
    EXPECT_THAT(Fetch(garment, kSnapIndices), ElementsAre(1));
    Resnap(garment, body, TagTree());
    // Coordinates near 50 carry larger rounding errors, hence the wider tolerance.
    EXPECT_THAT(PositionsOf(garment)[0], Near(Vector3{50.9f, 50.9f, 0}, 1e-4f));
}

TEST(Snapping, HeightsAreNotMadeUp)
{
    // Texture coordinates alone don't tell them.
    TagTree garment = MakeGarment();
    SnapByUvs(garment, MakeBody(), true);
    const std::vector<Vector3> before = PositionsOf(garment);
    // Two heights for three vertices count as none.
    Fetch(garment, kSnapHeights).Resize(2);
    // The second round starts from the streams that the first one completed, and these mustn't
    // make it invent heights either.
    for (int time = 0; time < 2; ++time)
    {
        SnapByUvs(garment, MakeBody(), false);
        EXPECT_EQ(
            FailureOf<rt::bits::ttree::NavigationError>([&] { Resnap(garment, MakeBody(), TagTree()); }),
            "path resolution failed: Streams.Vertices.SnapHeights");
    }
    EXPECT_EQ(PositionsOf(garment), before);
}

TEST(Snapping, OutsideTheTextureTheLeastExcessDecides)
{
    TagTree garment = MakeGarment();
    // Neither of the first two points is in a triangle, so the one with the smaller negative
    // weight wins. For (0.1, -1) that is -1 in triangle 0 against -1.9 in triangle 1; for (1, 3)
    // it is -3 against -2. NaN finds no place.
    MergeAssign(garment, kSnapUvs, {{0.1f, -1}, {1, 3}, {kNan, 0}});
    MergeAssign(garment, kSnapHeights, {1, 2, 3});
    SnapByUvs(garment, MakeBody(), false);
    EXPECT_THAT(Fetch(garment, kSnapIndices), ElementsAre(0, 1, -1));
    EXPECT_THAT(Fetch(garment, kSnapBarycentrics)[0], Near(Vector3{1.9f, 0.1f, -1}));
    EXPECT_THAT(Fetch(garment, kSnapHeights), ElementsAre(1, 2, 3));
}

TEST(Resnapping, ProfilesChooseTheVerticesThatMove)
{
    const struct
    {
        const char* profile;
        std::vector<bool> moves;
    } cases[] = {
        {"", {true, true, true, false}},
        {"Skip=Invalid", {true, true, true, false}},
        {"Skip=Exterior", {true, true, false, false}},
        {"Skip=Exterior{HeightLimits{=0, =1.5}}", {true, false, false, false}},
        {"Skip=Exterior{HeightLimits{=0}}", {true, true, false, false}},
    };

    for (const auto& [profile, moves] : cases)
    {
        TagTree mesh;
        // Vertex 0 is outside by 0.0005, which still passes as inside, and vertex 2 by 0.01, which
        // doesn't. Vertex 1 differs by its height of 2, beyond the limit of 1.5. Vertex 3 has no
        // triangle and stays put under each profile. A single height limit has no effect here.
        MergeAssign(mesh, kSnapBarycentrics,
                    {{1.0005f, 0, -0.0005f}, {1, 0, 0}, {1.01f, 0, -0.01f}, {1, 0, 0}});
        MergeAssign(mesh, kSnapHeights, {1, 2, 1, 1});
        MergeAssign(mesh, kSnapIndices, {0, 1, 0, -1});
        Resnap(mesh, MakeBody(), Tree(profile));
        // The mesh starts without positions, so a vertex that wasn't moved reads as zero. The
        // heights of at least 1 keep the moved ones away from it.
        for (int vertex = 0; vertex < 4; ++vertex)
            EXPECT_EQ(Fetch(mesh, kPositions)[vertex] != Vector3{}, moves[vertex]) << profile << vertex;
    }

    TagTree garment = MakeGarment();
    SnapByUvs(garment, MakeBody(), true);
    const TagTree before = garment;
    // The names of the modes are case-sensitive.
    EXPECT_THROW(Resnap(garment, MakeBody(), Tree("Skip=invalid")), rt::diag::CastError);
    // Smoothing insists on both limits, unlike Skip, which ignores a lone one.
    EXPECT_THROW(Resnap(garment, MakeBody(), Tree("Smooth{HeightLimits{=1}}")),
                 rt::bits::ttree::NavigationError);
    EXPECT_THROW(Resnap(garment, MakeBody(), Tree("Smooth{HeightLimits{=1, =x}}")),
                 rt::bits::ttree::PayloadError);
    // A profile that can't be read must fail before the garment changes.
    EXPECT_EQ(garment, before);
}

TEST(Resnapping, SmoothsByHeightThenWelds)
{
    // A triangle at different heights over the body's first corner. Vertex 3 is welded to the second one.
    TagTree garment;
    // The second triangle names a vertex that isn't there and has no influence. In the first one,
    // each vertex has the other two as neighbours.
    MergeAssign(garment, kTriangles, {{0, 1, 2}, {0, 1, 9}});
    MergeAssign(garment, kSnapBarycentrics, Array<Vector3, SnapBarycentricsTag>(4, {1, 0, 0}));
    MergeAssign(garment, kSnapHeights, {1, 3, 5, 4});
    MergeAssign(garment, kSnapIndices, {0, 0, 0, 0});
    MergeAssign(garment, kWeldingMapping, {0, 1, 2, 1});

    // One pass replaces a height by the mean of its neighbours: (3 + 5) / 2 = 4 and (1 + 3) / 2 =
    // 2. A vertex at or below the lower limit keeps its height. The second of two passes goes only
    // half way: from 4 towards 2.5 gives 3.25, from 2 towards 3.5 gives 2.75. Welding comes last
    // and gives vertex 3 the height of vertex 1, even after no passes, but not without Smooth.
    const struct
    {
        const char* profile;
        std::array<float, 4> heights;
    } cases[] = {
        {"", {1, 3, 5, 4}},
        {"Smooth{Iterations=0}", {1, 3, 5, 3}},
        {"Smooth{Iterations=1}", {4, 3, 2, 3}},
        {"Smooth{Iterations=1, HeightLimits{=1, =5}}", {1, 3, 2, 3}},
        {"Smooth{Iterations=1, HeightLimits{=3, =3}}", {1, 3, 2, 3}},
        {"Smooth{Iterations=1, HeightLimits{='-inf', =5}}", {4, 3, 2, 3}},
        {"Smooth{Iterations=2x}", {3.25f, 3, 2.75f, 3}},
    };

    for (const auto& [profile, heights] : cases)
    {
        // The garment is reused because Resnap leaves SnapHeights alone, so each profile starts
        // from the same heights.
        Resnap(garment, MakeBody(), Tree(profile));
        // The body's first corner is at z = 0, so z is the height itself.
        for (int vertex = 0; vertex < 4; ++vertex)
            EXPECT_NEAR(Fetch(garment, kPositions)[vertex].z, heights[vertex], 1e-5f) << profile << vertex;
    }
    EXPECT_EQ(SmoothResnapping(), Tree("Smooth{Iterations=3, HeightLimits{''=1, ''=5}}, UpdateNormals"));
}

} // namespace orvan::numeric::geometry
