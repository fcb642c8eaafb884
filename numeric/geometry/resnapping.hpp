#pragma once

#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::numeric::geometry
{

/// Puts a garment's vertices back to where they were on the body, after that has moved. SnapByUvs tells
/// where. A vertex without such a place stays where it is.
///
/// The profile may hold:
///     Skip = Exterior             leaves vertices that aren't over their triangle
///     Skip{HeightLimits{*, *}}    ... and those that are lower or higher
///     Smooth{Iterations = 3}      evens the garment out, then puts welded vertices together again
///     Smooth{HeightLimits{*, *}}  ... not at all up to the first height, fully from the second one on
///     UpdateNormals               computes the normals
///
/// An error is raised before any vertex moves.
void Resnap(TagTree& mesh, const TagTree& body, const TagTree& profile);

// The profiles for a garment on its character.
const TagTree& PlainResnapping();
const TagTree& SmoothResnapping();

} // namespace orvan::numeric::geometry
