// The gateway against clients and servers that know nothing of it.

#include "runtime/bits/network/websocket/framing.hpp"
#include "runtime/bits/network/websocket/handshake.hpp"
#include "tests/support/gateway.hpp"

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core/buffers_to_string.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket.hpp>
#include <gmock/gmock.h>

#include <atomic>
#include <future>
#include <netinet/tcp.h>
#include <sys/resource.h>
#include <thread>

namespace orvan::rt::comm::tcp
{

namespace
{

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace websocket = bits::net::websocket;

using Acceptor = asio::ip::tcp::acceptor;
using Socket = asio::ip::tcp::socket;
using ::testing::AllOf;
using ::testing::Contains;
using testing::GatewayProcess;
using testing::HasLogged;
using ::testing::HasSubstr;
using testing::RunUntil;

using namespace std::string_view_literals;

using WebSocket = beast::websocket::stream<Socket>;

// The service sends the content back to Stranger. The text is short, so its serialized form fits a
// frame with a one-byte length, which some tests put together by hand.
constexpr const char* kRequest = "LocalEndpoint=Stranger, RemoteEndpoint=Service, Content{a=1}";

// This blocks until a whole message is there, so it belongs on the stranger's thread while the
// process is polled. A connection that ends first makes it throw.
std::string ReadMessage(WebSocket& socket)
{
    beast::flat_buffer buffer;
    socket.read(buffer);
    return beast::buffers_to_string(buffer.data());
}

// The decorator runs when the handshake request is built, so this has to be called before the
// handshake. It keeps its own copy of the protocols.
void Offer(WebSocket& socket, const std::string& protocols)
{
    socket.set_option(beast::websocket::stream_base::decorator(
        [=](beast::websocket::request_type& request)
        { request.set(beast::http::field::sec_websocket_protocol, protocols); }));
}

// Reads until the head of the request is complete. If the connection ends before that, read_some
// throws, so the loop can't spin. Bytes behind the head are lost with the buffer.
websocket::UpgradeRequest ReadRequest(Socket& socket)
{
    websocket::ReceiveBuffer buffer(2048);
    for (;;)
    {
        buffer.Commit(socket.read_some(asio::buffer(buffer.Free().data(), buffer.Free().size())));
        if (auto request = ReceiveRequest(buffer))
            return *std::move(request);
    }
}

/// A process with a service that sends back what it is asked. The strangers run on a thread of their own.
class TcpInteroperability : public ::testing::Test
{
protected:
    // The given settings land inside the braces of the connection named Guest. With port 0 the
    // system chooses the port, and Dial reads it from the process.
    void Listen(const std::string& connectionSettings = "")
    {
        process_.Start(
            Tree("Acceptor{Address=127.0.0.1, Port=0}, Connection=Guest{" + connectionSettings + "}"));
    }

    // The host and the service are given by name, so that, unlike with an Address, the gateway has
    // to resolve them.
    void Connect(int port)
    {
        process_.Start(Tree("Peers{{Resolver{Hostname=localhost, Service='" + std::to_string(port) +
                            "'}, Connection=Host{Authority=host, ResourceName='/path'}}}"));
    }

    /// Lets a stranger do something with blocking calls while the process runs.
    template <typename Action>
    auto WhileRunning(Action action) -> decltype(action())
    {
        // The action blocks on a thread of its own while this one polls. The destructor of such a
        // future waits for the thread, so simply returning after a timeout would hang on a
        // stranger that still blocks.
        auto result = std::async(std::launch::async, action);
        const auto isDone = [&]
        { return result.wait_for(std::chrono::seconds(0)) == std::future_status::ready; };
        if (!RunUntil(isDone, {&process_}))
        {
            ADD_FAILURE() << ::testing::PrintToString(log_.Take());
            std::abort(); // The stranger would never return.
        }
        // An exception that the stranger has thrown comes out here, in the test.
        return result.get();
    }

    // The system completes the connection from the listen queue, so this returns without a poll
    // and may also be called on the test's own thread.
    Socket Dial()
    {
        Socket socket(context_);
        socket.connect({asio::ip::address_v4::loopback(), static_cast<std::uint16_t>(process_.port)});
        return socket;
    }

    /// What a stranger gets for bytes that it sends at once, until the connection ends.
    std::string Exchange(const std::string& bytes)
    {
        return WhileRunning(
            [&]
            {
                Socket socket = Dial();
                asio::write(socket, asio::buffer(bytes));
                std::string received;
                boost::system::error_code ignored;
                // The read goes on until the gateway ends the connection, and any error counts as
                // that end. A gateway that kept it open would run into the time limit of
                // WhileRunning.
                asio::read(socket, asio::dynamic_buffer(received), ignored);
                return received;
            });
    }

