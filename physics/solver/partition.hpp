#pragma once

#include "physics/solver/lists.hpp"

#include <array>

namespace orvan::physics::solver
{

/// The vertices that something moves together. Unused ones are -1.
using Group = std::array<int, 4>;

/// As many vertices as one thread works on at a time.
inline constexpr std::size_t kPatchSize = 512;

/// Splits a mesh into patches of up to `size` neighbouring vertices. Each grows from the first seed that is
/// left.
std::vector<std::vector<int>> GrowPatches(const Lists& neighbours, std::span<const int> seeds,
                                          std::size_t size);

/// Phases of tasks of groups. No two tasks of a phase have a vertex in common, so that threads can work on
/// all of them at once.
///
/// Within a task, groups that follow each other have no vertex in common as far as possible: the processor
/// then needn't wait for one to begin with the next.
std::vector<std::vector<std::vector<int>>> Partition(std::span<const Group> groups, const Lists& neighbours);

} // namespace orvan::physics::solver
