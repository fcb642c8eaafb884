#pragma once

#include "runtime/bits/network/websocket/framing.hpp"
#include "runtime/model/communication/tcp/socket_options.hpp"

#include <chrono>

namespace orvan::rt::comm::tcp
{

/// What the connections to a peer, or those that are accepted, have in common.
struct ConnectionSettings
{
    const_string name;
    /// What a client asks for, and has to have. A server accepts any if it has none.
    std::optional<const_string> authority;
    std::optional<const_string> resourceName;
    SocketOptions socket;
    /// How long the other side may keep us waiting: with a handshake, a goodbye, or for taking what we send.
    std::chrono::nanoseconds patience = std::chrono::seconds(5);
    std::uint32_t requestBuffer = 2048;
    std::uint32_t responseBuffer = 2048;
    bits::net::websocket::Packetizer::Limits packetizer;

    /// The most that a document may take in memory, and that may wait to be sent.
    std::size_t DocumentLimit() const { return std::size_t{8} * packetizer.maximalBuffer; }
};

ConnectionSettings ReadConnectionSettings(const TagTree& settings,
                                          const std::unique_ptr<diag::log::Logger>& logger);

} // namespace orvan::rt::comm::tcp
