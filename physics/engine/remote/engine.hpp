#pragma once

#include "physics/engine/engine.hpp"

namespace orvan::physics
{

/// Makes an engine whose scenes are simulated by another process. The profile tells where that is: see
/// RemoteSession. Its "Remote" goes there with each scene.
std::unique_ptr<Engine> CreateRemoteEngine(const ObjectTree& objects, const TagTree& profile);

} // namespace orvan::physics
