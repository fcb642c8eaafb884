/*
 * Passes messages to the handlers bound to their slots and sends the answers back through the
 * router. SwitchImpl connects itself in its constructor, and its Receive finds the handler, runs
 * it and turns what it throws into an error reply. The queueing switch stores messages until
 * Dispatch gives them to that Receive. The active one receives at once, but lets an executor run
 * the calls bound with BindAsync and completes them in Dispatch. A handler may destroy the switch
 * it runs in, so a Watch on lifetime_ is asked before members are used again.
 */
#include "runtime/model/communication/switch.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/communication/error.hpp"
#include "runtime/model/communication/lifetime.hpp"
#include "runtime/model/communication/refusals.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/logging.hpp"
#include "runtime/model/diagnostics/settings.hpp"
#include "runtime/model/execution/callable_task.hpp"

#include <cassert>
#include <deque>
#include <map>
#include <unordered_map>

namespace orvan::rt::comm
{

namespace log = diag::log;

namespace
{

/// Outlives its slot while it runs. Null for an empty handler.
using SharedHandler = std::shared_ptr<const Handler>;

SharedHandler Share(Handler handler)
{
    return handler ? std::make_shared<const Handler>(std::move(handler)) : nullptr;
}

/// The plain switch, and what the others have in common with it.
template <typename Interface>
class SwitchImpl : public Interface
{
public:
    SwitchImpl(const ObjectTree& objects, Router& router, const const_string& name)
        : router_(router),
          name_(const_string::Copy(name)),
          logger_(Fetch<log::LoggingController>(objects).CreateLimitedLogger("Runtime.Communication.Switch",
                                                                             name_)),
          trap_(Share([](TagTree message) { RefuseMethod(message); })),
          exceptionHandler_(Share([this](TagTree message) { LogException(message); }))
    {
        router.Connect(connections_, name_, *this);
    }

    Router& Peer() const override { return router_; }

    const const_string& Name() const override { return name_; }

    // Exceptions go to their own handler outside the try block, so what it throws leaves Receive
    // unanswered. Once that handler is removed, they go to the slots like other messages.
    void Receive(TagTree message) override
    {
        if (HasException(message) && exceptionHandler_)
        {
            const SharedHandler handler = exceptionHandler_;
            return (*handler)(std::move(message));
        }
        // Must be taken before the message is moved into the handler, as a failure has to be
        // answered afterwards.
        Envelope envelope(message);
        const SharedHandler handler = FindHandler(message);
        // Null only when the trap has been removed, since Bind erases a slot rather than storing
        // an empty handler.
        if (!handler)
            return;
        const Lifetime::Watch watch(lifetime_);
        try
        {
            (*handler)(std::move(message));
        }
        catch (...)
        {
            // The logger and the other members that Refuse needs are gone with the switch, so the
            // error is left to the caller.
            if (watch.IsOver())
                throw;
            Refuse(std::move(envelope), "Exceptional response (Slot={}).");
        }
    }

    // The reply comes from the very address that was asked: a request to slot Echo and channel 5
    // finds both again in the reply's sender. Of the slot only the text is taken, of the channel
    // the whole node.
    TagTree CreateResponse(const TagTree& request) const override
    {
        TagTree reply = MakeResponse(request, name_);
        TagTree& sender = Resolve(reply, "LocalEndpoint");
        const TagTree& receiver = Resolve(request, "RemoteEndpoint");
        if (const TagTree* const slot = Find(receiver, "Slot"))
            Assign(sender.Append("Slot").tree, Text(*slot));
        if (const TagTree* const channel = Find(receiver, "Channel"))
            sender.Append("Channel", *channel);
        return reply;
    }

    // An empty handler unbinds the slot. If nothing was bound there, nothing happens and nothing
    // is logged.
    void Bind(const const_string& slot, Handler handler) override
    {
        const auto found = slots_.find(slot);
        // Keeps the old handler alive until Bind returns, so that it isn't destroyed while the
        // table is changing.
        const SharedHandler former = found == slots_.end() ? nullptr : found->second;
        if (!former && !handler)
            return;
        const char* const change = !former ? "bound" : handler ? "rebound" : "unbound";
        if (handler)
            slots_.insert_or_assign(const_string::Copy(slot), Share(std::move(handler)));
        else
            slots_.erase(found);
        log::Write(logger_, log::Severity::Info, "Slot {} (Slot={}).", change, slot);
    }

