#include "runtime/model/communication/router.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/communication/message_log.hpp"
#include "runtime/model/communication/parcel_queue.hpp"
#include "runtime/model/communication/reply_scope.hpp"
#include "runtime/model/communication/router_service.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/logging.hpp"

#include <boost/container/small_vector.hpp>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <unordered_map>

namespace orvan::rt::comm
{

namespace log = diag::log;

class RouterImpl;

/// Shared by the router, the manager and the deliveries under way.
class Connection
{
public:
    Connection(const const_string& connectionName, Endpoint& receiver, RouterImpl& owner)
        : name(const_string::Copy(connectionName)), endpoint(receiver), router(&owner)
    {
    }

    const const_string name;
    Endpoint& endpoint;
    /// Null once the connection is closed. The endpoint may then be gone.
    RouterImpl* router;
};

class RouterImpl : public Router
{
public:
    RouterImpl(const ObjectTree& objects, const TagTree& configuration)
        : objects_(objects),
          logger_(Fetch<log::LoggingController>(objects).CreateLoggerFor(this, kCategory)),
          sendLogger_(Fetch<log::LoggingController>(objects).CreateLockedLoggerFor(this, kCategory)),
          queue_(FindOr(configuration, "Scheduling"))
    {
        log::Write(logger_, log::Severity::Info, "Constructing Router.");
        if (const TagTree* const settings = Find(configuration, "Logging"))
            messageLog_.emplace(*settings);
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
        for (const auto& [name, connections] : connections_)
        {
            for (const auto& connection : connections)
                connection->router = nullptr;
        }
    }

    void Connect(ConnectionManager& manager, const const_string& name, Endpoint& endpoint) override
    {
        manager.connections_.reserve(manager.connections_.size() + 1);
        manager.connections_.push_back(MakeConnection(name, endpoint));
    }

    void Connect(const const_string& name, Endpoint& endpoint) override { MakeConnection(name, endpoint); }

    void Disconnect(const std::shared_ptr<Connection>& connection)
    {
        const auto found = connections_.find(connection->name);
        std::erase(found->second, connection);
        if (found->second.empty())
            connections_.erase(found);
        connection->router = nullptr;
        log::Write(logger_, log::Severity::Info, "Connection closed (Endpoint={}).", connection->name);
    }

    void Send(TagTree message) override { Send(std::move(message), ReplyScope::kFirst); }

    void Reply(TagTree reply) override
    {
        if (ReplyScope::Remaining() > 0)
            return Send(std::move(reply), ReplyScope::Remaining() - 1);
        log::Write(sendLogger_, log::Severity::Warning,
                   "Reply dropped, as endpoints answer each other's replies (RemoteEndpoint={}).",
                   FetchOr<const_string>(reply, "RemoteEndpoint", ""));
    }

    exec::PollStatus Dispatch(std::optional<std::uint32_t> limit) override
    {
        const std::weak_ptr<void> alive = alive_;
        for (std::uint32_t count = 0; count != limit; ++count)
        {
            if (isTerminating_)
            {
                CollectMail();
                queue_.Clear();
                return exec::PollStatus::Stopped;
            }
            if (size_ == 0)
                return exec::PollStatus::Idle;
            CollectMail();
            std::uint32_t aged = 0;
            Parcel parcel = queue_.Pop(aged);
            --size_;
            if (aged > 0)
                log::Write(logger_, log::Severity::Debug, "Messages aged (AgedNum={}).", aged);

            Process(parcel);
            if (alive.expired())
                return exec::PollStatus::Stopped;
        }
        return exec::PollStatus::MoreWork;
    }

    void Cancel(const const_string& token) override
    {
        if (token.empty())
            ORVAN_RAISE(diag::ArgumentError, "invalid cancellation token");
        CollectMail();
        const std::size_t cancelled = queue_.Cancel(token);
        size_ -= cancelled;
        log::Write(logger_, log::Severity::Debug, "Messages cancelled (ErasedNum={}).", cancelled);
    }

