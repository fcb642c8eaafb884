#pragma once

#include <algorithm>

namespace orvan::studio
{

/// Goes from 0 to 1 as the value does, and slowly at both ends.
inline float SmoothStep(float value)
{
    const float t = std::clamp(value, 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

} // namespace orvan::studio
