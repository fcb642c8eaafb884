#pragma once

#include "runtime/model/data/object.hpp"
#include "runtime/model/execution/poll.hpp"

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace orvan::rt::comm
{

class Endpoint;
class Registration;

/// Keeps the connections that its owner has made. They close with it, the newest first.
class ConnectionManager
{
public:
    ConnectionManager() = default;
    ConnectionManager(const ConnectionManager&) = delete;

    ~ConnectionManager() { DisconnectAll(); }

    void DisconnectAll();

private:
    friend class RouterImpl;

    std::vector<std::shared_ptr<Registration>> registrations_;
};

/// Carries messages between the endpoints of a process.
///
/// Messages wait in a queue until Dispatch delivers them: those of a higher priority first, then in the order
/// in which they were sent. A message for A.B.C goes to every endpoint that is connected as A.B.C, as A.B or
/// as A. One that nobody receives is answered with an error.
///
/// Send, Status and Shutdown may be called on any thread, everything else on the one that dispatches.
class Router
{
public:
    virtual ~Router() = default;

    /// Connects an endpoint, which must be disconnected before it is destroyed. Several may share a name, and
    /// one that is connected twice receives everything twice. Raises ValueError for an empty name.
    virtual void Connect(ConnectionManager& manager, const const_string& name, Endpoint& endpoint) = 0;

    /// Connects an endpoint that outlives the router, for good.
    virtual void Connect(const const_string& name, Endpoint& endpoint) = 0;

    /// Queues a message. Raises NavigationError unless it has the names of its "LocalEndpoint" and its
    /// "RemoteEndpoint", CastError for an unknown priority, and LogicError after Shutdown.
    virtual void Send(TagTree message) = 0;

    /// Queues the reply to a message. Endpoints that answer every reply with another one would keep Dispatch
    /// from returning, so when a message has led to a thousand replies, one by way of the other, the next is
    /// dropped with a warning. What an endpoint sends later, when it isn't being delivered to, begins anew.
    virtual void Reply(TagTree reply) = 0;

    /// Delivers queued messages, also those sent meanwhile, until none is left or the limit is reached. What
    /// an endpoint throws leaves Dispatch, which may be called again.
    virtual exec::PollStatus Dispatch(std::optional<std::uint32_t> limit = std::nullopt) = 0;

    /// Drops all queued messages whose "Token" is this text. Raises ArgumentError for an empty one.
    virtual void Cancel(const const_string& token) = 0;

    /// The number of queued messages, as "Size".
    virtual TagTree Status() const = 0;

    /// Drops all queued messages, and accepts and delivers none from now on.
    virtual void Shutdown() = 0;

    /// The endpoint that receives in the end what is sent to an address: that of whoever has asked for a
    /// batch or a chain, in place of the router's own name. The result is a part of the router or the
    /// argument.
    virtual const TagTree& ResolveEndpoint(const TagTree& endpoint) const = 0;
};

/// Makes a router with the settings "Scheduling", "Service" and "Logging".
///
/// "Service" is the name under which it answers requests to itself: "Batch" and "Chain" send several messages
/// and collect the replies, "Echo" and "GetQueueStatus" tell whether and how it is, "Cancel" and "Shutdown"
/// do what the functions of these names do.
std::unique_ptr<Router> CreateRouter(const ObjectTree& objects, const TagTree& configuration);

} // namespace orvan::rt::comm

namespace orvan::rt::bits::ttree
{

template <>
struct RegistryPath<comm::Router>
{
    static constexpr auto kPath = Tag("Runtime") / "Communication" / "Router";
};

} // namespace orvan::rt::bits::ttree