    TagTree Status() const override
    {
        TagTree status;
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

    using Connections = std::vector<std::shared_ptr<Connection>>;
    using Receivers = boost::container::small_vector<std::shared_ptr<Connection>, 4>;

    std::shared_ptr<Connection> MakeConnection(const const_string& name, Endpoint& endpoint)
    {
        if (name.empty())
            ORVAN_RAISE(diag::ValueError, "invalid endpoint name", diag::MakeNameInfo(name));
        auto connection = std::make_shared<Connection>(name, endpoint, *this);
        connections_[connection->name].push_back(connection);
        longestName_ = std::max(longestName_, name.size());
        log::Write(logger_, log::Severity::Info, "Connection established (Endpoint={}).", name);
        return connection;
    }

    void Send(TagTree message, std::uint32_t repliesRemaining)
    {
        if (isTerminating_)
            ORVAN_RAISE(diag::LogicError, "router is terminating");
        Parcel parcel(std::move(message), repliesRemaining);
        log::Write(sendLogger_, log::Severity::Debug,
                   "Message enqueued (LocalEndpoint={}, RemoteEndpoint={}).", parcel.localEndpoint,
                   parcel.remoteEndpoint);
        const std::lock_guard lock(mutex_);
        mail_.push_back(std::move(parcel));
        ++size_;
    }

    void CollectMail()
    {
        if (size_ == queue_.Size())
            return;
        {
            const std::lock_guard lock(mutex_);
            collected_.swap(mail_);
        }
        for (Parcel& parcel : collected_)
            queue_.Push(std::move(parcel));
        collected_.clear();
    }

    void Process(Parcel& parcel)
    {
        const bool isExpired =
            parcel.deadline != Parcel::Clock::time_point::max() && parcel.deadline <= Parcel::Clock::now();
        WriteToLog(parcel, isExpired);
        if (isExpired)
        {
            log::Write(logger_, log::Severity::Debug, "Message expired (LocalEndpoint={}).",
                       parcel.localEndpoint);
            return;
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
            log::LogCurrentException(logger_);
        }
    }

    /// All that are connected under the name or under one that it begins with, up to a dot.
    Receivers FindReceivers(std::string_view name) const
    {
        Receivers receivers;
        for (;;)
        {
            // A stranger's name may have a million dots.
            if (name.size() <= longestName_)
            {
                const auto found = connections_.find(name);
                if (found != connections_.end())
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
        const std::uint32_t receiverNumber = receivers.size();
        const ReplyScope scope((parcel.repliesRemaining + receiverNumber - 1) / receiverNumber);
        for (const auto& connection : receivers)
        {
            if (!connection->router)
                continue;
            log::Write(logger_, log::Severity::Debug, "Dispatching Message (Connection={}).",
                       connection->name);
            const bool isLast = connection == receivers.back();
            connection->endpoint.Deliver(isLast ? std::move(parcel.message) : TagTree(parcel.message), *this,
                                         connection->name);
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
        TagTree reply = MakeResponse(parcel.message, name_);
        try
        {
            ORVAN_RAISE(bits::ttree::PayloadError, "invalid endpoint",
                        diag::MakeNameInfo(parcel.remoteEndpoint));
        }
        catch (const bits::ttree::PayloadError&)
        {
            reply = SetException(std::move(reply));
        }
        const ReplyScope scope(parcel.repliesRemaining);
        Reply(std::move(reply));
        log::Write(logger_, log::Severity::Debug, "Message has no receivers (RemoteEndpoint={}).",
                   parcel.remoteEndpoint);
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
    std::vector<Parcel> collected_;
    const_string name_ = "System.Router";
    std::unordered_map<const_string, Connections, std::hash<const_string>, std::equal_to<>> connections_;
    std::size_t longestName_ = 0;
    std::optional<MessageLog> messageLog_;
    std::optional<RouterService> service_;
    /// Expires with the router, which a handler may destroy while it dispatches.
    const std::shared_ptr<void> alive_ = std::make_shared<char>();
};

void ConnectionManager::DisconnectAll()
{
    while (!connections_.empty())
    {
        const std::shared_ptr<Connection> connection = std::move(connections_.back());
        connections_.pop_back();
        if (connection->router)
            connection->router->Disconnect(connection);
    }
}

std::unique_ptr<Router> CreateRouter(const ObjectTree& objects, const TagTree& configuration)
{
    return std::make_unique<RouterImpl>(objects, configuration);
}

} // namespace orvan::rt::comm
