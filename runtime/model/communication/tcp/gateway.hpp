#pragma once

#include "runtime/model/communication/endpoint.hpp"

#include <boost/signals2/signal.hpp>

namespace orvan::rt::comm::tcp
{

/// Carries messages to and from the gateways of other processes, over the connections that its settings ask
/// for: "Peers" to connect to, and an "Acceptor" for others to connect to.
///
/// A message is routed to a connection by the "TcpAddress" and the "TcpPort" of its other side. The "Slot"
/// "Close" in the routing closes the connection. A message that can't be delivered is answered with an error.
///
/// Everything runs on the thread that polls the proactor and dispatches the router, which both must outlive
/// the gateway.
class TcpGateway : public Relay
{
public:
    /// Tells the name of a connection. Handlers may do anything, and destroy the gateway.
    using PeerSignal = boost::signals2::signal<void(const const_string& name)>;

    /// Sends a message over every connection of the name, if there is any.
    virtual void Post(TagTree message, const const_string& name) = 0;

    /// Whether a connection of the name is ready for messages.
    virtual bool IsConnected(const const_string& name) const = 0;

    /// Whether connections of the name are dialled or accepted. A peer that is given up isn't dialled.
    virtual bool MayConnect(const const_string& name) const = 0;

    /// A connection is ready for messages.
    virtual PeerSignal& PeerConnected() = 0;

    /// A connection that was ready has ended.
    virtual PeerSignal& PeerDisconnected() = 0;

    /// A peer that was dialled is given up.
    virtual PeerSignal& PeerGivenUp() = 0;
};

/// Makes a gateway that listens and begins to connect. Raises boost::system::system_error if it can't listen,
/// and NavigationError for a peer without a valid place.
std::unique_ptr<TcpGateway> CreateTcpGateway(const ObjectTree& objects, const TagTree& configuration,
                                             Router& router, const const_string& name);

} // namespace orvan::rt::comm::tcp

namespace orvan::rt::bits::ttree
{

template <>
struct RegistryPath<comm::tcp::TcpGateway>
{
    static constexpr auto kPath = Tag("Runtime") / "Communication" / "Tcp" / "Gateway";
};

} // namespace orvan::rt::bits::ttree
