#pragma once

#include "runtime/model/communication/tcp/connection.hpp"
#include "runtime/model/communication/tcp/look_up.hpp"
#include "runtime/model/communication/tcp/reconnector.hpp"

#include <vector>

namespace orvan::rt::comm::tcp
{

/// Keeps up the connection to one configured peer.
class Dialer : public std::enable_shared_from_this<Dialer>
{
public:
    /// Raises NavigationError "resolver profile is invalid" for settings that don't name one place. They must
    /// last until Stop.
    Dialer(const ObjectTree& objects, ConnectionOwner& owner, const TagTree& settings);

    /// Looks the peer up and connects to it, again and again, until its attempts are used up.
    void Start();

    /// Connects no more. An existing connection stays.
    void Stop();

    /// What it does, or waits to try again.
    enum class Activity
    {
        None, ///< as there is a connection, or the peer is given up
        Resolving,
        Connecting,
    };

    Activity GetActivity() const { return activity_; }

private:
    boost::asio::awaitable<void> Dial();
    boost::asio::awaitable<std::vector<SocketAddress>> Resolve();
    boost::asio::awaitable<bool> MayTryAgain(const char* failure, boost::system::error_code error,
                                             std::optional<std::chrono::nanoseconds> delay);

    const ObjectTree& objects_;
    ConnectionOwner& owner_;
    const TagTree& connectionSettings_;
    const std::unique_ptr<diag::log::Logger> logger_;

    HostQuery query_;
    Reconnector reconnector_;

    Connection::Socket socket_; ///< while it connects
    boost::asio::steady_timer pause_;
    bool isStopped_ = false;
    Activity activity_ = Activity::Resolving;
    bool isOut_ = false; ///< and the log has been told
};

} // namespace orvan::rt::comm::tcp
