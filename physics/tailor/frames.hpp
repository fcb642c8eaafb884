#pragma once

#include "numeric/geometry/matrix.hpp"
#include "runtime/bits/container/ttree/core.hpp"

// A pattern has coordinates of its own. Its "ReferenceFrame" leads from there into the plane of the sketch,
// and the transformations of the garment's component that it belongs to lead into space.

namespace orvan::physics
{

/// Leads from the plane of the sketch into the pattern. It is the identity for a pattern without a frame, or
/// with one that has no inverse.
numeric::Matrix23 InverseReferenceFrame(const TagTree& pattern);

/// Brings the target's "Points", if it has any, from the plane of the sketch into the pattern.
void ApplyInverseReferenceFrame(const TagTree& pattern, TagTree& target);
void ApplyInverseReferenceFrameToChildren(const TagTree& pattern, TagTree& targets);

/// Brings the points of all patterns, and of the buttons on them, from the plane of the sketch into the
/// patterns.
void LocalizeSketch(TagTree& sketch);

/// Gives a component the frame in space that its pattern has in the sketch. A translated component keeps its
/// own, unless the pattern is rotated.
void DeriveReferenceFrame(const TagTree& pattern, TagTree& component);

/// Puts the components that weren't moved yet in front of the body.
void SetDefaultArrangements(TagTree& garment);

/// Where a component's reference frame stands after its arrangement.
numeric::Matrix34 GetArrangementFrame(const TagTree& component);

} // namespace orvan::physics
