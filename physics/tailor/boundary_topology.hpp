#pragma once

#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::physics
{

/// Finds the outline of each of a garment's components, and keeps it in the component: the vertices on welded
/// seams, those on cuts, and the rest as chains and rings of wings. Cuts must have been unwelded.
///
/// Raises NavigationError "fail to merge path" for a component that has an outline already.
void MakeBoundaryTopology(TagTree& garment);

} // namespace orvan::physics
