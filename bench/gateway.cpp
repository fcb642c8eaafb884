// Documents between two processes against the bare echo of a WebSocket library.

#include "runtime/model/communication/tcp/gateway.hpp"

#include "runtime/model/data/document.hpp"
#include "runtime/model/data/serializer.hpp"
#include "runtime/model/diagnostics/logging.hpp"
#include "runtime/model/execution/proactor.hpp"

#include <benchmark/benchmark.h>
#include <boost/algorithm/string/replace.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket.hpp>

#include <csignal>
#include <fstream>
#include <sys/wait.h>
#include <unistd.h>

namespace orvan::rt::comm::tcp
{

namespace
{

namespace asio = boost::asio;
namespace beast = boost::beast;
using Acceptor = asio::ip::tcp::acceptor;
using Socket = asio::ip::tcp::socket;
using WebSocket = beast::websocket::stream<Socket>;

constexpr std::size_t kSmall = 100;
// 64 MiB, or 67,108,864 bytes, which stays below the MaximalBuffer of 100,000,000 in both
// settings. Raising one calls for raising the other.
constexpr std::size_t kLarge = std::size_t{64} << 20;

/// A process of its own that serves until it is destroyed.
class Server
{
public:
    template <typename Serve>
    explicit Server(Serve serve) : id_(::fork())
    {
        // fork returns 0 in the child, which serves and then leaves by _exit. It thus never runs
        // on into the benchmark's code, and neither exit handlers nor inherited output buffers are
        // processed twice.
        if (id_ == 0)
        {
            serve();
            ::_exit(0);
        }
    }

    // The servers loop until they are stopped, so they are killed, and waiting for them keeps no
    // dead process behind.
    ~Server()
    {
        ::kill(id_, SIGKILL);
        ::waitpid(id_, nullptr, 0);
    }

    int Id() const { return id_; }

private:
    const int id_;
};

std::uint16_t FindFreePort()
{
    asio::io_context context;
    // Port 0 lets the system choose a free one. The acceptor is closed on return, so that the
    // server can bind to the port.
    return Acceptor(context, {asio::ip::address_v4::loopback(), 0}).local_endpoint().port();
}

/// The memory in bytes that a process uses, at present ("VmRSS") or at most ("VmHWM").
double ReadMemory(int process, const std::string& name)
{
    std::ifstream status("/proc/" + std::to_string(process) + "/status");
    std::string word;
    // Reads word by word up to the name with its colon, after which the number in kB follows. If
    // the name isn't found, the result is 0.
    while (status >> word && word != name + ":")
    {
    }
    double kilobytes = 0;
    status >> kilobytes;
    return 1024 * kilobytes;
}

/// What a process needs to exchange messages.
class GatewayProcess : public Endpoint
{
public:
    explicit GatewayProcess(const TagTree& configuration)
    {
        // The services are registered before the router and the gateway are created, as both are
        // handed this collection.
        Register(objects_, logging_.get());
        Register(objects_, proactor_.get());
        Register(objects_, serializer_.get());
        TagTree routerSettings;
        MergeAssign(routerSettings, "Service", "System.Router");
        router_ = CreateRouter(objects_, routerSettings);
        router_->Connect(connections_, "Client", *this);
        gateway_ = CreateTcpGateway(objects_, configuration, *router_, "System.TcpGateway");
        gateway_->PeerConnected().connect([this](const const_string&) { isConnected_ = true; });
    }

    // The flag is taken by reference because handlers change it while this loop runs. It is looked
    // at right after each Dispatch, so the loop doesn't block in Poll once the awaited message has
    // been delivered. Passing false makes it run forever, as the server does.
    void Run(const bool& isDone)
    {
        for (router_->Dispatch(); !isDone; router_->Dispatch())
            proactor_->Poll(exec::PollMode::Blocking, 1);
    }

    void Connect() { Run(isConnected_); }

