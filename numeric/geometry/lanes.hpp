#pragma once

#include "numeric/geometry/vector.hpp"

namespace orvan::numeric::geometry
{

/// A vector that the processor computes with as a whole, for the loops that are worth it. Each element comes
/// out as it would from the same steps on single floats.
using Lanes = float __attribute__((vector_size(16)));

inline Lanes ToLanes(const Vector3& vector)
{
    return Lanes{vector.x, vector.y, vector.z, 0};
}

inline Vector3 ToVector(Lanes lanes)
{
    return {lanes[0], lanes[1], lanes[2]};
}

inline Lanes Cross(Lanes left, Lanes right)
{
    // Each product is computed one place too late, so that only the difference has to be turned back.
    using Places = int __attribute__((vector_size(16)));
    constexpr Places kNext = {1, 2, 0, 3};
    return __builtin_shuffle(left * __builtin_shuffle(right, kNext) - __builtin_shuffle(left, kNext) * right,
                             kNext);
}

} // namespace orvan::numeric::geometry
