#pragma once

#include "runtime/model/communication/tcp/connection.hpp"

#include <map>

namespace orvan::rt::comm::tcp
{

/// Accepts connections for as long as there are fewer than "ConnectionsLimit". Failures don't end that.
class Listener : public std::enable_shared_from_this<Listener>
{
public:
    /// Listens at once. Raises boost::system::system_error if it can't.
    Listener(const ObjectTree& objects, ConnectionOwner& owner, const TagTree& settings,
             const TagTree& connectionSettings);

    /// Begins to accept.
    void Start();

    /// Accepts no more. The connections stay.
    void Stop();

    /// Whether another connection could come.
    bool IsAccepting() const { return !isStopped_ && connectionNumber_ < connectionsLimit_; }

    /// The name of the connections.
    const const_string& Name() const { return connectionSettings_->name; }

private:
    void Listen(const SocketAddress& address, const SocketOptions& options);
    boost::asio::awaitable<void> Accept();
    std::shared_ptr<Told> FindTold(const boost::asio::ip::address& guest);
    boost::asio::awaitable<void> Serve(Connection::Socket socket, SocketAddress remoteAddress);

    const ObjectTree& objects_;
    exec::Proactor& proactor_;
    ConnectionOwner& owner_;
    const std::unique_ptr<diag::log::Logger> logger_;
    const std::shared_ptr<const ConnectionSettings> connectionSettings_;
    const std::chrono::nanoseconds reacceptDelay_;
    const std::uint32_t connectionsLimit_;

    boost::asio::ip::tcp::acceptor acceptor_;
    boost::asio::steady_timer pause_;
    std::map<boost::asio::ip::address, std::shared_ptr<Told>> told_; ///< of guests, whose ports change
    std::uint32_t connectionNumber_ = 0;
    bool isStopped_ = false;
    bool isFailing_ = false; ///< to accept
};

} // namespace orvan::rt::comm::tcp
