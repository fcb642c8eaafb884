#pragma once

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/schema.hpp"

// What the tailoring operations share. For their sources only.

namespace orvan::physics
{

using namespace numeric;
using namespace numeric::geometry;

} // namespace orvan::physics
