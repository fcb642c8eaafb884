#pragma once

#include "physics/engine/remote/shared_memory.hpp"
#include "runtime/model/communication/switch.hpp"
#include "runtime/model/communication/tcp/gateway.hpp"

#include <functional>
#include <vector>

namespace orvan::physics
{

/// The link between a scene and the process that simulates it.
class RemoteSession
{
public:
    /// Takes the other side's "Endpoint" from the profile, and the name of the "Connection" that leads there
    /// if it isn't in this process. The function is called when that connection ends, and with it all that
    /// was asked for, or when there will never be one; it may destroy the session.
    RemoteSession(const ObjectTree& objects, const TagTree& profile, std::function<void()> lost);

    /// Receives the answers.
    rt::comm::Switch& Endpoint() { return *endpoint_; }

    /// Sends a command and waits for nothing. Commands are kept until there is a connection, and come to
    /// nothing once it has ended. Raises EngineError if there can't be one.
    void Send(const const_string& slot, std::optional<TagTree> content = std::nullopt);

    /// Whether the other side has heard of this one, and can still be told something.
    bool IsReachable() const;

    /// Whether the connection has ended, or will never be.
    bool HasEnded() const { return hasEnded_; }

    /// Opens what the other side has made: "Memory", "InputMutex" and "OutputMutex" are the names.
    void SetupIpc(const TagTree& ipc);

    const SharedMemory& Memory() const { return memory_; }

    /// Held while positions are read that the other side has written.
    SharedMutex& InputMutex() { return inputMutex_; }

    /// Held while positions are written for the other side.
    SharedMutex& OutputMutex() { return outputMutex_; }

private:
    using TcpGateway = rt::comm::tcp::TcpGateway;

    void Post(TagTree message);
    void Watch(TcpGateway& gateway);

    const ObjectTree& objects_;
    const std::unique_ptr<rt::comm::Switch> endpoint_;
    const const_string remoteEndpoint_;
    const std::optional<const_string> connection_;
    const std::function<void()> lost_;
    std::vector<TagTree> waiting_; ///< for a connection
    bool isKnown_ = false;
    bool hasEnded_ = false;
    boost::signals2::scoped_connection connected_;
    boost::signals2::scoped_connection disconnected_;
    boost::signals2::scoped_connection givenUp_;
    SharedMemory memory_;
    SharedMutex inputMutex_;
    SharedMutex outputMutex_;
};

} // namespace orvan::physics
