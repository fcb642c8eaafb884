#pragma once

#include "numeric/geometry/vector.hpp"
#include "runtime/bits/container/ttree/core.hpp"

#include <vector>

namespace orvan::physics
{

/// Finds the vertices of a garment's buttons and zippers, where that hasn't been done yet.
void MakeFastenerSets(TagTree& garment);

/// Closes the buttons and zippers that are "Fastened", and opens the others. A button is open or closed; a
/// zipper is closed up to a share of its length.
void UpdateFastenersStates(TagTree& garment);

/// How many of a zipper's elements are closed.
std::size_t CountFastened(const TagTree& zipper, std::size_t elementsNum);

/// A button, or an element of a zipper.
struct Fastener
{
    /// The vertices that it holds together; -1 for one with a single side, which holds nothing.
    numeric::Edge vertices;
    int isClosed;
};

/// The buttons of a garment and then the elements of its zippers, one for each state in the document. A
/// button joins its first two points, a zipper its first two paths.
std::vector<Fastener> FindFasteners(const TagTree& garment);

/// The pairs of vertices that closed fasteners hold together.
std::vector<numeric::Edge> FindFastenedPairs(const TagTree& garment);

} // namespace orvan::physics
