#include "runtime/model/communication/router.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/data/document.hpp"
#include "tests/support/router.hpp"
#include "tests/support/wait.hpp"

#include <gmock/gmock.h>

#include <thread>

namespace orvan::rt::comm
{

namespace
{

using exec::PollStatus;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using testing::Receiver;
using testing::RouterFixture;

/// Sends messages with a priority and a content each, as in "Low 1, High 2", and returns the contents as they
/// arrive.
class Scheduling : public ::testing::Test
{
protected:
    void Configure(std::string_view configuration)
    {
        process_.emplace(configuration);
        process_->router->Connect("B", receiver_);
    }

    void Send(std::string_view priority, int content)
    {
        TagTree message = Tree("LocalEndpoint=A, RemoteEndpoint=B");
        MergeAssign(message, Tag("Schedule") / "Priority", priority);
        MergeAssign(message, "Content", content);
        process_->router->Send(std::move(message));
    }

    std::string Dispatch(std::optional<std::uint32_t> limit = {})
    {
        order_.clear();
        process_->router->Dispatch(limit);
        return order_;
    }

    std::optional<RouterFixture> process_;
    std::string order_;
    Receiver receiver_{[this](const TagTree& message) { order_ += Text(Resolve(message, "Content")); }};
};

} // namespace

TEST_F(Scheduling, UrgentMessagesComeFirstAndOthersInTheirOrder)
{
    Configure("");
    Send("Normal", 1);
    Send("Lowest", 2);
    Send("Normal", 3);
    Send("Low", 4);
    Send("Highest", 5);
    Send("High", 6);
    process_->Send("LocalEndpoint=A, RemoteEndpoint=B, Schedule, Content=7");
    EXPECT_EQ(Dispatch(), "5613742");
    EXPECT_THROW(Send("normal", 1), diag::CastError);
    EXPECT_THROW(process_->Send("LocalEndpoint=A, RemoteEndpoint"), bits::ttree::NavigationError);
    EXPECT_THROW(process_->Send("LocalEndpoint=A, LocalEndpoint=A, RemoteEndpoint=B"),
                 bits::ttree::NavigationError);
    EXPECT_EQ(Dispatch(), "");
}

TEST_F(Scheduling, MessagesThatWaitGetMoreUrgent)
{
    Configure("Scheduling{AgeingFrequency=1, AgeingThreshold=1, AgeingBlock=2}");
    for (int content = 1; content <= 3; ++content)
        Send("Lowest", content);
    Send("High", 0);
    process_->log.Take();
    // Two of the three are promoted four times, and are then as urgent as it gets.
    EXPECT_EQ(Dispatch(1), "0");
    EXPECT_THAT(process_->log.Take(),
                Contains("DEBUG Runtime.Communication.Router: Messages aged (AgedNum=8)."));
    Send("Highest", 9);
    Send("High", 8);
    EXPECT_EQ(Dispatch(), "12398");

    // A message that is promoted to before younger ones ends the pass of its priority.
    Configure("Scheduling{AgeingFrequency=1, AgeingThreshold=2, AgeingBlock=3}");
    Send("Highest", 0);
    Send("Highest", 0);
    Send("Lowest", 1);
    Send("Lowest", 2);
    Dispatch(1);
    Send("Low", 3);
    process_->log.Take();
    Dispatch(1);
    EXPECT_THAT(process_->log.Take(),
                Contains("DEBUG Runtime.Communication.Router: Messages aged (AgedNum=4)."));

    for (const char* frequency : {"0", "10x", "-1", ""})
    {
        Configure(std::string("Scheduling{AgeingThreshold=0, AgeingFrequency='") + frequency + "'}");
        Send("Highest", 0);
        Send("Lowest", 1);
        Dispatch(1);
        Send("High", 2);
        EXPECT_EQ(Dispatch(), "21") << frequency;
    }
}

TEST_F(Scheduling, LateMessagesAreDropped)
{
    Configure("");
    process_->Send("LocalEndpoint=A, RemoteEndpoint=B, Content=1, Schedule{Deadline{Nanoseconds=1}}");
    process_->Send("LocalEndpoint=A, RemoteEndpoint=B, Content=2, Schedule{Deadline{Hours=1}}");
    process_->Send("LocalEndpoint=A, RemoteEndpoint=B, Content=3, Schedule{Deadline{Hours=2147483647}}");
    EXPECT_EQ(Dispatch(), "23");
    EXPECT_THAT(process_->log.Take(),
                Contains("DEBUG Runtime.Communication.Router: Message expired (LocalEndpoint=A)."));
}

TEST(Router, DeliversToEveryPrefixOfTheName)
{
    struct Recorder : Endpoint
    {
        void Deliver(TagTree message, Router&, const const_string& connection) override
        {
            names.emplace_back(connection);
            EXPECT_EQ(message.Size(), 2u);
        }

        std::vector<std::string> names;
    };

    RouterFixture process;
    Recorder recorder;
    ConnectionManager connections;
    for (const char* name : {"A", "A.B.C", "A.B", "A.B", "A.B.", "C", ".A"})
        process.router->Connect(connections, const_string::View(name), recorder);

    const struct
    {
        std::string name;
        std::vector<std::string> connections;
    } cases[] = {
        {"A.B.C", {"A.B.C", "A.B", "A.B", "A"}},
        {"A.B.", {"A.B.", "A.B", "A.B", "A"}},
        {".A", {".A"}},
        {"A.X" + std::string(1'000'000, '.') + "B.C", {"A"}},
    };

    for (const auto& [name, expected] : cases)
    {
        process.Send("LocalEndpoint=Sender, RemoteEndpoint='" + name + "'");
        EXPECT_EQ(process.router->Dispatch(), PollStatus::Idle);
        EXPECT_EQ(std::exchange(recorder.names, {}), expected);
    }
    EXPECT_THROW(process.router->Connect(connections, "", recorder), diag::ValueError);

    process.log.Take();
    connections.DisconnectAll();
    const auto records = process.log.Take();
    EXPECT_EQ(records.size(), 7u);
    EXPECT_EQ(records.front(), "INFO Runtime.Communication.Router: Connection closed (Endpoint=.A).");
    EXPECT_EQ(records.back(), "INFO Runtime.Communication.Router: Connection closed (Endpoint=A).");
}

TEST(Router, TellsTheSenderThatNobodyReceives)
{
    RouterFixture process;
    TagTree reply;
    Receiver sender([&](TagTree message) { reply = std::move(message); });
    process.router->Connect("A", sender);

    process.Send("LocalEndpoint=A{Slot=Reply}, RemoteEndpoint=Nobody, Token=t, Content=1");
    EXPECT_EQ(process.router->Dispatch(), PollStatus::Idle);
    EXPECT_EQ(Text(Resolve(reply, Tag("Exception") / "Name")), "orvan::rt::bits::ttree::PayloadError");
    Erase(reply, "Exception");
    EXPECT_EQ(ToText(reply), "LocalEndpoint=System.Router, RemoteEndpoint=A{Slot=Reply}, Token=t");

    // Neither is an error answered, nor a message that nobody has sent.
    process.log.Take();
    process.Send("LocalEndpoint=A, RemoteEndpoint=Nobody, Exception");
    process.Send("LocalEndpoint=NotThere, RemoteEndpoint=Nobody");
    EXPECT_EQ(process.router->Dispatch(), PollStatus::Idle);
    EXPECT_EQ(sender.Take().size(), 1u);
    EXPECT_THAT(process.log.Take(),
                AllOf(Contains("WARN Runtime.Communication.Router: Exceptional Message has no receivers "
                               "(RemoteEndpoint=Nobody)."),
                      Contains("WARN Runtime.Communication.Router: Exceptional Message has no receivers "
                               "(RemoteEndpoint=NotThere).")));
}

TEST(Router, TellsWhatIsLeftToDo)
{
    RouterFixture process;
    Receiver receiver;
    process.router->Connect("B", receiver);
    for (const char* token : {"x", "xy", "x", "z"})
        process.Send(std::string("LocalEndpoint=A, RemoteEndpoint=B, Token=") + token);

    process.router->Cancel("x");
    EXPECT_EQ(process.router->Status(), Tree("Size=2"));
    EXPECT_EQ(process.router->Dispatch(0), PollStatus::MoreWork);
    EXPECT_EQ(process.router->Dispatch(2), PollStatus::MoreWork);
    EXPECT_EQ(process.router->Dispatch(2), PollStatus::Idle);
    EXPECT_THAT(receiver.Take(), ElementsAre("LocalEndpoint=A, RemoteEndpoint=B, Token=xy",
                                             "LocalEndpoint=A, RemoteEndpoint=B, Token=z"));
    EXPECT_THROW(process.router->Cancel(""), diag::ArgumentError);

    process.Send("LocalEndpoint=A, RemoteEndpoint=B");
    process.router->Shutdown();
    EXPECT_EQ(process.router->Status(), Tree("Size=0"));
    EXPECT_EQ(process.router->Dispatch(), PollStatus::Stopped);
    EXPECT_THROW(process.Send("LocalEndpoint=A, RemoteEndpoint=B"), diag::LogicError);
    EXPECT_THAT(receiver.Take(), IsEmpty());
}

TEST(Router, ReceiversMayDisconnectEachOther)
{
    RouterFixture process;
    auto connections = std::make_unique<ConnectionManager>();
    auto last = std::make_unique<Receiver>();
    Receiver first(
        [&](const TagTree&)
        {
            connections.reset();
            last.reset();
        });
    process.router->Connect(*connections, "A.B", first);
    process.router->Connect(*connections, "A", *last);
    process.Send("LocalEndpoint=A, RemoteEndpoint=A.B");
    EXPECT_EQ(process.router->Dispatch(), PollStatus::Idle);
    EXPECT_EQ(first.Take().size(), 1u);
}

TEST(Router, ReceiversMayDispatch)
{
    RouterFixture process;
    std::string order;
    Receiver waiting(
        [&](const TagTree&)
        {
            order += "<";
            process.Send("LocalEndpoint=A, RemoteEndpoint=B");
            EXPECT_EQ(process.router->Dispatch(), PollStatus::Idle);
            order += ">";
        });
    Receiver other([&](const TagTree&) { order += "b"; });
    process.router->Connect("A.A", waiting);
    process.router->Connect("A", other);
    process.router->Connect("B", other);
    process.Send("LocalEndpoint=A, RemoteEndpoint=A.A");
    EXPECT_EQ(process.router->Dispatch(), PollStatus::Idle);
    EXPECT_EQ(order, "<b>b");
}

TEST(Router, ReceiversMayDestroyIt)
{
    RouterFixture process;
    ConnectionManager connections;
    Receiver first([&](const TagTree&) { process.router.reset(); });
    Receiver second;
    process.router->Connect(connections, "A.B", first);
    process.router->Connect(connections, "A", second);
    process.Send("LocalEndpoint=A, RemoteEndpoint=A.B");
    process.Send("LocalEndpoint=A, RemoteEndpoint=A.B");
    EXPECT_EQ(process.router->Dispatch(), PollStatus::Stopped);
    EXPECT_EQ(first.Take().size(), 1u);
    EXPECT_THAT(second.Take(), IsEmpty());
}

TEST(Router, AFailedReceiverCostsOnlyItsMessage)
{
    RouterFixture process;
    Receiver receiver([](const TagTree&) { throw std::runtime_error("failed"); });
    process.router->Connect("A", receiver);
    process.Send("LocalEndpoint=A, RemoteEndpoint=A");
    process.Send("LocalEndpoint=A, RemoteEndpoint=A");
    EXPECT_THROW(process.router->Dispatch(), std::runtime_error);
    EXPECT_THROW(process.router->Dispatch(), std::runtime_error);
    EXPECT_EQ(process.router->Dispatch(), PollStatus::Idle);
}

TEST(Router, EveryThreadMaySend)
{
    constexpr int kThreads = 4;
    constexpr int kMessages = 1000;
    RouterFixture process;
    // What each thread sends must arrive in its order.
    int next[kThreads] = {};
    int received = 0;
    Receiver receiver(
        [&](const TagTree& message)
        {
            const int thread = Fetch<int>(message, "LocalEndpoint");
            EXPECT_EQ(Fetch<int>(message, "Content"), next[thread]++);
            ++received;
        });
    process.router->Connect("B", receiver);

    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread)
    {
        threads.emplace_back(
            [&, thread]
            {
                for (int index = 0; index < kMessages; ++index)
                {
                    TagTree message;
                    DocComposer{message}("LocalEndpoint", thread)("RemoteEndpoint", "B")("Content", index);
                    process.router->Send(std::move(message));
                }
            });
    }
    EXPECT_TRUE(testing::RepeatUntil([&] { return received == kThreads * kMessages; },
                                     [&] { process.router->Dispatch(); }));
}

} // namespace orvan::rt::comm
