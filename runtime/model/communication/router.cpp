/*
 * Queues messages and hands them to the endpoints connected under their remote name. Send puts a
 * parcel into the mail under a lock; Dispatch, on one thread, moves the mail into the priority
 * queue and takes out one parcel at a time, to deliver it, give it up as expired or refuse it with
 * an error. Replies take the same way, with a budget that shrinks at each step. Endpoints are
 * called without the lock and may disconnect others or even destroy the router, so code that runs
 * after such a call first asks a watch or a registration.
 */
#include "runtime/model/communication/router.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/communication/endpoint.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/communication/lifetime.hpp"
#include "runtime/model/communication/message_log.hpp"
#include "runtime/model/communication/parcel_queue.hpp"
#include "runtime/model/communication/refusals.hpp"
#include "runtime/model/communication/router_service.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/logging.hpp"

#include <boost/container/small_vector.hpp>

#include <algorithm>
#include <atomic>
#include <bit>
#include <cassert>
#include <mutex>
#include <ranges>
#include <unordered_map>

namespace orvan::rt::comm
{

namespace log = diag::log;

class RouterImpl;

/// An endpoint under a name. Shared by the router, the manager and the deliveries under way.
class Registration
{
public:
    Registration(const const_string& connectionName, Endpoint& receiver, RouterImpl& owner)
        : name(const_string::Copy(connectionName)), endpoint(receiver), router(&owner)
    {
    }

    const const_string name;
    Endpoint& endpoint;
    /// Null once the endpoint is disconnected. It may then be gone.
    RouterImpl* router;
};

class RouterImpl : public RouterInternals
{
public:
    // Members are initialised in the order of their declaration, so `logger_` exists when `queue_`
    // is given it.
    RouterImpl(const ObjectTree& objects, const TagTree& configuration)
        : objects_(objects),
          logger_(Fetch<log::LoggingController>(objects).CreateLimitedLoggerFor(this, kCategory)),
          sendLogger_(Fetch<log::LoggingController>(objects).CreateLockedLoggerFor(this, kCategory)),
          queue_(FindOr(configuration, "Scheduling"), logger_)
    {
        log::Write(logger_, log::Severity::Info, "Constructing Router.");
        if (const TagTree* const settings = Find(configuration, "Logging"))
            messageLog_.emplace(*settings, logger_);
        if (const TagTree* const service = Find(configuration, "Service"))
        {
            name_ = Fetch<const_string>(*service);
            service_.emplace(objects, *this, name_);
        }
    }

    ~RouterImpl() override
    {
        log::Write(logger_, log::Severity::Info, "Destroying Router.");
        service_.reset();
        // Managers and a delivery under way may still hold these registrations. The null keeps
        // DisconnectAll from calling this router, and makes Deliver skip the receivers that
        // remain.
        for (const auto& [name, registrations] : registrations_)
        {
            for (const auto& registration : registrations)
                registration->router = nullptr;
        }
    }

    // Rounding up to a power of two keeps growth geometric: 4 registrations reserve room for 8,
    // and the next three calls need no new memory.
    void Connect(ConnectionManager& manager, const const_string& name, Endpoint& endpoint) override
    {
        // Room is made first, so that nothing fails once the endpoint is registered.
        manager.registrations_.reserve(std::bit_ceil(manager.registrations_.size() + 1));
        manager.registrations_.push_back(MakeRegistration(name, endpoint));
    }

    // Nobody keeps this registration for a later Disconnect, so the endpoint stays connected as
    // long as the router exists and has to live that long.
    void Connect(const const_string& name, Endpoint& endpoint) override { MakeRegistration(name, endpoint); }

    // The registration must still be in the map. DisconnectAll sees to that by asking for its
    // router first.
    void Disconnect(const std::shared_ptr<Registration>& registration)
    {
        const auto found = registrations_.find(registration->name);
        assert(found != registrations_.end());
        // The newest is the first to go, as a rule.
        const auto place = std::ranges::find(found->second | std::views::reverse, registration);
        // The base of a reverse iterator is one past its element, hence the step back.
        found->second.erase(std::prev(place.base()));
        // `longestName_` stays as it is. It may be larger than needed, which costs FindReceivers
        // some lookups but no receiver.
        if (found->second.empty())
            registrations_.erase(found);
        registration->router = nullptr;
        log::Write(logger_, log::Severity::Info, "Connection closed (Endpoint={}).", registration->name);
    }

