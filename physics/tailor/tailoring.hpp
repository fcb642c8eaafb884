#pragma once

#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::physics
{

/// Makes a garment that was put together from patterns ready for the simulation. Everything else that
/// tailoring does to a garment comes after it.
///
/// Each component must say what its vertices and triangles are in the whole garment ("Mapping"), and have
/// texture coordinates, which are its flat shape unless it has "PlanarPositions". Raises NavigationError
/// "fail to merge path" for a garment that is built already. An error leaves the garment as it was, but
/// in new nodes, so that it can be built once its mistake is corrected.
void TailorGarment(TagTree& garment);

/// Leads the triangles of a mesh through its welding mapping.
void MakeWeldedIndices(TagTree& mesh);

} // namespace orvan::physics
