/*
 * Drives the message service R that runs inside a router, by sending it requests as text and
 * comparing its replies with expected text. Most requests go through Ask, which queues one
 * message, dispatches until the router is idle and hands back what the receiver of A has gathered;
 * echoed_ counts what reached the echoing endpoint E. The comparison is mostly exact, so
 * ShortenExceptions first cuts errors down to one text. Where messages might go round in circles,
 * the tests cap the number of dispatch steps, so that a loop shows up as a failed expectation and
 * not as a test that hangs.
 */
#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/communication/envelope.hpp"
#include "runtime/model/communication/queueing_gateway.hpp"
#include "runtime/model/communication/switch.hpp"
#include "runtime/model/data/document.hpp"
#include "tests/support/router.hpp"

#include <gmock/gmock.h>

#include <random>

namespace orvan::rt::comm
{

namespace
{

using exec::PollStatus;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using testing::Receiver;
using testing::RouterFixture;

/// Leaves of each error only the text that tells most.
void ShortenExceptions(TagTree& tree)
{
    // Goes down through the whole tree, as the replies of a batch are nested in its Content and
    // carry errors of their own.
    for (auto& child : tree)
    {
        if (child.tag == "Exception")
        {
            // The view points into child.tree, so the kind of error has to be settled before that
            // tree is overwritten.
            const std::string_view name = Text(Resolve(child.tree, "Name"));
            const bool isAggregate = name.ends_with("BatchError") || name.ends_with("ChainError");
            // The text lives inside the tree that it replaces, so it is moved to a local first. A
            // batch or chain error yields its Details, which hold the count of failures, and other
            // errors their Message.
            TagTree text = std::move(Resolve(child.tree, isAggregate ? "Details" : "Message"));
            child.tree = std::move(text);
        }
        ShortenExceptions(child.tree);
    }
}

/// A router with its service R, a sender A and an endpoint E that echoes.
class RouterServiceTest : public ::testing::Test
{
protected:
    RouterServiceTest()
    {
        process_.router->Connect("A", sender_);
        echo_->Bind("Echo",
                    [this](TagTree request)
                    {
                        ++echoed_;
                        // The content is moved out before the call because Respond still needs the
                        // addresses in the request. Resolve needs a Content to be there, so
                        // messages that are to be echoed bring one, if only an empty one.
                        TagTree content = std::move(Resolve(request, "Content"));
                        echo_->Respond(request, std::move(content));
                    });
    }

    // Returns the replies that have reached A and empties the list, so they don't turn up again in
    // the next call. Messages queued earlier with process_.Send are dispatched here too, and their
    // replies are included.
    std::vector<std::string> Ask(std::string_view message)
    {
        process_.Send(message);
        EXPECT_EQ(process_.router->Dispatch(), PollStatus::Idle);
        return std::exchange(replies_, {});
    }

