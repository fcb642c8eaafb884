#pragma once

#include "physics/solver/lanes.hpp"
#include "physics/solver/solver.hpp"

namespace orvan::physics::solver
{

/// Turns the two triangles of a pleat towards its angle.
///
/// This is a constraint C on the dihedral angle, solved by itself as in "Position based dynamics" (Müller et
/// al., 2007), with the gradients of Bridson et al., "Simulation of clothing with folds and wrinkles", 2003:
///
///     x_i -= 1 / m_i grad_i C * C / sum (|grad_j C|^2 / m_j)
void Fold(const Pleat& pleat, Lanes* positions);

} // namespace orvan::physics::solver
