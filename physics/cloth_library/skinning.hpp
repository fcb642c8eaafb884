#pragma once

#include "numeric/geometry/skinning.hpp"

namespace orvan::physics::rir
{

/// Moves vertices with their bones. A bone that isn't there adds nothing, and a vertex without a source,
/// bones or weights stays where it is.
void MoveWithBones(std::span<numeric::Vector3> positions, std::span<const numeric::Vector3> sources,
                   const numeric::geometry::BoneInfluences& influences,
                   std::span<const numeric::Matrix34> palette);

} // namespace orvan::physics::rir
