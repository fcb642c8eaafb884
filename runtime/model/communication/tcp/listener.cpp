/*
 * Opens one acceptor from settings and runs accepted connections as coroutines on the proactor's
 * context. The constructor already binds and listens, so its failures reach the caller, while
 * Start launches the loop that accepts. That loop and the coroutines of the connections share
 * connectionNumber_ and the timer pause_: the loop sleeps on the timer when the limit is reached
 * or accepting has failed, and a connection's end or Stop cancels it. These coroutines hold a
 * shared pointer to the listener, so it outlives its owner's reference until they finish.
 */
#include "runtime/model/communication/tcp/listener.hpp"

#include "runtime/bits/time/after.hpp"
#include "runtime/model/communication/tcp/address.hpp"
#include "runtime/model/communication/tcp/error_class.hpp"
#include "runtime/model/communication/tcp/next_poll.hpp"
#include "runtime/model/diagnostics/logging.hpp"
#include "runtime/model/diagnostics/settings.hpp"
#include "runtime/model/execution/proactor.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/v6_only.hpp>
#include <boost/asio/use_awaitable.hpp>

#include <algorithm>

namespace orvan::rt::comm::tcp
{

namespace asio = boost::asio;
namespace log = diag::log;
using namespace std::chrono_literals;

namespace
{

// A cancelled pause or a failed accept comes back as an error value instead of an exception, so
// the loop in Accept goes on.
constexpr auto kAwaitable = asio::as_tuple(asio::use_awaitable);

} // namespace

// Members are initialised in the order of the class: logger_ comes before the settings that are
// read with it, and acceptor_ before pause_, which takes its executor.
Listener::Listener(const ObjectTree& objects, ConnectionOwner& owner, const TagTree& settings,
                   const TagTree& connectionSettings)
    : objects_(objects),
      proactor_(Fetch<exec::Proactor>(objects)),
      owner_(owner),
      logger_(
          Fetch<log::LoggingController>(objects).CreateLoggerFor(this, "Runtime.Communication.Tcp.Gateway")),
      connectionSettings_(
          std::make_shared<ConnectionSettings>(ReadConnectionSettings(connectionSettings, logger_))),
      // Without any wait, accepting that fails at once would keep the process busy.
      reacceptDelay_(std::max<std::chrono::nanoseconds>(
          log::FetchDurationOr(logger_, settings, "ReacceptDelay", 100ms), 1ms)),
      connectionsLimit_(log::FetchOr(logger_, settings, "ConnectionsLimit", std::uint32_t{100})),
      acceptor_(proactor_.GetContext()),
      pause_(acceptor_.get_executor())
{
    const auto host = FetchOr<std::string>(settings, "Address", "0.0.0.0");
    const auto port = log::FetchOr<std::uint16_t>(logger_, settings, "Port", 12530);
    // The library says what went wrong, but not with what.
    diag::Annotate(
        [&] {
            // make_address takes only a numeric address, so a host name raises an error here and
            // isn't looked up.
            Listen({asio::ip::make_address(host), port},
                   ReadSocketOptions(FindOr(settings, "Socket"), logger_));
        },
        diag::MakeNameInfo(bits::str::CoerceFmt("Acceptor (Address={},Port={})", host, port)));
    // The endpoint is asked of the socket, because for port 0 the system picks the port.
    log::Write(logger_, log::Severity::Info, "Listening for connections (Endpoint={}).",
               DescribeEndpoint(acceptor_.local_endpoint()));
}

void Listener::Listen(const SocketAddress& address, const SocketOptions& options)
{
    acceptor_.open(address.protocol());
    // Else nothing could listen here for a minute after the process has ended.
    acceptor_.set_option(asio::socket_base::reuse_address(true));
    // An IPv6 acceptor takes no IPv4 guests, whatever the system's default is, so an IPv4 one can
    // use the same port beside it.
    if (address.address().is_v6())
        acceptor_.set_option(asio::ip::v6_only(true));
    // This comes after the defaults above, so that a configured "ReuseAddress" replaces the one
    // set there, and before bind, which is when that option counts.
    SetupIoObject(acceptor_, options);
    acceptor_.bind(address);
    acceptor_.listen();
}

void Listener::Start()
{
    // A shared_ptr must own the listener by now, or shared_from_this throws. The lambda's copy of
    // it keeps the listener alive while the loop runs.
    co_spawn(
        acceptor_.get_executor(), [self = shared_from_this()] { return self->Accept(); }, asio::detached);
}

void Listener::Stop()
{
    // Closing ends a pending accept and cancelling ends a pending pause. Either way the loop
    // resumes later, finds this flag set and returns.
    isStopped_ = true;
    boost::system::error_code error;
    acceptor_.close(error);
    if (error)
        log::Write(logger_, log::Severity::Error, "Acceptor closing failed ({}).", DescribeErrorCode(error));
    pause_.cancel();
}

asio::awaitable<void> Listener::Accept()
{
    int turnNumber = 0;
    while (!isStopped_)
    {
        if (!IsAccepting())
        {
            // The end of a connection ends the pause.
            pause_.expires_at(std::chrono::steady_clock::time_point::max());
            // No wake-up is lost between the check and this wait, as both run on the one thread
            // without a suspension between them.
            co_await pause_.async_wait(kAwaitable);
            continue;
        }
        // The socket can't tell the endpoint any more if the other side has reset it by now.
        SocketAddress remoteAddress;
        auto [error, socket] = co_await acceptor_.async_accept(remoteAddress, kAwaitable);
        // An accept that Stop has cut short isn't a failure to log, and a socket that still came
        // through is closed as it goes out of scope.
        if (isStopped_)
            co_return;
        // Only the first failure in a row is a warning: two failures, a success and another
        // failure are logged as Warning, Debug and Warning.
        const bool wasFailing = std::exchange(isFailing_, error.failed());
        if (!error)
        {
            co_spawn(acceptor_.get_executor(), Serve(std::move(socket), remoteAddress), asio::detached);
            if (++turnNumber % kTurnsPerPoll == 0 && !isStopped_)
                co_await WaitForNextPoll(proactor_);
            continue;
        }
        log::Write(logger_, wasFailing ? log::Severity::Debug : log::Severity::Warning,
                   "Connection is not accepted ({}).", DescribeErrorCode(error));
        pause_.expires_at(bits::time::After(reacceptDelay_));
        // A connection that ends cuts this wait short too, which helps when accepting failed for
        // want of something it held, such as a file descriptor.
        co_await pause_.async_wait(kAwaitable);
    }
}

std::shared_ptr<Told> Listener::FindTold(const asio::ip::address& guest)
{
    constexpr std::size_t kMostRemembered = 1000;
    // The map grows by at most one entry per call, so testing for equality is enough. Connections
    // keep their own pointers to what is dropped here, but later ones from the same address get a
    // new object.
    if (told_.size() == kMostRemembered)
        told_.clear();
    std::shared_ptr<Told>& told = told_[guest];
    if (!told)
        told = std::make_shared<Told>();
    return told;
}

asio::awaitable<void> Listener::Serve(Connection::Socket socket, SocketAddress remoteAddress)
{
    const auto self = shared_from_this();
    ++connectionNumber_;
    try
    {
        const auto connection =
            std::make_shared<Connection>(objects_, owner_, connectionSettings_, Role::Server,
                                         std::move(socket), remoteAddress, FindTold(remoteAddress.address()));
        co_await connection->Run();
    }
    catch (...)
    {
        LogCurrentException(logger_);
    }
    // Exceptions are caught above so that this line is reached after them too; otherwise a place
    // below the limit would be lost for good. It precedes the cancel, so the woken loop sees, say,
    // 99 of 100.
    --connectionNumber_;
    pause_.cancel();
}

} // namespace orvan::rt::comm::tcp
