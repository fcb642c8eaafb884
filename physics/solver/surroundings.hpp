#pragma once

#include "physics/solver/cloth_mesh.hpp"

namespace orvan::physics::solver
{

/// For each vertex those that are up to this far away along the edges, in ascending order. Its neighbours and
/// itself always are. Fastened vertices are at the same place.
Lists FindSurroundings(const ClothMesh& mesh, std::span<const float> lengths, std::span<const Edge> fasteners,
                       float distance);

} // namespace orvan::physics::solver
