// Messages between real processes: runners, each with a gateway.

#include "runtime/model/data/document.hpp"
#include "tests/support/gateway.hpp"
#include "tests/support/runner.hpp"

#include <boost/algorithm/string/replace.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/write.hpp>
#include <gmock/gmock.h>

#include <thread>

namespace orvan::rt
{

namespace
{

namespace asio = boost::asio;

using testing::GatewayProcess;
using ::testing::HasSubstr;
using testing::Receiver;
using testing::RunUntil;
using Socket = asio::ip::tcp::socket;

/// The settings of a peer that is tried again soon.
std::string PeerAt(int port)
{
    return "Peers{{Resolver{Address=127.0.0.1, Port=" + std::to_string(port) +
           "}, Connection=Next{Authority=localhost, ResourceName='/'}}}";
}

std::string Routing(int port)
{
    return "TcpAddress=127.0.0.1, TcpPort=" + std::to_string(port);
}

/// A runner with a gateway. It listens on the same port whenever it is started again.
class Node
{
public:
    explicit Node(std::string peers = "") : peers_(std::move(peers)) { Start(); }

    ~Node() { Kill(); }

    int Port() const { return port_; }

    void Start()
    {
        SaveDocument(folder_ / "bootstrap.yaml",
                     Tree("Runtime{System{PollingPeriod{Milliseconds=1}}, Execution{Proactor}, "
                          "Diagnostics{Logging{Severity{Inert=Info, Reactive=Info, Impulse=Info}, "
                          "Sinks{Console}}}, Communication{Router{Service=System.Router}, Tcp{Gateway{"
                          "Acceptor{Address=127.0.0.1, Port=" +
                          std::to_string(port_) + "}, " + peers_ + "}}}}"));
        runner_.emplace(folder_);
        const std::string record = runner_->ReadUntil("Listening for connections").back();
        port_ = std::stoi(record.substr(record.rfind(':') + 1));
    }

    void Kill()
    {
        runner_->Signal(SIGKILL);
        runner_->ReadAll();
        EXPECT_EQ(runner_->Wait(), -SIGKILL);
    }

    void WaitUntilConnected() { runner_->ReadUntil("Connection established (Local"); }

private:
    const testing::TemporaryFolder folder_;
    const std::string peers_;
    std::optional<testing::Runner> runner_;
    int port_ = 0;
};

/// Stands between a client and a server, and lets the client offer a single subprotocol.
class Censor
{
public:
    Censor(int serverPort, std::string protocol) : protocol_(std::move(protocol))
    {
        thread_ = std::thread(
            [this, serverPort]
            {
                Socket client = acceptor_.accept();
                Socket server(context_);
                server.connect({asio::ip::address_v4::loopback(), static_cast<std::uint16_t>(serverPort)});
                std::thread back([&] { Carry(server, client); });
                Carry(client, server);
                back.join();
            });
    }

    ~Censor() { thread_.join(); }

    int Port() const { return acceptor_.local_endpoint().port(); }

private:
    void Carry(Socket& from, Socket& to) const
    {
        boost::system::error_code error;
        std::string bytes;
        for (char buffer[4096]; !error;)
        {
            bytes.assign(buffer, from.read_some(asio::buffer(buffer), error));
            boost::replace_all(bytes, "tarsk-tbn, tarsk-tba, tarsk-tyn, tarsk-txn, tarsk-tjn", protocol_);
            if (!error)
                asio::write(to, asio::buffer(bytes), error);
        }
        to.shutdown(Socket::shutdown_both, error);
        from.shutdown(Socket::shutdown_both, error);
    }

    const std::string protocol_;
    asio::io_context context_;
    asio::ip::tcp::acceptor acceptor_{context_, {asio::ip::address_v4::loopback(), 0}};
    std::thread thread_;
};

/// This process asks, by way of one node.
class ExchangeTest : public ::testing::Test
{
protected:
    ExchangeTest() { process_.router->Connect("Asker", asker_); }

    void Connect(const Node& node)
    {
        process_.Start(Tree(PeerAt(node.Port())));
        process_.gateway->PeerConnected().connect([this](const const_string&) { isConnected_ = true; });
        WaitUntilConnected();
    }

    void WaitUntilConnected()
    {
        ASSERT_TRUE(RunUntil([this] { return std::exchange(isConnected_, false); }, {&process_}));
    }

    /// What comes back from an address that the node understands.
    TagTree Ask(const std::string& address, const TagTree& content = {})
    {
        TagTree message = Tree("LocalEndpoint=Asker, RemoteEndpoint=" + address);
        message.Append("Content", content);
        answer_.reset();
        process_.gateway->Post(std::move(message), "Next");
        EXPECT_TRUE(RunUntil([this] { return answer_.has_value(); }, {&process_}));
        return std::move(answer_).value_or(TagTree());
    }

