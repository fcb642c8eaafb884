#pragma once

#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::physics
{

/// Finds the vertices of a garment's buttons and zippers, where that hasn't been done yet.
void MakeFastenerSets(TagTree& garment);

/// Closes the buttons and zippers that are "Fastened", and opens the others. A button is open or closed; a
/// zipper is closed up to a share of its length.
void UpdateFastenersStates(TagTree& garment);

/// How many of a zipper's elements are closed.
std::size_t CountFastened(const TagTree& zipper, std::size_t elementsNum);

} // namespace orvan::physics