    // echo_ is built from this member, so it has to be declared first.
    RouterFixture process_{"Service=R"};
    std::unique_ptr<Switch> echo_ = CreateSwitch(process_.objects, *process_.router, "E");
    int echoed_ = 0;

private:
    std::vector<std::string> replies_;
    Receiver sender_{[this](TagTree reply)
                     {
                         ShortenExceptions(reply);
                         replies_.push_back(ToText(reply));
                     }};
};

} // namespace

TEST_F(RouterServiceTest, AnswersSimpleCommands)
{
    // R swaps the two addresses along with their slots and passes Token and Content on unchanged.
    EXPECT_THAT(Ask("LocalEndpoint=A{Slot=s}, RemoteEndpoint=R{Slot=Echo}, Content=1{x}, Token=t"),
                ElementsAre("LocalEndpoint=R{Slot=Echo}, RemoteEndpoint=A{Slot=s}, Token=t, Content=1{x}"));
    // What the request lacks, the reply lacks too: there is no empty Content or Token in it.
    EXPECT_THAT(Ask("LocalEndpoint=A, RemoteEndpoint=R{Slot=Echo}"),
                ElementsAre("LocalEndpoint=R{Slot=Echo}, RemoteEndpoint=A"));

    // The low priority keeps these two in the queue while the commands run. The first status
    // request leaves four messages behind it: these two, Cancel and the second status request.
    // Cancel then takes out both with token t, so the second status request finds one message, the
    // reply to the first.
    process_.Send("LocalEndpoint=A, RemoteEndpoint=E, Token=t, Schedule{Priority=Low}");
    process_.Send("LocalEndpoint=A, RemoteEndpoint=E, Token=t, Schedule{Priority=Low}");
    process_.Send("LocalEndpoint=A, RemoteEndpoint=R{Slot=GetQueueStatus}");
    process_.Send("LocalEndpoint=A, RemoteEndpoint=R{Slot=Cancel}, Content{Token=t}");
    EXPECT_THAT(Ask("LocalEndpoint=A, RemoteEndpoint=R{Slot=GetQueueStatus}"),
                ElementsAre("LocalEndpoint=R{Slot=GetQueueStatus}, RemoteEndpoint=A, Content{Size=4}",
                            "LocalEndpoint=R{Slot=GetQueueStatus}, RemoteEndpoint=A, Content{Size=1}"));

    // The router is driven by hand because Ask would expect Idle.
    process_.Send("LocalEndpoint=A, RemoteEndpoint=R{Slot=Shutdown}");
    EXPECT_EQ(process_.router->Dispatch(), PollStatus::Stopped);
}

TEST_F(RouterServiceTest, ABatchCollectsAllReplies)
{
    // x has no LocalEndpoint and takes over the sender of the batch, A{Slot=s}, while y keeps its
    // own. x has the lower priority and is echoed after y, yet the replies stand in the order of
    // the request.
    EXPECT_THAT(Ask("LocalEndpoint=A{Slot=s}, RemoteEndpoint=R{Slot=Batch}, Content{"
                    "x{RemoteEndpoint=E{Slot=Echo}, Content=1, Schedule{Priority=Low}},"
                    "y{RemoteEndpoint=E{Slot=Echo}, Content=2, LocalEndpoint=Own}}"),
                ElementsAre("LocalEndpoint=R{Slot=Batch}, RemoteEndpoint=A{Slot=s}, Content{"
                            "x{RemoteEndpoint=A{Slot=s}, LocalEndpoint=E{Slot=Echo}, Content=1}, "
                            "y{RemoteEndpoint=Own, LocalEndpoint=E{Slot=Echo}, Content=2}}"));
    // A failed message doesn't hold up the others. The batch still reports each reply, and its own
    // error adds up the failures: y is 1 out of 2.
    EXPECT_THAT(Ask("LocalEndpoint=A, RemoteEndpoint=R{Slot=Batch}, Content{"
                    "x{RemoteEndpoint=E{Slot=Echo}, Content=1}, y{RemoteEndpoint=Nobody}}"),
                ElementsAre("LocalEndpoint=R{Slot=Batch}, RemoteEndpoint=A, Content{"
                            "x{RemoteEndpoint=A, LocalEndpoint=E{Slot=Echo}, Content=1}, "
                            "y{RemoteEndpoint=A, LocalEndpoint=R, Exception='Error occurred: invalid "
                            "endpoint.'}}, Exception='Batch message failed with 1 out of 2 nested errors.'"));
}

TEST_F(RouterServiceTest, AChainStopsAtTheFirstError)
{
    // Both messages are named x, so replies have to be told apart by position and not by name.
    EXPECT_THAT(Ask("LocalEndpoint=A, RemoteEndpoint=R{Slot=Chain}, Content{"
                    "x{RemoteEndpoint=E{Slot=Echo}, Content=1}, x{RemoteEndpoint=E{Slot=Echo}, Content=2}}"),
                ElementsAre("LocalEndpoint=R{Slot=Chain}, RemoteEndpoint=A, Content{"
                            "x{RemoteEndpoint=A, LocalEndpoint=E{Slot=Echo}, Content=1}, "
                            "x{RemoteEndpoint=A, LocalEndpoint=E{Slot=Echo}, Content=2}}"));
    // The first chain has raised the count to 2.
    echoed_ = 0;
    // x fails at once, so 0 of the 3 messages have succeeded. y and z are neither sent nor listed
    // in the reply.
    EXPECT_THAT(
        Ask("LocalEndpoint=A, RemoteEndpoint=R{Slot=Chain}, Content{x{RemoteEndpoint=Nobody}, "
            "y{RemoteEndpoint=E{Slot=Echo}}, z{RemoteEndpoint=E{Slot=Echo}}}"),
        ElementsAre("LocalEndpoint=R{Slot=Chain}, RemoteEndpoint=A, Content{x{RemoteEndpoint=A, "
                    "LocalEndpoint=R, Exception='Error occurred: invalid endpoint.'}}, "
                    "Exception='Chain message has beeen interrupted at 0 out of 3 nested messages.'"));
    EXPECT_EQ(echoed_, 0);
}

TEST_F(RouterServiceTest, RefusesIllFormedBatchesBeforeAnythingIsSent)
{
    for (const char* slot : {"Batch", "Chain"})
    {
        const std::string request = std::string("LocalEndpoint=A, RemoteEndpoint=R{Slot=") + slot + "}";
        const std::string reply = std::string("LocalEndpoint=R{Slot=") + slot + "}, RemoteEndpoint=A, ";
        // A batch of no messages is complete from the start; it must be answered at once, since no
        // reply will ever come in to finish it.
        EXPECT_THAT(Ask(request + ", Content"), ElementsAre(reply + "Content"));
        EXPECT_THAT(Ask(request), ElementsAre(reply + "Exception='Error occurred: path resolution failed.'"));
        // x is well-formed, but y has no receiver. The whole request is checked before x goes out.
        EXPECT_THAT(Ask(request + ", Content{x{RemoteEndpoint=E{Slot=Echo}, Content}, y}"),
                    ElementsAre(reply + "Exception='Error occurred: ill-formed nested message.'"));
    }
    // This has to stand before the next request, whose first message does reach E.
    EXPECT_EQ(echoed_, 0);

    // One that fails half-way is answered once, and its first reply comes too late.
    process_.log.Take();
    // y's priority is read when y is sent, and by then x is in the queue. The error replaces the
    // whole answer, so there is no Content in it.
    EXPECT_THAT(Ask("LocalEndpoint=A, RemoteEndpoint=R{Slot=Batch}, Content{x{RemoteEndpoint=E{Slot=Echo}, "
                    "Content}, y{RemoteEndpoint=E, Schedule{Priority=x}}}"),
                ElementsAre("LocalEndpoint=R{Slot=Batch}, RemoteEndpoint=A, Exception='Error occurred: "
                            "priority coercion failed.'"));
    // Channels are numbered from 0 and the loop above has used two of them, so this batch had
    // number 2.
    EXPECT_THAT(process_.log.Take(), Contains("WARN Runtime.Communication.Router.Service: Invalid aggregator "
                                              "channel (LocalEndpoint=E, Channel=2)."));
}

TEST_F(RouterServiceTest, TakesOneReplyToEachMessage)
{
    // Both E and E.E answer the first message.
    const auto second = CreateSwitch(process_.objects, *process_.router, "E.E");
    // This reply has no Content, which tells it from the echo of E.
    second->Bind("Echo", [&](const TagTree& request) { second->Respond(request); });
    for (const std::string slot : {"Batch", "Chain"})
    {
        // The reply filed under x is the empty one from E.E; the echo of E, with Content=1, is
        // dropped. In the chain, y goes out after x is answered, and that surplus echo must not be
        // taken for y's reply, which has Content=2.
        EXPECT_THAT(
            Ask("LocalEndpoint=A, RemoteEndpoint=R{Slot=" + slot +
                "}, Content{"
                "x{RemoteEndpoint=E.E{Slot=Echo}, Content=1}, y{RemoteEndpoint=E{Slot=Echo}, Content=2}}"),
            ElementsAre("LocalEndpoint=R{Slot=" + slot +
                        "}, RemoteEndpoint=A, Content{"
                        "x{RemoteEndpoint=A, LocalEndpoint=E.E{Slot=Echo}}, "
                        "y{RemoteEndpoint=A, LocalEndpoint=E{Slot=Echo}, Content=2}}"));
    }

    // A reply that can't be filed ends the batch with what there is, and so does a message that can't be
    // sent.
    process_.Send("LocalEndpoint=A, RemoteEndpoint=R{Slot=Batch}, Content{x{RemoteEndpoint=E{Slot=Other}}}");
    // The loop has used channels 0 and 1, so the open batch is 2. It holds a single message, and
    // MessageId=1 is beyond it. This message was queued before x was sent, so it arrives while x
    // is still unanswered.
    EXPECT_THAT(Ask("LocalEndpoint=B, RemoteEndpoint=R{Slot=Aggregate, Channel=2, MessageId=1}"),
                ElementsAre("LocalEndpoint=R{Slot=Batch}, RemoteEndpoint=A, Content{x{RemoteEndpoint=A}}, "
                            "Exception='Error occurred: path resolution failed.'"));
    // y fails after x has been answered, so unlike a batch that fails while it is being sent, the
    // chain keeps its Content. y is listed without a reply.
    EXPECT_THAT(
        Ask("LocalEndpoint=A, RemoteEndpoint=R{Slot=Chain}, Content{"
            "x{RemoteEndpoint=E{Slot=Echo}, Content=1}, y{RemoteEndpoint=E, Schedule{Priority=x}}}"),
        ElementsAre("LocalEndpoint=R{Slot=Chain}, RemoteEndpoint=A, Content{"
                    "x{RemoteEndpoint=A, LocalEndpoint=E{Slot=Echo}, Content=1}, y{RemoteEndpoint=A}}, "
                    "Exception='Error occurred: priority coercion failed.'"));
}

TEST_F(RouterServiceTest, HearsOfMessagesThatAreNotDelivered)
{
    // A deadline of one nanosecond has passed by the time the message is due. R then files an
    // error in its own name, or the batch would wait for a reply for ever.
    EXPECT_THAT(Ask("LocalEndpoint=A, RemoteEndpoint=R{Slot=Batch}, Content{"
                    "x{RemoteEndpoint=E{Slot=Echo}, Content, Schedule{Deadline{Nanoseconds=1}}}}"),
                ElementsAre("LocalEndpoint=R{Slot=Batch}, RemoteEndpoint=A, Content{x{RemoteEndpoint=A, "
                            "LocalEndpoint=R, Exception='Error occurred: message expired.'}}, "
                            "Exception='Batch message failed with 1 out of 1 nested errors.'"));

    process_.Send("LocalEndpoint=A, RemoteEndpoint=R{Slot=Chain}, Content{"
                  "x{RemoteEndpoint=E{Slot=Echo}, Token=t, Schedule{Priority=Low}}, y{RemoteEndpoint=E}}");
    // One step handles the chain request and leaves x in the queue, where Cancel can find it.
    process_.router->Dispatch(1);
    process_.router->Cancel("t");
    // This message is there to get the router going: it carries an Exception, so E doesn't answer
    // it and the chain's reply stands alone.
    EXPECT_THAT(
        Ask("LocalEndpoint=A, RemoteEndpoint=E, Exception"),
        ElementsAre("LocalEndpoint=R{Slot=Chain}, RemoteEndpoint=A, Content{x{RemoteEndpoint=A, "
                    "LocalEndpoint=R, Token=t, Exception='Error occurred: message cancelled.'}}, "
                    "Exception='Chain message has beeen interrupted at 0 out of 2 nested messages.'"));

    // Other senders don't wait.
    process_.Send("LocalEndpoint=A, RemoteEndpoint=E, Token=t");
    process_.router->Cancel("t");
    // A is told neither of the cancelled message nor of the expired one.
    EXPECT_THAT(Ask("LocalEndpoint=A, RemoteEndpoint=E, Schedule{Deadline{Nanoseconds=1}}"), IsEmpty());
}

TEST_F(RouterServiceTest, RefusesABatchWhoseReplyWouldBeHuge)
{
    TagTree batch = Tree("LocalEndpoint=A{Slot=s}, RemoteEndpoint=R{Slot=Batch}, Content");
    // Nested messages without a LocalEndpoint are answered to the sender of the batch. Its address
    // would be copied into 1000 replies, a million characters each, which makes about a gigabyte.
    MergeAssign(batch, Tag("LocalEndpoint") / "Long", std::string(1'000'000, 'x'));
    for (int count = 0; count < 1000; ++count)
        Resolve(batch, "Content").Append("x", Tree("RemoteEndpoint=E{Slot=Echo}, Content"));
    process_.router->Send(std::move(batch));
    // The error itself goes back to the long address, so the test looks for a part of the text
    // instead of spelling out the reply.
    EXPECT_THAT(Ask("LocalEndpoint=A, RemoteEndpoint=E, Exception"),
                ElementsAre(HasSubstr("sender's address is too long for so many nested messages")));
    EXPECT_EQ(echoed_, 0);
}

TEST_F(RouterServiceTest, TellsWhoIsBehindABatch)
{
    // The address is parsed as the value of a child x and taken out with at(0). It has its text at
    // the root, which is why the results begin with an equals sign.
    const auto resolve = [&](std::string_view endpoint)
    { return ToText(process_.router->ResolveEndpoint(Tree(endpoint).at(0).tree)); };
    // Slow never answers, so the batch stays open and keeps its channel.
    const auto open = [&](std::string_view sender)
    {
        process_.Send("LocalEndpoint=" + std::string(sender) +
                      ", RemoteEndpoint=R{Slot=Batch}, Content{x{RemoteEndpoint=Slow}}");
        process_.router->Dispatch();
    };
    Receiver slow;
    process_.router->Connect("Slow", slow);
    open("A{Slot=s}");
    // The second batch names channel 0, the first batch, as its sender. Channel 1 therefore leads
    // to channel 0 and from there to A{Slot=s}.
    open("R{Slot=Aggregate, Channel=0}");
    EXPECT_EQ(resolve("x=R{Slot=Aggregate, Channel=1}"), "=A{Slot=s}");
    // An address that isn't an open channel of R comes back as it is, be it another endpoint's or
    // a channel that doesn't exist.
    EXPECT_EQ(resolve("x=B{Slot=Aggregate, Channel=1}"), "=B{Slot=Aggregate, Channel=1}");
    EXPECT_EQ(resolve("x=R{Slot=Aggregate, Channel=5}"), "=R{Slot=Aggregate, Channel=5}");
    EXPECT_THROW(resolve("x=R{Slot=Aggregate}"), bits::ttree::NavigationError);

    // This one is asked for by itself.
    open("R{Slot=Aggregate, Channel=2}");
    // The batch gets the very number that it names as its sender. Following it would lead back to
    // itself without end, so the address is left alone.
    EXPECT_EQ(resolve("x=R{Slot=Aggregate, Channel=2}"), "=R{Slot=Aggregate, Channel=2}");
}

TEST_F(RouterServiceTest, AnswersNoReplies)
{
    for (const char* slot : {"Echo", "GetQueueStatus", "Batch", "Chain"})
    {
        // A reply to one of these addresses would reach R again as a new request, R.x included,
        // since a message to a longer name also reaches the endpoint above it.
        for (const char* sender : {"R{Slot=Echo}", "R.x{Slot=Batch}", "R", "R{Slot=Aggregate, Channel=7}"})
        {
            process_.Send("LocalEndpoint=" + std::string(sender) +
                          ", Content, RemoteEndpoint=R{Slot=" + slot + "}");
            // Five steps are ample for one message; two services talking in a circle would still
            // have work left.
            EXPECT_EQ(process_.router->Dispatch(5), PollStatus::Idle) << slot << " " << sender;
        }
        EXPECT_THAT(Ask(std::string("LocalEndpoint=A, Exception, RemoteEndpoint=R{Slot=") + slot + "}"),
                    IsEmpty());
    }
    EXPECT_THAT(Ask("LocalEndpoint=R2, RemoteEndpoint=R{Slot=Echo}"), IsEmpty());
}

namespace
{

/// Writes messages whose addresses are crossed in every way, with others nested in them.
class MessageMixer
{
public:
    // The same seed gives the same message again, so a failing one can be rebuilt from its number.
    explicit MessageMixer(unsigned seed) : random_(seed) {}