    /// Sends a content to the other process and returns what comes back.
    TagTree Exchange(TagTree content)
    {
        TagTree message;
        DocComposer{message}("LocalEndpoint", "Client")("RemoteEndpoint", "System.Router")(
            Tag("RemoteEndpoint") / "Slot", "Echo")("Content", std::move(content));
        // Must be reset before waiting, or the flag left by the previous exchange would end Run at
        // once with an empty answer.
        hasAnswer_ = false;
        gateway_->Post(std::move(message), "Server");
        Run(hasAnswer_);
        return std::move(answer_);
    }

    void Deliver(TagTree message, Router&, const const_string&) override
    {
        // The content is moved, not copied, so a large document adds no second copy here. Exchange
        // moves it on to its caller in the same way.
        answer_ = std::move(*Find(message, "Content"));
        hasAnswer_ = true;
    }

private:
    // Members are destroyed in reverse order, so the gateway goes before the router it was created
    // with, and this collection goes last.
    ObjectTree objects_;
    const std::unique_ptr<diag::log::LoggingController> logging_ = diag::log::CreateLoggingController();
    const std::unique_ptr<exec::Proactor> proactor_ = exec::CreateProactor();
    const std::unique_ptr<DocSerializer> serializer_ = CreateDocSerializer();
    std::unique_ptr<Router> router_;
    ConnectionManager connections_;
    std::unique_ptr<TcpGateway> gateway_;
    TagTree answer_;
    bool hasAnswer_ = false;
    bool isConnected_ = false;
};

/// The settings in a text where "PORT" stands for a port.
TagTree MakeSettings(const char* text, std::uint16_t port)
{
    // The replacement heeds upper and lower case, so the key "Port" stays and only its value is
    // filled in.
    return CreateDocSerializer()->Load(
        std::string_view(boost::replace_all_copy(std::string(text), "PORT", std::to_string(port))),
        DocFormat::Yaml);
}

constexpr const char* kServerSettings = R"(
Acceptor: {Address: 127.0.0.1, Port: PORT}
Connection: {Socket: {NoDelay: true}, Packetizer: {MaximalBuffer: 100000000}}
)";

// The payload "Server" is the name under which Exchange posts its messages, so the two have to
// agree.
constexpr const char* kClientSettings = R"(
Peers:
  - Resolver: {Address: 127.0.0.1, Port: PORT}
    Connection:
      $payload: Server
      Authority: localhost
      ResourceName: /
      Socket: {NoDelay: true}
      Packetizer: {MaximalBuffer: 100000000}
)";

/// A mesh with as many bytes of positions.
TagTree MakeMesh(std::size_t size)
{
    TagTree mesh;
    auto& positions = FetchResized<Array<char>>(mesh, Tag("Streams") / "Vertices" / "Positions", size);
    std::fill(positions.begin(), positions.end(), 'x');
    return mesh;
}

