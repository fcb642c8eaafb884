#pragma once

#include "runtime/bits/container/ttree/core.hpp"

namespace orvan::rt::comm::tcp
{

/// Applies the settings "ReuseAddress", "ReceiveBuffer", "SendBuffer", "ReceiveLowWatermark", "NoDelay",
/// "Linger" (in seconds) and "KeepAlive" to an open asio socket or acceptor. The system has none for
/// "SendLowWatermark" and "LoopbackFastPath", so these do nothing.
///
/// Raises boost::system::system_error for what the system refuses.
template <typename Socket>
void SetupIoObject(Socket& socket, const TagTree& settings);

} // namespace orvan::rt::comm::tcp
