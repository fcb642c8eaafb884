#pragma once

#include "numeric/geometry/vector.hpp"

#include <gmock/gmock.h>

#include <array>
#include <bit>
#include <ostream>

namespace orvan::numeric
{

/// Matches a vector, matrix or transform whose numbers are all about the same.
template <typename Value>
auto Near(const Value& expected, float tolerance = 1e-5f)
{
    const auto floats = [](const Value& value)
    { return std::bit_cast<std::array<float, sizeof(Value) / sizeof(float)>>(value); };
    return ::testing::ResultOf("its numbers", floats,
                               ::testing::Pointwise(::testing::FloatNear(tolerance), floats(expected)));
}

namespace sda
{

template <int N, typename T>
void PrintTo(const Vector<N, T>& vector, std::ostream* stream)
{
    Map([stream](T element) { return (*stream << +element << ' ', 0); }, vector);
}

} // namespace sda

} // namespace orvan::numeric
