#pragma once

#include "runtime/bits/container/ttree/navigation.hpp"

namespace orvan::rt::bits::ttree
{

/// Combines the source's children into a destination that doesn't contain it, and takes from the source what
/// goes there. False when the combiner, which must not be one of the root, refuses.
template <typename Payload>
bool CombineChildren(BasicTagTree<Payload>& destination, BasicTagTree<Payload>& source, Combiner combiner);

} // namespace orvan::rt::bits::ttree
