#pragma once

#include "runtime/model/communication/router.hpp"

namespace orvan::rt::comm
{

/// Receives the messages for the names that it is connected under.
class Endpoint
{
public:
    virtual ~Endpoint() = default;

    /// Takes a message that was addressed to the name of a connection, or to a name below it.
    ///
    /// May do anything: send, connect, dispatch the router again, disconnect or destroy any endpoint, this
    /// one included, and destroy the router. What it throws leaves the router's Dispatch.
    virtual void Deliver(TagTree message, Router& router, const const_string& connection) = 0;
};

/// An endpoint that belongs to one router and is connected under one name.
class Bond : public Endpoint
{
public:
    void Deliver(TagTree message, Router& router, const const_string& connection) override;

    /// The router.
    virtual Router& Peer() const = 0;

    virtual const const_string& Name() const = 0;

    virtual void Receive(TagTree message) = 0;

    /// A reply without content, for Router::Reply. Raises NavigationError for a request without a sender.
    virtual TagTree CreateResponse(const TagTree& request) const;
};

/// A bond that sends, too.
class Duplex : public Bond
{
public:
    /// Sends a message that has both its endpoints.
    virtual void Transmit(TagTree message);
};

/// A bond that carries messages over a link to where the router can't reach.
///
/// A message on its way to the link is addressed to the relay. That address holds the routing, which tells
/// where on the link to go, and below "Relay" the address beyond it. The sender of a message that came from
/// the link has an address of the same form, so that replies find their way back.
class Relay : public Bond
{
public:
    /// Takes the relay's own address off a message and lets it traverse the link. Tells the sender if there
    /// is no address beyond.
    void Receive(TagTree message) override;

    /// A reply to what is behind the link, without the relay's own address.
    TagTree CreateResponse(const TagTree& request) const override;

    /// Sends a message from the link to its receiver in this process. The sender's address may hold
    /// instructions for its replies in "Forward": another name than the relay's, and more routing.
    virtual void Forward(TagTree message, TagTree routing);

    /// Sends a message to the link.
    virtual void Route(TagTree message, TagTree routing);

    /// Carries a message over the link to the place that the routing names.
    virtual void Traverse(TagTree message, TagTree routing) = 0;
};

} // namespace orvan::rt::comm
