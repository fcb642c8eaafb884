#pragma once

#include <algorithm>
#include <functional>
#include <limits>
#include <numeric>
#include <vector>

namespace orvan::physics
{

/// The mean of the greatest fiftieth of some speeds; for none, not a number.
inline float MeanOfGreatest(std::vector<float> speeds)
{
    if (speeds.empty())
        return std::numeric_limits<float>::quiet_NaN();
    const std::size_t count = (speeds.size() + 49) / 50;
    const auto end = speeds.begin() + static_cast<std::ptrdiff_t>(count);
    std::nth_element(speeds.begin(), end - 1, speeds.end(), std::greater());
    return std::accumulate(speeds.begin(), end, 0.0f) / static_cast<float>(count);
}

} // namespace orvan::physics
