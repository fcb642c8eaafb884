#pragma once

#include "physics/engine/engine.hpp"

namespace orvan::physics
{

/// Makes an engine that simulates in this process. The profile's "Hardware" says on what.
std::unique_ptr<Engine> CreateRirEngine(const ObjectTree& objects, const TagTree& profile);

} // namespace orvan::physics