    void Send(TagTree message) override { Send(std::move(message), kMostReplies); }

    void Reply(TagTree reply) override
    {
        // A parcel with 1 reply left and one receiver allows a reply that has 0 left, and a reply
        // to that one is dropped. Outside a delivery the full budget applies, so a reply starts
        // with 999. As `cause_` has no lock, Reply belongs to the dispatching thread, unlike Send.
        if (cause_.repliesLeft > 0)
            return Send(std::move(reply), cause_.repliesLeft - 1);
        log::Write(logger_, log::Severity::Warning,
                   "Reply dropped, as endpoints answer each other's replies (RemoteEndpoint={}).",
                   FetchOr<const_string>(reply, "RemoteEndpoint", ""));
    }

    bool IsDeliveringReply() const override { return cause_.isReply; }

    exec::PollStatus Dispatch(std::optional<std::uint32_t> limit) override
    {
        const Lifetime::Watch watch(lifetime_);
        // Without a limit the comparison is always true, and the loop runs until it is idle or
        // stopped.
        for (std::uint32_t count = 0; count != limit; ++count)
        {
            if (isTerminating_)
            {
                // The mail is fetched so that it is dropped together with the queue. The senders
                // get no reply.
                CollectMail();
                queue_.Clear();
                return exec::PollStatus::Stopped;
            }
            if (size_ == 0)
                return exec::PollStatus::Idle;
            // `size_` isn't 0 and counts both the mail and the queue, so after this call the queue
            // holds at least one parcel, as Pop demands.
            CollectMail();
            std::uint32_t aged = 0;
            Parcel parcel = queue_.Pop(aged);
            --size_;
            if (aged > 0)
                log::Write(logger_, log::Severity::Debug, "Messages aged (AgedNum={}).", aged);

            // This may destroy the router. The parcel and the watch are locals and survive it, but
            // no member may be touched before the watch has been asked.
            Process(parcel);
            if (watch.IsOver())
                return exec::PollStatus::Stopped;
        }
        return exec::PollStatus::MoreWork;
    }

    void Cancel(const const_string& token) override
    {
        // A parcel without a token has an empty one, so an empty argument would cancel all of
        // those.
        if (token.empty())
            ORVAN_RAISE(diag::ArgumentError, "invalid cancellation token");
        // Parcels still in the mail are to be cancelled too.
        CollectMail();
        const std::vector<Parcel> cancelled = queue_.Cancel(token);
        size_ -= cancelled.size();
        log::Write(logger_, log::Severity::Debug, "Messages cancelled (ErasedNum={}).", cancelled.size());
        for (const Parcel& parcel : cancelled)
            GiveUp(parcel, "message cancelled");
    }

    TagTree Status() const override
    {
        TagTree status;
        // Clearing the queue at shutdown doesn't lower `size_`, so the count means nothing from
        // then on.
        MergeAssign(status, "Size", isTerminating_ ? 0 : size_.load());
        return status;
    }

    void Shutdown() override { isTerminating_ = true; }

    const TagTree& ResolveEndpoint(const TagTree& endpoint) const override
    {
        return service_ && Text(endpoint) == name_ ? service_->ResolveEndpoint(endpoint) : endpoint;
    }

private:
    static constexpr const_string kCategory = "Runtime.Communication.Router";

    /// That a message may lead to, one by way of the other.
    static constexpr std::uint32_t kMostReplies = 1000;

    using Registrations = std::vector<std::shared_ptr<Registration>>;
    using Receivers = boost::container::small_vector<std::shared_ptr<Registration>, 4>;

    /// The message that causes what endpoints do at present.
    struct Cause
    {
        std::uint32_t repliesLeft = kMostReplies;
        bool isReply = false;
    };

    /// Makes a message the cause of what follows, up to the end of the scope.
    class CauseScope
    {
    public:
        /// Receivers share the replies. Those below each other's names could else multiply them.
        CauseScope(RouterImpl& router, const Parcel& parcel, std::uint32_t receiverNumber = 1)
            : watch_(router.lifetime_), router_(router), outer_(router.cause_)
        {
            // The share is rounded up, so that a budget above 0 leaves each receiver at least one
            // reply: 10 replies for 4 receivers give 3 each. The public Send starts with the full
            // number and Reply passes on less, which is how a reply is recognised.
            router.cause_ = {(parcel.repliesLeft + receiverNumber - 1) / receiverNumber,
                             parcel.repliesLeft < kMostReplies};
        }