    // After an empty handler, messages for unbound slots are dropped in silence.
    void Bind(TrapTag, Handler handler) override { trap_ = Share(std::move(handler)); }

    void Bind(ExceptionTag, Handler handler) override { exceptionHandler_ = Share(std::move(handler)); }

    void Respond(const TagTree& request, std::optional<TagTree> content) override
    {
        // Answering an exception could make two switches send errors to each other for ever.
        if (HasException(request))
            return LogException(request);
        TagTree reply = CreateResponse(request);
        if (content)
            reply.Append("Content", std::move(*content));
        router_.Reply(std::move(reply));
    }

    // To be called while an exception is being handled, since none is passed in. If the request
    // was an exception itself, the error is only logged, as in Respond.
    void Refuse(const TagTree& request) override
    {
        if (HasException(request))
            return log::LogCurrentException(logger_);
        router_.Reply(SetException(CreateResponse(request)));
        refusals_.Tell(logger_, request);
    }

protected:
    /// What is needed of a request to tell its sender of a failure after a handler has taken it.
    struct Envelope
    {
        explicit Envelope(const TagTree& request)
            : sender(Resolve(request, "LocalEndpoint")),
              receiver(Resolve(request, "RemoteEndpoint")),
              isException(HasException(request))
        {
            if (const TagTree* const child = Find(request, "Token"))
                token = *child;
        }

        TagTree sender;
        TagTree receiver;
        std::optional<TagTree> token;
        bool isException;
    };

    void Refuse(Envelope envelope, const const_string& logFormat)
    {
        // Has to be asked here: the request rebuilt below carries no exception, so the other
        // Refuse would answer it.
        if (envelope.isException)
            return log::LogCurrentException(logger_);
        TagTree request;
        DocComposer{request}("LocalEndpoint", std::move(envelope.sender))("RemoteEndpoint",
                                                                          std::move(envelope.receiver));
        if (envelope.token)
            request.Append("Token", std::move(*envelope.token));
        Refuse(request);
        log::Write(logger_, log::Severity::Debug, logFormat, SlotOf(request));
    }

    const std::unique_ptr<log::Logger>& GetLogger() const { return logger_; }

    Lifetime lifetime_;

private:
    static const_string SlotOf(const TagTree& message)
    {
        return FetchOr<const_string>(message, Tag("RemoteEndpoint") / "Slot", "Trap");
    }

    [[noreturn]] static void RefuseMethod(const TagTree& message)
    {
        // Serves as the trap until another is bound. Receive catches this error and sends it back,
        // so a request to an unknown slot gets an answer.
        ORVAN_RAISE(bits::ttree::PayloadError, "invalid method", diag::NameInfo(SlotOf(message)));
    }

    void LogException(const TagTree& message) const
    {
        log::Write(logger_, log::Severity::Warning, "Exception received ({}).", DescribeException(message));
    }

    SharedHandler FindHandler(const TagTree& message) const
    {
        const TagTree* const slot = Find(message, Tag("RemoteEndpoint") / "Slot");
        const auto found = slot ? slots_.find(Text(*slot)) : slots_.end();
        return found == slots_.end() ? trap_ : found->second;
    }

    Router& router_;
    const const_string name_;
    const std::unique_ptr<log::Logger> logger_;
    std::unordered_map<const_string, SharedHandler, std::hash<const_string>, std::equal_to<>> slots_;
    SharedHandler trap_;
    SharedHandler exceptionHandler_;
    Refusals refusals_;
    // Declared last and so destroyed first: the connection closes while the other members still
    // exist.
    ConnectionManager connections_;
};

// Settings of the queueing and the active switch.

void CheckQueueSize(std::size_t size, std::optional<std::uint32_t> limit)
{
    // With a limit of 100, a size of 99 leaves room for one more and 100 raises the error. Callers
    // have to ask before they add.
    if (limit && size >= *limit)
        ORVAN_RAISE(QueueingError, "queue size limit reached", diag::SizeInfo(size));
}

template <typename Queue>
void BindQueueStatus(Switch& owner, const TagTree& configuration, const Queue& queue)
{
    const TagTree* const service = Find(configuration, "Service");
    if (!service)
        return;
    // A Prefix of "My." gives the slot "My.GetQueueStatus".
    const std::string slot = FetchOr<std::string>(*service, "Prefix", "") + "GetQueueStatus";
    owner.Bind(const_string::Copy(slot),
               [&owner, &queue](const TagTree& request)
               {
                   TagTree status;
                   // In the queueing switch the request itself has already left the queue and
                   // isn't counted. In the active one, calls that have ended count until Dispatch
                   // completes them.
                   MergeAssign(status, "Size", queue.size());
                   owner.Respond(request, std::move(status));
               });
}

class QueueingSwitchImpl : public SwitchImpl<QueueingSwitch>
{
public:
    QueueingSwitchImpl(const ObjectTree& objects, const TagTree& configuration, Router& router,
                       const const_string& name)
        : SwitchImpl(objects, router, name),
          limit_(log::FetchOptional<std::uint32_t>(GetLogger(), configuration, "QueueSizeLimit", "no limit"))
    {
        BindQueueStatus(*this, configuration, messages_);
    }

