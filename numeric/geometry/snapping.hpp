#pragma once

#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::numeric::geometry
{

/// Finds the place on the body of each of a garment's vertices, for Resnap.
///
/// If forced, or without any places yet, it takes the triangle whose box is nearest to the vertex. Otherwise
/// it completes what is there: places found by texture coordinates are valid for any body with the same
/// texture, whatever its triangles are. A stream without an element for each vertex counts as missing. A
/// vertex that has no place gets the triangle -1.
///
/// Texture coordinates don't tell heights. Without them the heights stay absent, and Resnap raises an error.
///
/// Raises an error, and changes nothing, for a body without a triangle to be on.
void SnapByUvs(TagTree& garment, const TagTree& body, bool force);

} // namespace orvan::numeric::geometry
