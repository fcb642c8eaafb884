#pragma once

#include "numeric/geometry/vector.hpp"

#include <algorithm>
#include <limits>
#include <ranges>

namespace orvan::numeric::sda
{

/// A box along the axes.
template <int N>
struct Cuboid
{
    Vector<N, float> minimum;
    Vector<N, float> maximum;

    friend constexpr bool operator==(const Cuboid&, const Cuboid&) = default;
};

/// The smallest box around points. Without points its minimum is infinite and its maximum negative infinite.
template <int N, std::ranges::input_range Points>
constexpr Cuboid<N> BoundsOf(const Points& points)
{
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    const auto fill = [](float value) { return Map([=](float) { return value; }, Vector<N, float>{}); };
    Cuboid<N> bounds = {fill(kInfinity), fill(-kInfinity)};
    for (const Vector<N, float>& point : points)
    {
        bounds.minimum = Map([](float a, float b) { return std::min(a, b); }, bounds.minimum, point);
        bounds.maximum = Map([](float a, float b) { return std::max(a, b); }, bounds.maximum, point);
    }
    return bounds;
}

} // namespace orvan::numeric::sda

namespace orvan::numeric
{

using Cuboid2 = sda::Cuboid<2>;
using Cuboid3 = sda::Cuboid<3>;

static_assert(sizeof(Cuboid2) == 16 && sizeof(Cuboid3) == 24);

} // namespace orvan::numeric