    testing::LogCapture log_{diag::log::Severity::Info};
    GatewayProcess process_{log_};
    std::optional<TagTree> answer_;
    Receiver asker_{[this](TagTree message) { answer_ = std::move(message); }};
    bool isConnected_ = false;
};

} // namespace

TEST_F(ExchangeTest, TwoProcessesUnderstandEachOtherInEveryFormat)
{
    TagTree content = Tree("Text='<a> & - b: ]]>', Empty, Mesh{Positions}");
    auto& positions = FetchResized<Array<char>>(content, Tag("Mesh") / "Positions", 100000);
    std::generate(positions.begin(), positions.end(), [next = 0]() mutable { return char(next += 7); });
    for (const char* protocol : {"tarsk-tbn", "tarsk-tba", "tarsk-tyn", "tarsk-txn", "tarsk-tjn"})
    {
        const Node second;
        const Censor censor(second.Port(), protocol);
        Node first(PeerAt(censor.Port()));
        first.WaitUntilConnected();
        Connect(first);

        const std::string relay = "System.TcpGateway{" + Routing(censor.Port()) + ", Relay=";
        const TagTree answer = Ask(relay + "System.Router{Slot=Echo}}", content);
        EXPECT_EQ(FindOr(answer, "Content"), content) << protocol;
        EXPECT_THAT(ToText(Ask(relay + "System.Router{Slot=Sing}}")), HasSubstr("invalid method"));
        EXPECT_THAT(ToText(Ask(relay + "Nobody}")), HasSubstr("invalid endpoint"));
        process_.gateway.reset();
    }
}

TEST_F(ExchangeTest, AnyProcessOfAChainMayStartAgain)
{
    Node last;
    Node middle(PeerAt(last.Port()));
    Node first(PeerAt(middle.Port()));
    const std::string toLast = "System.TcpGateway{" + Routing(middle.Port()) + ", Relay=System.TcpGateway{" +
                               Routing(last.Port()) + ", Relay=System.Router{Slot=Echo}}}";
    middle.WaitUntilConnected();
    first.WaitUntilConnected();
    Connect(first);
    EXPECT_EQ(FindOr(Ask(toLast, Tree("a=1")), "Content"), Tree("a=1"));

    last.Kill();
    EXPECT_THAT(ToText(Ask(toLast)), HasSubstr("invalid tcp endpoint"));
    last.Start();
    middle.WaitUntilConnected();
    EXPECT_EQ(FindOr(Ask(toLast, Tree("a=2")), "Content"), Tree("a=2"));

    middle.Kill();
    middle.Start();
    middle.WaitUntilConnected();
    first.WaitUntilConnected();
    EXPECT_EQ(FindOr(Ask(toLast, Tree("a=3")), "Content"), Tree("a=3"));

    first.Kill();
    first.Start();
    first.WaitUntilConnected();
    WaitUntilConnected();
    EXPECT_EQ(FindOr(Ask(toLast, Tree("a=4")), "Content"), Tree("a=4"));
}

TEST(Ask, FailsUnlessItGetsAnAnswerThatIsNoError)
{
    const Node node;
    const testing::TemporaryFolder folder;
    SaveDocument(folder / "bootstrap.yaml",
                 Tree("Runtime{Execution{Proactor}, Communication{Router, Tcp{Gateway{" +
                      PeerAt(node.Port()) + "}}}}"));

    const struct
    {
        const char* message;
        const char* reason;
    } cases[] = {
        {"LocalEndpoint=Ask, RemoteEndpoint=System.Router{Slot=Echo}", ""},
        {"LocalEndpoint=Ask, RemoteEndpoint=Nobody",
         "Message=\"Error occurred: invalid endpoint. (Nobody)\"\n"},
        {"LocalEndpoint=Ask, RemoteEndpoint=System.Router{Slot=Sing}",
         "Message=\"Error occurred: invalid method. (Sing)\"\n"},
        {"LocalEndpoint=Ask", "ask: path resolution failed: RemoteEndpoint\n"},
    };

    for (const auto& [message, reason] : cases)
    {
        SaveDocument(folder / "message.yaml", Tree(message));
        const std::string program = (testing::SampleFolder("exchange") / "ask").string();
        const int status = std::system(("cd '" + folder.Path().string() + "' && timeout 60 '" + program +
                                        "' bootstrap.yaml message.yaml >answer.yaml 2>errors")
                                           .c_str());
        EXPECT_EQ(WEXITSTATUS(status), *reason ? 1 : 0) << message;
        EXPECT_THAT(folder.Read("errors"), ::testing::EndsWith(reason));
    }
}

} // namespace orvan::rt