void GatewayEcho(benchmark::State& state)
{
    const std::uint16_t port = FindFreePort();
    // The server is forked before the client exists, so the child inherits none of the client's
    // connections.
    const Server server(
        [port]
        {
            GatewayProcess process(MakeSettings(kServerSettings, port));
            process.Run(false);
        });
    GatewayProcess client(MakeSettings(kClientSettings, port));
    client.Connect();

    // The first exchange tells how much memory it takes, the documents included.
    std::ofstream("/proc/self/clear_refs") << 5; // forgets the most that there was
    // The present use before the exchange is the base from which the peak is measured. The
    // counters are multiples of the content's size: 3 means that three times its bytes were
    // needed. With 100 bytes a single page of 4096 already counts as 41.
    const double clientMemory = ReadMemory(::getpid(), "VmRSS");
    const double serverMemory = ReadMemory(server.Id(), "VmRSS");
    TagTree mesh = client.Exchange(MakeMesh(state.range(0)));
    const auto size = static_cast<double>(state.range(0));
    state.counters["client_memory"] = (ReadMemory(::getpid(), "VmHWM") - clientMemory) / size;
    state.counters["server_memory"] = (ReadMemory(server.Id(), "VmHWM") - serverMemory) / size;

    // Each answer is the next request, so no mesh is built or copied by the loop itself.
    for (auto _ : state)
        mesh = client.Exchange(std::move(mesh));
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

void SetUp(WebSocket& socket)
{
    // Sends small messages at once instead of holding them back to be joined, just as NoDelay does
    // in the gateway's settings.
    socket.next_layer().set_option(asio::ip::tcp::no_delay(true));
    // Zero lifts the limit on a message, which is 16 MiB by default and so less than kLarge.
    socket.read_message_max(0);
    socket.binary(true);
}

/// The library's echo with blocking calls.
void BeastEcho(benchmark::State& state)
{
    asio::io_context context;
    // The acceptor already listens before the fork, so the client can connect even if the child
    // hasn't yet come to accept.
    Acceptor acceptor(context, {asio::ip::address_v4::loopback(), 0});
    const Server server(
        [&]
        {
            WebSocket socket(acceptor.accept());
            SetUp(socket);
            socket.accept();
            beast::flat_buffer buffer;
            boost::system::error_code error;
            // Ends with the first failed read, such as when the client closes its socket. The
            // buffer is cleared after each round because read appends to what is there.
            while (!error)
            {
                socket.read(buffer, error);
                if (!error)
                    socket.write(buffer.data());
                buffer.clear();
            }
        });
    WebSocket socket(context);
    // The socket is opened by connecting, which has to come before SetUp, as an option can't be
    // set on a closed one.
    socket.next_layer().connect(acceptor.local_endpoint());
    SetUp(socket);
    socket.handshake("localhost", "/");
    const std::string message(state.range(0), 'x');
    beast::flat_buffer buffer;
    for (auto _ : state)
    {
        socket.write(asio::buffer(message));
        socket.read(buffer);
        buffer.clear();
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

/// The library's echo on a loop, as a process needs it that has more than one connection.
void BeastLoopEcho(benchmark::State& state)
{
    asio::io_context context;
    Acceptor acceptor(context, {asio::ip::address_v4::loopback(), 0});
    const Server server(
        [&]
        {
            // The child needs its own context, since a forked one would share the kernel's event
            // queue with the parent. The accepted socket is tied to this one.
            asio::io_context own;
            const auto serve = [&]() -> asio::awaitable<void>
            {
                WebSocket socket(acceptor.accept(own));
                SetUp(socket);
                co_await socket.async_accept(asio::use_awaitable);
                // There is no other way out than an exception from a read or write, which ends the
                // coroutine and with it run.
                for (beast::flat_buffer buffer;; buffer.clear())
                {
                    co_await socket.async_read(buffer, asio::use_awaitable);
                    co_await socket.async_write(buffer.data(), asio::use_awaitable);
                }
            };
            co_spawn(own, serve, asio::detached);
            own.run();
        });
    const auto ask = [&]() -> asio::awaitable<void>
    {
        WebSocket socket(context);
        // Connecting and the handshake may block, as they come before the measured loop. Only the
        // exchange itself goes through the event loop.
        socket.next_layer().connect(acceptor.local_endpoint());
        SetUp(socket);
        socket.handshake("localhost", "/");
        const std::string message(state.range(0), 'x');
        beast::flat_buffer buffer;
        for (auto _ : state)
        {
            co_await socket.async_write(asio::buffer(message), asio::use_awaitable);
            co_await socket.async_read(buffer, asio::use_awaitable);
            buffer.clear();
        }
    };
    co_spawn(context, ask, asio::detached);
    // Returns when the coroutine has finished, so the iterations are complete when the bytes are
    // computed.
    context.run();
    state.SetBytesProcessed(state.iterations() * state.range(0));
}

// Real time is used because this process spends much of an exchange waiting for the other one,
// which its own processor time would leave out.
BENCHMARK(BeastEcho)->Arg(kSmall)->UseRealTime();
BENCHMARK(BeastLoopEcho)->Arg(kSmall)->UseRealTime();
BENCHMARK(GatewayEcho)->Arg(kSmall)->UseRealTime();
BENCHMARK(BeastEcho)->Arg(kLarge)->Iterations(10)->UseRealTime();
BENCHMARK(GatewayEcho)->Arg(kLarge)->Iterations(10)->UseRealTime();

} // namespace

} // namespace orvan::rt::comm::tcp
