#pragma once

#include "physics/common/rir/kernel.hpp"
#include "physics/engine/grip.hpp"

namespace orvan::physics
{

/// Takes hold of a particle, which has its number in the whole simulation. The simulator holds one at a time:
/// a grip has to be released before the next one is made.
std::unique_ptr<Grip> CreateRirGrip(RirKernel& kernel, unsigned particle, const TagTree& profile);

} // namespace orvan::physics
