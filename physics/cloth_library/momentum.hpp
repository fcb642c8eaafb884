#pragma once

#include "physics/cloth_library/restored_body.hpp"

namespace orvan::physics::rir
{

/// How a body moves as a whole. All vertices weigh what their masses are; a body that nothing moves has the
/// same mass everywhere.
struct Momentum
{
    Vector3 center = {};
    Vector3 velocity = {};
    /// About the centre.
    Vector3 angular = {};
    float inertia = 0;
};

Momentum MeasureMomentum(const RestoredBody& body);

} // namespace orvan::physics::rir
