#pragma once

#include "physics/common/rir/kernel.hpp"

namespace orvan::physics::rir
{

/// Lets vertices of a material belong on faces of lower layers that are nearer than where they belong now.
void FindLayeredPlaces(RirKernel& kernel, unsigned material, std::span<const Vector3> positions,
                       std::span<SnapRecord> snaps);

} // namespace orvan::physics::rir
