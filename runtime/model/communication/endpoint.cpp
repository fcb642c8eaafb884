#include "runtime/model/communication/endpoint.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/data/document.hpp"

namespace orvan::rt::comm
{

namespace
{

void NameUnlessNamed(TagTree& address, const const_string& name)
{
    if (address.payload.empty())
        Assign(address, name);
}

} // namespace

void Bond::Deliver(TagTree message, Router&, const const_string&)
{
    Receive(std::move(message));
}

TagTree Bond::CreateResponse(const TagTree& request) const
{
    return MakeResponse(request, Name());
}

void Duplex::Transmit(TagTree message)
{
    Peer().Send(std::move(message));
}

void Relay::Receive(TagTree message)
{
    TagTree& address = Resolve(message, "RemoteEndpoint");
    TagTree beyond;
    try
    {
        beyond = std::move(Resolve(address, "Relay"));
    }
    catch (const bits::ttree::NavigationError&)
    {
        // Any peer can send one that leads no further.
        if (!HasException(message))
            Peer().Reply(SetException(Bond::CreateResponse(message)));
        return;
    }
    Erase(address, "Relay");
    TagTree routing = std::exchange(address, std::move(beyond));
    Traverse(std::move(message), std::move(routing));
}

TagTree Relay::CreateResponse(const TagTree& request) const
{
    TagTree reply = Bond::CreateResponse(request);
    TagTree& address = Resolve(reply, "RemoteEndpoint");
    if (TagTree* const beyond = Find(address, "Relay"))
        address = std::move(*beyond);
    return reply;
}

void Relay::Forward(TagTree message, TagTree routing)
{
    TagTree& sender = Resolve(message, "LocalEndpoint");
    if (TagTree* const instructions = Find(sender, "Forward"))
    {
        if (!instructions->payload.empty())
            routing.payload = std::move(instructions->payload);
        Combine(routing, std::move(*instructions), Combiner::ReplaceChildren);
        Erase(sender, "Forward");
    }
    NameUnlessNamed(routing, Name());
    Merge(routing, "Relay", std::move(sender), Combiner::ReplaceRoot);
    sender = std::move(routing);
    Peer().Send(std::move(message));
}

void Relay::Route(TagTree message, TagTree routing)
{
    NameUnlessNamed(routing, Name());
    TagTree& receiver = Resolve(message, "RemoteEndpoint");
    Merge(routing, "Relay", std::move(receiver));
    receiver = std::move(routing);
    Peer().Send(std::move(message));
}

} // namespace orvan::rt::comm
