/*
 * Checks the steps that build a strip along the edge of cloth: a profile across its thickness, its
 * texture points, its frame at each wing, and the triangles between neighbouring wings. A wing
 * holds three vertices: the one before, its own and the next. Each wing carries one copy of the
 * profile, so the strip's vertices are numbered wing by wing.
 */
#include "physics/tailor/boundary_strip.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/physics/tailor/garment.hpp"

#include <limits>

namespace orvan::physics
{

namespace
{

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

template <typename... Vectors>
auto AreNear(const Vectors&... vectors)
{
    return ElementsAre(Near(Vector3(vectors), 1e-4f)...);
}

TEST(BoundaryStrip, ItsProfileIsAnArcAcrossTheCloth)
{
    const TagTree profile = MakeBoundaryProfile(0.5f, 1, true, 0.1f);
    // The radius is 0.25, half the thickness, and the five points are 45 degrees apart. Four times
    // a point is therefore its unit normal.
    const float part = 0.25f / std::numbers::sqrt2_v<float>;
    EXPECT_THAT(Fetch(profile, kPositions),
                AreNear(Vector3{0.25f, 0, 0}, Vector3{part, part, 0}, Vector3{0, 0.25f, 0},
                        Vector3{-part, part, 0}, Vector3{-0.25f, 0, 0}));
    EXPECT_THAT(Fetch(profile, kNormals)[1], Near(Vector3{4 * part, 4 * part, 0}));
    EXPECT_THAT(Fetch(profile, kTangents)[1], Near(Vector3{-4 * part, 4 * part, 0}));
    EXPECT_EQ(Fetch(profile, kBitangents)[4], (Vector3{0, 0, 1}));

    // Half the sine is a sixth of the circle, and the error is met with three points.
    for (const bool shades : {false, true})
    {
        // The arc spans 30 degrees to either side on a radius of 0.1, so it rises by 0.1 * (1 -
        // cos 30) = 0.0134.
        const TagTree flat = MakeBoundaryProfile(0.1f, 0.25f, shades, 0.1f);
        EXPECT_THAT(Fetch(flat, kPositions),
                    AreNear(Vector3{0.05f, 0, 0}, Vector3{0, 0.0134f, 0}, Vector3{-0.05f, 0, 0}));
        // With the flag set, the end normals follow the arc; without it they point straight along
        // x.
        const float cosine = shades ? std::sqrt(0.75f) : 0;
        EXPECT_THAT(Fetch(flat, kNormals), AreNear(Vector3{shades ? 0.5f : 1, cosine, 0}, Vector3{0, 1, 0},
                                                   Vector3{shades ? -0.5f : -1, cosine, 0}));
    }
}

TEST(BoundaryStrip, ItsProfileIsDefinedForAnySettings)
{
    const TagTree usual = MakeBoundaryProfile(0.5f, 0, false, 0.1f);
    // None of these is a usable error, and each must act like 0.1 here.
    for (const float error : {0.f, -1.f, kNan, kInfinity})
        EXPECT_EQ(MakeBoundaryProfile(0.5f, 0, false, error), usual);
    for (const float curvature : {-1.f, kNan})
        EXPECT_EQ(MakeBoundaryProfile(0.5f, curvature, false, 0.1f), usual);
    for (const auto& [thickness, curvature, error] :
         {std::tuple{0.5f, 9.f, 0.1f}, {0.5f, 0.f, 1000.f}, {0.5f, 1.f, 1e-30f}, {0.f, 0.f, 0.1f}})
    {
        const TagTree profile = MakeBoundaryProfile(thickness, curvature, true, error);
        // An error near zero must not ask for endless points.
        EXPECT_LT(Fetch(profile, kPositions).size(), 5000u);
        for (const char* const stream : {"Positions", "Normals", "Tangents"})
        {
            for (const Vector3& vector : Fetch<Array<Vector3>>(profile, kVertices / stream))
                EXPECT_LE(Length(vector), 1.0001f);
        }
    }
}

TEST(BoundaryStrip, ContinuesPointsAcrossTheEdge)
{
    // Along the lower side of a square, into the tip of a cut there, and three vertices in one place.
    TagTree component = MakePattern(1, 1);
    MergeAssign(component, kOutlineWings, {{0, 4, 1}, {2, 0, 2}, {3, 3, 3}});
    Merge(component, kUnwelded);
    // Vertex 4 is a copy of vertex 0 and finds its planar point through this mapping.
    MergeAssign(Resolve(component, kUnwelded), kVertexMapping, {0, 1, 2, 3, 0});
    Merge(component, kEdgeProfile);
    MergeAssign(Resolve(component, kEdgeProfile), kPositions, {{3, 0, 0}, {0, 4, 0}, {-3, 0, 0}});
    const auto& points = Fetch(component, kPlanarPositions);

    // The profile's points are 5 apart, so the distances are 0, 5 and 10. Along the lower side
    // they grow in y, scaled by 3, to 15 and 30. At the tip the way in is (0, -1), its left is (1,
    // 0), and the scale of 2 gives 10 and 20. Without a direction the points stay put.
    EXPECT_THAT(MakeBoundaryWings(component, points, true, {2, 3}),
                ElementsAre(Vector2{0, 0}, Vector2{0, 15}, Vector2{0, 30}, //
                            Vector2{0, 0}, Vector2{10, 0}, Vector2{20, 0}, //
                            Vector2{1, 1}, Vector2{1, 1}, Vector2{1, 1}));
    // The flag picks the side of the edge.
    EXPECT_EQ(MakeBoundaryWings(component, points, false, {2, 3})[1], (Vector2{0, -15}));
    EXPECT_THROW(MakeBoundaryWings(component, std::span(points).first(3), true, {1, 1}),
                 rt::diag::LookupError);
}

TEST(BoundaryStrip, PlacesItsProfileAtAWing)
{
    const Vector3 up = {0, 0, 1};
    const auto [basis, placement] = MakeWingFrame({0, 0, 0}, {1, 0, 0}, {4, 0, 0}, up, 0.5f, 2);
    EXPECT_EQ(basis, (Matrix33{{up, {0, -1, 0}, {1, 0, 0}}}));
    // The last argument scales only the part along the normal, and the one before shifts it: 1 * 2
    // + 0.5 = 2.5. Along the edge it is 1 + 100.
    EXPECT_EQ(TransformPoint(placement, {1, 10, 100}), (Vector3{101, -10, 2.5f}));

    // The tip of a cut, and three vertices in one place.
    EXPECT_EQ(MakeWingFrame({0, 0, 0}, {0, 2, 0}, {0, 0, 0}, up, 0, 1).basis.columns[2], (Vector3{0, 1, 0}));
    // Without a direction a fixed one at right angles to the normal steps in, so the basis stays
    // usable.
    EXPECT_EQ(MakeWingFrame({5, 5, 5}, {5, 5, 5}, {5, 5, 5}, up, 0, 1).basis,
              (Matrix33{{up, {-1, 0, 0}, {0, -1, 0}}}));
    EXPECT_EQ(MakeWingFrame({5, 5, 5}, {5, 5, 5}, {5, 5, 5}, {1, 0, 0}, 0, 1).basis.columns[2],
              (Vector3{0, -1, 0}));
}

TEST(BoundaryStrip, ClosesTheEndsOfChainsOnly)
{
    // Wing 1 starts at vertex 3. The edge gives two quads, and each end is closed by one triangle,
    // wound opposite ways.
    EXPECT_THAT(MakeBoundaryTriangles(std::vector<Edge>{{0, 1}}, 3),
                ElementsAre(Triangle{0, 1, 3}, Triangle{3, 1, 4}, Triangle{1, 2, 4}, Triangle{4, 2, 5},
                            Triangle{0, 2, 1}, Triangle{3, 4, 5}));
    EXPECT_EQ(MakeBoundaryTriangles(std::vector<Edge>{{0, 1}}, 2).size(), 2u);
    // A ring in any order, then a chain.
    EXPECT_EQ(MakeBoundaryTriangles(std::vector<Edge>{{1, 2}, {0, 1}, {2, 0}, {3, 4}, {4, 5}}, 3).size(),
              22u);
    // The large index would overflow once multiplied by three points per wing.
    for (const int wrong : {-1, std::numeric_limits<int>::max() / 2})
        EXPECT_THROW(MakeBoundaryTriangles(std::vector<Edge>{{0, wrong}}, 3), rt::diag::LookupError);
}

} // namespace

} // namespace orvan::physics
