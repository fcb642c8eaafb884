#pragma once

#include "runtime/bits/network/websocket/handshake.hpp"
#include "runtime/model/communication/tcp/address.hpp"
#include "runtime/model/communication/tcp/connection_settings.hpp"
#include "runtime/model/communication/tcp/outbound_queue.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/data/serializer.hpp"
#include "runtime/model/diagnostics/logger.hpp"

#include <boost/asio/awaitable.hpp>
#include <boost/asio/steady_timer.hpp>

#include <array>
#include <memory>
#include <optional>
#include <random>
#include <set>
#include <span>
#include <string>
#include <string_view>

namespace orvan::rt::exec
{

class Proactor;

} // namespace orvan::rt::exec

namespace orvan::rt::comm::tcp
{

class Connection;

/// What a connection reports to. Any report may end the connection and destroy the owner.
class ConnectionOwner
{
public:
    /// The connection exists, and its handshake begins.
    virtual void Added(const std::shared_ptr<Connection>& connection) = 0;
    /// The log is to be told of a connection: of a dialled one when the handshake has succeeded. Not of one
    /// that is an attempt of many, unless it lasts.
    virtual void Announced(const Connection& connection) = 0;
    /// Documents can be sent from now on.
    virtual void Opened(Connection& connection) = 0;
    /// What this throws is the document's fault, and the connection goes on without it. Of one that is too
    /// large, only the beginning is there.
    virtual void Received(Connection& connection, std::string_view document, bool isTooLarge) = 0;
    /// The last report.
    virtual void Ended(Connection& connection) = 0;
    /// There will be no further connection to a peer that was dialled.
    virtual void GivenUp(const const_string& name) = 0;

protected:
    ~ConnectionOwner() = default;
};

/// The side that a connection plays in the handshake.
enum class Role
{
    Client,
    Server,
};

/// What the log knows of a peer. All of it is news again after a connection that has lasted, so that each
/// reason of an outage is one warning, however often the peer is dialled or comes.
struct Told
{
    bool connection = false;
    std::set<std::string> failures;

    /// Whether the log doesn't know of a failure yet. From now on it does.
    bool IsNews(const std::string& failure);
};

/// A TCP connection from the handshake on: it carries documents as frames until either side ends it.
///
/// Whatever fails is logged and ends the connection; nothing of it is thrown.
class Connection : public std::enable_shared_from_this<Connection>
{
public:
    using Socket = boost::asio::ip::tcp::socket;

    Connection(const ObjectTree& objects, ConnectionOwner& owner,
               std::shared_ptr<const ConnectionSettings> settings, Role role, Socket socket,
               const SocketAddress& remoteAddress, std::shared_ptr<Told> told);

    /// Does everything from the handshake to the end.
    boost::asio::awaitable<void> Run();

    const const_string& Name() const { return settings_->name; }

    /// Known also when the socket can't tell it any more.
    const SocketAddress& RemoteAddress() const { return remoteAddress_; }

    SocketAddress LocalAddress() const;

    Role GetRole() const { return role_; }

    /// Whether the handshake has succeeded, be it long ago.
    bool HasOpened() const { return hasOpened_; }

    /// Whether documents can be sent.
    bool IsOpen() const { return hasOpened_ && !hasSentClose_; }

    /// Why it has ended, in a few words. Empty if both sides have said goodbye.
    const std::string& Failure() const { return failure_; }

    /// The format of the documents, as the handshake has agreed on it.
    DocFormat Format() const { return format_; }

    /// The most that a received document may take in memory.
    std::size_t DocumentLimit() const { return settings_->DocumentLimit(); }

    /// Queues a document for an opened connection. Raises LogicError "connection is already closed" after
    /// Close, and QueueingError while too much waits for the other side. One that reads nothing of it for
    /// long loses the connection.
    void Transmit(std::string document);

    /// Says goodbye to the other side, behind the queued documents or in place of them. The connection ends
    /// when the other side has answered, or has had the time for it.
    void Close(bool discardsQueue);

    /// Ends the connection at once. Does nothing for one that has ended.
    void Shutdown();

private:
    using Frame = bits::net::websocket::Frame;
    using Opcode = bits::net::websocket::Opcode;
    using OutboundFrame = bits::net::websocket::OutboundFrame;
    using ReceiveBuffer = bits::net::websocket::ReceiveBuffer;

    using UpgradeRequest = bits::net::websocket::UpgradeRequest;

    boost::asio::awaitable<void> EndAfterFailure(boost::asio::awaitable<void> work);
    boost::asio::awaitable<void> Live();
    boost::asio::awaitable<ReceiveBuffer> ShakeHandsAsClient();
    boost::asio::awaitable<ReceiveBuffer> ShakeHandsAsServer();
    boost::asio::awaitable<void> ReceiveFrames();
    boost::asio::awaitable<void> WaitForReader();
    boost::asio::awaitable<void> SendFrames(OutboundFrame frame, std::size_t sentSize);
    boost::asio::awaitable<void> WatchProgress();

    boost::asio::awaitable<std::size_t> Read(const char* operation, std::span<char> target);
    boost::asio::awaitable<void> Write(const char* operation,
                                       std::array<boost::asio::const_buffer, 2> buffers);
    void Report(ConnectionOwner& owner, void (ConnectionOwner::*event)(Connection&));
    void Judge(const char* operation, const boost::system::error_code& error);

    bool NoteFailure(std::string reason);
    template <typename... Arguments>
    void Fail(diag::log::Severity severity, const const_string& format, const Arguments&... arguments);

    bool IsWelcome(const UpgradeRequest& request);
    void Consume(const Frame& frame);
    void Receive(const Frame& frame);
    void Drop(const std::string& reason);
    void Enqueue(Opcode opcode, std::string payload);

    std::size_t GetUnsentSize() const { return sendingSize_ + outbound_.GetSize(); }

    bool IsBehind() const;
    void Watch();

    void Await(std::chrono::nanoseconds delay, void (Connection::*action)());
    void GiveUpHandshake();
    void GiveUpGoodbye();
    void MarkAsOpen();
    void MarkAsLasting();
    void Announce();

    ConnectionOwner* owner_; ///< null once the connection has ended
    const std::shared_ptr<const ConnectionSettings> settings_;
    const std::shared_ptr<Told> told_;
    const Role role_;
    const SocketAddress remoteAddress_;
    const std::unique_ptr<diag::log::Logger> logger_;

    exec::Proactor& proactor_;
    Socket socket_;
    boost::asio::steady_timer timer_;
    std::mt19937 maskingKeys_{std::random_device()()};
    std::optional<bits::net::websocket::Packetizer> packetizer_;
    DocFormat format_ = DocFormat::Binary;
    bool hasSubprotocol_ = false;
    std::uint64_t receivedNumber_ = 0; ///< of messages, with the dropped ones
    std::uint64_t droppedNumber_ = 0;
    std::string failure_;

    OutboundQueue outbound_;          ///< behind the one that is being sent
    std::size_t sendingSize_ = 0;     ///< of that one
    std::size_t readWhileBehind_ = 0; ///< while too much is unsent
    boost::asio::steady_timer progressTimer_;
    int pausesWithoutProgress_ = 0;
    bool isWatched_ = false;
    bool isSending_ = false;
    bool hasOpened_ = false;
    bool isAnnounced_ = false;
    bool hasSentClose_ = false;
    bool hasReceivedClose_ = false;
};

} // namespace orvan::rt::comm::tcp
