#pragma once

#include "physics/solver/solver.hpp"
#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::physics
{

/// The parameters of a simulation as documents have them, with their defaults.
TagTree MakeDefaultParameters();

/// What a document says about a simulation as a whole. What it doesn't tell, or tells by no number where
/// there should be one, has its default.
solver::Parameters ReadParameters(const TagTree& parameters);

} // namespace orvan::physics