    // Nests at most three levels below the outermost message, with up to three messages in each
    // Content, so a message holds 40 at the most: 1 + 3 + 9 + 27.
    TagTree Mix(int depth = 0)
    {
        TagTree message;
        message.Append("LocalEndpoint", MixAddress(0));
        message.Append("RemoteEndpoint", MixAddress(0));
        if (Pick(8) == 0)
            message.Append("Exception");
        if (depth < 3 && Pick(4) > 0)
        {
            TagTree& content = message.Append("Content").tree;
            for (int count = Pick(4); count > 0; --count)
                content.Append("Message", Mix(depth + 1));
        }
        return message;
    }

private:
    // Gives a number from 0 to count - 1; count must be positive. A plain remainder is used
    // because the results of the standard distributions differ between libraries.
    int Pick(int count) { return static_cast<int>(random_() % count); }

    TagTree MixAddress(int depth)
    {
        // These have to match the endpoints set up in the test below. Nobody is left unconnected,
        // so that some messages can't be delivered.
        static constexpr const char* kNames[] = {"R",     "R.x",    "E",    "E.E",   "E.E.E",
                                                 "Queue", "Active", "Gate", "Nobody"};
        // Echo stands here twice and is picked twice as often. Shutdown is left out, as it would
        // stop the router.
        static constexpr const char* kSlots[] = {"Echo",      "Echo",   "Batch",          "Chain",
                                                 "Aggregate", "Cancel", "GetQueueStatus", "Nothing"};
        TagTree address;
        Assign(address, kNames[Pick(std::size(kNames))]);
        if (Pick(8) > 0)
            MergeAssign(address, "Slot", kSlots[Pick(std::size(kSlots))]);
        // Channels and message numbers are made up, so some point at a batch that is open and
        // others at nothing.
        if (Pick(2) == 0)
            DocComposer{address}("Channel", Pick(100))("MessageId", Pick(3));
        if (depth < 2 && Pick(4) == 0)
            address.Append("Relay", MixAddress(depth + 1));
        return address;
    }

