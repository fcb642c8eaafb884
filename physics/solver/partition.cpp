#include "physics/solver/partition.hpp"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <functional>
#include <utility>

namespace orvan::physics::solver
{

namespace
{

/// Sorts a task's groups by colours, which differ between groups with a common vertex. `used` has the colours
/// at each vertex, and none before and after.
void SortByColour(std::vector<int>& task, std::span<const Group> groups, std::vector<std::uint64_t>& used)
{
    std::vector<std::pair<int, int>> coloured;
    for (const int group : task)
    {
        std::uint64_t taken = 0;
        for (const int vertex : groups[group])
            taken |= vertex < 0 ? 0 : used[vertex];
        const int colour = std::min(std::countr_one(taken), 63);
        for (const int vertex : groups[group])
            if (vertex >= 0)
                used[vertex] |= std::uint64_t{1} << colour;
        coloured.emplace_back(colour, group);
    }
    for (const int group : task)
        for (const int vertex : groups[group])
            if (vertex >= 0)
                used[vertex] = 0;
    std::ranges::sort(coloured);
    std::ranges::transform(coloured, task.begin(), &std::pair<int, int>::second);
}

/// The vertices that have groups, those with the most first.
std::vector<int> FindSeeds(std::span<const int> left, std::span<const Group> groups, std::size_t verticesNum)
{
    std::vector<int> counts(verticesNum);
    for (const int group : left)
        for (const int vertex : groups[group])
            if (vertex >= 0)
                ++counts[vertex];
    std::vector<int> seeds;
    for (std::size_t vertex = 0; vertex < verticesNum; ++vertex)
        if (counts[vertex] > 0)
            seeds.push_back(static_cast<int>(vertex));
    std::ranges::stable_sort(seeds, std::greater(), [&](int vertex) { return counts[vertex]; });
    return seeds;
}

} // namespace

std::vector<std::vector<int>> GrowPatches(const Lists& neighbours, std::span<const int> seeds,
                                          std::size_t size)
{
    std::vector<std::vector<int>> patches;
    std::vector<bool> taken(neighbours.size());
    for (const int seed : seeds)
    {
        if (taken[seed])
            continue;
        std::vector<int>& patch = patches.emplace_back();
        const auto take = [&](int vertex)
        {
            if (taken[vertex] || patch.size() == size)
                return;
            taken[vertex] = true;
            patch.push_back(vertex);
        };
        take(seed);
        for (std::size_t next = 0; next < patch.size() && patch.size() < size; ++next)
            std::ranges::for_each(neighbours[patch[next]], take);
    }
    return patches;
}

std::vector<std::vector<std::vector<int>>> Partition(std::span<const Group> groups, const Lists& neighbours)
{
    std::vector<std::vector<std::vector<int>>> phases;
    std::vector<std::uint64_t> used(neighbours.size());
    std::vector<int> left(groups.size());
    std::iota(left.begin(), left.end(), 0);
    while (!left.empty())
    {
        const std::size_t before = left.size();
        const auto patches = GrowPatches(neighbours, FindSeeds(left, groups, neighbours.size()), kPatchSize);
        std::vector<int> patchOf(neighbours.size(), -1);
        for (std::size_t patch = 0; patch < patches.size(); ++patch)
            for (const int vertex : patches[patch])
                patchOf[vertex] = static_cast<int>(patch);

        std::vector<std::vector<int>> tasks(patches.size());
        std::erase_if(left,
                      [&](int group)
                      {
                          const int patch = patchOf[groups[group][0]];
                          const bool isInside =
                              std::ranges::all_of(groups[group], [&](int vertex)
                                                  { return vertex < 0 || patchOf[vertex] == patch; });
                          if (isInside)
                              tasks[patch].push_back(group);
                          return isInside;
                      });
        if (left.size() == before) // around vertices with more neighbours than a patch has room for
            tasks.assign(1, std::exchange(left, {}));
        std::erase_if(tasks, [](const auto& task) { return task.empty(); });
        for (std::vector<int>& task : tasks)
            SortByColour(task, groups, used);
        // The longest ones first, so that no thread begins one when the others are done.
        std::ranges::stable_sort(tasks, std::greater(), &std::vector<int>::size);
        phases.push_back(std::move(tasks));
    }
    return phases;
}

} // namespace orvan::physics::solver
