#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <cstdint>

namespace orvan::rt::exec
{

/// One bit for each processor that a list in a configuration names by its index. Raises PayloadError for
/// what is no index from 0 to 63.
std::uint64_t FetchProcessorMask(const TagTree& list);

} // namespace orvan::rt::exec
