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
    /// Raises NavigationError "resolver profile is invalid" for settings that don't name one place. A peer
    /// that lacks what has to be asked for there is an error in the log, and isn't dialled.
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

    /// The name of the connections.
    const const_string& Name() const { return connectionSettings_->name; }

    /// Whether there will be no further connection.
    bool HasGivenUp() const { return hasGivenUp_; }

private:
    boost::asio::awaitable<void> Dial();
    boost::asio::awaitable<std::vector<SocketAddress>> Resolve();
    boost::asio::awaitable<bool> MayTryAgain(const char* failure, std::string reason,
                                             std::optional<std::chrono::nanoseconds> delay);
    boost::asio::awaitable<void> Pause(std::chrono::nanoseconds delay);

    const ObjectTree& objects_;
    ConnectionOwner& owner_;
    const std::unique_ptr<diag::log::Logger> logger_;
    const std::shared_ptr<const ConnectionSettings> connectionSettings_;

    HostQuery query_;
    Reconnector reconnector_;

    Connection::Socket socket_; ///< while it connects
    boost::asio::steady_timer pause_;
    bool isStopped_ = false;
    Activity activity_ = Activity::Resolving;
    bool hasGivenUp_ = false;
    const std::shared_ptr<Told> told_ = std::make_shared<Told>();
};

} // namespace orvan::rt::comm::tcp
