/*
 * Drives a listening and a dialling gateway over the loopback address and checks the messages,
 * connection signals and log records that come of it. The fixture starts the server first, because
 * the client's settings need the port that the server got, and lets the signals of both gateways
 * append to one shared event list. The tests then poll the processes until a condition holds,
 * mostly through Run and its callers Expect, Receive and Answer, which consume what they have
 * waited for. A gateway that is started anew reports to the event list only after another call of
 * Watch.
 */
#include "runtime/model/communication/tcp/gateway.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "tests/support/gateway.hpp"

#include <boost/system/system_error.hpp>
#include <gmock/gmock.h>

namespace orvan::rt::comm::tcp
{

namespace
{

using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using testing::GatewayProcess;
using testing::HasLogged;
using ::testing::HasSubstr;
using testing::Receiver;
using testing::RunUntil;

// Port 0 lets the system choose a free port, which the tests then read from the process. A fixed
// port is for restarts, where the client still dials the old one.
TagTree ServerSettings(int port = 0)
{
    return Tree("Acceptor{Address=127.0.0.1, Port=" + std::to_string(port) + "}, Connection=Guests");
}

// Post and the signals know the connection by the name under Connection, not by the name of the
// peer: unnamed peers with the same Connection are called Physics too.
TagTree ClientSettings(int port)
{
    return Tree("Peers{Physics{Resolver{Address=127.0.0.1, Port=" + std::to_string(port) +
                "}, Connection=Physics{Authority=localhost, ResourceName='/'}}}");
}

/// Two processes, of which one connects to the other.
class TcpGatewayTest : public ::testing::Test
{
protected:
    TcpGatewayTest()
    {
        client_.router->Connect("Asker", asker_);
        // The server has to be started before the next line reads its port.
        server_.Start(ServerSettings());
        client_.Start(ClientSettings(server_.port));
        Watch(client_, "client");
        Watch(server_, "server");
    }

    /// Notes when connections open and end.
    void Watch(GatewayProcess& process, const std::string& side)
    {
        // The handler outlives this call, so it holds a copy of the side, although that came in as
        // a reference.
        process.gateway->PeerConnected().connect([=, this](const const_string& name)
                                                 { events_.push_back(side + " +" + std::string(name)); });
        process.gateway->PeerDisconnected().connect([=, this](const const_string& name)
                                                    { events_.push_back(side + " -" + std::string(name)); });
    }

    template <typename Condition>
    void Run(Condition condition)
    {
        // Both processes are polled, as neither gets through a handshake without the other. A
        // failed assertion leaves just this helper and not the test, so callers have to cope with
        // a condition that never came true.
        ASSERT_TRUE(RunUntil(condition, {&client_, &server_})) << ::testing::PrintToString(log_.Take());
    }

    /// The server's system accepts the connection, but nobody answers the request yet.
    void AwaitConnection()
    {
        // Leaving the server out of the polled processes is what holds the handshake open.
        ASSERT_TRUE(RunUntil([&] { return HasLogged(log_, "Handshake begins"); }, {&client_}));
    }

    /// Waits for exactly these events, in any order.
    void Expect(std::vector<std::string> events)
    {
        // Waiting for the number and not for the content lets a wrong event fail in the comparison
        // below, with both lists printed, instead of running into the time limit.
        Run([&] { return events_.size() >= events.size(); });
        // The list is emptied along with the check, so the next call sees later events only.
        EXPECT_THAT(std::exchange(events_, {}), ::testing::UnorderedElementsAreArray(events));
    }

    /// The next messages that reach a receiver.
    std::vector<std::string> Receive(Receiver& receiver, std::size_t count)
    {
        std::vector<std::string> messages;
        Run(
            [&]
            {
                // Messages may arrive over several polls, so they are gathered outside the
                // condition, which runs again and again.
                std::ranges::move(receiver.Take(), std::back_inserter(messages));
                return messages.size() >= count;
            });
        // More messages than wanted are a failure too, which is how duplicates are noticed.
        EXPECT_EQ(messages.size(), count);
        // After a failed wait this fills up with empty strings, so that Answer can still call
        // front().
        messages.resize(count);
        return messages;
    }