    ~QueueingSwitchImpl() override
    {
        // What is left is dropped without a reply to its senders.
        if (!messages_.empty())
            log::Write(GetLogger(), log::Severity::Warning, "Inbound Queue is not empty (MessagesNum={}).",
                       messages_.size());
    }

    void Receive(TagTree message) override
    {
        CheckQueueSize(messages_.size(), limit_);
        messages_.push_back(std::move(message));
    }

    exec::PollStatus Dispatch(std::optional<std::uint32_t> limit) override
    {
        const Lifetime::Watch watch(lifetime_);
        // A missing limit is unequal to every count, so the loop then runs until the queue is
        // empty or the switch is gone. With a limit of 2 and two messages it returns MoreWork, and
        // only the next call reports Idle.
        for (std::uint32_t count = 0; count != limit; ++count)
        {
            if (watch.IsOver())
                return exec::PollStatus::Stopped;
            if (messages_.empty())
                return exec::PollStatus::Idle;
            // Removed before it is handled, as the handler may dispatch in turn, and a message
            // that ends in an exception must not be delivered again.
            TagTree message = std::move(messages_.front());
            messages_.pop_front();
            SwitchImpl::Receive(std::move(message));
        }
        return exec::PollStatus::MoreWork;
    }

private:
    const std::optional<std::uint32_t> limit_;
    std::deque<TagTree> messages_;
};

class ActiveSwitchImpl : public SwitchImpl<ActiveSwitch>
{
public:
    ActiveSwitchImpl(const ObjectTree& objects, const TagTree& configuration, Router& router,
                     const const_string& name)
        : SwitchImpl(objects, router, name),
          objects_(objects),
          limit_(log::FetchOptional<std::uint32_t>(GetLogger(), configuration, "QueueSizeLimit", "no limit"))
    {
        BindQueueStatus(*this, configuration, calls_);
    }

    using SwitchImpl::Bind;

    void Bind(const const_string& slot, Handler handler) override
    {
        const auto isOfSlot = [&](const auto& call) { return call.second.binding->slot == slot; };
        // Calls that have ended count too until Dispatch completes them. Rebinding is allowed,
        // since each call holds the binding with which it began.
        if (!handler && std::any_of(calls_.begin(), calls_.end(), isOfSlot))
            ORVAN_RAISE(diag::LogicError, "unable to unbind slot during async call",
                        diag::MakeNameInfo(slot));
        SwitchImpl::Bind(slot, std::move(handler));
    }

    void BindAsync(const const_string& slot, Call call, Handler completion) override
    {
        assert(call);
        const auto binding = std::make_shared<const AsyncBinding>(
            const_string::Copy(slot), std::make_shared<const Call>(std::move(call)), std::move(completion));
        // The executor is looked up once, here, and kept by reference, so it must outlive the
        // slot.
        Bind(slot, [this, &executor = Fetch<exec::Executor>(objects_), binding](TagTree request)
             { Start(executor, binding, std::move(request)); });
    }

