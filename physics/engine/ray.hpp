#pragma once

#include "numeric/geometry/vector.hpp"

namespace orvan::physics
{

using numeric::Vector3;

struct Ray
{
    Vector3 origin;
    Vector3 direction; ///< of any length
};

} // namespace orvan::physics
