#pragma once

#include <boost/pending/disjoint_sets.hpp>

#include <vector>

namespace orvan::numeric::geometry
{

/// Tells which of several things belong together.
class Sets
{
public:
    explicit Sets(std::size_t count) : count_(count), sets_(count) {}

    void Join(std::size_t first, std::size_t second) { sets_.union_set(first, second); }

    /// The set of each thing. Sets are numbered from 0, by the first things in them.
    std::vector<int> Number()
    {
        std::vector<int> numbers(count_, -1);
        std::vector<int> members(count_);
        int next = 0;
        for (std::size_t member = 0; member < count_; ++member)
        {
            int& number = numbers[sets_.find_set(member)];
            if (number < 0)
                number = next++;
            members[member] = number;
        }
        return members;
    }

private:
    std::size_t count_;
    boost::disjoint_sets_with_storage<> sets_;
};

} // namespace orvan::numeric::geometry
