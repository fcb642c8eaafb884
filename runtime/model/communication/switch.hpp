#pragma once

#include "runtime/model/communication/endpoint.hpp"

#include <functional>

namespace orvan::rt::comm
{

/// Chooses the handler for error replies.
struct ExceptionTag
{
};

/// Chooses the handler for messages to a slot that isn't bound.
struct TrapTag
{
};

using Handler = std::function<void(TagTree message)>;

/// An endpoint that offers operations: each message names a slot, and is handed to what is bound to it.
///
/// What a handler throws is reported to the message's sender, except for a message that reports an error
/// itself. Handlers may rebind any slot, their own included, and destroy the switch.
///
/// A switch is used on the thread that dispatches its router, which must outlive it.
class Switch : public Duplex
{
public:
    /// Binds a slot in place of what was there. An empty handler unbinds it.
    virtual void Bind(const const_string& slot, Handler handler) = 0;

    /// By default such a message is refused with the error "invalid method". With an empty handler it is
    /// dropped.
    virtual void Bind(TrapTag, Handler handler) = 0;

    /// By default error replies are logged and dropped. With an empty handler they go to their slots.
    virtual void Bind(ExceptionTag, Handler handler) = 0;

    /// Replies to a request, whose own content may be gone. One that reports an error is never answered, only
    /// logged.
    virtual void Respond(const TagTree& request, std::optional<TagTree> content = std::nullopt) = 0;

    /// Replies to a request with the exception being handled, and warns of it once for each sender and slot.
    /// One that reports an error itself is only logged, or else two errors could answer each other.
    virtual void Refuse(const TagTree& request) = 0;
};

/// A switch whose messages wait until their owner calls for them.
///
/// Of its settings, "QueueSizeLimit" bounds the messages that wait: further ones fail with a QueueingError.
/// "Service" binds a slot that replies with their number: "GetQueueStatus", behind the text of "Prefix".
class QueueingSwitch : public Switch
{
public:
    /// Handles messages until none is left or the limit is reached.
    virtual exec::PollStatus Dispatch(std::optional<std::uint32_t> limit = std::nullopt) = 0;
};

/// A switch with slots whose work is done by the executor.
///
/// Messages don't wait; it is calls under way that are bounded, counted and dispatched, with the settings of
/// a queueing switch.
class ActiveSwitch : public QueueingSwitch
{
public:
    /// Work on a request, with the components of the thread that it runs on. It may change the request.
    using Call = std::function<void(ObjectTree& objects, TagTree& request)>;

    /// Lets the executor run the call, which mustn't be empty, for each request to the slot, and Dispatch the
    /// completion after it. The sender is told if one of them throws. A slot can't be unbound while a call of
    /// it is under way.
    virtual void BindAsync(const const_string& slot, Call call, Handler completion) = 0;

    /// Completes the calls that have ended, up to the limit, and never waits for others. Returns
    /// PollStatus::Stopped if no call was under way.
    exec::PollStatus Dispatch(std::optional<std::uint32_t> limit = std::nullopt) override = 0;
};

/// Makes a switch and connects it to the router.
std::unique_ptr<Switch> CreateSwitch(const ObjectTree& objects, Router& router, const const_string& name);
std::unique_ptr<QueueingSwitch> CreateQueueingSwitch(const ObjectTree& objects, const TagTree& configuration,
                                                     Router& router, const const_string& name);
std::unique_ptr<ActiveSwitch> CreateActiveSwitch(const ObjectTree& objects, const TagTree& configuration,
                                                 Router& router, const const_string& name);

} // namespace orvan::rt::comm
