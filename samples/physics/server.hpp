#pragma once

#include "runtime/system/framework.hpp"

namespace orvan::simulator
{

/// Makes the peer that simulates scenes for modules, which reach it as "Physics.Remote.Peer". All work is
/// done in its Poll, a step at a time.
std::unique_ptr<rt::Peer> CreateServer(const ObjectTree& objects);

} // namespace orvan::simulator
