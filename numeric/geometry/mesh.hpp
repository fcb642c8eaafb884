#pragma once

#include "numeric/geometry/matrix.hpp"
#include "runtime/bits/container/ttree/core.hpp"

// Operations on whole mesh documents.

namespace orvan::numeric::geometry
{

/// Adds the streams that the layout names and the mesh lacks. The layout's payloads don't matter.
///
/// Normals and tangent frames are the sums that AccumulateTriangleFrames makes. Missing texture coordinates
/// are copies of the first ones that the mesh has, or else its positions seen along the Z axis. Missing
/// components are one: the mesh itself.
void CompleteStreams(TagTree& mesh, const TagTree& layout);

/// Moves the positions and, on request, the normals, which don't keep their lengths. Missing streams are left
/// out.
void Transform(TagTree& mesh, const Matrix34& transform, bool withNormals);

/// Takes the transform from a node that holds either a matrix or what CoerceSrt reads.
void Transform(TagTree& mesh, const TagTree& transformation, bool withNormals);

/// Moves each vertex to the middle of those that stand for it in the components, or to the origin if there
/// are none. Raises LookupError, and changes nothing, when a component's mapping is too short or leads
/// astray.
void AverageComponentsPositions(TagTree& garment);

} // namespace orvan::numeric::geometry
