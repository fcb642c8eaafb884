/*
 * Builds the edge strip in separate steps that share no state and fit together through the
 * numbering of vertices. MakeBoundaryProfile samples an arc, MakeBoundaryWings reads a stored
 * profile to extend 2D points, MakeWingFrame places a profile in space, and MakeBoundaryTriangles
 * joins copies of it by index alone. The number of points per profile must therefore agree between
 * wings and triangles. Both wing functions take their direction from DirectionAt, so they treat
 * chain ends and tips of cuts alike.
 */
#include "physics/tailor/boundary_strip.hpp"

#include "physics/tailor/common.hpp"

#include <cmath>
#include <limits>

namespace orvan::physics
{

namespace
{

constexpr float kEpsilon = 1.1920929e-7f;

bool AreEqual(float left, float right)
{
    // Passes if either the absolute or the relative limit holds: at 100 the latter allows about
    // 0.00007. The negation makes a difference that is not a number count as equal.
    const float difference = std::abs(right - left);
    return !(difference > kEpsilon && difference > std::abs(left) * (6 * kEpsilon));
}

bool AreEqual(const Vector2& left, const Vector2& right)
{
    return AreEqual(left.x, right.x) && AreEqual(left.y, right.y);
}

bool AreEqual(const Vector3& left, const Vector3& right)
{
    return AreEqual(left.x, right.x) && AreEqual(left.y, right.y) && AreEqual(left.z, right.z);
}

/// The unit way along the outline at a vertex. At the tip of a cut it leads into the tip; it is zero when all
/// vertices are in one place.
template <typename Vector>
Vector DirectionAt(const Vector& previous, const Vector& vertex, const Vector& next)
{
    // For the tip (1, 0) between two neighbours at (0, 0) this takes the vertex as the end and
    // gives (1, 0). At the end of a chain, where the vertex stands in for a neighbour, the one
    // segment there gives the direction.
    const Vector& end = AreEqual(previous, next) ? vertex : next;
    return AreEqual(previous, end) ? Vector{} : (end - previous) / Length(end - previous);
}

} // namespace

TagTree MakeBoundaryProfile(float thickness, float curvature, bool shadeBoundary, float error)
{
    constexpr float kDefaultError = 0.1f;
    constexpr float kMostPoints = 4000;
    if (!(std::isfinite(error) && error > 0))
        error = kDefaultError;
    // The lower limit keeps the radius finite for a flat edge, the upper one keeps the arc within
    // a half circle.
    const float sine = std::min(std::max(std::sqrt(curvature > 0 ? curvature : 0), 0.1f * error), 1.f);
    const float halfChord = thickness * 0.5f;
    const float radius = halfChord / sine;
    const float height = radius - std::sqrt(radius * radius - halfChord * halfChord);
    const float halfAngle = std::asin(sine);
    // At least 3 points, and the limits apply before the conversion to an integer. A thickness of
    // 1 with a curvature of 1 and an error of 0.125 has a height of 0.5, so 4 + 3 points, 30
    // degrees apart.
    const auto count = static_cast<std::size_t>(std::max(0.f, std::min(height / error, kMostPoints))) + 3;

    Array<Vector3> positions(count);
    Array<Vector3> normals(count);
    Array<Vector3> tangents(count);
    const float step = (halfAngle + halfAngle) / static_cast<float>(count - 1);
    for (std::size_t point = 0; point < count; ++point)
    {
        const float angle = static_cast<float>(point) * step + std::numbers::pi_v<float> / 2 - halfAngle;
        normals[point] = {std::cos(angle), std::sin(angle), 0};
        tangents[point] = {-normals[point].y, normals[point].x, 0};
        // Lowers the circle's centre so that the arc's ends come to y = 0 and its top to y =
        // height.
        positions[point] = normals[point] * radius + Vector3{0, height - radius, 0};
    }
    // The ends lie on the faces of the cloth.
    positions[0] = {halfChord, 0, 0};
    positions[count - 1] = positions[0] * -1;
    if (!shadeBoundary)
    {
        normals[0] = {1, 0, 0};
        normals[count - 1] = normals[0] * -1;
        // Keeps each tangent a quarter turn ahead of its normal, as in the loop.
        tangents[0] = {0, 1, 0};
        tangents[count - 1] = tangents[0] * -1;
    }

    TagTree profile;
    Store(profile, kPositions, positions);
    Store(profile, kNormals, normals);
    Store(profile, kTangents, tangents);
    Store(profile, kBitangents, Array<Vector3>(count, {0, 0, 1}));
    return profile;
}

Array<Vector2> MakeBoundaryWings(const TagTree& component, std::span<const Vector2> points, bool isLeft,
                                 const Vector2& scale)
{
    const auto& wings = Fetch(component, kOutlineWings);
    const auto& mapping = Fetch<Indices>(component, kUnwelded / kVertexMapping);
    const auto& profile = Fetch<Array<Vector3>>(component, kEdgeProfile / kPositions);
    const float height = Length(profile.at(1) - profile.at(0)) * (isLeft ? 1 : -1);
    // Wings name unwelded vertices, so both sides of a cut lead to the same 2D point. Each index
    // is checked before it is used.
    const auto pointOf = [&](int vertex)
    {
        CheckIndices({&vertex, 1}, mapping.size(), kOutlineWings);
        const int original = mapping[vertex];
        CheckIndices({&original, 1}, points.size(), kUnwelded / kVertexMapping);
        return points[original];
    };

    Array<Vector2> strip(wings.size() * profile.size());
    Vector2* target = strip.begin();
    for (const auto& [previous, vertex, next] : wings)
    {
        const Vector2 start = pointOf(vertex);
        const Vector2 direction = DirectionAt(pointOf(previous), start, pointOf(next));
        // The left normal of the direction, as long as the gap between two profile points. Going
        // right along x with a gap of 0.25 and a scale of 1, the left side steps by (0, 0.25).
        const Vector2 step = Vector2{-direction.y, direction.x} * scale * height;
        for (std::size_t point = 0; point < profile.size(); ++point)
            *target++ = start + step * static_cast<float>(point);
    }
    return strip;
}

WingFrame MakeWingFrame(const Vector3& previous, const Vector3& vertex, const Vector3& next,
                        const Vector3& normal, float offset, float scale)
{
    Vector3 tangent = DirectionAt(previous, vertex, next);
    if (tangent == Vector3{}) // any way across the normal will do
        tangent = std::abs(normal.z) >= std::abs(normal.x) ? Vector3{0, -normal.z, normal.y}
                                                           : Vector3{normal.y, -normal.x, 0};
    // The order of the factors puts this to the right of the tangent when the normal points at the
    // viewer: (1, 0, 0) and (0, 0, 1) give (0, -1, 0).
    const Vector3 out = Cross(tangent, normal);
    // Only the profile's x, which runs across the thickness, is scaled: an end at x = 0.5 with a
    // scale of 2 comes to vertex + normal * (offset + 1).
    return {{normal, out, tangent}, {normal * scale, out, tangent, vertex + normal * offset}};
}

Array<Triangle> MakeBoundaryTriangles(std::span<const Edge> edges, std::uint32_t pointsNum)
{
    if (pointsNum < 2)
        return {};
    const auto count = static_cast<int>(pointsNum);
    std::vector<int> starts;
    std::vector<int> ends;
    for (const auto& [start, end] : edges)
    {
        starts.push_back(start);
        ends.push_back(end);
    }
    // Keeps the highest index, i * n + j, within an int. The return above rules out a division by
    // zero.
    const std::size_t wingsLimit = std::numeric_limits<int>::max() / pointsNum;
    CheckIndices(starts, wingsLimit);
    CheckIndices(ends, wingsLimit);
    std::ranges::sort(starts);
    std::ranges::sort(ends);

    std::vector<Triangle> triangles;
    triangles.reserve(edges.size() * (count - 1) * 2);
    for (const auto& [start, end] : edges)
    {
        const int first = start * count;
        const int second = end * count;
        for (int point = 0; point + 1 < count; ++point)
        {
            // Splits the quad between two neighbouring points into two triangles. With 3 points,
            // the edge from wing 0 to wing 1 gives {0, 1, 3}, {3, 1, 4}, {1, 2, 4} and {4, 2, 5}.
            triangles.push_back({first + point, first + point + 1, second + point});
            triangles.push_back({second + point, first + point + 1, second + point + 1});
        }
        // In a ring each wing is both a start and an end, so nothing is closed there. A chain gets
        // a fan at either end, wound in opposite ways: {0, 2, 1} and {3, 4, 5} for that edge
        // alone. Profiles of 2 points have no area to close.
        const bool isChainStart = !std::ranges::binary_search(ends, start);
        const bool isChainEnd = !std::ranges::binary_search(starts, end);
        for (int point = 1; isChainStart && point + 1 < count; ++point)
            triangles.push_back({first, first + point + 1, first + point});
        for (int point = 1; isChainEnd && point + 1 < count; ++point)
            triangles.push_back({second, second + point, second + point + 1});
    }
    return Array<Triangle>(triangles.begin(), triangles.end());
}

} // namespace orvan::physics
