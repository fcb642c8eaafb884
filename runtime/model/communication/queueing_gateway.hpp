#pragma once

#include "runtime/model/communication/endpoint.hpp"

namespace orvan::rt::comm
{

/// A relay for code that is no endpoint: it hands messages in, and takes those that were routed to the
/// gateway out of a queue. Any thread may do both.
class QueueingGateway : public Relay
{
public:
    /// Sends a message from outside. The reply comes back into the queue.
    virtual void Inject(TagTree message) = 0;

    /// The oldest message in the queue, or an empty tree.
    virtual TagTree Dequeue() = 0;
};

std::unique_ptr<QueueingGateway> CreateQueueingGateway(const ObjectTree& objects, Router& router,
                                                       const const_string& name);

} // namespace orvan::rt::comm

namespace orvan::rt::bits::ttree
{

template <>
struct RegistryPath<comm::QueueingGateway>
{
    static constexpr auto kPath = Tag("Runtime") / "Communication" / "QueueingGateway";
};

} // namespace orvan::rt::bits::ttree
