#pragma once

#include "runtime/bits/container/ttree/core.hpp"
#include "runtime/model/diagnostics/logger.hpp"

#include <cstdint>
#include <optional>

namespace orvan::rt::comm::tcp
{

/// What is set of a socket. The system chooses what isn't there.
struct SocketOptions
{
    std::optional<bool> reuseAddress;
    std::optional<std::uint32_t> receiveBuffer; ///< in bytes, as are the other sizes
    std::optional<std::uint32_t> sendBuffer;
    std::optional<std::uint32_t> receiveLowWatermark;
    std::optional<bool> noDelay;
    std::optional<std::uint32_t> linger; ///< in seconds; none at all for 0
    std::optional<bool> keepAlive;
};

/// Reads the options by their names. The system has none for "SendLowWatermark" and "LoopbackFastPath", so
/// these do nothing.
SocketOptions ReadSocketOptions(const TagTree& settings,
                                const std::unique_ptr<diag::log::Logger>& logger = nullptr);

/// For a TCP socket or acceptor. Raises boost::system::system_error for an option that the system refuses.
template <typename Socket>
void SetupIoObject(Socket& socket, const SocketOptions& options);

} // namespace orvan::rt::comm::tcp
