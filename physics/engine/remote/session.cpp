#include "physics/engine/remote/session.hpp"

#include "runtime/model/communication/tcp/gateway.hpp"
#include "runtime/model/data/document.hpp"

namespace orvan::physics
{

using rt::comm::tcp::TcpGateway;

RemoteSession::RemoteSession(const ObjectTree& objects, const TagTree& profile)
    : objects_(objects),
      endpoint_(rt::comm::CreateSwitch(objects, Fetch<rt::comm::Router>(objects),
                                       const_string::Copy(MakeUniqueName("Physics.Remote.Session.{}")))),
      remoteEndpoint_(FetchOr<const_string>(profile, "Endpoint", "Physics.Remote.Peer")),
      connection_(FetchOptional<const_string>(profile, "Connection"))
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
        Fetch<TcpGateway>(objects_).Post(std::move(message), *connection_);
    else
        endpoint_->Transmit(std::move(message));
}

void RemoteSession::SetupIpc(const TagTree& ipc)
{
    const auto name = [&](const char* tag) { return std::string(Text(Resolve(ipc, tag))); };
    memory_ = SharedMemory::Open(name("Memory"));
    inputMutex_ = SharedMutex::Open(name("InputMutex"));
    outputMutex_ = SharedMutex::Open(name("OutputMutex"));
}

} // namespace orvan::physics
