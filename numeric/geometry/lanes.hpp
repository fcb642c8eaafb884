#pragma once

#include "numeric/geometry/vector.hpp"

#include <cstring>
#include <xmmintrin.h>

// Vectors that the processor computes with as a whole, for the loops that are worth it. Each element comes
// out as it would from the same steps on single floats.
//
// Such a loop stands in a function that owns nothing, and isn't inlined into one that does: every access may
// raise a fault as an exception, and what would have to be freed then keeps the compiler from reordering the
// steps.

namespace orvan::numeric::geometry
{

using Lanes = float __attribute__((vector_size(16)));

inline Lanes ToLanes(const Vector3& vector, float w = 0)
{
    return Lanes{vector.x, vector.y, vector.z, w};
}

inline Vector3 ToVector(Lanes lanes)
{
    return {lanes[0], lanes[1], lanes[2]};
}

/// Assigns ToVector(lanes) in two steps, where the compiler would need three.
inline void Store(Vector3& target, Lanes lanes)
{
    std::memcpy(&target, &lanes, 2 * sizeof(float));
    target.z = lanes[2];
}

inline Lanes Cross(Lanes left, Lanes right)
{
    // Each product is computed one place too late, so that only the difference has to be turned back.
    const auto next = [](Lanes lanes) { return __builtin_shufflevector(lanes, lanes, 1, 2, 0, 3); };
    return next(left * next(right) - next(left) * right);
}

/// Puts the unit vector of what `get` returns for each of the first indices, four at a time. Where a squared
/// length is less than `least`, `normalize` makes them, from and to a Vector3.
template <typename Get, typename Normalize, typename Put>
inline void NormalizeEach(std::size_t count, Get get, float least, Normalize normalize, Put put)
{
    const auto putOne = [&](std::size_t index, Lanes vector)
    { put(index, ToLanes(normalize(ToVector(vector)))); };

    std::size_t index = 0;
    for (; index + 4 <= count; index += 4)
    {
        const Lanes vectors[] = {get(index), get(index + 1), get(index + 2), get(index + 3)};
        Lanes x = vectors[0] * vectors[0];
        Lanes y = vectors[1] * vectors[1];
        Lanes z = vectors[2] * vectors[2];
        Lanes w = vectors[3] * vectors[3];
        _MM_TRANSPOSE4_PS(x, y, z, w);
        const Lanes squares = x + y + z;
        const Lanes factors = 1 / _mm_sqrt_ps(squares);
        const bool areLong = _mm_movemask_ps(_mm_cmpge_ps(squares, Lanes{} + least)) == 0b1111;
        for (int k = 0; k < 4; ++k)
        {
            if (areLong) [[likely]]
                put(index + k, vectors[k] * factors[k]);
            else
                putOne(index + k, vectors[k]);
        }
    }
    for (; index < count; ++index)
        putOne(index, get(index));
}

} // namespace orvan::numeric::geometry
