#pragma once

#include "physics/cloth_library/interface.hpp"
#include "physics/cloth_library/restored_body.hpp"

#include <vector>

namespace orvan::physics::rir
{

/// The connections of a cloth: its edges, and the bonds across them between their opposite corners.
///
/// The solver knows no single connections. It takes the length of each triangle's sides, and a stiffness for
/// each vertex, of which an edge has the mean.
struct Connections
{
    std::vector<Connection> all;
    /// For each side of each triangle, the position of its connection; -1 for one that has none.
    std::vector<int> sides;
};

/// None for what is no cloth.
Connections FindConnections(const SavedBody& body);

/// Makes the stiffness of connections that have changed that of their vertices. Of several ones at a vertex,
/// that of the fewest connections counts, as an elastic's in a component. The first vertex of the body has
/// this number in the connections.
void TakeStiffness(RestoredBody& body, std::span<const Connection> former,
                   std::span<const Connection> changed, unsigned firstVertex);

/// Makes the lengths of edges those of the triangles' sides, and computes what is negative.
void TakeLengths(RestoredBody& body, std::span<Connection> connections, std::span<const int> sides);

} // namespace orvan::physics::rir
