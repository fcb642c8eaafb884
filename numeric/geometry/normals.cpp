/*
 * Sums triangle normals and texture directions at vertices, and normalises vectors. When only
 * normals are wanted, both accumulating functions go through SumNormals, which pairs each position
 * with its running sum so that the loop can work on whole lanes. Tangents and bitangents take a
 * scalar loop that also needs texture coordinates. The accumulating functions skip triangles that
 * lead out of range, whereas GatherNormalized checks all its indices before it writes.
 */
#include "numeric/geometry/normals.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/lanes.hpp"

namespace orvan::numeric::geometry
{

namespace
{

// Doesn't check the indices: the caller must have tested the triangle with IsInside against a
// count that the sums reach.
inline void AddToCorners(std::span<Vector3> sums, const Triangle& triangle, const Vector3& vector)
{
    sums[triangle.x] += vector;
    sums[triangle.y] += vector;
    sums[triangle.z] += vector;
}

// The sum lies next to the position, so that a triangle touches three places in memory instead of
// six.
struct Vertex
{
    Lanes position;
    Lanes normal;
};

// Kept out of SumNormals, which owns the array, for the reason given in lanes.hpp.
[[gnu::noinline]] void AddNormals(std::span<Vertex> vertices, std::span<const Triangle> triangles)
{
    for (const Triangle& triangle : triangles)
    {
        if (!IsInside(triangle, vertices.size()))
            continue;
        Vertex& a = vertices[triangle.x];
        Vertex& b = vertices[triangle.y];
        Vertex& c = vertices[triangle.z];
        // The cross product is left at its length, which makes larger triangles weigh more.
        // Corners (0, 0, 0), (2, 0, 0) and (0, 2, 0) give (0, 0, 4) for an area of 2.
        const Lanes normal = Cross(b.position - a.position, c.position - a.position);
        a.normal += normal;
        b.normal += normal;
        c.normal += normal;
    }
}

/// Sums up the normals of each vertex, for as many as there are positions and sums.
Array<Vertex> SumNormals(std::size_t count, std::span<const Triangle> triangles,
                         std::span<const Vector3> positions)
{
    Array<Vertex> vertices(std::min(count, positions.size()));
    for (std::size_t vertex = 0; vertex < vertices.size(); ++vertex)
        vertices[vertex] = {ToLanes(positions[vertex]), Lanes{}};
    AddNormals(vertices, triangles);
    return vertices;
}

// Writes one normal for each vertex, so there must be at least as many normals; SumNormals sees to
// that by taking the smaller count. A single short sum among four sends all four through
// Normalized.
[[gnu::noinline]] void StoreNormalized(std::span<Vector3> normals, std::span<const Vertex> vertices)
{
    NormalizeEach(
        vertices.size(), [&](std::size_t vertex) { return vertices[vertex].normal; },
        sda::kLeastSquaredLength, sda::Normalized,
        [&](std::size_t vertex, Lanes normal) { Store(normals[vertex], normal); });
}

} // namespace

void AccumulateTriangleFrames(const FrameSums& sums, std::span<const Triangle> triangles,
                              std::span<const Vector3> positions, std::span<const Vector2> uvs)
{
    const auto [normals, tangents, bitangents] = sums;
    // This way doesn't look at the texture coordinates, so they may be left out when only normals
    // are wanted. In the loop below, an empty array of them would make the count 0.
    if (tangents.empty() && bitangents.empty())
    {
        // Has to come first: the transform writes no more elements than there are positions, and
        // the rest must be zero.
        std::ranges::fill(normals, Vector3{});
        std::ranges::transform(SumNormals(normals.size(), triangles, positions), normals.begin(),
                               [](const Vertex& vertex) { return ToVector(vertex.normal); });
        return;
    }

    // Every array that is used has at least this many vertices.
    std::size_t count = std::min(positions.size(), uvs.size());
    for (const std::span<Vector3>& sum : {normals, tangents, bitangents})
    {
        // An empty sum isn't asked for and must not pull the count down to 0.
        std::ranges::fill(sum, Vector3{});
        if (!sum.empty())
            count = std::min(count, sum.size());
    }

    for (const Triangle& triangle : triangles)
    {
        if (!IsInside(triangle, count))
            continue;
        const auto& [a, b, c] = triangle;
        const Vector3 ab = positions[b] - positions[a];
        const Vector3 ac = positions[c] - positions[a];
        if (!normals.empty())
            AddToCorners(normals, triangle, Cross(ab, ac));

        // With the directions U and V, in which u and v grow, ab = U * uvAb.x + V * uvAb.y, and so for ac.
        // That is solved for U, the tangent, and for -V: stored bitangents point against v.
        const Vector2 uvAb = uvs[b] - uvs[a];
        const Vector2 uvAc = uvs[c] - uvs[a];
        const float determinant = uvAb.x * uvAc.y - uvAc.x * uvAb.y;
        // Rejects zero, subnormal, infinite and NaN determinants, whose reciprocal would spoil the
        // sums of all three corners. The normal has been added by then and stays.
        if (!std::isnormal(determinant))
            continue;
        // With ab = (1, 0, 0), ac = (0, 1, 0), uvAb = (1, 0) and uvAc = (0, 1), the determinant is
        // 1, the tangent (1, 0, 0) and the bitangent (0, -1, 0).
        if (!tangents.empty())
            AddToCorners(tangents, triangle, (ab * uvAc.y - ac * uvAb.y) * (1 / determinant));
        if (!bitangents.empty())
            AddToCorners(bitangents, triangle, (ab * uvAc.x - ac * uvAb.x) * (1 / determinant));
    }
}

void AccumulateTriangleNormals(std::span<Vector3> normals, std::span<const Triangle> triangles,
                               std::span<const Vector3> positions)
{
    const Array<Vertex> vertices = SumNormals(normals.size(), triangles, positions);
    StoreNormalized(normals, vertices);
    // Normals beyond the last position get the same value as vertices without triangles, so
    // nothing old remains in the array.
    std::ranges::fill(normals.subspan(vertices.size()), Normalized(Vector3{}));
}

void GatherNormalized(std::span<Vector3> target, std::span<const int> indices, std::span<const int> mapping,
                      std::span<const Vector3> vectors, std::span<const int> slots)
{
    // Must precede the next loop, which already reads the mapping at these indices.
    CheckIndices(indices, mapping.size());
    for (const int index : indices)
        rt::bits::CheckIndex(static_cast<std::size_t>(mapping[index]), vectors.size());
    CheckIndices(slots, target.size());
    // The array that says where results go, or the target itself without slots, may be longer than
    // the indices but not shorter.
    CheckLength(slots.empty() ? target.size() : slots.size(), indices.size());

    // If a slot occurs twice, the later index wins.
    for (std::size_t k = 0; k < indices.size(); ++k)
        target[slots.empty() ? k : slots[k]] = Normalized(vectors[mapping[indices[k]]]);
}

} // namespace orvan::numeric::geometry
