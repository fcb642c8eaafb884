#pragma once

#include "numeric/geometry/vector.hpp"
#include "runtime/bits/container/array/array.hpp"

#include <algorithm>
#include <span>

// Indices and lengths in documents may be anything. Operations that can do without an element leave it out;
// the others raise diag::LookupError "index is out of range" before they change anything.

namespace orvan::numeric::geometry
{

constexpr bool IsInside(int index, std::size_t size)
{
    return static_cast<std::size_t>(index) < size; // a negative index becomes a huge one
}

constexpr bool IsInside(const Triangle& triangle, std::size_t size)
{
    return IsInside(triangle.x, size) && IsInside(triangle.y, size) && IsInside(triangle.z, size);
}

/// The triangle at an index, or null unless both it and its vertices are there.
constexpr const Triangle* FindTriangle(std::span<const Triangle> triangles, int index,
                                       std::size_t verticesNum)
{
    return IsInside(index, triangles.size()) && IsInside(triangles[index], verticesNum) ? &triangles[index]
                                                                                        : nullptr;
}

/// Gives each vertex the value of the one that it is welded to.
template <typename T>
void CopyToWelded(std::span<T> values, std::span<const int> weldings)
{
    for (std::size_t vertex = 0; vertex < std::min(weldings.size(), values.size()); ++vertex)
    {
        if (IsInside(weldings[vertex], values.size()))
            values[vertex] = values[weldings[vertex]];
    }
}

inline void CheckIndices(std::span<const int> indices, std::size_t size)
{
    for (const int index : indices)
        rt::bits::CheckIndex(static_cast<std::size_t>(index), size);
}

/// Checks that an array of the size has an element for each of `count`.
inline void CheckLength(std::size_t size, std::size_t count)
{
    if (count > 0)
        rt::bits::CheckIndex(count - 1, size);
}

} // namespace orvan::numeric::geometry