    std::mt19937 random_;
};

} // namespace

TEST(Crossing, NoMessageKeepsTheRouterBusy)
{
    RouterFixture process("Service=R", diag::log::Severity::Critical);
    const auto echo = [](Switch& owner)
    {
        owner.Bind("Echo",
                   [&owner](TagTree request)
                   {
                       // Stays empty if the message has no Content, so the mixed messages, which
                       // often lack one, can be echoed too.
                       std::optional<TagTree> content;
                       if (TagTree* const sent = Find(request, "Content"))
                           content = std::move(*sent);
                       owner.Respond(request, std::move(content));
                   });
        owner.Bind(ExceptionTag(), nullptr);
    };
    std::vector<std::unique_ptr<Switch>> switches;
    for (const char* name : {"E", "E.E", "E.E.E"})
        switches.push_back(CreateSwitch(process.objects, *process.router, const_string::View(name)));
    // Answers nothing but errors: a conversation with somebody who takes his time may go on for ever.
    const auto queue = CreateQueueingSwitch(process.objects, Tree(""), *process.router, "Queue");
    const auto active = CreateActiveSwitch(process.objects, Tree("Service"), *process.router, "Active");
    const auto gate = CreateQueueingGateway(process.objects, *process.router, "Gate");
    for (const auto& owner : switches)
        echo(*owner);
    // Bound with plain Bind, its slot answers at once and needs no executor.
    echo(*active);

    const TagTree idle = Tree("Size=0");
    // The router is kept for all seeds, so a message can also run into batches that earlier ones
    // have left open.
    for (unsigned seed = 0; seed < 2000; ++seed)
    {
        process.router->Send(MessageMixer(seed).Mix());
        for (int count = 0; process.router->Status() != idle; ++count)
        {
            // The message has been moved into the router, so it is mixed anew from the seed for
            // the report.
            ASSERT_LT(count, 100'000) << ToText(MessageMixer(seed).Mix());
            process.router->Dispatch(1);
            // Answers from this queue go back into the router, so it is emptied before the status
            // is looked at again.
            queue->Dispatch();
        }
    }
}

TEST_F(RouterServiceTest, ALargeBatchDoesNotGoRound)
{
    // The reply goes to E, which sends it back as the next batch.
    TagTree batch = Tree("LocalEndpoint=E{Slot=Echo}, RemoteEndpoint=R{Slot=Batch}, Content");
    for (int count = 0; count < 10'000; ++count)
        Resolve(batch, "Content").Append("x", Tree("RemoteEndpoint=E{Slot=Echo}, Content"));
    process_.router->Send(std::move(batch));
    // One round takes about 20,003 steps: the request, 10,000 messages, 10,000 replies, the
    // batch's reply and its echo. The limit leaves room for that but not for a third round.
    EXPECT_EQ(process_.router->Dispatch(50'000), PollStatus::Idle);
    // 10,000 nested messages and the reply of the batch, which is echoed once and then not carried
    // out again.
    EXPECT_EQ(echoed_, 10'001);
}

TEST(Crossing, ErrorsThatAreAnsweredEndToo)
{
    RouterFixture process("", diag::log::Severity::Critical);
    // Answers whatever it gets, errors included, so the exchange can't end on its side.
    testing::Receiver answerer([&](const TagTree& message)
                               { process.router->Reply(MakeResponse(message, "Answerer")); });
    process.router->Connect("Answerer", answerer);
    const auto refuser = CreateSwitch(process.objects, *process.router, "Refuser");
    // The error comes from the router itself in the first case, and in the second from a switch
    // without any slots.
    for (const std::string receiver : {"Nobody", "Refuser"})
    {
        process.Send("LocalEndpoint=Answerer, RemoteEndpoint=" + receiver);
        EXPECT_EQ(process.router->Dispatch(10'000), PollStatus::Idle) << receiver;
    }
}

} // namespace orvan::rt::comm
