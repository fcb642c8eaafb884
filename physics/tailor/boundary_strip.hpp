#pragma once

#include "numeric/geometry/matrix.hpp"
#include "runtime/bits/container/array/array.hpp"
#include "runtime/bits/container/ttree/core.hpp"

#include <span>

// The visible edge of a garment's component: a profile, which is an arc across the cloth's thickness, stands
// at each wing of the outline, and triangles join neighbouring ones. Point j of the profile at wing i is the
// strip's vertex i * n + j.

namespace orvan::physics
{

/// A mesh without triangles, from one face of the cloth to the other: positions, normals, tangents along the
/// arc and bitangents across it.
///
/// A curvature of 1 is a half circle, one of 0 nearly flat. The arc differs from its points by about the
/// error, a length. Without shading, its ends have the normals of the cloth's faces.
TagTree MakeBoundaryProfile(float thickness, float curvature, bool shadeBoundary, float error);

/// Continues a component's 2D points across its edge: returns one for each vertex of the strip. The first of
/// each wing is the wing's own, the others step away from it to the left, or else to the right.
Array<numeric::Vector2> MakeBoundaryWings(const TagTree& component, std::span<const numeric::Vector2> points,
                                          bool isLeft, const numeric::Vector2& scale);

struct WingFrame
{
    numeric::Matrix33 basis;     ///< the cloth's normal, the way out of the cloth, and the way along its edge
    numeric::Matrix34 placement; ///< of the profile at the wing
};

/// The frame at a vertex between its neighbours on the outline. The scale is that of the thickness.
WingFrame MakeWingFrame(const numeric::Vector3& previous, const numeric::Vector3& vertex,
                        const numeric::Vector3& next, const numeric::Vector3& normal, float offset,
                        float scale);

/// Joins the profiles of `pointsNum` points along edges, which are pairs of wings, and closes the ends of
/// chains.
Array<numeric::Triangle> MakeBoundaryTriangles(std::span<const numeric::Edge> edges, std::uint32_t pointsNum);

} // namespace orvan::physics
