#pragma once

#include "numeric/geometry/transform.hpp"
#include "runtime/bits/container/ttree/core.hpp"

// Geometry values that are written as text. What is missing, or is no number, has its default.

namespace orvan::numeric::geometry
{

/// Reads the children "x", "y" and "z". The node's own text stands in for missing ones; without it they are
/// 0.
Vector3 CoerceVector3(const TagTree& node);

/// Reads the children "Scaling", "Rotation" and "Translation". A rotation is given by its angles "first",
/// "second" and "third" in degrees, as EulerRotation takes them, or else by a quaternion's "a" to "d".
Srt CoerceSrt(const TagTree& node);

} // namespace orvan::numeric::geometry
