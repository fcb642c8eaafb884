#pragma once

#include "physics/engine/remote/shared_memory.hpp"
#include "runtime/model/communication/switch.hpp"

namespace orvan::physics
{

/// The link between a scene and the process that simulates it.
class RemoteSession
{
public:
    /// Takes the other side's "Endpoint" from the profile, and the name of the "Connection" that leads there
    /// if it isn't in this process.
    RemoteSession(const ObjectTree& objects, const TagTree& profile);

    /// Receives the answers.
    rt::comm::Switch& Endpoint() { return *endpoint_; }

    /// Sends a command and waits for nothing.
    void Send(const const_string& slot, std::optional<TagTree> content = std::nullopt);

    /// Opens what the other side has made: "Memory", "InputMutex" and "OutputMutex" are the names.
    void SetupIpc(const TagTree& ipc);

    const SharedMemory& Memory() const { return memory_; }

    /// Held while positions are read that the other side has written.
    SharedMutex& InputMutex() { return inputMutex_; }

    /// Held while positions are written for the other side.
    SharedMutex& OutputMutex() { return outputMutex_; }

private:
    const ObjectTree& objects_;
    const std::unique_ptr<rt::comm::Switch> endpoint_;
    const const_string remoteEndpoint_;
    const std::optional<const_string> connection_;
    SharedMemory memory_;
    SharedMutex inputMutex_;
    SharedMutex outputMutex_;
};

} // namespace orvan::physics
