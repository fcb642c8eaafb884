#include "runtime/model/communication/tcp/dialer.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/communication/tcp/error_class.hpp"
#include "runtime/model/diagnostics/logging.hpp"
#include "runtime/model/execution/proactor.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/use_awaitable.hpp>

namespace orvan::rt::comm::tcp
{

namespace asio = boost::asio;
namespace log = diag::log;

namespace
{

using Resolver = asio::ip::tcp::resolver;

constexpr auto kAwaitable = asio::as_tuple(asio::use_awaitable);

/// Whether there is no use in trying the same again.
bool IsLasting(const boost::system::error_code& error)
{
    return error && Classify(error) == ErrorClass::Other;
}

/// The one of two settings that is there, and whether it is the numeric one.
std::pair<std::string, bool> ReadEither(const TagTree& settings, const char* name, const char* number)
{
    const TagTree* const byName = Find(settings, name);
    const TagTree* const byNumber = Find(settings, number);
    if (!byName == !byNumber)
        ORVAN_RAISE(bits::ttree::NavigationError, "resolver profile is invalid",
                    diag::MakeNameInfo(std::string(name) + " or " + number));
    return {std::string(Text(byName ? *byName : *byNumber)), byNumber};
}

} // namespace

Dialer::Dialer(const ObjectTree& objects, ConnectionOwner& owner, const TagTree& settings)
    : objects_(objects),
      owner_(owner),
      logger_(
          Fetch<log::LoggingController>(objects).CreateLoggerFor(this, "Runtime.Communication.Tcp.Gateway")),
      connectionSettings_(std::make_shared<ConnectionSettings>(
          ReadConnectionSettings(FindOr(settings, "Connection"), logger_))),
      reconnector_(FindOr(settings, "Reconnector"), logger_),
      socket_(Fetch<exec::Proactor>(objects).GetContext()),
      pause_(socket_.get_executor())
{
    const TagTree& place = FindOr(settings, "Resolver");
    bool isNumeric;
    std::tie(query_.host, isNumeric) = ReadEither(place, "Hostname", "Address");
    if (isNumeric)
        query_.flags |= Resolver::numeric_host;
    std::tie(query_.service, isNumeric) = ReadEither(place, "Service", "Port");
    if (isNumeric)
        query_.flags |= Resolver::numeric_service;

    for (const auto& [name, value] : {std::pair("Authority", &connectionSettings_->authority),
                                      std::pair("ResourceName", &connectionSettings_->resourceName)})
    {
        if (*value)
            continue;
        log::Write(logger_, log::Severity::Error,
                   "Peer is not dialled, as a setting is missing (Query={}:{},Name=Connection.{}).",
                   query_.host, query_.service, name);
        hasGivenUp_ = true;
        activity_ = Activity::None;
    }
}

void Dialer::Start()
{
    if (hasGivenUp_)
        return;
    co_spawn(
        socket_.get_executor(), [self = shared_from_this()] { return self->Dial(); }, asio::detached);
}

void Dialer::Stop()
{
    isStopped_ = true;
    boost::system::error_code ignored;
    socket_.close(ignored);
    pause_.cancel();
}

asio::awaitable<void> Dialer::Dial()
{
    const std::vector<SocketAddress> endpoints = co_await Resolve();
    reconnector_.Reset(endpoints.size());
    while (!endpoints.empty() && !isStopped_)
    {
        const SocketAddress endpoint = endpoints[reconnector_.Endpoint()];
        const auto [error] = co_await socket_.async_connect(endpoint, kAwaitable);
        if (isStopped_)
            co_return;
        const std::optional<std::chrono::nanoseconds> delay = reconnector_.Next(IsLasting(error));
        if (error)
        {
            if (!co_await MayTryAgain("Connection is not established", DescribeErrorCode(error), delay))
                co_return;
            continue;
        }
        const auto connection = std::make_shared<Connection>(
            objects_, owner_, connectionSettings_, Role::Client, std::move(socket_), endpoint, told_);
        activity_ = Activity::None;
        co_await connection->Run();
        activity_ = Activity::Connecting;
        // Else a peer that refuses every handshake would be dialled without a rest.
        if (!connection->HasOpened())
        {
            const std::string reason = "Reason=" + connection->Failure();
            told_->IsNews(reason); // The connection has told of it itself.
            if (!co_await MayTryAgain("Handshake has failed", reason, delay))
                co_return;
            continue;
        }
        reconnector_.Reset(endpoints.size());
        co_await Pause(Reconnector::kShortestDelay);
    }
}

/// The peer's endpoints, or none if it is given up.
asio::awaitable<std::vector<SocketAddress>> Dialer::Resolve()
{
    for (;;)
    {
        const auto [error, endpoints] = co_await LookUp(query_, pause_);
        if (isStopped_)
            co_return std::vector<SocketAddress>();
        const std::optional<std::chrono::nanoseconds> delay = reconnector_.Next(IsLasting(error));
        if (!error)
        {
            log::Write(logger_, log::Severity::Info, "Query resolved (Query={}:{}).", query_.host,
                       query_.service);
            activity_ = Activity::Connecting;
            co_return endpoints;
        }
        if (!co_await MayTryAgain("Query is not resolved", DescribeErrorCode(error), delay))
            co_return std::vector<SocketAddress>();
    }
}

/// Waits before the next attempt, or tells that there is to be none.
asio::awaitable<bool> Dialer::MayTryAgain(const char* failure, std::string reason,
                                          std::optional<std::chrono::nanoseconds> delay)
{
    if (isStopped_)
        co_return false;
    if (!delay)
    {
        activity_ = Activity::None;
        hasGivenUp_ = true;
        log::Write(logger_, log::Severity::Error, "{}, and the peer is given up (Query={}:{},{}).", failure,
                   query_.host, query_.service, reason);
        try
        {
            owner_.GivenUp(Name());
        }
        catch (...)
        {
            log::LogCurrentException(logger_); // what a listener of the owner throws
        }
        co_return false;
    }
    // Another address of the peer that is tried at once may do.
    const bool isNews = delay->count() > 0 && told_->IsNews(reason);
    log::Write(logger_, isNews ? log::Severity::Warning : log::Severity::Debug, "{} (Query={}:{},{}).",
               failure, query_.host, query_.service, reason);
    co_await Pause(*delay);
    co_return !isStopped_;
}

asio::awaitable<void> Dialer::Pause(std::chrono::nanoseconds delay)
{
    if (isStopped_)
        co_return;
    boost::system::error_code ignored;
    socket_.close(ignored);
    pause_.expires_after(delay);
    co_await pause_.async_wait(kAwaitable);
}

} // namespace orvan::rt::comm::tcp
