/*
 * Refuses arguments of a wrong size or with floats that are NaN or infinite, by handing each
 * result to one function that raises.
 */
#pragma once

#include "numeric/geometry/vector.hpp"
#include "runtime/bits/error/error.hpp"

#include <algorithm>
#include <cmath>
#include <span>

// What is wrong with an argument raises diag::ArgumentError, whose phrase becomes a message.

namespace orvan::physics::rir
{

inline void Check(bool isRight, const const_string& phrase)
{
    if (!isRight)
        ORVAN_RAISE(rt::diag::ArgumentError, phrase);
}

inline void CheckSize(std::size_t size, std::size_t expected)
{
    Check(size == expected, "number of elements is invalid");
}

inline void CheckNumbers(std::span<const float> values)
{
    // An empty span passes.
    Check(std::ranges::all_of(values, [](float value) { return std::isfinite(value); }), "number is invalid");
}

inline void CheckNumbers(std::span<const numeric::Vector3> vectors)
{
    // Reads each vector as three adjoining floats, so two vectors are checked as six numbers.
    CheckNumbers(std::span(reinterpret_cast<const float*>(vectors.data()), 3 * vectors.size()));
}

} // namespace orvan::physics::rir
