/*
 * Carries the messages of one scene to another process, either through the local switch or, if the
 * profile names a connection, through a TCP gateway. Messages posted before that connection stands
 * wait in order and go out when it is made. Once something has been sent, losing the connection
 * ends the session for good: lost_ is called once, and later messages are dropped.
 */
#include "physics/engine/remote/session.hpp"

#include "physics/engine/engine.hpp"
#include "runtime/model/data/document.hpp"

namespace orvan::physics
{

RemoteSession::RemoteSession(const ObjectTree& objects, const TagTree& profile, std::function<void()> lost)
    : objects_(objects),
      endpoint_(rt::comm::CreateSwitch(objects, Fetch<rt::comm::Router>(objects),
                                       const_string::Copy(MakeUniqueName("Physics.Remote.Session.{}")))),
      remoteEndpoint_(FetchOr<const_string>(profile, "Endpoint", "Physics.Remote.Peer")),
      connection_(FetchOptional<const_string>(profile, "Connection")),
      lost_(std::move(lost))
{
}

void RemoteSession::Send(const const_string& slot, std::optional<TagTree> content)
{
    TagTree message;
    DocComposer{message}("LocalEndpoint", endpoint_->Name())("RemoteEndpoint", remoteEndpoint_)(
        Tag("RemoteEndpoint") / "Slot", slot);
    if (content)
        message.Append("Content", std::move(*content));
    if (connection_)
        return Post(std::move(message));
    endpoint_->Transmit(std::move(message));
    // Set after Transmit, so a first message that raises leaves the other process unknown.
    isKnown_ = true;
}

bool RemoteSession::IsReachable() const
{
    return isKnown_ && TryFetch<rt::comm::Router>(objects_) &&
           (!connection_ || TryFetch<TcpGateway>(objects_));
}

void RemoteSession::Post(TagTree message)
{
    if (hasEnded_)
        return;
    auto& gateway = Fetch<TcpGateway>(objects_);
    // Watched before the test, so that a connection made in between isn't missed.
    Watch(gateway);
    if (!isKnown_ && !gateway.IsConnected(*connection_))
    {
        if (!gateway.MayConnect(*connection_))
            ORVAN_RAISE(EngineError, "simulator's connection is neither dialled nor accepted",
                        rt::diag::NameInfo(*connection_));
        waiting_.push_back(std::move(message));
        return;
    }
    isKnown_ = true;
    gateway.Post(std::move(message), *connection_);
}

void RemoteSession::Watch(TcpGateway& gateway)
{
    if (connected_.connected())
        return;
    connected_ = gateway.PeerConnected().connect(
        [this](const const_string& name)
        {
            if (name != *connection_)
                return;
            // Taken out first, because Post may put messages back into waiting_ while this loop
            // runs.
            for (TagTree& message : std::exchange(waiting_, {}))
                Post(std::move(message));
        });
    const auto end = [this, &gateway](const const_string& name)
    {
        // With nothing sent yet, a failed attempt ends nothing as long as the gateway may still
        // connect. The exchange lets only the first report through, and lost_ comes last, as it
        // may destroy this session with its scene.
        if (name == *connection_ && !gateway.IsConnected(name) && (isKnown_ || !gateway.MayConnect(name)) &&
            !std::exchange(hasEnded_, true))
            lost_();
    };
    disconnected_ = gateway.PeerDisconnected().connect(end);
    givenUp_ = gateway.PeerGivenUp().connect(end);
}

void RemoteSession::SetupIpc(const TagTree& ipc)
{
    const auto name = [&](const char* tag) { return std::string(Text(Resolve(ipc, tag))); };
    memory_ = SharedMemory::Open(name("Memory"));
    inputMutex_ = SharedMutex::Open(name("InputMutex"));
    outputMutex_ = SharedMutex::Open(name("OutputMutex"));
}

} // namespace orvan::physics
