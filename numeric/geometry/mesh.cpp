/*
 * Fills in, moves and averages the vertex streams of mesh documents. CompleteStreams derives what
 * a layout asks for in steps that build on each other: texture coordinates first, then frames from
 * them, and components last, as a copy of the finished mesh. Transform takes positions through the
 * whole affine map but normals through a matrix of their own. AverageComponentsPositions goes the
 * other way from components to garment, and gathers all sums before it writes.
 */
#include "numeric/geometry/mesh.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/coerce.hpp"
#include "numeric/geometry/normals.hpp"
#include "numeric/geometry/schema.hpp"

#include <numeric>

namespace orvan::numeric::geometry
{

namespace
{

/// Streams that can serve as texture coordinates, the best first.
constexpr rt::bits::ttree::PathExpr<3> kUvStreams[] = {kUv0s, kUv1s, kUv2s, kUv3s, kPlanarPositions};

// The mapping that leads each element to itself: a count of 3 gives 0, 1, 2.
Array<int, IndicesTag> CountUp(std::size_t count)
{
    Array<int, IndicesTag> numbers(count);
    std::iota(numbers.begin(), numbers.end(), 0);
    return numbers;
}

// Drops z and scales both sides to length 1. The minimum isn't subtracted, so x values from 2 to 4
// become 1 to 2.
Array<Vector2> ProjectPlanar(std::span<const Vector3> positions)
{
    Array<Vector2> planar(positions.size());
    for (std::size_t vertex = 0; vertex < planar.size(); ++vertex)
        planar[vertex] = {positions[vertex].x, positions[vertex].y};
    const auto [minimum, maximum] = sda::BoundsOf<2>(planar);
    // A flat side stays flat.
    const Vector2 scale =
        Map([](float extent) { return std::isnormal(extent) ? 1 / extent : 0; }, maximum - minimum);
    for (Vector2& position : planar)
        position *= scale;
    return planar;
}

} // namespace

void CompleteStreams(TagTree& mesh, const TagTree& layout)
{
    const std::span<const Vector3> positions = Fetch(mesh, kPositions);
    const std::span<const Triangle> triangles = Fetch(mesh, kTriangles);
    // A stream is made only if the layout names it and the mesh has none, so existing data is not
    // overwritten.
    const auto isMissing = [&](const rt::bits::ttree::Path& path)
    { return Find(layout, path) && !Find(mesh, path); };

    Array<Vector2> uvs;
    for (const auto& stream : kUvStreams)
    {
        // A stream that is too short for the positions is passed over. The first that fits is kept
        // whole, even if it is longer.
        const auto* const candidate = TryFetch<Array<Vector2>>(mesh, stream);
        if (uvs.empty() && candidate && candidate->size() >= positions.size())
            uvs = *candidate;
    }
    if (uvs.empty())
        uvs = ProjectPlanar(positions);

    if (isMissing(kWeldingMapping))
        MergeAssign(mesh, kWeldingMapping, CountUp(positions.size()));
    const auto add = [&](const auto& stream)
    {
        // The empty span tells AccumulateTriangleFrames to leave this sum out, so a stream that is
        // present or not asked for stays as it is.
        return isMissing(stream) ? std::span<Vector3>(FetchResized(mesh, stream, positions.size()))
                                 : std::span<Vector3>();
    };
    AccumulateTriangleFrames(
        {.normals = add(kNormals), .tangents = add(kTangents), .bitangents = add(kBitangents)}, triangles,
        positions, uvs);
    for (const auto& stream : kUvStreams)
    {
        if (isMissing(stream))
            MergeAssign(mesh, stream, uvs);
    }

    if (isMissing(kComponents))
    {
        // The copy is taken after the other streams are complete and before the components are
        // added, so it has all of the former and doesn't contain itself.
        TagTree component = mesh;
        MergeAssign(component, kVertexMapping, CountUp(positions.size()));
        MergeAssign(component, kFaceMapping, CountUp(triangles.size()));
        Merge(mesh, kComponents).Append("", std::move(component));
    }
}

void Transform(TagTree& mesh, const Matrix34& transform, bool withNormals)
{
    if (auto* const positions = TryFetch(mesh, kPositions))
    {
        for (Vector3& position : *positions)
            position = TransformPoint(transform, position);
    }
    if (auto* const normals = withNormals ? TryFetch(mesh, kNormals) : nullptr)
    {
        // Doubling x halves the x of normals: (1, 1, 0) becomes (0.5, 1, 0), which stays
        // perpendicular to the stretched surface. The translation has no part in it.
        const Matrix33 normalMatrix = NormalMatrix(Linear(transform));
        for (Vector3& normal : *normals)
            normal = normalMatrix * normal;
    }
}

void Transform(TagTree& mesh, const TagTree& transformation, bool withNormals)
{
    // A matrix in the node wins; its children are read only without one.
    const auto* const matrix = TryFetch<const Matrix34&>(transformation);
    Transform(mesh, matrix ? *matrix : Affine(ToMatrix(CoerceSrt(transformation))), withNormals);
}

void AverageComponentsPositions(TagTree& garment)
{
    struct Sum
    {
        Vector3 positions;
        int count;
    };

    auto& positions = Fetch(garment, kPositions);
    Array<Sum> sums(positions.size(), Sum{});
    for (const auto& component : Resolve(garment, kComponents))
    {
        const auto& componentPositions = Fetch(component.tree, kPositions);
        const auto& mapping = Fetch(component.tree, kVertexMapping);
        // Makes mapping[vertex] valid for the whole loop below. A mapping that is longer than
        // needed passes.
        CheckLength(mapping.size(), componentPositions.size());
        for (std::size_t vertex = 0; vertex < componentPositions.size(); ++vertex)
        {
            rt::bits::CheckIndex(static_cast<std::size_t>(mapping[vertex]), sums.size());
            Sum& sum = sums[mapping[vertex]];
            sum.positions += componentPositions[vertex];
            ++sum.count;
        }
    }

    // Written only now that every mapping has passed its checks. Copies at x = 1 and x = 3 have
    // the sum 4 and the count 2, which gives 2. Where the count is 0, the divisor 1 keeps the zero
    // sum finite.
    std::ranges::transform(sums, positions.begin(),
                           [](const Sum& sum)
                           { return sum.positions * (1 / static_cast<float>(std::max(sum.count, 1))); });
}

} // namespace orvan::numeric::geometry