        CauseScope(const CauseScope&) = delete;

        ~CauseScope()
        {
            // If an endpoint has destroyed the router, there is no `cause_` left to restore.
            if (!watch_.IsOver())
                router_.cause_ = outer_;
        }

    private:
        const Lifetime::Watch watch_;
        RouterImpl& router_;
        const Cause outer_;
    };

    std::shared_ptr<Registration> MakeRegistration(const const_string& name, Endpoint& endpoint)
    {
        if (name.empty())
            ORVAN_RAISE(diag::ValueError, "invalid endpoint name", diag::MakeNameInfo(name));
        auto registration = std::make_shared<Registration>(name, endpoint, *this);
        registrations_[registration->name].push_back(registration);
        longestName_ = std::max(longestName_, name.size());
        log::Write(logger_, log::Severity::Info, "Connection established (Endpoint={}).", name);
        return registration;
    }

    void Send(TagTree message, std::uint32_t repliesLeft)
    {
        if (isTerminating_)
            ORVAN_RAISE(diag::LogicError, "router is terminating");
        // Built before the lock is taken, so that reading the message holds up no other sender,
        // and an ill-formed one raises here, in the sender's call.
        Parcel parcel(std::move(message), repliesLeft);
        log::Write(sendLogger_, log::Severity::Debug,
                   "Message enqueued (LocalEndpoint={}, RemoteEndpoint={}).", parcel.localEndpoint,
                   parcel.remoteEndpoint);
        const std::lock_guard lock(mutex_);
        mail_.push_back(std::move(parcel));
        // Counted while the lock is held. Otherwise Dispatch could take the parcel out and lower
        // the count before it was raised.
        ++size_;
    }

    void CollectMail()
    {
        // Equal numbers mean that there is no mail, which spares the lock. A parcel that comes
        // just afterwards is found by the next call.
        if (size_ == queue_.Size())
            return;
        {
            const std::lock_guard lock(mutex_);
            collected_.swap(mail_);
        }
        for (Parcel& parcel : collected_)
            queue_.Push(std::move(parcel));
        // This must be empty before the next swap, which would else put old parcels back into the
        // mail. The two vectors take turns, so their memory is used again.
        collected_.clear();
    }

    void Process(Parcel& parcel)
    {
        const bool isExpired =
            parcel.deadline != Parcel::Clock::time_point::max() && parcel.deadline <= Parcel::Clock::now();
        // Comes before the delivery, in which the last receiver takes the message out of the
        // parcel.
        WriteToLog(parcel, isExpired);
        if (isExpired)
        {
            log::Write(logger_, log::Severity::Debug, "Message expired (LocalEndpoint={}).",
                       parcel.localEndpoint);
            return GiveUp(parcel, "message expired");
        }
        const Receivers receivers = FindReceivers(parcel.remoteEndpoint);
        if (receivers.empty())
            Refuse(parcel);
        else
            Deliver(parcel, receivers);
    }

    void WriteToLog(const Parcel& parcel, bool isExpired)
    {
        if (!messageLog_)
            return;
        try
        {
            messageLog_->Write(parcel, isExpired, objects_);
        }
        catch (...)
        {
            // The error ends here, so a message that can't be logged is still delivered.
            log::LogCurrentException(logger_);
        }
    }

    /// All that are connected under the name or under one that it begins with, up to a dot.
    Receivers FindReceivers(std::string_view name) const
    {
        // For "a.b.c" this looks up "a.b.c", "a.b" and "a", so the most specific receivers come
        // first, and under one name the oldest connection. The result shares ownership, which
        // keeps a registration alive even if it is disconnected during the delivery.
        Receivers receivers;
        for (;;)
        {
            // A stranger's name may have a million dots.
            if (name.size() <= longestName_)
            {
                const auto found = registrations_.find(name);
                if (found != registrations_.end())
                    receivers.insert(receivers.end(), found->second.begin(), found->second.end());
            }
            const std::size_t dot = name.rfind('.');
            if (dot == std::string_view::npos)
                return receivers;
            name = name.substr(0, dot);
        }
    }

