#pragma once

#include "numeric/geometry/vector.hpp"

#include <span>

namespace orvan::numeric::geometry
{

/// Arrays with an element for each vertex. An empty one isn't asked for.
struct FrameSums
{
    std::span<Vector3> normals = {};
    std::span<Vector3> tangents = {};
    std::span<Vector3> bitangents = {};
};

/// Gives each vertex the sums over its triangles: of their normals, which are as long as twice the triangle's
/// area, and of the directions in which the texture coordinates grow: u for tangents, and against v for
/// bitangents. Sums aren't normalised.
///
/// A triangle with a vertex that isn't there adds nothing, one without an area in the texture adds only its
/// normal.
void AccumulateTriangleFrames(const FrameSums& sums, std::span<const Triangle> triangles,
                              std::span<const Vector3> positions, std::span<const Vector2> uvs = {});

/// Gives each vertex the unit normal of its triangles, in which larger ones weigh more. A vertex without
/// triangles has the normal (1, 0, 0).
void AccumulateTriangleNormals(std::span<Vector3> normals, std::span<const Triangle> triangles,
                               std::span<const Vector3> positions);

/// Normalises vectors[mapping[indices[k]]] for every k and puts it at target[slots[k]], or at target[k]
/// without slots. Raises LookupError, and writes nothing, for an index out of range.
void GatherNormalized(std::span<Vector3> target, std::span<const int> indices, std::span<const int> mapping,
                      std::span<const Vector3> vectors, std::span<const int> slots = {});

} // namespace orvan::numeric::geometry