    // Several tests look for records at the level of INFO, such as accepted connections.
    testing::LogCapture log_{diag::log::Severity::Info};
    // The sockets are used with direct calls alone, so nothing ever runs this context.
    asio::io_context context_;
    GatewayProcess process_{log_};
};

} // namespace

TEST_F(TcpInteroperability, SpeaksTheFormatThatAClientAsksFor)
{
    Listen();

    // Of two known formats the first one offered wins, and an unknown one is skipped. If none is
    // known, the answer names no protocol and the connection speaks the binary format.
    const struct
    {
        const char* offer;
        const char* agreed;
        DocFormat format;
    } cases[] = {
        {"tarsk-tbn", "tarsk-tbn", DocFormat::Binary},
        {"tarsk-tba", "tarsk-tba", DocFormat::Archive},
        {"tarsk-tyn", "tarsk-tyn", DocFormat::Yaml},
        {"tarsk-txn, tarsk-tjn", "tarsk-txn", DocFormat::Xml},
        {"chat, tarsk-tjn", "tarsk-tjn", DocFormat::Json},
        {"chat", "", DocFormat::Binary},
    };

    for (const auto& [offer, agreed, format] : cases)
    {
        const auto serializer = CreateDocSerializer();
        const std::string request(serializer->Save(Tree(kRequest), format));
        const std::string reply = WhileRunning(
            [&]
            {
                WebSocket socket(Dial());
                Offer(socket, offer);
                // This overload of handshake hands out the response, from which the agreed
                // protocol can be read.
                beast::websocket::response_type response;
                socket.handshake(response, "host", "/");
                EXPECT_EQ(response["Sec-WebSocket-Protocol"], agreed);
                socket.text(format != DocFormat::Binary); // Both kinds of frames are the same to it.
                socket.write(asio::buffer(request));
                return ReadMessage(socket);
            });
        const TagTree message = serializer->Load(std::string_view(reply), format);
        // The tag x only serves to get a tree that holds the value Stranger, which is what stands
        // under RemoteEndpoint.
        EXPECT_EQ(*Find(message, "RemoteEndpoint"), Tree("x=Stranger").at(0).tree) << offer;
        EXPECT_EQ(*Find(message, "Content"), Tree("a=1")) << offer;
    }
}

TEST_F(TcpInteroperability, AnswersControlFrames)
{
    Listen();
    WhileRunning(
        [&]
        {
            WebSocket socket(Dial());
            socket.handshake("host", "/");
            std::string pong;
            // Beast calls this from within a read. The ping goes out before the request, so its
            // pong is in by the time the reply has been read.
            socket.control_callback(
                [&](beast::websocket::frame_type type, beast::string_view payload)
                {
                    if (type == beast::websocket::frame_type::pong)
                        pong = payload;
                });
            socket.ping("hello");
            // A pong that nobody asked for must be passed over without harm to the connection.
            socket.pong("unasked");
            socket.write(asio::buffer(CreateDocSerializer()->Save(Tree(kRequest), DocFormat::Binary)));
            ReadMessage(socket);
            EXPECT_EQ(pong, "hello");
            // The call waits for the gateway's own close frame and throws if the goodbye goes
            // wrong.
            socket.close(beast::websocket::close_code::normal);
        });
    EXPECT_THAT(log_.Take(), ::testing::Not(Contains(HasSubstr("ERROR"))));
}

TEST_F(TcpInteroperability, EndsAConnectionThatBreaksTheRules)
{
    Listen("Packetizer{MaximalBuffer=1000}");
    testing::Receiver receiver;
    // Declared after the receiver, so it is destroyed before it.
    ConnectionManager connections;
    process_.router->Connect(connections, "Receiver", receiver);
    const std::string handshake =
        websocket::ComposeRequest({"host", "/", websocket::MakeHandshakeKey(), {"tarsk-tbn"}});
    const std::string document(CreateDocSerializer()->Save(
        Tree("LocalEndpoint=Stranger, RemoteEndpoint=Receiver"), DocFormat::Binary));
    // 0x82 starts a complete binary message, and the next byte is its length. A single byte holds
    // lengths up to 125 only, so the document has to stay below that.
    const std::string frame = "\x82" + std::string(1, char(document.size())) + document;
    // The length is given because the second byte is zero, at which a plain literal would end.
    const std::string close("\x88\x00", 2);

    // Each case puts a valid frame before and after the breach, and just the first may arrive. In
    // the last one 0x7f announces a length of eight bytes; 0x01 and seven zeros make that 2 to the
    // power of 56, so the header alone exceeds the buffer of 1000. Only the proper close gets a
    // close frame in return.
    const struct
    {
        std::string frames;
        std::string answer;
        std::size_t delivered;
        const char* record;
    } cases[] = {
        {frame + close + frame, close, 1, ""},
        {frame + "\x80\x01x" + frame, "", 1, "continuation frames not supported"},
        {frame + "\x02\x01x" + frame, "", 1, "fragmentation is not supported"},
        {frame + "\x82\x7f\x01" + std::string(7, '\0') + frame, "", 1, "buffer size limit exceeded"},
    };

    for (const auto& [frames, answer, delivered, record] : cases)
    {
        const std::string received = Exchange(handshake + frames);
        // The answer to the handshake ends with an empty line, and the four characters skipped are
        // that line's end. What follows are the gateway's frames.
        EXPECT_EQ(received.substr(received.find("\r\n\r\n") + 4), answer) << record;
        // One more poll brings the receiver what was read just before the connection ended.
        process_.Poll();
        EXPECT_EQ(receiver.Take().size(), delivered) << record;
        // An empty text is found in any record, so the first case merely asks for some record.
        EXPECT_THAT(log_.Take(), Contains(HasSubstr(record)));
    }
}

TEST_F(TcpInteroperability, DropsNoMoreThanTheMessagesThatItCannotTake)
{
    Listen("Packetizer{MaximalBuffer=50000}");
    testing::Receiver receiver;
    ConnectionManager connections;
    process_.router->Connect(connections, "Receiver", receiver);

    // Leaves the header to OutboundFrame, since some of these documents are too long for a
    // one-byte length.
    const auto frameOf = [](std::string document)
    {
        const websocket::OutboundFrame frame(websocket::Opcode::Binary, std::move(document));
        return std::string(frame.Header()).append(frame.Payload());
    };
    // An envelope with its bracket still open, to which the cases add their content.
    const std::string valid = "(LocalEndpoint:Stranger,RemoteEndpoint:Receiver,";
    const std::string good = frameOf(valid + "Content)");
    // In turn these are no document at all, an empty receiver, a missing sender, an unreadable
    // priority, too many tags, too deep a nesting, and 60000 bytes where the buffer takes 50000.
    const std::string bad[] = {
        frameOf("*"),
        frameOf("(LocalEndpoint:Stranger,RemoteEndpoint)"),
        frameOf("(RemoteEndpoint:Receiver)"),
        frameOf(valid + "Schedule(Priority:high))"),
        frameOf(valid + std::string(10001, ',') + ")"),
        frameOf(valid + "a" + std::string(51, '(') + std::string(51, ')') + ")"),
        frameOf(std::string(60000, 'x')),
    };
    // A good message follows each bad one, so its arrival shows that the connection and the place
    // in the stream have survived.
    std::string frames;
    for (const std::string& frame : bad)
        frames += frame + good;

    for (const char* const protocol : {"tarsk-tbn", "chat"})
    {
        const std::string handshake = websocket::ComposeRequest(
            {"host", "/", websocket::MakeHandshakeKey(), {const_string::View(protocol)}});
        // The closing frame at the end makes the gateway say goodbye and hang up, without which
        // Exchange would not return.
        const std::string received = Exchange(handshake + frames + std::string("\x88\x00", 2));
        EXPECT_TRUE(received.ends_with(std::string("\x88\x00", 2)));
        process_.Poll();
        std::vector<std::string> messages = receiver.Take();
        // A bad message with a readable envelope may reach the receiver as an error, and these are
        // not the good ones.
        std::erase_if(messages,
                      [](const std::string& message) { return message.find("Exception{") != message.npos; });
        // Seven bad frames have seven good ones behind them, so seven messages are due.
        EXPECT_EQ(messages.size(), std::size(bad));

        // The seven failures leave two records: the first is described in full, and the other
        // gives their number as MessagesNum=7.
        std::vector<std::string> records = log_.Take();
        std::erase_if(records, [](const std::string& record) { return record.starts_with("INFO"); });
        // Only the first one may be the fault of a client that speaks something else.
        EXPECT_THAT(records,
                    ::testing::ElementsAre(
                        AllOf(HasSubstr("Message dropped"),
                              HasSubstr(protocol == "chat"sv ? "tarsk-tjn, messages are binary" : "\").")),
                        HasSubstr("MessagesNum=7")));
    }
}

TEST_F(TcpInteroperability, AnswersAMessageWhoseTextItCannotTake)
{
    Listen("Packetizer{MaximalBuffer=50000}");

    // The content is a plain text, as other programs write it.
    const struct
    {
        const char* protocol;
        std::string message;
        std::string unreadable;
    } cases[] = {
        {"tarsk-tbn", "(LocalEndpoint:Stranger,RemoteEndpoint:Service,Content:", "x"},
        {"tarsk-tyn", "LocalEndpoint: Stranger\nRemoteEndpoint: Service\nContent: \"", "\\y\""},
        {"tarsk-txn",
         "<LocalEndpoint>Stranger</LocalEndpoint><RemoteEndpoint>Service</RemoteEndpoint><Content>", "x"},
        {"tarsk-tjn", R"({"LocalEndpoint":"Stranger","RemoteEndpoint":"Service","Content":")", R"(\y"})"},
        {"tarsk-tjn", R"({"LocalEndpoint":"Stranger","RemoteEndpoint":"Service","Content":)", "yes}"},
    };

    for (const auto& [protocol, message, unreadable] : cases)
    {
        // The second text is readable as far as it goes, but its 60000 characters exceed the
        // buffer of 50000.
        for (const std::string& text : {unreadable, std::string(60'000, '1')})
        {
            const std::string answer = WhileRunning(
                [&]
                {
                    WebSocket socket(Dial());
                    Offer(socket, protocol);
                    // Beast would otherwise split a long message into several frames, and the
                    // gateway refuses fragments.
                    socket.auto_fragment(false);
                    socket.handshake("host", "/");
                    socket.write(asio::buffer(message + text));
                    return ReadMessage(socket);
                });
            // The sender hears of the failure over the same connection, which therefore must still
            // be open.
            EXPECT_THAT(answer, HasSubstr("Exception")) << message;
        }
    }
}

TEST_F(TcpInteroperability, RefusesWhatIsNoRequest)
{
    // The short timeout keeps the silent cases quick, and the small buffer makes it easy to send
    // too long a request.
    Listen("Authority=host, ResourceName='/', Handshake{Timeout{Milliseconds=50}, RequestBuffer=300}");
    const std::string key(websocket::MakeHandshakeKey());
    const std::string valid = websocket::ComposeRequest({"host", "/", const_string::View(key), {}});

    // GET, the space and the slash take 5 bytes, and 295 more fill the buffer of 300 without an
    // end of the head, so the answer is 413. A request that merely stops, or never begins, gets no
    // answer and runs into the timeout.
    const struct
    {
        std::string request;
        const char* answer;
    } cases[] = {
        {"EHLO\r\n", "HTTP/1.1 400 Bad Request\r\n\r\n"},
        {websocket::ComposeRequest({"other", "/", const_string::View(key), {}}),
         "HTTP/1.1 400 Bad Request\r\n\r\n"},
        {websocket::ComposeRequest({"host", "/x", const_string::View(key), {}}),
         "HTTP/1.1 400 Bad Request\r\n\r\n"},
        {"GET /" + std::string(295, 'x'), "HTTP/1.1 413 Request Entity Too Large\r\n\r\n"},
        {valid.substr(0, 100), ""},
        {"", ""},
    };

    for (const auto& [request, answer] : cases)
        EXPECT_EQ(Exchange(request), answer) << request;
    EXPECT_THAT(log_.Take(), Contains(HasSubstr("Handshake timeout.")));
}

TEST_F(TcpInteroperability, ConnectsToAServer)
{
    // Port 0 again leaves the choice to the system, and the gateway is told the result. The listen
    // queue holds its connection until the stranger accepts.
    Acceptor acceptor(context_, {asio::ip::address_v4::loopback(), 0});
    Connect(acceptor.local_endpoint().port());
    const auto serializer = CreateDocSerializer();
    const std::string request(serializer->Save(Tree(kRequest), DocFormat::Json));
    const std::string reply = WhileRunning(
        [&]
        {
            WebSocket socket(acceptor.accept());
            beast::flat_buffer buffer;
            beast::http::request<beast::http::string_body> upgrade;
            // The request is read separately from the acceptance, so that its fields can be
            // checked before Beast answers it.
            beast::http::read(socket.next_layer(), buffer, upgrade);
            EXPECT_EQ(upgrade.target(), "/path");
            EXPECT_EQ(upgrade["Host"], "host");
            // The gateway offers all its formats at once, and the server may pick any of them.
            EXPECT_EQ(upgrade["Sec-WebSocket-Protocol"],
                      "tarsk-tbn, tarsk-tba, tarsk-tyn, tarsk-txn, tarsk-tjn");
            // The answer is composed inside accept, so the protocol has to be set before.
            socket.set_option(beast::websocket::stream_base::decorator(
                [](beast::websocket::response_type& response)
                { response.set(beast::http::field::sec_websocket_protocol, "tarsk-tjn"); }));
            socket.accept(upgrade);
            socket.write(asio::buffer(request));
            std::string message = ReadMessage(socket);
            // The call returns once the gateway has answered the goodbye.
            socket.close(beast::websocket::close_code::going_away);
            return message;
        });
    // The reply has to be in JSON, which the server picked although it is the last of the formats
    // offered.
    EXPECT_EQ(*Find(serializer->Load(std::string_view(reply), DocFormat::Json), "Content"), Tree("a=1"));
}

TEST_F(TcpInteroperability, TriesAgainHoweverAServerFails)
{
    Acceptor acceptor(context_, {asio::ip::address_v4::loopback(), 0});
    Connect(acceptor.local_endpoint().port());
    const std::string document(CreateDocSerializer()->Save(Tree(kRequest), DocFormat::Binary));
    const std::string frame = "\x82" + std::string(1, char(document.size())) + document;
    // The same listener serves all rounds, so each accept after the first succeeds only if the
    // gateway has dialled again after the previous failure.
    for (const std::string answer : {"", "SSH-2.0", "HTTP/1.1 400 Bad Request\r\n\r\n", "accept", "reset"})
    {
        const std::string received = WhileRunning(
            [&]
            {
                Socket socket = acceptor.accept();
                // The request is read to its end first, so that closing the socket is an ordinary
                // end unless the case asks for a reset.
                const websocket::UpgradeRequest request = ReadRequest(socket);
                // The first frame comes in the same read as the head.
                const bool accepts = answer == "accept";
                const std::string bytes = accepts ? ComposeAcceptance(request, "tarsk-tbn") + frame : answer;
                asio::write(socket, asio::buffer(bytes));
                // Lingering for zero seconds makes the close send a reset instead of an ordinary
                // end.
                if (answer == "reset")
                    socket.set_option(asio::socket_base::linger(true, 0));
                char first = 0;
                // The first byte that comes back is the start of the reply, 0x82 for a binary
                // message. It shows that the frame sent along with the head was not lost with the
                // handshake's buffer.
                if (accepts)
                    asio::read(socket, asio::buffer(&first, 1));
                return std::string(1, first);
            });
        EXPECT_EQ(received, answer == "accept" ? "\x82" : std::string(1, '\0'));
    }
}

TEST_F(TcpInteroperability, AFloodKeepsNoPollFromReturning)
{
    Listen();
    std::atomic<bool> isOver = false;
    std::thread flood(
        [&]
        {
            Socket socket = Dial();
            asio::write(socket, asio::buffer(websocket::ComposeRequest(
                                    {"host", "/", websocket::MakeHandshakeKey(), {"tarsk-tyn"}})));
            const std::string document(CreateDocSerializer()->Save(Tree(kRequest), DocFormat::Yaml));
            std::string frames;
            // A thousand requests go into each write, so that there is always more to read while a
            // poll is at work.
            for (int count = 0; count < 1000; ++count)
                frames += "\x82" + std::string(1, char(document.size())) + document;
            const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(5);
            boost::system::error_code error;
            // No reply is ever read here, so the write may block for good once the gateway stops
            // taking requests. The reset below is what frees it then.
            while (!error && std::chrono::steady_clock::now() < deadline)
                asio::write(socket, asio::buffer(frames), error);
            // This becomes true only if the five seconds pass without an error, so a connection
            // that the test cuts off doesn't count.
            isOver = !error;
        });
    bool isOpen = false;
    process_.gateway->PeerConnected().connect([&](const const_string&) { isOpen = true; });
    EXPECT_TRUE(RunUntil([&] { return isOpen; }, {&process_}));
    // The poll has to return while the stranger is still sending. One that read until nothing was
    // left would last for the whole five seconds.
    process_.Poll();
    EXPECT_FALSE(isOver);
    // Ending the connection makes the pending write fail, so that the thread can be joined.
    process_.gateway.reset();
    flood.join();
}

TEST_F(TcpInteroperability, ACrowdAtTheDoorKeepsNoPollFromReturning)
{
    Listen();
    std::vector<Socket> crowd;
    // All fifty connections are complete in the listen queue before the gateway is polled at all.
    while (crowd.size() < 50)
        crowd.push_back(Dial());
    std::size_t accepted = 0;
    // Taking the log empties it, so the number accepted so far is carried over from call to call.
    const auto areIn = [&]
    {
        accepted += std::ranges::count_if(log_.Take(), [](const std::string& record)
                                          { return record.find("Connection accepted") != record.npos; });
        return accepted == crowd.size();
    };
    process_.Poll();
    // One poll may accept some of them but not the whole crowd, or a longer queue would hold up
    // everything else in the process.
    EXPECT_FALSE(areIn());
    EXPECT_TRUE(RunUntil(areIn, {&process_}));
}

TEST_F(TcpInteroperability, SendsSmallFramesAtOnceUnlessToldOtherwise)
{
    for (const bool isAtOnce : {true, false})
    {
        Listen(isAtOnce ? "" : "Socket{NoDelay=false}");
        const Socket stranger = Dial();
        ASSERT_TRUE(RunUntil([&] { return HasLogged(log_, "Connection accepted"); }, {&process_}));

        // The gateway's end of the connection is one of this process's descriptors.
        int noDelay = -1;
        for (int descriptor = 0; descriptor < 1000; ++descriptor)
        {
            asio::ip::tcp::endpoint peer;
            // The same variable is the size of the address and then that of the option, since both
            // calls want a pointer to it.
            socklen_t size = peer.capacity();
            // The far end of the gateway's socket is the stranger's own address, which tells it
            // from the stranger's descriptor. Numbers that are no connected socket make
            // getpeername fail and are passed over.
            if (::getpeername(descriptor, peer.data(), &size) == 0 && peer == stranger.local_endpoint())
                ::getsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &noDelay, &(size = sizeof(noDelay)));
        }
        EXPECT_EQ(noDelay, isAtOnce);
    }
}

namespace
{

/// Sends each guest more than the system holds for it, and more than may wait for long.
class TcpBacklog : public TcpInteroperability
{
protected:
    // Three hundred messages of 100000 characters are thirty million bytes for each guest.
    static constexpr int kMessages = 300;

    // The time given for the handshake also limits how long a guest may leave its messages unread
    // or the goodbye unanswered, which is why each test chooses its own.
    void Serve(const std::string& timeout)
    {
        Listen("Packetizer{MaximalBuffer=100000}, Handshake{Timeout{" + timeout + "}}");
        process_.gateway->PeerConnected().connect(
            [this](const const_string& name)
            {
                TagTree message = Tree("LocalEndpoint=Service, RemoteEndpoint=Stranger, Content");
                message.FindUnique("Content")->tree.payload = Array<char>(100'000, 'x');
                // All messages are posted in one go from within the signal, so the backlog exists
                // before the guest can have read any of it.
                for (int count = 0; count < kMessages; ++count)
                    process_.gateway->Post(message, name);
            });
    }
};

} // namespace

TEST_F(TcpBacklog, ReachesWhoeverReads)
{
    // Five seconds leave a reader ample time, so a connection that ended too early would have to
    // be the gateway's doing.
    Serve("Seconds=5");
    WhileRunning(
        [&]
        {
            WebSocket socket(Dial());
            socket.handshake("host", "/");
            // A read throws if the connection ends before all messages are in, and that would come
            // out of WhileRunning.
            for (int count = 0; count < kMessages; ++count)
                ReadMessage(socket);
        });
}

TEST_F(TcpBacklog, EndsTheConnectionOfWhoeverDoesNot)
{
    Serve("Milliseconds=100");
    Socket socket = Dial();
    // The handshake is sent as plain bytes, and nothing is ever read from this socket, not even
    // the answer.
    asio::write(socket,
                asio::buffer(websocket::ComposeRequest({"host", "/", websocket::MakeHandshakeKey(), {}})));
    EXPECT_TRUE(RunUntil(
        [&] { return HasLogged(log_, "doesn't read (Name=Guest,RemoteEndpoint=127.0.0.1:"); }, {&process_}));
}

TEST_F(TcpBacklog, TakesNoMoreFromAClientThatTakesLittle)
{
    Listen("Packetizer{MaximalBuffer=100000}");
    Socket socket = Dial();
    asio::write(socket,
                asio::buffer(websocket::ComposeRequest({"host", "/", websocket::MakeHandshakeKey(), {}})));
    // The service sends the content back, so each request of 50000 characters calls for a reply of
    // about the same size.
    const websocket::OutboundFrame frame(
        websocket::Opcode::Binary,
        "(LocalEndpoint:Stranger,RemoteEndpoint:Service,Content:" + std::string(50'000, 'x') + ")");
    const std::string request = std::string(frame.Header()).append(frame.Payload());
    // The same thread polls the process and plays the client, so neither the read nor the write
    // may block.
    socket.non_blocking(true);

    // The bound for a gateway that never stops reading. Reaching it ends the wait and fails the
    // comparison at the end.
    constexpr std::size_t kMost = 100'000'000;
    std::size_t sentSize = 0;
    int pollsWithoutProgress = 0;
    const auto isStuck = [&]
    {
        char taken;
        boost::system::error_code error;
        // Taking a single byte for each poll shows that even a client that does read a little
        // can't make the gateway pile up replies.
        socket.read_some(asio::buffer(&taken, 1), error);
        // The system may take just a part of a frame. The remainder tells how much of the current
        // copy is out: after two and a half frames the write goes on in the middle of the third.
        const std::size_t size = socket.write_some(asio::buffer(request) + sentSize % request.size(), error);
        sentSize += size;
        // One write without success may be chance, so a thousand in a row are needed, and any
        // progress starts the count again.
        pollsWithoutProgress = size > 0 ? 0 : pollsWithoutProgress + 1;
        return pollsWithoutProgress == 1000 || sentSize > kMost;
    };
    EXPECT_TRUE(RunUntil(isStuck, {&process_}));
    EXPECT_LT(sentSize, kMost);
}

TEST_F(TcpBacklog, WaitsForNoGoodbyeForLong)
{
    // One reads nothing, the other one all but the goodbye.
    for (const bool reads : {false, true})
    {
        Serve("Milliseconds=100");
        Socket socket = Dial();
        asio::write(socket, asio::buffer(
                                websocket::ComposeRequest({"host", "/", websocket::MakeHandshakeKey(), {}})));
        // The backlog is posted when the connection opens, so it is queued by now.
        ASSERT_TRUE(RunUntil([&] { return process_.gateway->IsConnected("Guest"); }, {&process_}));
        const auto address = socket.local_endpoint();
        // From the gateway's side the far end is the stranger's local address. The queue is kept,
        // so the goodbye has to wait behind the whole backlog.
        process_.router->Send(Tree("LocalEndpoint=Service, RemoteEndpoint=Gate{Relay, Slot=Close, "
                                   "TcpAddress=127.0.0.1, TcpPort=" +
                                   std::to_string(address.port()) +
                                   "}, Content{DiscardOutboundQueue=false}"));
        socket.non_blocking(true);
        bool hasEnded = false;
        process_.gateway->PeerDisconnected().connect([&](const const_string&) { hasEnded = true; });
        const auto isOver = [&]
        {
            // One megabyte for each poll drains the backlog quickly, and being static it takes no
            // room on the stack.
            static char bytes[1 << 20];
            boost::system::error_code ignored;
            // The bytes are never looked at, so the close frame among them gets no answer.
            if (reads)
                socket.read_some(asio::buffer(bytes), ignored);
            return hasEnded;
        };
        EXPECT_TRUE(RunUntil(isOver, {&process_}));
        // The record tells the cases apart: a backlog that doesn't move, or a goodbye that was
        // sent and not returned.
        EXPECT_THAT(log_.Take(), Contains(HasSubstr(reads ? "doesn't answer the goodbye" : "doesn't read")));
    }
}

TEST_F(TcpBacklog, HoldsOnePong)
{
    Serve("Seconds=5");
    // The flag is set while the process is polled and read on the stranger's thread, hence the
    // atomic.
    std::atomic<bool> hasReceived = false;
    testing::Receiver receiver([&](const TagTree&) { hasReceived = true; });
    ConnectionManager connections;
    process_.router->Connect(connections, "Receiver", receiver);
    WhileRunning(
        [&]
        {
            WebSocket socket(Dial());
            socket.handshake("host", "/");
            std::vector<std::string> pongs;
            socket.control_callback([&](beast::websocket::frame_type, beast::string_view payload)
                                    { pongs.emplace_back(payload); });
            // One message is read to be sure that the backlog has been queued. From here on
            // nothing is read until the pings are dealt with, so the pongs can't leave.
            ReadMessage(socket);
            for (int count = 0; count < 1000; ++count)
                socket.ping(std::to_string(count).c_str());
            // Frames are handled in their order, so when this message reaches the receiver, the
            // thousand pings before it have been seen.
            socket.write(asio::buffer(CreateDocSerializer()->Save(
                Tree("LocalEndpoint=Stranger, RemoteEndpoint=Receiver"), DocFormat::Binary)));
            while (!hasReceived)
                std::this_thread::yield();
            socket.write(asio::buffer(CreateDocSerializer()->Save(Tree(kRequest), DocFormat::Binary)));
            // One of the 300 messages was read above, so 299 are left, and the reply to the last
            // request makes it 300 again. The pong has to come in ahead of that reply.
            for (int count = 0; count < kMessages; ++count)
                ReadMessage(socket);
            // A newer pong replaces one that still waits, so of 0 to 999 only the last is sent,
            // and pings can't make the queue grow.
            EXPECT_THAT(pongs, ::testing::ElementsAre("999"));
        });
}

TEST_F(TcpInteroperability, StartsOverAfterAnyConnectionThatHasOpened)
{
    Acceptor acceptor(context_, {asio::ip::address_v4::loopback(), 0});
    // With a delay of an hour, the second and third connection can come in time only if the delay
    // isn't applied after a connection that has opened.
    process_.Start(
        Tree("Peers{{Resolver{Address=127.0.0.1, Port=" + std::to_string(acceptor.local_endpoint().port()) +
             "}, Reconnector{Delay{Hours=1}}, Connection{Authority=host, ResourceName='/'}}}"));
    WhileRunning(
        [&]
        {
            // The socket is a temporary, so it is closed as soon as the handshake is done.
            for (int count = 0; count < 3; ++count)
                WebSocket(acceptor.accept()).accept();
        });
}

TEST_F(TcpInteroperability, GivesUpAServerThatRefusesEveryHandshake)
{
    Acceptor acceptor(context_, {asio::ip::address_v4::loopback(), 0});
    process_.Start(
        Tree("Peers{{Resolver{Address=127.0.0.1, Port=" + std::to_string(acceptor.local_endpoint().port()) +
             "}, Reconnector{Attempts=4, Delay{Milliseconds=10}}, "
             "Connection{Authority=host, ResourceName='/'}}}"));
    WhileRunning(
        [&]
        {
            // The accepted socket is dropped at once, so the gateway's request stays without an
            // answer.
            for (int count = 0; count < 3; ++count)
                acceptor.accept();
        });
    std::vector<std::string> records;
    const auto isGivenUp = [&]
    {
        // The records are kept over all polls, because the last assertion needs the whole history.
        std::ranges::move(log_.Take(), std::back_inserter(records));
        return !records.empty() && records.back().find("given up") != std::string::npos;
    };
    EXPECT_TRUE(RunUntil(isGivenUp, {&process_}));
    EXPECT_THAT(records.back(), AllOf(HasSubstr("Handshake has failed, and the peer is given up"),
                                      HasSubstr("Reason=Handshake re")));

    // The TCP connections did come about, but without a finished handshake none may be reported as
    // established.
    EXPECT_THAT(records, ::testing::Not(Contains(HasSubstr("Connection established"))));
}

TEST_F(TcpInteroperability, TellsOfAServerWheneverItIsAnotherMatter)
{
    // This acceptor merely finds a free port. Once it is closed, dialling there is refused, until
    // the test listens at the same address again.
    Acceptor acceptor(context_, {asio::ip::address_v4::loopback(), 0});
    const auto address = acceptor.local_endpoint();
    acceptor.close();
    process_.Start(Tree("Peers{{Resolver{Address=127.0.0.1, Port=" + std::to_string(address.port()) +
                        "}, Reconnector{Delay{Milliseconds=10}, Exponent=1}, "
                        "Connection{Authority=host, ResourceName='/'}}}"));
    std::vector<std::string> records;
    const auto takeRecords = [&]
    {
        for (std::string& record : log_.Take())
        {
            // Information is left out apart from connections that were established, since these
            // belong to the expected sequence.
            if (!record.starts_with("INFO") || record.find("Connection established") != record.npos)
                records.push_back(std::move(record));
        }
        return records.size();
    };
    // The refusal has to be on record before anybody listens, or the sequence would lack its first
    // entry.
    ASSERT_TRUE(RunUntil([&] { return takeRecords() == 1; }, {&process_}));

    acceptor = Acceptor(context_, address);
    WhileRunning(
        [&]
        {
            // The first 400 is told, the second is not. 503 is told, but the 400 after it is known
            // already. Then 101 opens a connection, which wipes the memory, so the next 400 is
            // told again and the last two are not.
            for (const int status : {400, 400, 503, 400, 101, 400, 400, 400})
            {
                Socket socket = acceptor.accept();
                const websocket::UpgradeRequest request = ReadRequest(socket);
                // The acceptance comes with a close frame right behind it, so this connection
                // opens and ends without anything else being sent.
                const std::string answer = status == 101
                                               ? ComposeAcceptance(request, "") + std::string("\x88\x00", 2)
                                               : websocket::ComposeRefusal({status, "Status"});
                asio::write(socket, asio::buffer(answer));
                boost::system::error_code ignored;
                // Waits until the gateway has hung up, so that the next attempt is a new one. The
                // string lives until the end of the full expression, which is as long as the read
                // needs it.
                asio::read(socket, asio::dynamic_buffer(*std::make_unique<std::string>()), ignored);
            }
        });
    takeRecords();
    EXPECT_THAT(records, ::testing::ElementsAre(HasSubstr("refused"), HasSubstr("400"), HasSubstr("503"),
                                                HasSubstr("Connection established"), HasSubstr("400")));
}

TEST_F(TcpInteroperability, TellsOfAClientWheneverItIsAnotherMatter)
{
    Listen("Authority=right");
    // Several failures are remembered at a time: after wrong and bad, neither is told again when
    // it returns. A successful handshake is told each time and wipes that memory, so the next
    // wrong is news once more.
    for (const auto& [authority, isNews] : {std::pair("wrong", true),
                                            {"wrong", false},
                                            {"bad", true},
                                            {"wrong", false},
                                            {"bad", false},
                                            {"right", true},
                                            {"right", true},
                                            {"wrong", true},
                                            {"wrong", false}})
    {
        log_.Take();
        // The close frame at the end lets an accepted connection finish, so that Exchange returns
        // there too.
        Exchange(websocket::ComposeRequest(
                     {const_string::View(authority), "/", websocket::MakeHandshakeKey(), {}}) +
                 std::string("\x88\x00", 2));
        std::string records;
        for (const std::string& record : log_.Take())
            records += record.substr(record.find(": ") + 2, 20) + "\n";
        const std::string failure = authority == "right"sv ? "" : "Handshake authority \n";
        // A client that is no news leaves no record at all, not even of its connection being
        // accepted.
        EXPECT_EQ(records, isNews ? "Connection accepted \n" + failure : "") << authority;
    }
}

TEST_F(TcpInteroperability, WarnsOnceOfAServerThatIsNotThere)
{
    Acceptor acceptor(context_, {asio::ip::address_v4::loopback(), 0});
    const std::string port = std::to_string(acceptor.local_endpoint().port());
    // Nobody listens on the port any more, so each attempt is refused.
    acceptor.close();
    process_.Start(Tree("Peers{{Resolver{Address=127.0.0.1, Port=" + port +
                        "}, Reconnector{Attempts=5, Delay{Milliseconds=10}}, "
                        "Connection{Authority=host, ResourceName='/'}}}"));
    std::vector<std::string> failures;
    const auto isGivenUp = [&]
    {
        for (const std::string& record : log_.Take())
        {
            if (record.find("Connection is not established") != record.npos)
                failures.push_back(record);
        }
        // The record at the level of ERROR is the one that gives up, so the wait ends with it.
        return !failures.empty() && failures.back().starts_with("ERROR");
    };
    ASSERT_TRUE(RunUntil(isGivenUp, {&process_}));
    // Five attempts leave two records, a warning for the first failure and the final error, with
    // silence in between.
    EXPECT_THAT(failures, ::testing::ElementsAre(AllOf(::testing::StartsWith("WARN"), HasSubstr("refused")),
                                                 ::testing::_));
}

TEST_F(TcpInteroperability, AcceptsAgainOnceItHasDescriptors)
{
    process_.Start(Tree("Acceptor{Address=127.0.0.1, Port=0, ReacceptDelay{Milliseconds=0}}"));
    // The stranger needs a descriptor itself, so it connects before the limit is lowered.
    const Socket socket = Dial();
    rlimit limit;
    ::getrlimit(RLIMIT_NOFILE, &limit);
    // Descriptors that are already open go on working under a limit of zero, but accept can't get
    // a new one. The hard limit is kept, so that the old value can be restored.
    const rlimit none{0, limit.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &none);
    // Just one poll runs under the lowered limit, as anything else in this process that opened a
    // descriptor would fail too.
    process_.Poll();
    ::setrlimit(RLIMIT_NOFILE, &limit);
    EXPECT_THAT(log_.Take(), Contains(HasSubstr("Connection is not accepted")));

    // The client still waits in the listen queue, so the gateway gets it when it tries again.
    EXPECT_TRUE(RunUntil([&] { return HasLogged(log_, "Connection accepted"); }, {&process_}));
}

TEST_F(TcpInteroperability, OutlivesAThousandUnrulyClients)
{
    // The short timeout clears away the clients that stop in the middle of a handshake.
    process_.Start(Tree("Acceptor{Address=127.0.0.1, Port=0, ReacceptDelay{Milliseconds=1}}, "
                        "Connection{Handshake{Timeout{Milliseconds=100}}}"));
    const std::string handshake = websocket::ComposeRequest({"host", "/", websocket::MakeHandshakeKey(), {}});
    std::vector<Socket> stalled;
    for (int index = 0; index < 1000; ++index)
    {
        Socket socket = Dial();
        // In turn the clients say nothing, send rubbish, stop within the request, announce a frame
        // of the greatest length that eight bytes can hold, or send a message that can't be read.
        const std::string bytes[] = {"", "rubbish\r\n\r\n", handshake.substr(0, 50),
                                     handshake + "\x82\x7f\xff\xff\xff\xff\xff\xff\xff\xff",
                                     handshake + "\x82\x01*"};
        asio::write(socket, asio::buffer(bytes[index % 5]));
        // A third of the clients end with a reset, another third stay open until 300 are held, and
        // the rest close normally. As five kinds of bytes meet three kinds of ending, all fifteen
        // pairs occur.
        if (index % 3 == 0)
            socket.set_option(asio::socket_base::linger(true, 0));
        // Both ends of a connection are descriptors of this process, so a held client may cost two
        // of them, hence the bound.
        if (index % 3 == 1 && stalled.size() < 300)
            stalled.push_back(std::move(socket));
        // This closes a socket that wasn't kept before the poll below, instead of at the end of
        // the round.
        socket = Socket(context_);
        // Polling once in seven clients lets several gather in the queue, some of which are gone
        // again before they are accepted.
        if (index % 7 == 0)
            process_.Poll();
    }
    // After all that, an ordinary client must still get through the handshake and have its reply.
    const std::string reply = WhileRunning(
        [&]
        {
            WebSocket socket(Dial());
            socket.handshake("host", "/");
            socket.write(asio::buffer(CreateDocSerializer()->Save(Tree(kRequest), DocFormat::Binary)));
            return ReadMessage(socket);
        });
    EXPECT_THAT(reply, HasSubstr("Stranger"));
}

} // namespace orvan::rt::comm::tcp