    /// A receiver may disconnect those behind it, or destroy the router and so disconnect all.
    void Deliver(Parcel& parcel, const Receivers& receivers)
    {
        const CauseScope scope(*this, parcel, receivers.size());
        for (const auto& registration : receivers)
        {
            // Null if an earlier receiver has disconnected this one. If the router itself is gone,
            // all are null, and the loop runs out without touching a member.
            if (!registration->router)
                continue;
            log::Write(logger_, log::Severity::Debug, "Dispatching Message (Connection={}).",
                       registration->name);
            // The others get copies; the last one takes the message itself. From then on the
            // parcel's views are not to be read, which is why the receiver is given the
            // registration's name instead.
            const bool isLast = registration == receivers.back();
            registration->endpoint.Deliver(isLast ? std::move(parcel.message) : TagTree(parcel.message),
                                           *this, registration->name);
        }
    }

    /// Tells the sender that nobody receives its message. An error that nobody receives is dropped, so that
    /// no two errors answer each other.
    void Refuse(const Parcel& parcel)
    {
        if (HasException(parcel.message))
        {
            log::Write(logger_, log::Severity::Warning,
                       "Exceptional Message has no receivers (RemoteEndpoint={}).", parcel.remoteEndpoint);
            return;
        }
        try
        {
            // Raised only to be caught below, since ReportException and Tell both work on the
            // exception being handled.
            ORVAN_RAISE(bits::ttree::PayloadError, "invalid endpoint",
                        diag::MakeNameInfo(parcel.remoteEndpoint));
        }
        catch (const bits::ttree::PayloadError&)
        {
            ReportException(parcel);
            refusals_.Tell(logger_, parcel.message);
        }
        log::Write(logger_, log::Severity::Debug, "Message has no receivers (RemoteEndpoint={}).",
                   parcel.remoteEndpoint);
    }

    /// Ends a message that won't be delivered. Only a batch or a chain hears of it, which waits for a reply.
    void GiveUp(const Parcel& parcel, const const_string& reason)
    {
        // Send raises once the router is terminating, so no report is tried then. An error gets no
        // answer here either, as in Refuse.
        if (isTerminating_ || HasException(parcel.message) || !RouterService::AwaitsReply(parcel.message))
            return;
        try
        {
            ORVAN_RAISE(diag::RuntimeError, reason, diag::MakeNameInfo(parcel.remoteEndpoint));
        }
        catch (const diag::RuntimeError&)
        {
            ReportException(parcel);
        }
    }

    /// Tells a message's sender of the exception being handled.
    void ReportException(const Parcel& parcel)
    {
        // The parcel given up becomes the cause, so the report draws on its budget and not on that
        // of the message being delivered, from which Cancel may have been called. With 5 replies
        // left, the report carries 4.
        const CauseScope scope(*this, parcel);
        Reply(SetException(MakeResponse(parcel.message, name_)));
    }

    const ObjectTree& objects_;
    const std::unique_ptr<log::Logger> logger_;
    /// For any thread.
    const std::unique_ptr<log::Logger> sendLogger_;

    // Any thread sends. The lock is held only to add a parcel, or to take all there are.
    std::mutex mutex_;
    std::vector<Parcel> mail_;
    /// The number of parcels in the mail and in the queue.
    std::atomic<std::size_t> size_ = 0;
    std::atomic<bool> isTerminating_ = false;

    // Used by the dispatching thread.
    ParcelQueue queue_;
    // Empty between calls of CollectMail.
    std::vector<Parcel> collected_;
    const_string name_ = "System.Router";
    std::unordered_map<const_string, Registrations, std::hash<const_string>, std::equal_to<>> registrations_;
    std::size_t longestName_ = 0;
    std::optional<MessageLog> messageLog_;
    std::optional<RouterService> service_;
    Cause cause_;
    Refusals refusals_;
    Lifetime lifetime_;
};

void ConnectionManager::DisconnectAll()
{
    while (!registrations_.empty())
    {
        // Taken off the list first and held by this local, because Disconnect drops the router's
        // reference and then still uses the registration.
        const std::shared_ptr<Registration> registration = std::move(registrations_.back());
        registrations_.pop_back();
        if (registration->router)
            registration->router->Disconnect(registration);
    }
}

std::unique_ptr<Router> CreateRouter(const ObjectTree& objects, const TagTree& configuration)
{
    return std::make_unique<RouterImpl>(objects, configuration);
}

} // namespace orvan::rt::comm
