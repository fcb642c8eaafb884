#include "runtime/model/communication/tcp/listener.hpp"

#include "runtime/bits/time/after.hpp"
#include "runtime/model/communication/tcp/address.hpp"
#include "runtime/model/communication/tcp/error_class.hpp"
#include "runtime/model/communication/tcp/next_poll.hpp"
#include "runtime/model/communication/tcp/socket_options.hpp"
#include "runtime/model/diagnostics/logging.hpp"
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

namespace
{

constexpr auto kAwaitable = asio::as_tuple(asio::use_awaitable);

std::chrono::nanoseconds ReadReacceptDelay(const TagTree& settings)
{
    const TagTree* const delay = Find(settings, "ReacceptDelay");
    if (!delay)
        return std::chrono::milliseconds(100);
    // Without any wait, accepting that fails at once would keep the process busy.
    return std::max<std::chrono::nanoseconds>(FetchDuration<std::chrono::nanoseconds>(*delay),
                                              std::chrono::milliseconds(1));
}

} // namespace

Listener::Listener(const ObjectTree& objects, ConnectionOwner& owner, const TagTree& settings,
                   const TagTree& connectionSettings)
    : objects_(objects),
      proactor_(Fetch<exec::Proactor>(objects)),
      owner_(owner),
      connectionSettings_(connectionSettings),
      logger_(
          Fetch<log::LoggingController>(objects).CreateLoggerFor(this, "Runtime.Communication.Tcp.Gateway")),
      reacceptDelay_(ReadReacceptDelay(settings)),
      connectionsLimit_(FetchOr<std::uint32_t>(settings, "ConnectionsLimit", 100)),
      acceptor_(proactor_.GetContext()),
      pause_(acceptor_.get_executor())
{
    const auto host = FetchOr<std::string>(settings, "Address", "0.0.0.0");
    const auto port = FetchOr<std::uint16_t>(settings, "Port", 12530);
    // The library says what went wrong, but not with what.
    diag::Annotate(
        [&] {
            Listen({asio::ip::make_address(host), port}, FindOr(settings, "Socket"));
        },
        diag::MakeNameInfo(bits::str::CoerceFmt("Acceptor (Address={},Port={})", host, port)));
    log::Write(logger_, log::Severity::Info, "Listening for connections (Endpoint={}).",
               DescribeEndpoint(acceptor_.local_endpoint()));
}

void Listener::Listen(const SocketAddress& address, const TagTree& socketSettings)
{
    acceptor_.open(address.protocol());
    // Else nothing could listen here for a minute after the process has ended.
    acceptor_.set_option(asio::socket_base::reuse_address(true));
    if (address.address().is_v6())
        acceptor_.set_option(asio::ip::v6_only(true));
    SetupIoObject(acceptor_, socketSettings);
    acceptor_.bind(address);
    acceptor_.listen();
}

void Listener::Start()
{
    co_spawn(
        acceptor_.get_executor(), [self = shared_from_this()] { return self->Accept(); }, asio::detached);
}

void Listener::Stop()
{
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
            co_await pause_.async_wait(kAwaitable);
            continue;
        }
        // The socket can't tell the endpoint any more if the other side has reset it by now.
        SocketAddress remoteAddress;
        auto [error, socket] = co_await acceptor_.async_accept(remoteAddress, kAwaitable);
        if (isStopped_)
            co_return;
        if (!error)
        {
            co_spawn(acceptor_.get_executor(), Serve(std::move(socket), remoteAddress), asio::detached);
            if (++turnNumber % kTurnsPerPoll == 0)
                co_await WaitForNextPoll(proactor_);
            continue;
        }
        log::Write(logger_, log::Severity::Warning, "Connection is not accepted ({}).",
                   DescribeErrorCode(error));
        pause_.expires_at(bits::time::After(reacceptDelay_));
        co_await pause_.async_wait(kAwaitable);
    }
}

asio::awaitable<void> Listener::Serve(Connection::Socket socket, SocketAddress remoteAddress)
{
    const auto self = shared_from_this();
    ++connectionNumber_;
    try
    {
        const auto connection = std::make_shared<Connection>(objects_, owner_, connectionSettings_,
                                                             Role::Server, std::move(socket), remoteAddress);
        co_await connection->Run();
    }
    catch (...)
    {
        LogCurrentException(logger_);
    }
    --connectionNumber_;
    pause_.cancel();
}

} // namespace orvan::rt::comm::tcp
