#pragma once

#include "numeric/geometry/vector.hpp"
#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::physics
{

using numeric::Vector3;

/// A vector as messages and statistics hold it: the numbers "x", "y" and "z", without those that are zero or
/// no numbers.
TagTree MakeVectorTree(const Vector3& vector);

/// The vector that a tree holds. A number at its root stands for the components that it lacks.
Vector3 ReadVectorTree(const TagTree& tree);

} // namespace orvan::physics
