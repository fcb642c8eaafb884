#pragma once

#include "runtime/system/framework.hpp"

namespace orvan::rt
{

/// Makes the components that the configuration in the registry has settings for, and registers them there.
///
/// What belongs to the whole process is refused in a sub framework. Nothing stays registered if one fails.
std::unique_ptr<Peer> CreatePeer(ObjectTree& objects);

} // namespace orvan::rt
