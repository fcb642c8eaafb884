#pragma once

#include "runtime/model/data/object.hpp"
#include "runtime/model/data/serializer.hpp"
#include "runtime/model/execution/poll.hpp"

#include <functional>
#include <memory>
#include <optional>
#include <string_view>

namespace orvan::rt
{

/// A part of a process that registers components and is polled for as long as the process lives.
class Peer
{
public:
    virtual ~Peer() = default;

    /// Takes down what the peer has registered. Called before any peer of the framework is destroyed.
    virtual void Deconstruct() = 0;

    /// Does what there is to do. PollStatus::Stopped ends the lifecycle of the framework.
    virtual exec::PollStatus Poll() { return exec::PollStatus::Idle; }
};

using PeerFactory = std::function<std::unique_ptr<Peer>(ObjectTree&)>;

/// What a process stands on: its configuration, its registry of components, and the peers that fill it.
///
/// It belongs to one thread. Failures are logged before they are passed on.
class Framework
{
public:
    virtual ~Framework() = default;

    virtual ObjectTree& Objects() = 0;

    /// Makes a peer, which finds in the registry what the framework and earlier peers have put there.
    virtual void RegisterPeer(const PeerFactory& createPeer) = 0;

    /// Takes all peers down, the last one first, and destroys them. Who hears of that may call it again,
    /// which does nothing.
    virtual void DeconstructPeers() = 0;

    /// Polls the peers in turn until one has stopped or none is left, and takes them all down. When a pass
    /// has left nothing to do, the next one starts no earlier than "Runtime.System.PollingPeriod" after the
    /// last idle one, unless os::WakeAll is called; without that setting it starts at once.
    virtual void Run() = 0;
};

/// Boots a process. The bootstrap document names the file to log to until the configuration has been read
/// ("Runtime.Bootstrap.Logging"), and the file that holds the configuration
/// ("Runtime.Bootstrap.Configuration"), which is added to the document itself. There can be one root
/// framework at a time.
std::unique_ptr<Framework> CreateRootFramework(std::string_view bootstrap,
                                               std::optional<DocFormat> format = std::nullopt);

/// Boots a process from a file, which errors in the document then name.
std::unique_ptr<Framework> CreateRootFrameworkFrom(const boost::filesystem::path& bootstrapFile);

/// Makes a framework with a configuration of its own that finds in its registry what its parent has
/// registered by now, and the parent's registry itself. It must go before its parent's peers do.
std::unique_ptr<Framework> CreateSubFramework(ObjectTree& parent, TagTree configuration);

} // namespace orvan::rt

namespace orvan::rt::bits::ttree
{

/// The registry of the parent framework, which only a sub framework has.
template <>
struct RegistryPath<ObjectTree>
{
    static constexpr auto kPath = Tag("Runtime") / "Sys";
};

} // namespace orvan::rt::bits::ttree
