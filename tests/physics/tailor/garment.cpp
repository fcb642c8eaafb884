/*
 * Builds the small garments that the tests share. MakePattern cuts a grid of triangles, and
 * AddComponent puts it into a garment while it grows the garment's own positions and triangles and
 * records in two mappings where each vertex and face went. LieFlat adds the placement that some
 * operations expect, and needs the planar positions to be there already.
 */
#include "tests/physics/tailor/garment.hpp"

namespace orvan::physics
{

TagTree MakePattern(int columns, int rows)
{
    TagTree pattern;
    const int stride = columns + 1;
    // There is one more vertex than squares in each direction. With no rows, one line of vertices
    // remains and there are no triangles.
    auto& points = FetchResized(pattern, kPlanarPositions, stride * (rows + 1));
    for (int vertex = 0; vertex < static_cast<int>(points.size()); ++vertex)
        points[vertex] = {static_cast<float>(vertex % stride), static_cast<float>(vertex / stride)};
    MergeAssign(pattern, kUv0s, Array<Vector2, UvsTag>(points.begin(), points.end()));

    auto& triangles = FetchResized(pattern, kTriangles, 2 * columns * rows);
    for (int square = 0; square < columns * rows; ++square)
    {
        // The division gives the row and the remainder the column. In a grid of 2 columns the
        // stride is 3, so square 1 starts at corner 1 and gives the triangles 1, 2, 5 and 1, 5, 4.
        const int corner = square / columns * stride + square % columns;
        triangles[2 * square] = {corner, corner + 1, corner + stride + 1};
        triangles[2 * square + 1] = {corner, corner + stride + 1, corner + stride};
    }
    return pattern;
}

template <typename Path, typename Element>
static int Append(TagTree& mesh, const Path& path, const Element& element)
{
    // The array may not exist yet, as for the first component of a garment, and then counts as
    // empty.
    const auto* const present = TryFetch(mesh, path);
    const std::size_t size = present ? present->size() : 0;
    // Resizing has to keep the earlier elements, since the index returned is used as a lasting
    // number of the new one.
    FetchResized(mesh, path, size + 1)[size] = element;
    return static_cast<int>(size);
}

TagTree& AddComponent(TagTree& garment, TagTree pattern, const std::map<int, int>& welds)
{
    TagTree& component = Merge(garment, kComponents).Append("", std::move(pattern)).tree;
    const auto& points = Fetch(component, kPlanarPositions);
    // This reference is kept while Append lets other arrays of the same garment grow.
    auto& vertexMapping = FetchResized(component, kVertexMapping, points.size());
    for (int vertex = 0; vertex < static_cast<int>(points.size()); ++vertex)
    {
        const auto weld = welds.find(vertex);
        // A welded vertex takes the number of one that the garment has, and adds no position. If
        // 12 are there and 0 is welded to 1, the new component maps 0, 1, 2 to 1, 12, 13.
        vertexMapping[vertex] =
            weld != welds.end() ? weld->second
                                : Append(garment, kPositions, Vector3{points[vertex].x, points[vertex].y, 0});
    }

    const auto& triangles = Fetch(component, kTriangles);
    auto& faceMapping = FetchResized(component, kFaceMapping, triangles.size());
    // The corners are renumbered through the vertex mapping, which therefore has to be complete by
    // now.
    for (std::size_t face = 0; face < triangles.size(); ++face)
        faceMapping[face] = Append(garment, kTriangles,
                                   Map([&](int vertex) { return vertexMapping[vertex]; }, triangles[face]));
    return component;
}

void LieFlat(TagTree& component)
{
    constexpr Matrix34 kIdentity = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 0}}};
    const auto [minimum, maximum] = sda::BoundsOf<2>(Fetch(component, kPlanarPositions));
    // The pattern lies in the plane, so the box has no depth.
    MergeAssign(component, kBounds, Cuboid3{{minimum.x, minimum.y, 0}, {maximum.x, maximum.y, 0}});
    MergeAssign(component, kCentroid, {0, 0, 0});
    MergeAssign(component, kReferenceFrame, kIdentity);
    MergeAssign(component, kArrangement, kIdentity);
    MergeAssign(component, kRotation, {1, 0, 0, 0});
    MergeAssign(component, kTranslation, {0, 0, 0});
    // With a factor of 0 the axis has no effect, but it is still given a direction of length 1.
    MergeAssign(component, kBendingFactor, 0.f);
    MergeAssign(component, kBendingAxis, {0, 1, 0});
}

TagTree MakePolyline(std::initializer_list<int> indices)
{
    TagTree polyline;
    MergeAssign(polyline, "Indices", Array<int>(indices));
    return polyline;
}

} // namespace orvan::physics
