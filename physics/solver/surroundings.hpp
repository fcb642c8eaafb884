#pragma once

#include "physics/solver/cloth_mesh.hpp"

namespace orvan::physics::solver
{

/// For each vertex those that are up to this far away along the edges, in ascending order. Its neighbours and
/// itself always are. Fastened vertices are at the same place.
///
/// These are shortest paths from every vertex (Dijkstra, "A note on two problems in connexion with graphs",
/// 1959), which end at the distance: O(k log k) steps for each of them that has k vertices around it.
Lists FindSurroundings(const ClothMesh& mesh, std::span<const float> lengths, std::span<const Edge> fasteners,
                       float distance);

} // namespace orvan::physics::solver
