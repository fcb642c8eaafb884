#include "runtime/model/communication/tcp/gateway.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/communication/refusals.hpp"
#include "runtime/model/communication/tcp/address.hpp"
#include "runtime/model/communication/tcp/dialer.hpp"
#include "runtime/model/communication/tcp/listener.hpp"
#include "runtime/model/diagnostics/logging.hpp"
#include "runtime/model/diagnostics/settings.hpp"

#include <algorithm>
#include <map>

namespace orvan::rt::comm::tcp
{

namespace log = diag::log;

namespace
{

class TcpGatewayImpl final : public TcpGateway, private ConnectionOwner
{
public:
    TcpGatewayImpl(const ObjectTree& objects, const TagTree& configuration, Router& router,
                   const const_string& name)
        : objects_(objects),
          router_(router),
          name_(const_string::Copy(name)),
          logger_(Fetch<log::LoggingController>(objects).CreateLimitedLoggerFor(
              this, "Runtime.Communication.Tcp.Gateway", log::Severity::Info))
    {
        ConnectionOwner& owner = *this;
        for (const auto& [tag, peer] : FindOr(configuration, "Peers"))
            dialers_.push_back(std::make_shared<Dialer>(objects, owner, peer));
        const TagTree& connectionSettings = FindOr(configuration, "Connection");
        if (const TagTree* const settings = Find(configuration, "Acceptor"))
            listener_ = std::make_shared<Listener>(objects, owner, *settings, connectionSettings);
        else
            log::Ignore(configuration, {"Connection"});
        if (dialers_.empty() && !listener_)
            log::Write(
                logger_, log::Severity::Warning,
                "Gateway neither listens nor dials, as there is no \"Acceptor\" and nobody in \"Peers\".");
        router.Connect(routerConnections_, name_, *this);

        // From here on nothing fails, so that no work under way is left without its gateway.
        for (const auto& dialer : dialers_)
            dialer->Start();
        if (listener_)
            listener_->Start();
    }

    ~TcpGatewayImpl() override
    {
        log::Write(logger_, log::Severity::Info, "Destroying TcpGateway.");
        LogIfAny("Resolutions are in progress (ResolutionsNum={}).", Count(Dialer::Activity::Resolving));
        LogIfAny("Connections are pending (PendingConnectionsNum={}).",
                 Count(Dialer::Activity::Connecting) + (listener_ && listener_->IsAccepting() ? 1 : 0));
        LogIfAny("Connections are opened (OpenedConnectionsNum={}).", links_.size());
        if (listener_)
            listener_->Stop();
        for (const auto& dialer : dialers_)
            dialer->Stop();
        while (!links_.empty())
        {
            Link& link = links_.begin()->second;
            link.waiting.clear();
            link.connection->Shutdown();
        }
    }

    Router& Peer() const override { return router_; }

    const const_string& Name() const override { return name_; }

    PeerSignal& PeerConnected() override { return *peerConnected_; }

    PeerSignal& PeerDisconnected() override { return *peerDisconnected_; }

    PeerSignal& PeerGivenUp() override { return *peerGivenUp_; }

    void Post(TagTree message, const const_string& name) override
    {
        // Two peers with one address are one receiver.
        std::vector<SocketAddress> receivers;
        for (const auto& [address, link] : links_)
        {
            if (link.connection->Name() == name && (receivers.empty() || receivers.back() != address))
                receivers.push_back(address);
        }
        for (const SocketAddress& receiver : receivers)
        {
            const bool isLast = &receiver == &receivers.back();
            Route(isLast ? std::move(message) : TagTree(message), EndpointToAddress(receiver));
        }
    }

    bool IsConnected(const const_string& name) const override
    {
        const auto isConnected = [&](const auto& entry)
        { return entry.second.connection->Name() == name && entry.second.connection->IsOpen(); };
        return std::ranges::any_of(links_, isConnected);
    }

    bool MayConnect(const const_string& name) const override
    {
        const auto mayConnect = [&](const auto& dialer)
        { return dialer->Name() == name && !dialer->HasGivenUp(); };
        return (listener_ && listener_->Name() == name) || std::ranges::any_of(dialers_, mayConnect);
    }

    void Receive(TagTree message) override
    {
        // Any peer can send one that leads no further.
        if (Find(message, Tag("RemoteEndpoint") / "Relay"))
            Relay::Receive(std::move(message));
        else
            Traverse(std::move(message), {});
    }

    void Traverse(TagTree message, TagTree routing) override
    {
        try
        {
            Link& link = FindLink(routing);
            if (link.connection->HasOpened())
                return Send(*link.connection, message, routing);
            if (IsToClose(routing) && DiscardsQueue(message))
                link.waiting.clear();
            link.waiting.push_back({std::move(message), std::move(routing)});
        }
        catch (...)
        {
            ReportFailure(message, routing);
        }
    }

private:
    static constexpr const char* kHops = "Hops";

