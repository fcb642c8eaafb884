#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <vector>

namespace orvan::physics
{

/// Makes the hinges at which a garment folds: along its pleats, and along its seams where those aren't flat.
/// Ties together the triangles at edges that have more than two of them, as far as no pattern does.
void MakePleatsAndConnections(TagTree& garment);

/// The vertices of all regions of a kind, in ascending order.
std::vector<int> GetPhysicsRegionsVertices(const TagTree& garment, const const_string& kind);

} // namespace orvan::physics