    /// What the server's service was asked. It also hears of replies that came too late for a connection.
    std::vector<std::string> TakeRequests()
    {
        // This takes what is there and doesn't wait, so the caller must first have seen something
        // that proves the requests have arrived.
        std::vector<std::string> messages = server_.service.Take();
        std::erase_if(messages,
                      [](const std::string& message) { return message.find("Exception{") != message.npos; });
        return messages;
    }

    /// The next message that reaches the asker.
    std::string Answer() { return Receive(asker_, 1).front(); }

    // Members are destroyed in reverse order. The log and the event list come before the processes
    // because gateways still write to both while they go down.
    testing::LogCapture log_;
    std::vector<std::string> events_;
    GatewayProcess server_{log_};
    GatewayProcess client_{log_};
    Receiver asker_;
};

// The part of a Gate endpoint that picks the connection, by the address and port of its far end.
std::string Routing(int port)
{
    return "TcpAddress=127.0.0.1, TcpPort=" + std::to_string(port);
}

} // namespace

TEST_F(TcpGatewayTest, CarriesAMessageAndItsReply)
{
    Expect({"client +Physics", "server +Guests"});
    client_.gateway->Post(Tree("LocalEndpoint=Asker{Slot=s}, RemoteEndpoint=Service, Content=1{a}, Token=t"),
                          "Physics");
    // The service's address comes back wrapped as the Relay of a Gate endpoint that names the
    // server, so whoever answers it is led through the same connection. Slot and token return as
    // they were sent.
    EXPECT_EQ(Answer(), "LocalEndpoint=Gate{" + Routing(server_.port) +
                            ", Relay=Service}, RemoteEndpoint=Asker{Slot=s}, Token=t, Content=1{a}");
    client_.gateway->Post(Tree("LocalEndpoint=Asker, RemoteEndpoint=Service, Content"), "Nobody");
    client_.Poll();
    EXPECT_THAT(server_.service.Take(), ElementsAre(HasSubstr("Token=t")));
}

TEST_F(TcpGatewayTest, KeepsMessagesUntilTheHandshakeIsDone)
{
    // The messages are posted while no handshake answer can have come, so they have to wait in the
    // client, and they must leave in the order in which they were posted.
    AwaitConnection();
    for (const char* content : {"1", "2"})
        client_.gateway->Post(
            Tree("LocalEndpoint=Asker, RemoteEndpoint=Service, Content=" + std::string(content)), "Physics");
    client_.Poll();

    EXPECT_THAT(Receive(server_.service, 2), ElementsAre(HasSubstr("Content=1"), HasSubstr("Content=2")));
}

TEST_F(TcpGatewayTest, DropsWhatWaitsForTheHandshakeWhenItIsToClose)
{
    // With true the waiting message is thrown away and the service gets nothing; with false it is
    // still sent before the connection closes, and the service gets one request.
    for (const bool discards : {true, false})
    {
        // A fresh client puts the second round back to a handshake that is not answered yet.
        client_.Start(ClientSettings(server_.port));
        Watch(client_, "client");
        // The end of the former client has left events of its own, which must not be counted
        // below.
        events_.clear();
        AwaitConnection();
        client_.gateway->Post(Tree("LocalEndpoint=Asker, RemoteEndpoint=Service, Content"), "Physics");
        // An address with the slot Close is meant for the gateway itself: it ends the connection
        // to that address and port instead of passing the message on.
        client_.router->Send(Tree("LocalEndpoint=Asker, RemoteEndpoint=Gate{Relay, Slot=Close, " +
                                  Routing(server_.port) +
                                  "}, Content{DiscardOutboundQueue=" + (discards ? "true" : "false") + "}"));
        client_.Poll();
        // Just one kind of event is counted, as the server's events and a new connection of the
        // client may come in between.
        Run([&] { return std::ranges::count(events_, "client -Physics") == 1; });
        EXPECT_EQ(TakeRequests().size(), discards ? 0u : 1u);
    }
}

TEST_F(TcpGatewayTest, DeliversOnceToPeersThatAreTheSame)
{
    // Both peers get the same connection name, so a message posted to Physics has two open
    // connections to choose from.
    const std::string peer = "Resolver{Address=127.0.0.1, Port=" + std::to_string(server_.port) +
                             "}, Connection=Physics{Authority=localhost, ResourceName='/'}";
    client_.Start(Tree("Peers{{" + peer + "}, {" + peer + "}}"));
    Watch(client_, "client");
    events_.clear();
    // With one connection still missing, the messages would have no choice, and the test would
    // prove nothing.
    Run([&] { return std::ranges::count(events_, "client +Physics") == 2; });
    for (const char* content : {"1", "2"})
        client_.gateway->Post(
            Tree("LocalEndpoint=Asker, RemoteEndpoint=Service, Content=" + std::string(content)), "Physics");
    // If both connections carried each message, the service would see 1 twice, and the count or
    // the order would be wrong.
    EXPECT_THAT(Receive(server_.service, 2), ElementsAre(HasSubstr("Content=1"), HasSubstr("Content=2")));
}

TEST_F(TcpGatewayTest, EndsAConversationThatASenderHasForwardedToOthers)
{
    Expect({"client +Physics", "server +Guests"});

    // The routers of both processes would answer each other for ever, or one of them itself.
    const struct
    {
        const char* forward;
        const char* record;
    } cases[] = {
        {"Forward{Any}", "processes answer each other's replies"},
        {"Forward=System.Router{Slot=Echo}", "the router only answers requests"},
    };

    for (const auto& [forward, record] : cases)
    {
        // The sender's address is itself a router slot that echoes, so a reply to this message
        // would be answered again. The forward part goes inside the braces of that address.
        client_.gateway->Post(Tree(std::string("RemoteEndpoint=System.Router{Slot=Echo}, "
                                               "LocalEndpoint=System.Router{Slot=Echo, ") +
                                   forward + "}"),
                              "Physics");
        Run([&] { return HasLogged(log_, record); });
    }
}

TEST_F(TcpGatewayTest, ReconnectsToAProcessThatStartsAgain)
{
    Expect({"client +Physics", "server +Guests"});
    for (int round = 0; round < 3; ++round)
    {
        // The signal of a lost connection also comes from a gateway that is being destroyed, so
        // the server's own event is expected as well.
        server_.gateway.reset();
        Expect({"client -Physics", "server -Guests"});
        // The port has to stay the same, since the client keeps dialling the one in its settings.
        server_.Start(ServerSettings(server_.port));
        // The new gateway has new signals, to which nothing is connected yet.
        Watch(server_, "server");
        Expect({"client +Physics", "server +Guests"});
        client_.gateway->Post(Tree("LocalEndpoint=Asker, RemoteEndpoint=Service, Content"), "Physics");
        EXPECT_THAT(Answer(), HasSubstr("Relay=Service"));
    }
}

TEST_F(TcpGatewayTest, ClosesAConnectionOnRequest)
{
    Expect({"client +Physics", "server +Guests"});
    const std::string address = "RemoteEndpoint=Gate{Relay, Slot=Close, " + Routing(server_.port) + "}";
    // What is queued goes out first, if that is wanted.
    client_.gateway->Post(Tree("LocalEndpoint=Asker, RemoteEndpoint=Service, Content=last"), "Physics");
    // The close is sent between the two posts: last is already queued and still goes out, while
    // late comes after the request and is turned down.
    client_.router->Send(Tree("LocalEndpoint=Asker, " + address + ", Content{DiscardOutboundQueue=false}"));
    client_.gateway->Post(Tree("LocalEndpoint=Asker, RemoteEndpoint=Service, Content=late"), "Physics");

    EXPECT_THAT(Answer(), HasSubstr("connection is already closed"));
    // The client dials again by itself after a close that was asked for, hence the second pair of
    // openings.
    Expect({"client -Physics", "server -Guests", "client +Physics", "server +Guests"});
    EXPECT_THAT(TakeRequests(), ElementsAre(HasSubstr("Content=last")));
}

TEST_F(TcpGatewayTest, FinishesTheFrameThatItIsSendingBeforeItCloses)
{
    Expect({"client +Physics", "server +Guests"});
    TagTree message = Tree("LocalEndpoint=Asker, RemoteEndpoint=Service, Content");
    // The payload is set in the tree directly. At eight million bytes the socket is unlikely to
    // take the frame in one go, so the close finds it half sent.
    message.FindUnique("Content")->tree.payload = Array<char>(8'000'000, 'x');
    client_.gateway->Post(std::move(message), "Physics");
    client_.gateway->Post(Tree("LocalEndpoint=Asker, RemoteEndpoint=Service, Content=dropped"), "Physics");
    // Without a Content the request discards the queue, so the second message is lost. The frame
    // under way must still be finished, or the server would be left with a piece of it.
    client_.router->Send(
        Tree("LocalEndpoint=Asker, RemoteEndpoint=Gate{Relay, Slot=Close, " + Routing(server_.port) + "}"));
    Expect({"client -Physics", "server -Guests", "client +Physics", "server +Guests"});
    const std::vector<std::string> messages = server_.service.Take();
    ASSERT_FALSE(messages.empty());
    // The message is longer than its payload because the envelope is counted too.
    EXPECT_GT(messages.front().size(), 8'000'000u);
    EXPECT_FALSE(::testing::Matches(Contains(HasSubstr("dropped")))(messages));
}

TEST_F(TcpGatewayTest, ReportsWhatCannotBeDelivered)
{
    Expect({"client +Physics", "server +Guests"});

    // The addresses fail at different steps: port 1 is well formed but has no connection, 65536 is
    // one above the highest port, localhost is a name where an address is wanted, and the slot
    // close differs from Close in its case alone.
    const struct
    {
        std::string address;
        const char* phrase;
    } cases[] = {
        {"Gate{Relay=x, TcpAddress=127.0.0.1, TcpPort=1}", "invalid tcp endpoint"},
        {"Gate{Relay=x, TcpAddress=127.0.0.1}", "path resolution failed"},
        {"Gate{Relay=x, TcpAddress=127.0.0.1, TcpPort=65536}", "payload coercion failed"},
        {"Gate{Relay=x, TcpAddress=localhost, TcpPort=1}", "invalid tcp address"},
        {"Gate{Relay=x, Slot=close, " + Routing(server_.port) + "}", "invalid tcp gateway slot"},
        {"Gate", "path resolution failed"},
    };

    for (const auto& [address, phrase] : cases)
    {
        client_.router->Send(Tree("LocalEndpoint=Asker, Token=t, RemoteEndpoint=" + address));
        // The error goes to the sender under the token of the failed message, so the sender can
        // tell which one it was.
        EXPECT_THAT(Answer(),
                    AllOf(HasSubstr("RemoteEndpoint=Asker, Token=t, Exception{"), HasSubstr(phrase)));

        // Two gateways, or one with itself, don't answer each other's errors.
        client_.router->Send(Tree("LocalEndpoint=" + address + ", RemoteEndpoint=" + address));
        // This message is an error itself. Answering it with another error could go on without
        // end, so the asker must hear nothing.
        client_.router->Send(Tree("LocalEndpoint=Asker, Exception, RemoteEndpoint=" + address));
        client_.Poll();
        EXPECT_THAT(asker_.Take(), ElementsAre());
        // Three messages fail in each round, but they may leave one warning at most.
        EXPECT_LE(std::ranges::count_if(
                      log_.Take(), [](const std::string& record)
                      { return record.starts_with("WARN Runtime.Communication.Tcp.Gateway: Delivery"); }),
                  1)
            << "However many messages there are, they are one outage.";
    }
}

TEST_F(TcpGatewayTest, TellsWhoeverAsksForTooMuch)
{
    Expect({"client +Physics", "server +Guests"});
    // The relay's own slot and the token are there to show that the error names the intended
    // receiver and keeps the token.
    const std::string envelope = "LocalEndpoint=Asker, Token=t, RemoteEndpoint=Gate{" +
                                 Routing(server_.port) + ", Relay=Service{Slot=s}}, Content";
    std::vector<TagTree> messages;
    messages.push_back(Tree(envelope));
    // The reference is good until the next push_back, which may move the messages, so the tree is
    // filled before that.
    TagTree& wide = messages.back().FindUnique("Content")->tree;
    for (int count = 0; count < 10'000; ++count)
        wide.Append("a");
    messages.push_back(Tree(envelope));
    TagTree* deep = &messages.back().FindUnique("Content")->tree;
    // Each step goes down into the tag just added, which puts the last one fifty levels below
    // Content.
    for (int count = 0; count < 50; ++count)
        deep = &deep->Append("a").tree;
    messages.push_back(Tree(envelope));
    // The third message has few tags but too many bytes, while the eight million of an earlier
    // test still pass.
    messages.back().FindUnique("Content")->tree.payload = Array<char>(9'000'000, 'x');
    for (TagTree& message : messages)
    {
        client_.router->Send(std::move(message));
        EXPECT_THAT(Answer(),
                    AllOf(HasSubstr(", Relay=Service{Slot=s}}, RemoteEndpoint=Asker, Token=t, Exception{"),
                          ::testing::ContainsRegex("limit exceeded|too large")));
        // An answer that is too large reaches whoever waits for it in the same way.
        EXPECT_THAT(Receive(server_.service, 1),
                    ElementsAre(HasSubstr("RemoteEndpoint=Service{Slot=s}, Token=t, Exception{")));
    }

    // The link is still there for others.
    client_.gateway->Post(Tree("LocalEndpoint=Asker, RemoteEndpoint=Service, Content=1"), "Physics");
    EXPECT_THAT(Answer(), HasSubstr("Content=1"));
    // No event since the start means that the connection was neither dropped nor opened again.
    EXPECT_THAT(events_, ElementsAre());
}

TEST_F(TcpGatewayTest, TellsBothSidesOfWhatCannotBeWritten)
{
    Expect({"client +Physics", "server +Guests"});
    TagTree message = Tree("LocalEndpoint=Asker, RemoteEndpoint=Service{Slot=s}, Token=t, Content");
    // A tag with a space in its name can exist in memory but can't be written for the link, so the
    // fault shows only when the message is to be sent.
    message.FindUnique("Content")->tree.Append("a b");
    client_.gateway->Post(std::move(message), "Physics");
    EXPECT_THAT(Answer(), AllOf(HasSubstr("RemoteEndpoint=Asker"), HasSubstr("invalid tag character")));
    EXPECT_THAT(Receive(server_.service, 1),
                ElementsAre(AllOf(HasSubstr("RemoteEndpoint=Service{Slot=s}, Token=t, Exception{"),
                                  HasSubstr("invalid tag character"))));
}

TEST_F(TcpGatewayTest, TellsOfSettingsThatLeadNowhere)
{
    // A misspelt section leaves nothing to do; unreadable values are reported with the default
    // that replaces them; a peer that lacks its Authority is not dialled. The records are listed
    // in the order in which they are expected.
    const struct
    {
        const char* settings;
        std::vector<const char*> records;
    } cases[] = {
        {"Aceptor{Port=12540}", {"neither listens nor dials"}},
        {"Acceptor{Address=127.0.0.1, Port=twelve, ReacceptDelay=5}",
         {"Name=ReacceptDelay,Value=5,Default=100 ms", "Name=Port,Value=twelve,Default=12530"}},
        {"Peers{{Resolver{Address=127.0.0.1, Port=1}, Connection=Next{ResourceName='/', Socket{NoDelay=yes}, "
         "Handshake{Timeout{Second=5}}}}}",
         {"Name=NoDelay,Value=yes,Default=the system's", "Name=Handshake.Timeout",
          "not dialled, as a setting is missing (Query=127.0.0.1:1,Name=Connection.Authority)"}},
    };

    for (const auto& [settings, expected] : cases)
    {
        // The old gateway goes first, and whatever it logs at its end is thrown away by the next
        // line.
        client_.gateway.reset();
        log_.Take();
        client_.gateway = CreateTcpGateway(client_.objects, Tree(settings), *client_.router, "Gate");
        client_.Poll();
        std::vector<std::string> records = log_.Take();
        std::erase_if(records, [](const std::string& record) { return record.starts_with("INFO"); });
        // The loop below indexes the expected texts by the number of records, so a mismatch must
        // stop the test here.
        ASSERT_EQ(records.size(), expected.size()) << ::testing::PrintToString(records);
        for (std::size_t index = 0; index < records.size(); ++index)
            EXPECT_THAT(records[index], HasSubstr(expected[index]));
        // This also holds for the last case, where a peer with the name Next is configured but not
        // dialled.
        EXPECT_FALSE(client_.gateway->MayConnect("Next"));
    }
}

TEST_F(TcpGatewayTest, BringsErrorsBackThroughAThirdProcess)
{
    Expect({"client +Physics", "server +Guests"});
    // The message gets as far as the server, whose gateway should pass it on to port 1 and has no
    // such connection. The error then has to travel back over the link to the asker.
    client_.gateway->Post(Tree("LocalEndpoint=Asker, RemoteEndpoint=Gate{Relay=x, " + Routing(1) + "}"),
                          "Physics");
    EXPECT_THAT(Answer(), AllOf(HasSubstr("RemoteEndpoint=Asker"), HasSubstr("invalid tcp endpoint")));
}

TEST_F(TcpGatewayTest, AcceptsNoMoreConnectionsThanAllowed)
{
    GatewayProcess second(log_);
    // The settings name no connection, so the events below end in a bare plus sign.
    const auto settings = "Acceptor{Address='::1', Port=0, ConnectionsLimit=1}";
    server_.Start(Tree(settings));
    const std::string peer = "Connection{Authority=a, ResourceName='/'}, Resolver{Address='::1', Port=" +
                             std::to_string(server_.port) + "}";
    client_.Start(Tree("Peers{{" + peer + "}}"));
    Watch(client_, "first");
    events_.clear();
    Expect({"first +"});

    second.Start(Tree("Peers{{" + peer + "}}"));
    Watch(second, "second");
    // Taking the log empties it, so the records are kept here for the later counts.
    std::vector<std::string> records;
    const auto count = [&](const char* text)
    {
        for (std::string& record : log_.Take())
            records.push_back(std::move(record));
        return std::ranges::count_if(records, [=](const std::string& record)
                                     { return record.find(text) != std::string::npos; });
    };
    // The system completes the second connection from the listen queue, so the second client
    // begins its handshake although the gateway has not accepted it.
    ASSERT_TRUE(RunUntil([&] { return count("Handshake begins") == 1; }, {&second, &server_}));
    // A few more polls give the server the chance to accept one too many.
    for (int tick = 0; tick < 10; ++tick)
    {
        second.Poll();
        server_.Poll();
    }
    EXPECT_EQ(count("Connection accepted"), 0);

    client_.gateway.reset();
    // The two events are the end of the first client and the opening of the second, which gets the
    // place that has become free.
    ASSERT_TRUE(RunUntil([&] { return events_.size() == 2; }, {&second, &server_}));
    EXPECT_EQ(count("Connection accepted"), 1);
}

TEST_F(TcpGatewayTest, MayBeDestroyedByAHandler)
{
    // The gateway is destroyed while it is calling this handler, so it may not touch its own state
    // once the signal returns.
    server_.gateway->PeerConnected().connect([&](const const_string&) { server_.gateway.reset(); });
    Expect({"server +Guests", "server -Guests", "client +Physics", "client -Physics"});
    // This server is not watched, so only the client's side is expected from here on.
    server_.Start(ServerSettings(server_.port));
    Expect({"client +Physics"});
    client_.gateway->PeerDisconnected().connect([&](const const_string&) { client_.gateway.reset(); });
    server_.gateway.reset();
    Expect({"client -Physics"});
    // One more poll shows that no completion is left that would reach for the destroyed gateway.
    client_.Poll();
    EXPECT_FALSE(client_.gateway);
}

TEST_F(TcpGatewayTest, MayBeDestroyedByAHandlerWithAllThatItRestsOn)
{
    // The round for true has to come first, because the other one destroys the server's gateway
    // for good.
    for (const bool isConnected : {true, false})
    {
        GatewayProcess process(log_);
        process.Start(ClientSettings(server_.port));
        auto& signal = isConnected ? process.gateway->PeerConnected() : process.gateway->PeerDisconnected();
        signal.connect(
            [&](const const_string&)
            {
                // The gateway rests on the router and the proactor, so it goes before them, and
                // the proactor is closed before it is destroyed.
                process.gateway.reset();
                process.router.reset();
                process.proactor->Close();
                process.proactor.reset();
            });
        // To see a disconnection, the server has to vanish as soon as the connection is open.
        if (!isConnected)
            process.gateway->PeerConnected().connect([&](const const_string&) { server_.gateway.reset(); });
        const auto isGone = [&]
        {
            // The condition polls the process itself, so that nobody polls it once its proactor is
            // gone.
            process.Poll();
            return !process.proactor;
        };
        EXPECT_TRUE(RunUntil(isGone, {&server_}));
    }
}

TEST_F(TcpGatewayTest, TellsWhatItLeavesUnfinished)
{
    const auto end = [this](GatewayProcess& process)
    {
        // Older records are thrown away, so that what is collected comes from the destruction
        // alone.
        log_.Take();
        process.gateway.reset();
        std::string records;
        for (const std::string& record : log_.Take())
        {
            // What is kept of a record is its last bracket, such as (OpenedConnectionsNum=1). with
            // the full stop.
            if (record.find("Num=") != record.npos)
                records += record.substr(record.rfind('('));
        }
        return records;
    };
    Expect({"client +Physics", "server +Guests"});
    EXPECT_EQ(end(client_), "(OpenedConnectionsNum=1).");
    // The server has not been polled since the client went away, so it still counts that
    // connection as open.
    EXPECT_EQ(end(server_), "(PendingConnectionsNum=1).(OpenedConnectionsNum=1).");

    client_.Start(ClientSettings(server_.port)); // where nobody listens any more
    // Polling stops as soon as the address is resolved, which leaves the connection itself
    // pending.
    ASSERT_TRUE(RunUntil([&] { return HasLogged(log_, "Query resolved"); }, {&client_}));
    EXPECT_EQ(end(client_), "(PendingConnectionsNum=1).");
    client_.Start(ClientSettings(server_.port));
    // Without a single poll even the resolution is unfinished.
    EXPECT_EQ(end(client_), "(ResolutionsNum=1).");
}

TEST_F(TcpGatewayTest, RefusesSettingsThatCannotWork)
{
    // Unlike the settings that are merely reported, these make Start throw: two kinds of host at
    // once, a missing port, a peer without a resolver, a name where an address is wanted, and a
    // port that the server already holds.
    const auto start = [&](std::string_view settings) { client_.Start(Tree(settings)); };
    EXPECT_THROW(start("Peers{{Resolver{Address=a, Hostname=b, Port=1}}}"), bits::ttree::NavigationError);
    EXPECT_THROW(start("Peers{{Resolver{Address=a}}}"), bits::ttree::NavigationError);
    EXPECT_THROW(start("Peers{a}"), bits::ttree::NavigationError);
    EXPECT_THROW(start("Acceptor{Address=localhost}"), boost::system::system_error);
    EXPECT_THROW(start("Peers{{Resolver{Address='127.0.0.1', Port=1}}}, Acceptor{Address=127.0.0.1, Port=" +
                       std::to_string(server_.port) + "}"),
                 boost::system::system_error);
    // The process must still be fit for polling after failed starts, the last of which had a peer
    // to dial as well.
    client_.Poll();
}

} // namespace orvan::rt::comm::tcp
