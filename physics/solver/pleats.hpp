#pragma once

#include "physics/solver/lanes.hpp"
#include "physics/solver/solver.hpp"

namespace orvan::physics::solver
{

/// Turns the two triangles of a pleat towards its angle.
void Fold(const Pleat& pleat, Lanes* positions);

} // namespace orvan::physics::solver
