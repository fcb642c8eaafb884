#pragma once

#include "numeric/geometry/lanes.hpp"

#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

// The fourth lane of a position holds the vertex's inverse mass. It takes no part in lengths and products.

namespace orvan::physics::solver
{

using numeric::geometry::Cross;
using numeric::geometry::Lanes;
using numeric::geometry::ToLanes;
using numeric::geometry::ToVector;

inline float Dot(Lanes left, Lanes right)
{
    const Lanes product = left * right;
    return product[0] + product[1] + product[2];
}

inline float Length(Lanes lanes)
{
    return std::sqrt(Dot(lanes, lanes));
}

/// What has no length stays as it is.
inline Lanes Normalized(Lanes lanes)
{
    const float length = Length(lanes);
    return length > 1e-12f ? lanes * (1 / length) : lanes;
}

/// A difference of positions, or a sum of them, as a plain vector.
inline Lanes WithoutMass(Lanes lanes)
{
    using Bits = int __attribute__((vector_size(16)));
    constexpr Bits kVector = {-1, -1, -1, 0};
    return reinterpret_cast<Lanes>(reinterpret_cast<Bits>(lanes) & kVector);
}

inline Lanes Interpolate(const Lanes& weights, Lanes first, Lanes second, Lanes third)
{
    return first * weights[0] + second * weights[1] + third * weights[2];
}

/// The normal of a triangle, as long as twice its area.
inline Lanes ComputeNormal(Lanes a, Lanes b, Lanes c)
{
    return Cross(b - a, c - a);
}

/// The inverse mass w that a weighted sum of vertices has against being moved: w = sum of weight^2 / mass. It
/// is a little above 0 where all of them are pinned, so that one can divide by it.
template <std::size_t N, typename Weights>
float SumInverseMass(const std::array<int, N>& vertices, const Weights& weights,
                     std::span<const Lanes> positions)
{
    float sum = 1e-9f;
    for (std::size_t index = 0; index < N; ++index)
        sum += positions[vertices[index]][3] * weights[index] * weights[index];
    return sum;
}

/// Calls function(begin, end) for blocks of the numbers below count, on all threads. The blocks don't depend
/// on how many there are.
template <typename Function>
void ForBlocks(int count, int blockSize, const Function& function)
{
    if (count <= blockSize)
        return count > 0 ? function(0, count) : void();
    const int blocksNum = (count + blockSize - 1) / blockSize;
    tbb::parallel_for(
        tbb::blocked_range<int>(0, blocksNum, 1),
        [&](const tbb::blocked_range<int>& blocks)
        {
            for (int block = blocks.begin(); block < blocks.end(); ++block)
                function(block * blockSize, std::min(count, (block + 1) * blockSize));
        },
        tbb::simple_partitioner());
}

} // namespace orvan::physics::solver