    struct Parcel
    {
        TagTree message;
        TagTree routing;
    };

    /// A connection, and what is to be sent over it once its format is known.
    struct Link
    {
        std::shared_ptr<Connection> connection;
        std::vector<Parcel> waiting;
    };

    /// By the address of the other side.
    using Links = std::multimap<SocketAddress, Link>;

    std::size_t Count(Dialer::Activity activity) const
    {
        return std::ranges::count(dialers_, activity,
                                  [](const auto& dialer) { return dialer->GetActivity(); });
    }

    void LogIfAny(const const_string& record, std::size_t count) const
    {
        if (count > 0)
            log::Write(logger_, log::Severity::Info, record, count);
    }

    void Added(const std::shared_ptr<Connection>& connection) override
    {
        links_.insert({connection->RemoteAddress(), {connection, {}}});
    }

    void Announced(const Connection& connection) override
    {
        log::Write(logger_, log::Severity::Info, "Connection {} (LocalEndpoint={},RemoteEndpoint={}).",
                   connection.GetRole() == Role::Client ? "established" : "accepted",
                   DescribeEndpoint(connection.LocalAddress()), DescribeEndpoint(connection.RemoteAddress()));
    }

    void Opened(Connection& connection) override
    {
        lastFailure_.clear();
        TakeUpWaiting(FindLink(connection)->second.waiting);
        Notify(peerConnected_, connection.Name());
    }

    void Received(Connection& connection, std::string_view document, bool isTooLarge) override
    {
        try
        {
            if (isTooLarge)
                ORVAN_RAISE(diag::SerializationError, "message is too large");
            PassOn(connection, Fetch<DocSerializer>(objects_).Load(document, connection.Format(),
                                                                   connection.DocumentLimit()));
        }
        catch (...)
        {
            ReportDrop(connection, document);
            throw;
        }
    }

    void PassOn(const Connection& connection, TagTree message)
    {
        TagTree routing = EndpointToAddress(connection.RemoteAddress());
        if (CountHop(message, routing))
            Forward(std::move(message), std::move(routing));
    }

    /// Lets both ends of a message that goes no further know the exception being handled: the sender may wait
    /// for a reply, and the receiver for the message, if it is one. Who they are is told at its beginning.
    void ReportDrop(Connection& connection, std::string_view document)
    {
        const TagTree beginning = Fetch<DocSerializer>(objects_).LoadBeginning(document, connection.Format());
        TagTree envelope;
        for (const char* const part : {"LocalEndpoint", "RemoteEndpoint", "Token"})
        {
            const auto* const found = beginning.FindUnique(part);
            // The last part may be incomplete.
            if (found && found != &beginning.at(beginning.Size() - 1))
                envelope.Append(part, found->tree);
        }
        if (!Find(envelope, "LocalEndpoint") || !Find(envelope, "RemoteEndpoint"))
            return;
        // No two errors answer each other.
        if (!HasException(beginning) && connection.IsOpen())
        {
            TagTree answer = envelope;
            std::swap(Resolve(answer, "LocalEndpoint"), Resolve(answer, "RemoteEndpoint"));
            SendException(connection, answer);
        }
        PassOn(connection, SetException(std::move(envelope)));
    }

    /// Tells whether a message may go on.
    ///
    /// Any peer can have the replies to its message forwarded to a third one that answers them, and so set
    /// two processes answering each other for ever. So these replies are counted, and only these. The count
    /// travels in their sender's address, the only part that comes back whole from every kind of peer.
    bool CountHop(const TagTree& message, TagTree& routing)
    {
        constexpr std::uint32_t kMostHops = 16;
        const auto hops = FetchOptional<std::uint32_t>(message, Tag("RemoteEndpoint") / kHops);
        if (!hops && !Find(message, Tag("LocalEndpoint") / "Forward"))
            return true;
        if (hops >= kMostHops)
        {
            log::Write(logger_, log::Severity::Warning,
                       "Message dropped, as processes answer each other's replies (RemoteEndpoint={}).",
                       FetchOr<const_string>(message, "RemoteEndpoint", ""));
            return false;
        }
        MergeAssign(routing, kHops, hops.value_or(0) + 1);
        return true;
    }

    void Ended(Connection& connection) override
    {
        const auto link = FindLink(connection);
        if (link == links_.end())
            return;
        std::vector<Parcel> waiting = std::move(link->second.waiting);
        links_.erase(link);
        TakeUpWaiting(waiting);
        if (connection.HasOpened())
            Notify(peerDisconnected_, connection.Name());
    }

    void GivenUp(const const_string& name) override { Notify(peerGivenUp_, name); }

    /// Delivers what has waited for a connection to open, or tells the senders if it has ended instead.
    void TakeUpWaiting(std::vector<Parcel>& waiting)
    {
        for (Parcel& parcel : std::exchange(waiting, {}))
            Traverse(std::move(parcel.message), std::move(parcel.routing));
    }

