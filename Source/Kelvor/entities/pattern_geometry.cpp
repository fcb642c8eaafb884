/*
 * Carries a garment's positions over to the meshes that are drawn. PlacePatterns works within the
 * document: it derives normals for the whole garment, then writes positions, normals and, where
 * there is a texture, tangents into the unwelded part of each component. The two Fill functions
 * only read those streams, so they show the state of the last placement and need one to have
 * happened. Two mappings link the levels: an unwelded vertex names a component vertex, which names
 * a garment vertex. Values stay in the document's axes until they are written to a geometry.
 */
#include "Source/Kelvor/entities/pattern_geometry.hpp"

#include "numeric/geometry/normals.hpp"
#include "numeric/geometry/parts.hpp"
#include "numeric/geometry/schema.hpp"
#include "physics/tailor/boundary_strip.hpp"

#include <algorithm>
#include <cmath>

namespace orvan::kelvor
{

using namespace numeric::geometry;
using numeric::Edge;
using numeric::Triangle;
using numeric::Vector2;
using numeric::Vector3;
using numeric::Vector4;

namespace
{

void Normalize(std::span<Vector3> vectors)
{
    for (Vector3& vector : vectors)
        vector = Normalized(vector);
}

// Works on one component, with the garment's positions and its normals as input. The normals
// needn't have unit length, since they are normalized as they are gathered.
void PlacePattern(TagTree& component, std::span<const Vector3> positions, std::span<const Vector3> normals)
{
    TagTree& unwelded = Resolve(component, kUnwelded);
    const auto& mapping = Fetch(component, kVertexMapping);
    const auto& unweldedMapping = Fetch(std::as_const(unwelded), kVertexMapping);
    const std::size_t count = unweldedMapping.size();
    // Both mappings are checked before the lookup below chains them without checks of its own.
    // With an unwelded mapping of {0, 1, 1} and a component mapping of {7, 9}, the three drawn
    // vertices take garment positions 7, 9 and 9.
    CheckIndices(unweldedMapping, mapping.size(), kUnwelded / kVertexMapping);
    CheckIndices(mapping, positions.size(), kVertexMapping);

    auto& places = FetchResized(unwelded, kPositions, count);
    std::ranges::transform(unweldedMapping, places.begin(),
                           [&](int vertex) { return positions[mapping[vertex]]; });
    const std::span<const Triangle> triangles = Fetch(std::as_const(unwelded), kTriangles);
    auto& ownNormals = FetchResized(unwelded, kNormals, count);
    // With weldings, the pattern first gets normals from its own triangles alone, which keeps cuts
    // sharp. Then only the vertices listed as welded take the garment's normal, which neighbouring
    // patterns share. Without the list, each vertex takes the garment's normal. The order matters,
    // as the gathered normals must replace the pattern's own.
    if (const auto* const weldings = TryFetch(component, kOutlineWeldings))
    {
        AccumulateTriangleNormals(ownNormals, triangles, places);
        // A welding is used both as an unwelded vertex and as an index into the component's
        // mapping, so it has to be below the smaller of the two sizes.
        CheckIndices(*weldings, std::min(count, mapping.size()), kOutlineWeldings);
        GatherNormalized(ownNormals, *weldings, mapping, normals, *weldings);
    }
    else
        GatherNormalized(ownNormals, unweldedMapping, mapping, normals);

    // Tangents follow the direction of the texture, so they are calculated only if there is one
    // texture position for each unwelded vertex.
    if (const auto* const uvs = TryFetch(std::as_const(unwelded), kUv0s); uvs && uvs->size() == count)
    {
        auto& tangents = FetchResized(unwelded, kTangents, count);
        auto& bitangents = FetchResized(unwelded, kBitangents, count);
        AccumulateTriangleFrames({.tangents = tangents, .bitangents = bitangents}, triangles, places, *uvs);
        Normalize(tangents);
        Normalize(bitangents);
    }
}

/// Fills a stream with what both faces of a pattern have in common at each vertex.
template <typename Element, typename ValueAt>
void FillTwice(TArray<float>& stream, std::size_t count, const ValueAt& valueAt)
{
    // The outer face takes the first `count` elements and the inner face the next: with a count of
    // 3, vertex 1 fills elements 1 and 4. The callback runs once for both.
    const auto elements = ResizeStream<Element>(stream, 2 * count);
    for (std::size_t vertex = 0; vertex < count; ++vertex)
        elements[vertex] = elements[count + vertex] = valueAt(vertex);
}

void Append(TArray<std::int32_t>& indices, std::span<const Triangle> triangles)
{
    for (const auto& [a, b, c] : triangles)
        indices.insert(indices.end(), {a, b, c});
}

/// Fills in the triangles of the outer face, and behind them those of the inner one, which look the other
/// way.
void FillTriangles(TArray<std::int32_t>& indices, std::span<const Triangle> triangles, std::size_t count)
{
    indices.clear();
    indices.reserve(6 * triangles.size());
    Append(indices, triangles);
    // Inner vertices lie `count` further on, and swapping the last two corners turns the triangle
    // over. With a count of 4, the triangle 0, 1, 2 becomes 4, 6, 5.
    const auto inner = static_cast<int>(count);
    for (const auto& [a, b, c] : triangles)
        indices.insert(indices.end(), {inner + a, inner + c, inner + b});
}

/// Leaves them as they are for a pattern that has none.
void FillTangents(TArray<float>& stream, const TagTree& unwelded, std::span<const Vector3> normals)
{
    const std::size_t count = normals.size();
    const auto* const tangents = TryFetch(unwelded, kTangents);
    const auto* const bitangents = TryFetch(unwelded, kBitangents);
    if (!tangents || !bitangents || tangents->size() != count || bitangents->size() != count)
        return;
    FillTwice<Vector4>(stream, count,
                       [&](std::size_t vertex)
                       { return MakeTangent((*tangents)[vertex], normals[vertex], (*bitangents)[vertex]); });
    // There are four floats to a tangent, and the last is the sign that gives the bitangent its
    // side. FillTwice copied it from the outer face, so it is reversed for the inner half only:
    // with a count of 3, floats 15, 19 and 23 change.
    for (std::size_t vertex = count; vertex < 2 * count; ++vertex)
        stream[4 * vertex + 3] *= -1; // the normal has turned
}

/// Fills in by how much the cloth is stretched at each vertex.
void FillTensions(TArray<float>& stream, std::span<const float> tensions, const TagTree& component,
                  std::span<const int> mapping)
{
    // Tensions are stored by garment vertex, so a drawn vertex reaches its own through both
    // mappings, each of which is checked against what it indexes.
    const auto& garmentMapping = Fetch(component, kVertexMapping);
    CheckIndices(mapping, garmentMapping.size(), kUnwelded / kVertexMapping);
    CheckIndices(garmentMapping, tensions.size(), kVertexMapping);
    FillTwice<Vector4>(stream, mapping.size(),
                       [&](std::size_t vertex) {
                           // A tension of 1 is cloth at rest and becomes 0, while 1.2 becomes 0.2.
                           // Only the first of the four scalars is used.
                           return Vector4{tensions[garmentMapping[mapping[vertex]]] - 1, 0, 0, 0};
                       });
}

/// The ratio of a pattern's texture to its flat shape, by the first edge of its first triangle.
float MeasureUvScale(const TagTree& component)
{
    const auto& triangles = Fetch(component, kTriangles);
    const auto& uvs = Fetch(component, kUv0s);
    const auto* const planar = TryFetch(component, kPlanarPositions);
    if (!planar || triangles.empty() || !IsInside(triangles[0], std::min(uvs.size(), planar->size())))
        return 1;
    const auto length = [&](const auto& points)
    {
        const Vector2 way = points[triangles[0].y] - points[triangles[0].x];
        return std::hypot(way.x, way.y);
    };
    // An edge 0.5 long in the texture and 2 long in the flat shape gives 0.25. If the flat edge
    // has no length, the division gives infinity or no number at all, and 1 is taken instead.
    const float ratio = length(uvs) / length(*planar);
    return std::isfinite(ratio) ? ratio : 1;
}

} // namespace

void PlacePatterns(TagTree& garment)
{
    const auto& positions = Fetch(std::as_const(garment), kPositions);
    auto& normals = FetchResized(garment, kNormals, positions.size());
    // These normals are summed over the garment's own triangles, in which sewn patterns share
    // vertices. That is what makes a seam smooth once PlacePattern hands them out, so they have to
    // be ready before the first component is placed.
    AccumulateTriangleFrames({.normals = normals}, Fetch(std::as_const(garment), kTriangles), positions);
    ForEachPart(Resolve(garment, kComponents), kComponents,
                [&](auto& component) { PlacePattern(component.tree, positions, normals); });
}

void FillPatternGeometry(UKelvorNumericGeometry& geometry, const TagTree& garment, const TagTree& component,
                         bool withTensions)
{
    const TagTree& unwelded = Resolve(component, kUnwelded);
    const auto& positions = Fetch(unwelded, kPositions);
    const auto& normals = Fetch(unwelded, kNormals);
    const auto& mapping = Fetch(unwelded, kVertexMapping);
    const auto& biases = Fetch(unwelded, kBiases);
    const auto& thicknesses = Fetch(component, kThicknesses);
    const std::size_t count = positions.size();
    CheckLength(normals.size(), count, kUnwelded / kNormals);
    CheckLength(mapping.size(), count, kUnwelded / kVertexMapping);
    CheckLength(biases.size(), count, kUnwelded / kBiases);
    // Thicknesses belong to component vertices, while biases belong to unwelded ones. That is why
    // only the former are read through the mapping below.
    CheckIndices(mapping, thicknesses.size(), kUnwelded / kVertexMapping);
    CheckIndices(Fetch(unwelded, kIndices), count, kUnwelded / kIndices);

    const auto vertices = ResizeStream<Vector3>(geometry.vertices, 2 * count);
    const auto faceNormals = ResizeStream<Vector3>(geometry.normals, 2 * count);
    for (std::size_t vertex = 0; vertex < count; ++vertex)
    {
        // Both faces move by the bias along the normal, then part by half the thickness each way.
        // A bias of 5 and a thickness of 20 give 0.05 and 0.1, so the outer face lies at 0.15 and
        // the inner one at -0.05.
        const float bias = kThicknessUnit * biases[vertex];
        const float half = kThicknessUnit / 2 * thicknesses[mapping[vertex]];
        vertices[vertex] = SwapAxes(positions[vertex] + normals[vertex] * (bias + half));
        vertices[count + vertex] = SwapAxes(positions[vertex] + normals[vertex] * (bias - half));
        faceNormals[vertex] = SwapAxes(normals[vertex]);
        faceNormals[count + vertex] = faceNormals[vertex] * -1.f;
    }

    FillTriangles(geometry.triangles, Fetch(unwelded, kTriangles), count);
    FillTangents(geometry.tangents, unwelded, normals);
    if (const auto* const uvs = TryFetch(unwelded, kUv0s); uvs && uvs->size() == count)
        FillTwice<Vector2>(geometry.uv0s, count, [&](std::size_t vertex) { return FlipUv((*uvs)[vertex]); });
    if (const auto* const uvs = TryFetch(component, kUv1s))
    {
        CheckIndices(mapping, uvs->size(), kUv1s);
        FillTwice<Vector2>(geometry.uv1s, count,
                           [&](std::size_t vertex) { return FlipUv((*uvs)[mapping[vertex]]); });
    }
    // The geometry may be filled again and again, so tensions of an earlier call have to go even
    // if none are wanted now.
    geometry.scalars.clear();
    if (const auto* const tensions = withTensions ? TryFetch(garment, kTensions) : nullptr)
        FillTensions(geometry.scalars, *tensions, component, mapping);
    geometry.bounds = MeasureBounds(vertices);
}

void FillBoundaryGeometry(UKelvorNumericGeometry& geometry, const TagTree& component, float thickness,
                          bool mirrorUvs)
{
    const TagTree& unwelded = Resolve(component, kUnwelded);
    const TagTree& profile = Resolve(component, kEdgeProfile);
    const auto& positions = Fetch(unwelded, kPositions);
    const auto& normals = Fetch(unwelded, kNormals);
    const auto& biases = Fetch(unwelded, kBiases);
    const auto& mapping = Fetch(unwelded, kVertexMapping);
    const auto& thicknesses = Fetch(component, kThicknesses);
    const auto& wings = Fetch(component, kOutlineWings);
    const auto& points = Fetch(profile, kPositions);
    const auto& pointNormals = Fetch(profile, kNormals);
    const auto& pointTangents = Fetch(profile, kTangents);
    const auto& pointBitangents = Fetch(profile, kBitangents);
    const std::size_t pointsNum = points.size();
    CheckLength(std::min({pointNormals.size(), pointTangents.size(), pointBitangents.size()}), pointsNum);
    CheckLength(std::min({normals.size(), biases.size(), mapping.size()}), positions.size());
    CheckIndices(mapping, thicknesses.size(), kUnwelded / kVertexMapping);
    // Reads the triples as plain integers, so that one check covers all their members. Wings index
    // unwelded vertices, but edges index wings, hence the different limits.
    const auto check = [&](const auto& path, std::size_t size)
    { CheckIndices(Fetch<Array<int>>(component, path), size, path); };
    check(kOutlineWings, positions.size());
    check(kOutlineEdges, wings.size());

    // Each wing gets a full copy of the profile, one after the other: with 8 points, point 3 of
    // wing 2 is vertex 19. MakeBoundaryTriangles gets the same number of points, and its indices
    // rely on this layout.
    const std::size_t count = wings.size() * pointsNum;
    const auto vertices = ResizeStream<Vector3>(geometry.vertices, count);
    const auto stripNormals = ResizeStream<Vector3>(geometry.normals, count);
    const auto stripTangents = ResizeStream<Vector4>(geometry.tangents, count);
    std::size_t vertex = 0;
    for (const auto& [previous, middle, next] : wings)
    {
        // The profile was made for `thickness`, so it is scaled by the ratio of the vertex's own
        // thickness to that. At 0.2, a stored thickness of 10 means 0.1 and gives a scale of 0.5.
        // The thickness must therefore not be zero.
        const physics::WingFrame frame = physics::MakeWingFrame(
            positions[previous], positions[middle], positions[next], normals[middle],
            kThicknessUnit * biases[middle], kThicknessUnit / thickness * thicknesses[mapping[middle]]);
        for (std::size_t point = 0; point < pointsNum; ++point, ++vertex)
        {
            // Kept in the document's axes, because MakeTangent below takes it together with
            // unswapped vectors, as in FillTangents.
            const Vector3 normal = frame.basis * pointNormals[point];
            vertices[vertex] = SwapAxes(TransformPoint(frame.placement, points[point]));
            stripNormals[vertex] = SwapAxes(normal);
            stripTangents[vertex] =
                MakeTangent(frame.basis * pointTangents[point], normal, frame.basis * pointBitangents[point]);
        }
    }

    // Makes the strip's texture as dense as that of the pattern it borders, in both directions
    // alike.
    const float scale = MeasureUvScale(component);
    const auto uvs =
        physics::MakeBoundaryWings(component, Fetch(component, kUv0s), mirrorUvs, {scale, scale});
    std::ranges::transform(uvs, ResizeStream<Vector2>(geometry.uv0s, uvs.size()).begin(), FlipUv);
    geometry.triangles.clear();
    Append(geometry.triangles, physics::MakeBoundaryTriangles(Fetch(component, kOutlineEdges),
                                                              static_cast<std::uint32_t>(pointsNum)));
    geometry.bounds = MeasureBounds(vertices);
}

} // namespace orvan::kelvor