    exec::PollStatus Dispatch(std::optional<std::uint32_t> limit) override
    {
        if (limit == 0u)
            return exec::PollStatus::MoreWork;
        // Settled before any call is completed: Stopped means that none was under way at the
        // start.
        const exec::PollStatus status = calls_.empty() ? exec::PollStatus::Stopped : exec::PollStatus::Idle;
        const Lifetime::Watch watch(lifetime_);
        // Completions may start calls and dispatch others, so each one is looked up anew.
        const std::uint64_t end = nextCall_;
        std::uint32_t count = 0;
        for (auto next = calls_.begin(); next != calls_.end() && next->first < end;)
        {
            // Asks without waiting, so a slow call doesn't hold up later ones that are ready.
            if (next->second.outcome.wait_for(std::chrono::seconds(0)) != std::future_status::ready)
            {
                ++next;
                continue;
            }
            // Taken out first, so that a nested Dispatch can't complete it again. The node keeps
            // the call alive even if its completion destroys the switch.
            auto ended = calls_.extract(next);
            Complete(ended.mapped());
            if (watch.IsOver())
                return exec::PollStatus::Stopped;
            if (++count == limit)
                return exec::PollStatus::MoreWork;
            // After call 4 this finds 5, or the next higher one if a nested Dispatch has already
            // taken 5.
            next = calls_.upper_bound(ended.key());
        }
        return status;
    }

private:
    struct AsyncBinding
    {
        const_string slot;
        /// Shared with the tasks that run it.
        std::shared_ptr<const Call> call;
        // May be empty, and a call that succeeds then ends without a reply.
        Handler completion;
    };

    /// A call under way. It doesn't need the switch, nor the slot that it came through.
    struct AsyncCall
    {
        std::shared_ptr<const AsyncBinding> binding;
        /// Shared with the task, which may change it until the outcome is ready.
        std::shared_ptr<TagTree> request;
        // Kept apart from the request, which the task may change and the completion takes over.
        Envelope envelope;
        std::future<void> outcome;
    };

    void Start(exec::Executor& executor, std::shared_ptr<const AsyncBinding> binding, TagTree message)
    {
        // Comes before Submit, so a call over the limit doesn't run. Receive makes an error reply
        // of the exception.
        CheckQueueSize(calls_.size(), limit_);
        Envelope envelope(message);
        const auto request = std::make_shared<TagTree>(std::move(message));
        auto task = std::make_unique<exec::CallableExecutionTask>(
            [call = binding->call, request](ObjectTree& objects) { (*call)(objects, *request); });
        std::future<void> outcome = task->GetFuture();

        const Lifetime::Watch watch(lifetime_);
        executor.Submit(std::move(task));
        // If the switch was destroyed during Submit, there is no table left to hold the call.
        if (!watch.IsOver())
            calls_.emplace(nextCall_++,
                           AsyncCall{std::move(binding), request, std::move(envelope), std::move(outcome)});
    }

    void Complete(AsyncCall& call)
    {
        const Lifetime::Watch watch(lifetime_);
        try
        {
            // Throws again what the task threw. It must come before the request is used, since the
            // task may change that until it has ended.
            call.outcome.get();
            if (call.binding->completion)
                call.binding->completion(std::move(*call.request));
        }
        catch (...)
        {
            if (watch.IsOver())
                throw;
            Refuse(std::move(call.envelope), "Exceptional async response (Slot={}).");
        }
    }

    const ObjectTree& objects_;
    const std::optional<std::uint32_t> limit_;
    /// In the order in which they began.
    std::map<std::uint64_t, AsyncCall> calls_;
    // Numbers aren't reused, so Dispatch can tell by them which calls are new.
    std::uint64_t nextCall_ = 0;
};

} // namespace

std::unique_ptr<Switch> CreateSwitch(const ObjectTree& objects, Router& router, const const_string& name)
{
    return std::make_unique<SwitchImpl<Switch>>(objects, router, name);
}

// Handlers for slots run only when the owner calls Dispatch, as receiving just fills the queue.
std::unique_ptr<QueueingSwitch> CreateQueueingSwitch(const ObjectTree& objects, const TagTree& configuration,
                                                     Router& router, const const_string& name)
{
    return std::make_unique<QueueingSwitchImpl>(objects, configuration, router, name);
}

// Slots bound with Bind run as soon as a message is received. Those of BindAsync need Dispatch as
// well, without which their completions don't run and their errors aren't answered.
std::unique_ptr<ActiveSwitch> CreateActiveSwitch(const ObjectTree& objects, const TagTree& configuration,
                                                 Router& router, const const_string& name)
{
    return std::make_unique<ActiveSwitchImpl>(objects, configuration, router, name);
}

} // namespace orvan::rt::comm