    /// The gateway may be gone afterwards.
    static void Notify(std::shared_ptr<PeerSignal> signal, const const_string& name) { (*signal)(name); }

    Links::iterator FindLink(const Connection& connection)
    {
        const auto [begin, end] = links_.equal_range(connection.RemoteAddress());
        const auto link = std::find_if(
            begin, end, [&](const auto& entry) { return entry.second.connection.get() == &connection; });
        return link == end ? links_.end() : link;
    }

    Link& FindLink(const TagTree& routing)
    {
        const SocketAddress address = AddressToEndpoint(routing);
        const auto link = links_.lower_bound(address); // the oldest of several
        if (link == links_.end() || link->first != address)
            ORVAN_RAISE(bits::ttree::PayloadError, "invalid tcp endpoint",
                        diag::MakeNameInfo(DescribeEndpoint(address)));
        return link->second;
    }

    static bool IsToClose(const TagTree& routing)
    {
        const TagTree* const slot = Find(routing, "Slot");
        if (slot && Text(*slot) != "Close")
            ORVAN_RAISE(bits::ttree::PayloadError, "invalid tcp gateway slot");
        return slot;
    }

    /// What the slot "Close" is to do with messages that haven't gone out.
    static bool DiscardsQueue(const TagTree& message)
    {
        return FetchOr(message, Tag("Content") / "DiscardOutboundQueue", true);
    }

    /// Uses the message up unless it fails.
    void Send(Connection& connection, TagTree& message, const TagTree& routing)
    {
        if (IsToClose(routing))
            return connection.Close(DiscardsQueue(message));
        if (const TagTree* const hops = Find(routing, kHops))
            Merge(message, Tag("LocalEndpoint") / kHops, *hops, Combiner::ReplaceRoot);
        std::string bytes;
        try
        {
            bytes = std::move(Fetch<DocSerializer>(objects_).Save(message, connection.Format()));
        }
        catch (const diag::SerializationError&)
        {
            SendException(connection, message);
            throw;
        }
        // Large contents aren't held longer than they have to be.
        if (TagTree* const content = Find(message, "Content"))
            *content = {};
        connection.Transmit(std::move(bytes));
    }

    /// Lets the receiver of a message that can't be written know the exception being handled, as it may wait
    /// for the message.
    void SendException(Connection& connection, const TagTree& message)
    {
        TagTree envelope;
        for (const auto& [tag, part] : message)
        {
            if (tag != "Content" && tag != "Exception")
                envelope.Append(tag, part);
        }
        envelope = SetException(std::move(envelope));
        try
        {
            connection.Transmit(
                std::move(Fetch<DocSerializer>(objects_).Save(envelope, connection.Format())));
        }
        catch (const diag::SerializationError&)
        {
            // It is the envelope that can't be written. The sender is told.
        }
    }

    /// Tells the sender of a message about the exception being handled. An error that can't be delivered is
    /// not answered, so that no two errors answer each other.
    void ReportFailure(const TagTree& message, const TagTree& routing)
    {
        std::string record = bits::str::CoerceFmt("Delivery failed (TcpAddress={},TcpPort={}).",
                                                  FetchOr<std::string>(routing, "TcpAddress", "[unknown]"),
                                                  FetchOr<std::string>(routing, "TcpPort", "unknown"));
        // Many messages may be on their way to a process that has ended.
        log::Write(logger_, record == lastFailure_ ? log::Severity::Debug : log::Severity::Warning, "{}",
                   record);
        lastFailure_ = std::move(record);
        if (HasException(message))
            return;
        router_.Reply(SetException(Bond::CreateResponse(message)));
        refusals_.Tell(logger_, message);
    }

    const ObjectTree& objects_;
    Router& router_;
    const const_string name_;
    const std::unique_ptr<log::Logger> logger_;
    const std::shared_ptr<PeerSignal> peerConnected_ = std::make_shared<PeerSignal>();
    const std::shared_ptr<PeerSignal> peerDisconnected_ = std::make_shared<PeerSignal>();
    const std::shared_ptr<PeerSignal> peerGivenUp_ = std::make_shared<PeerSignal>();

    std::vector<std::shared_ptr<Dialer>> dialers_;
    std::shared_ptr<Listener> listener_;
    Links links_;
    Refusals refusals_;
    std::string lastFailure_; ///< to deliver, since a connection was opened
    ConnectionManager routerConnections_;
};

} // namespace

std::unique_ptr<TcpGateway> CreateTcpGateway(const ObjectTree& objects, const TagTree& configuration,
                                             Router& router, const const_string& name)
{
    return std::make_unique<TcpGatewayImpl>(objects, configuration, router, name);
}

} // namespace orvan::rt::comm::tcp
