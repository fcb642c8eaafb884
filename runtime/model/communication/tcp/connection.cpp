#include "runtime/model/communication/tcp/connection.hpp"

#include "runtime/bits/os/socket.hpp"
#include "runtime/bits/time/after.hpp"
#include "runtime/model/communication/error.hpp"
#include "runtime/model/communication/tcp/error_class.hpp"
#include "runtime/model/communication/tcp/next_poll.hpp"
#include "runtime/model/diagnostics/logging.hpp"
#include "runtime/model/execution/proactor.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/use_awaitable.hpp>

#include <algorithm>
#include <bit>
#include <cassert>

namespace orvan::rt::comm::tcp
{

namespace asio = boost::asio;
namespace log = diag::log;
namespace websocket = bits::net::websocket;

using websocket::HttpStatus;

namespace
{

/// Leads out of everything that a connection is doing when it ends. The reason has been logged.
struct ConnectionEnded
{
};

struct Subprotocol
{
    const_string name;
    DocFormat format;
};

/// Clients offer all of them in this order, and servers choose the first that they know.
const Subprotocol kSubprotocols[] = {
    {"tarsk-tbn", DocFormat::Binary}, {"tarsk-tba", DocFormat::Archive}, {"tarsk-tyn", DocFormat::Yaml},
    {"tarsk-txn", DocFormat::Xml},    {"tarsk-tjn", DocFormat::Json},
};

std::string ListSubprotocols()
{
    std::string names;
    for (const Subprotocol& subprotocol : kSubprotocols)
        names.append(names.empty() ? "" : ", ").append(subprotocol.name);
    return names;
}

const Subprotocol* FindSubprotocol(const const_string& name)
{
    const auto* const found = std::ranges::find(kSubprotocols, name, &Subprotocol::name);
    return found == std::end(kSubprotocols) ? nullptr : found;
}

using Buffers = std::array<asio::const_buffer, 2>;

Buffers BuffersOf(std::string_view first, std::string_view second = {})
{
    return {asio::buffer(first), asio::buffer(second)};
}

/// What is left of bytes of which the first have been sent.
Buffers Rest(Buffers buffers, std::size_t sentSize)
{
    for (asio::const_buffer& buffer : buffers)
    {
        const std::size_t size = std::min(sentSize, buffer.size());
        buffer += size;
        sentSize -= size;
    }
    return buffers;
}

constexpr auto kAwaitable = asio::as_tuple(asio::use_awaitable);

} // namespace

bool Told::IsNews(const std::string& failure)
{
    // Strangers may fail in any number of ways, of any length.
    constexpr std::size_t kMost = 20;
    constexpr std::size_t kLongest = 200;
    if (failures.size() == kMost)
        failures.clear();
    return failures.insert(failure.substr(0, kLongest)).second;
}

Connection::Connection(const ObjectTree& objects, ConnectionOwner& owner,
                       std::shared_ptr<const ConnectionSettings> settings, Role role, Socket socket,
                       const SocketAddress& remoteAddress, std::shared_ptr<Told> told)
    : owner_(&owner),
      settings_(std::move(settings)),
      told_(std::move(told)),
      role_(role),
      remoteAddress_(remoteAddress),
      logger_(Fetch<log::LoggingController>(objects).CreateLimitedLoggerFor(
          this, "Runtime.Communication.Tcp.Connection")),
      proactor_(Fetch<exec::Proactor>(objects)),
      socket_(std::move(socket)),
      timer_(socket_.get_executor()),
      progressTimer_(socket_.get_executor())
{
}

asio::awaitable<void> Connection::Run()
{
    return EndAfterFailure(Live());
}

SocketAddress Connection::LocalAddress() const
{
    boost::system::error_code ignored;
    return socket_.local_endpoint(ignored);
}

void Connection::Transmit(std::string document)
{
    assert(hasOpened_);
    if (hasSentClose_)
        ORVAN_RAISE(diag::LogicError, "connection is already closed");
    // The other side may take just enough to stay, while others send it more.
    constexpr std::size_t kMostUnsent = std::size_t{1} << 30;
    if (GetUnsentSize() > kMostUnsent)
        ORVAN_RAISE(QueueingError, "queue size limit reached", diag::SizeInfo(GetUnsentSize()));
    Enqueue(Opcode::Binary, std::move(document));
}

void Connection::Close(bool discardsQueue)
{
    if (hasSentClose_)
        return;
    if (discardsQueue)
        outbound_.Clear();
    hasSentClose_ = true;
    Enqueue(Opcode::Close, {});
    if (isSending_)
        Watch();
    else
        Await(settings_->patience, &Connection::GiveUpGoodbye);
}

void Connection::Shutdown()
{
    if (!owner_)
        return;
    ConnectionOwner& owner = *std::exchange(owner_, nullptr);
    const auto self = shared_from_this();

    boost::system::error_code error;
    socket_.shutdown(Socket::shutdown_both, error);
    if (error && failure_.empty())
        log::Write(logger_, log::Severity::Warning, "Socket shutdown failed ({}).", DescribeErrorCode(error));
    if (droppedNumber_ > 1)
        log::Write(logger_, log::Severity::Warning,
                   "Messages were dropped (MessagesNum={},RemoteEndpoint={}).", droppedNumber_,
                   DescribeEndpoint(remoteAddress_));
    socket_.close(error);
    timer_.cancel();
    progressTimer_.cancel();
    outbound_.Clear();
    Report(owner, &ConnectionOwner::Ended);
}

/// What a listener of the owner throws is no failure of the connection.
void Connection::Report(ConnectionOwner& owner, void (ConnectionOwner::*event)(Connection&))
{
    try
    {
        (owner.*event)(*this);
    }
    catch (...)
    {
        LogCurrentException(logger_);
    }
}

asio::awaitable<void> Connection::EndAfterFailure(asio::awaitable<void> work)
{
    try
    {
        co_await std::move(work);
        co_return;
    }
    catch (const ConnectionEnded&)
    {
    }
    catch (...)
    {
        if (NoteFailure(diag::SummarizeException()))
            LogCurrentException(logger_);
    }
    Shutdown();
}

/// Notes why the connection ends, and tells whether that is news. Then the log also knows who a
/// guest is.
bool Connection::NoteFailure(std::string reason)
{
    const bool isNews = told_->IsNews(reason);
    if (failure_.empty())
        failure_ = std::move(reason);
    if (isNews && role_ == Role::Server && !isAnnounced_ && owner_)
        Announce();
    return isNews;
}

template <typename... Arguments>
void Connection::Fail(log::Severity severity, const const_string& format, const Arguments&... arguments)
{
    const std::string reason = bits::str::CoerceFmt(format, arguments...);
    log::Write(logger_, NoteFailure(reason) ? severity : log::Severity::Debug, "{}.", reason);
}

asio::awaitable<void> Connection::Live()
{
    owner_->Added(shared_from_this());
    if (role_ == Role::Client)
        log::Write(logger_, log::Severity::Debug, "Handshake begins (RemoteEndpoint={}).",
                   DescribeEndpoint(remoteAddress_));
    else if (told_->failures.empty()) // Whoever has been refused may come again and again.
        Announce();
    socket_.non_blocking(true);
    // Else a small frame would wait until the other side has acknowledged the one before it.
    socket_.set_option(asio::ip::tcp::no_delay(true));
    SetupIoObject(socket_, settings_->socket);
    Await(settings_->patience, &Connection::GiveUpHandshake);
    ReceiveBuffer buffer(0);
    if (role_ == Role::Client)
        buffer = co_await ShakeHandsAsClient();
    else
        buffer = co_await ShakeHandsAsServer();
    MarkAsOpen();
    websocket::Packetizer::Limits limits = settings_->packetizer;
    // Whoever passes a document on adds its own address.
    limits.largestSkipped = 2 * DocumentLimit();
    packetizer_.emplace(std::move(buffer), limits);

    Report(*owner_, &ConnectionOwner::Opened);
    co_await ReceiveFrames();

    // The answer goes out behind the frame that is being sent, and then the connection ends. A side that
    // takes neither is not waited for.
    Close(true);
    if (isSending_)
    {
        timer_.expires_at(bits::time::After(settings_->patience));
        co_await timer_.async_wait(kAwaitable);
    }
    Shutdown();
}

asio::awaitable<Connection::ReceiveBuffer> Connection::ShakeHandsAsClient()
{
    UpgradeRequest request{
        settings_->authority.value(), settings_->resourceName.value(), websocket::MakeHandshakeKey(), {}};
    for (const Subprotocol& subprotocol : kSubprotocols)
        request.protocols.push_back(subprotocol.name);
    const std::string text = ComposeRequest(request);
    co_await Write("Handshake request", BuffersOf(text));

    ReceiveBuffer buffer(settings_->responseBuffer);
    std::optional<const_string> protocol;
    while (!protocol)
    {
        buffer.Commit(co_await Read("Handshake response", buffer.Free()));
        protocol = ReceiveResponse(buffer, request);
    }
    if (const Subprotocol* const agreed = FindSubprotocol(*protocol))
        format_ = agreed->format;
    hasSubprotocol_ = !protocol->empty();
    co_return buffer;
}

asio::awaitable<Connection::ReceiveBuffer> Connection::ShakeHandsAsServer()
{
    ReceiveBuffer buffer(settings_->requestBuffer);
    std::optional<UpgradeRequest> request;
    std::optional<HttpStatus> refusal;
    while (!request && !refusal)
    {
        buffer.Commit(co_await Read("Handshake request", buffer.Free()));
        try
        {
            request = ReceiveRequest(buffer);
            if (request && !IsWelcome(*request))
                refusal = {400, "Bad Request"};
        }
        catch (const websocket::HandshakeError& error)
        {
            refusal = *boost::get_error_info<websocket::HandshakeStatusInfo>(error);
            Fail(log::Severity::Warning, "Handshake request invalid (Code={},Reason={})", refusal->first,
                 refusal->second);
        }
    }
    if (refusal)
    {
        const std::string text = websocket::ComposeRefusal(*refusal);
        co_await Write("Handshake error response", BuffersOf(text));
        throw ConnectionEnded();
    }

    const_string protocol;
    for (const const_string& offered : request->protocols)
    {
        if (const Subprotocol* const known = FindSubprotocol(offered))
        {
            protocol = known->name;
            format_ = known->format;
            hasSubprotocol_ = true;
            break;
        }
    }
    const std::string text = ComposeAcceptance(*request, protocol);
    co_await Write("Handshake response", BuffersOf(text));
    co_return buffer;
}

/// Whether the request is for what this server is configured to be.
bool Connection::IsWelcome(const UpgradeRequest& request)
{
    const const_string authority = settings_->authority.value_or("*");
    if (authority != "*" && authority != request.authority)
    {
        Fail(log::Severity::Warning, "Handshake authority mismatch (Authority={})", request.authority);
        return false;
    }
    if (settings_->resourceName.value_or(request.resourceName) != request.resourceName)
    {
        Fail(log::Severity::Warning, "Handshake resource name mismatch (ResourceName={})",
             request.resourceName);
        return false;
    }
    return true;
}

/// Until the other side closes. What comes behind its close frame doesn't count.
asio::awaitable<void> Connection::ReceiveFrames()
{
    for (int readNumber = 1;; readNumber = readNumber % kTurnsPerPoll + 1)
    {
        while (const std::optional<Frame> frame = packetizer_->Yield())
        {
            if (!owner_)
                throw ConnectionEnded();
            Consume(*frame);
            if (hasReceivedClose_)
                co_return;
        }
        if (readNumber == kTurnsPerPoll)
            co_await WaitForNextPoll(proactor_);
        co_await WaitForReader();
        const std::size_t size = co_await Read("Frame receive", packetizer_->GetStreamBuffer());
        readWhileBehind_ = GetUnsentSize() > settings_->DocumentLimit() ? readWhileBehind_ + size : 0;
        packetizer_->Consume(size);
    }
}

/// Takes no more from a client that goes on asking for more than it takes. Clients don't wait themselves, or
/// else both sides could wait for each other.
asio::awaitable<void> Connection::WaitForReader()
{
    asio::steady_timer pause(socket_.get_executor());
    const std::size_t limit = settings_->DocumentLimit();
    while (role_ == Role::Server && owner_ && GetUnsentSize() > limit && readWhileBehind_ > limit)
    {
        pause.expires_after(std::chrono::milliseconds(10));
        co_await pause.async_wait(kAwaitable);
    }
}

void Connection::Consume(const Frame& frame)
{
    switch (frame.opcode)
    {
    case Opcode::Continuation:
        ORVAN_RAISE(websocket::FramingError, "continuation frames not supported");
    case Opcode::Text:
    case Opcode::Binary:
        if (!frame.isFinal)
            ORVAN_RAISE(websocket::FramingError, "fragmentation is not supported");
        return Receive(frame);
    case Opcode::Close:
        hasReceivedClose_ = true;
        return;
    case Opcode::Ping:
        return Enqueue(Opcode::Pong, std::string(frame.payload));
    case Opcode::Pong:
        return;
    }
}

/// Other messages go on: whoever has sent them through the same connection isn't to blame for this one.
void Connection::Receive(const Frame& frame)
{
    ++receivedNumber_;
    try
    {
        owner_->Received(*this, frame.payload, frame.isTooLarge);
    }
    catch (...)
    {
        Drop(diag::SummarizeException());
    }
}

/// Tells of the first one only, or else any client could fill the disk.
void Connection::Drop(const std::string& reason)
{
    if (++droppedNumber_ > 1 || !told_->IsNews(reason))
        return;
    const bool isMisled = receivedNumber_ == 1 && !hasSubprotocol_;
    log::Write(logger_, log::Severity::Error, "Message dropped (RemoteEndpoint={},Reason=\"{}\").{}",
               DescribeEndpoint(remoteAddress_), reason,
               isMisled ? " Without one of the subprotocols " + ListSubprotocols() +
                              ", messages are binary documents."
                        : "");
}

void Connection::Enqueue(Opcode opcode, std::string payload)
{
    std::optional<websocket::MaskingKey> key;
    if (role_ == Role::Client)
        key = std::bit_cast<websocket::MaskingKey>(std::uint32_t(maskingKeys_()));
    OutboundFrame frame(opcode, std::move(payload), key);
    if (isSending_)
    {
        outbound_.Push(std::move(frame), opcode);
        if (IsBehind())
            Watch();
        return;
    }
    // Most frames fit into the socket, which saves a round through the loop. An error comes again there.
    const Buffers buffers = BuffersOf(frame.Header(), frame.Payload());
    boost::system::error_code ignored;
    const std::size_t sentSize = socket_.write_some(buffers, ignored);
    if (sentSize == asio::buffer_size(buffers))
        return;
    isSending_ = true;
    sendingSize_ = frame.Payload().size();
    auto send = [self = shared_from_this(), frame = std::move(frame), sentSize]() mutable
    { return self->EndAfterFailure(self->SendFrames(std::move(frame), sentSize)); };
    co_spawn(socket_.get_executor(), std::move(send), asio::detached);
}

/// Sends the rest of a frame, and all that are queued meanwhile.
asio::awaitable<void> Connection::SendFrames(OutboundFrame frame, std::size_t sentSize)
{
    co_await Write("Frame send", Rest(BuffersOf(frame.Header(), frame.Payload()), sentSize));
    while (!outbound_.IsEmpty())
    {
        frame = outbound_.Pop();
        sendingSize_ = frame.Payload().size();
        co_await Write("Frame send", BuffersOf(frame.Header(), frame.Payload()));
    }
    sendingSize_ = 0;
    isSending_ = false;
    if (hasSentClose_ && hasReceivedClose_)
        Shutdown();
    else if (hasSentClose_)
        Await(settings_->patience, &Connection::GiveUpGoodbye);
}

/// Whether the other side has to go on taking what it is sent.
bool Connection::IsBehind() const
{
    return GetUnsentSize() > settings_->DocumentLimit() || (hasSentClose_ && isSending_);
}

void Connection::Watch()
{
    if (std::exchange(isWatched_, true))
        return;
    co_spawn(
        socket_.get_executor(),
        [self = shared_from_this()] { return self->EndAfterFailure(self->WatchProgress()); }, asio::detached);
}

/// Ends the connection if the other side is behind and takes nothing for long.
asio::awaitable<void> Connection::WatchProgress()
{
    // A pause counts for one however late it ends, so that time in which nobody polls doesn't count.
    constexpr int kPauses = 10;
    std::size_t formerlyUntaken = 0;
    for (pausesWithoutProgress_ = 0; IsBehind(); ++pausesWithoutProgress_)
    {
        if (pausesWithoutProgress_ == kPauses)
        {
            Fail(log::Severity::Warning,
                 "Connection closed, as the other side doesn't read (Name={},RemoteEndpoint={})", Name(),
                 DescribeEndpoint(remoteAddress_));
            throw ConnectionEnded();
        }
        progressTimer_.expires_at(bits::time::After(settings_->patience / kPauses));
        co_await progressTimer_.async_wait(kAwaitable);
        if (!owner_)
            co_return;
        // A side that reads slowly may leave the socket too full to write to for long.
        const std::size_t untaken = bits::os::CountUntakenBytes(socket_.native_handle());
        if (untaken < formerlyUntaken)
            pausesWithoutProgress_ = 0;
        formerlyUntaken = untaken;
    }
    isWatched_ = false;
}

/// Reads at least one byte.
asio::awaitable<std::size_t> Connection::Read(const char* operation, std::span<char> target)
{
    for (;;)
    {
        const auto [error, count] =
            co_await socket_.async_read_some(asio::buffer(target.data(), target.size()), kAwaitable);
        Judge(operation, error);
        if (!error)
            co_return count;
    }
}

asio::awaitable<void> Connection::Write(const char* operation, Buffers buffers)
{
    while (asio::buffer_size(buffers) > 0)
    {
        const auto [error, count] = co_await socket_.async_write_some(buffers, kAwaitable);
        Judge(operation, error);
        pausesWithoutProgress_ = 0;
        buffers = Rest(buffers, count);
    }
}

/// Returns when the operation has succeeded or can be repeated, and else ends the connection.
void Connection::Judge(const char* operation, const boost::system::error_code& error)
{
    if (!owner_)
        throw ConnectionEnded();
    if (!error)
        return;
    const ErrorClass errorClass = Classify(error);
    if (errorClass == ErrorClass::Transient)
    {
        log::Write(logger_, log::Severity::Info, "{} error ({}).", operation, DescribeErrorCode(error));
        return;
    }
    if (errorClass != ErrorClass::Aborted)
        Fail(errorClass == ErrorClass::Disconnected ? log::Severity::Warning : log::Severity::Error,
             "{} failed ({})", operation, DescribeErrorCode(error));
    throw ConnectionEnded();
}

/// Does something later, unless the connection has ended or something else is awaited by then.
void Connection::Await(std::chrono::nanoseconds delay, void (Connection::*action)())
{
    timer_.expires_at(bits::time::After(delay));
    timer_.async_wait(
        [self = shared_from_this(), action](const boost::system::error_code& error)
        {
            if (!error && self->owner_)
                ((*self).*action)();
        });
}

void Connection::GiveUpHandshake()
{
    if (hasOpened_)
        return;
    Fail(log::Severity::Warning, "Handshake timeout");
    Shutdown();
}

void Connection::GiveUpGoodbye()
{
    Fail(log::Severity::Warning,
         "Connection closed, as the other side doesn't answer the goodbye (Name={},RemoteEndpoint={})",
         Name(), DescribeEndpoint(remoteAddress_));
    Shutdown();
}

void Connection::MarkAsOpen()
{
    hasOpened_ = true;
    Await(std::chrono::seconds(1), &Connection::MarkAsLasting);
    // A peer that is dialled may end every connection at once.
    if (std::exchange(told_->connection, true) && role_ == Role::Client)
        return;
    // What went wrong before is news if it does so again: the log's last word would be that all is well.
    told_->failures.clear();
    if (!isAnnounced_)
        Announce();
}

void Connection::MarkAsLasting()
{
    if (role_ == Role::Client) // Guests from one address may have nothing to do with each other.
        *told_ = {};
    if (!isAnnounced_)
        Announce();
}

void Connection::Announce()
{
    isAnnounced_ = true;
    owner_->Announced(*this);
}

} // namespace orvan::rt::comm::tcp
