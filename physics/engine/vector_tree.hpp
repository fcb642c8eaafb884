#pragma once

#include "physics/engine/ray.hpp"
#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::physics
{

/// A vector as messages and statistics hold it: the numbers "x", "y" and "z", without those that are zero or
/// no numbers.
TagTree MakeVectorTree(const Vector3& vector);

} // namespace orvan::physics
