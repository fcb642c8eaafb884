#pragma once

#include "numeric/geometry/vector.hpp"

#include <numeric>
#include <span>
#include <vector>

namespace orvan::numeric::geometry
{

/// A list of numbers for each of several things, such as the neighbours of every vertex.
class Lists
{
public:
    Lists() : starts_(1) {}

    /// The second number of each pair goes into the list of the first one, in this order.
    Lists(std::size_t count, std::span<const Edge> pairs) : starts_(count + 1), numbers_(pairs.size())
    {
        for (const auto& [list, number] : pairs)
            ++starts_[list + 1];
        std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
        std::vector<int> next(starts_.begin(), starts_.end() - 1);
        for (const auto& [list, number] : pairs)
            numbers_[next[list]++] = number;
    }

    std::size_t size() const { return starts_.size() - 1; }

    std::span<const int> operator[](int list) const
    {
        return {numbers_.data() + starts_[list], numbers_.data() + starts_[list + 1]};
    }

private:
    std::vector<int> starts_;
    std::vector<int> numbers_;
};

} // namespace orvan::numeric::geometry
