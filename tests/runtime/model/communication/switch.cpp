/*
 * Checks how switches hand messages to handlers by slot, and how replies, errors and log records
 * come out of that. A plain switch runs its handlers while the router dispatches; a queueing
 * switch stores messages until its owner calls Dispatch; an active switch gives calls to an
 * executor and runs their completions in its own Dispatch. Replies travel through the router
 * again, so after a switch's Dispatch the router has to be dispatched too before they reach A. The
 * fixture turns replies into short texts, and ManualExecutor lets a test choose when a call ends.
 */
#include "runtime/model/communication/switch.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/model/communication/error.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/execution/executor.hpp"
#include "tests/support/router.hpp"
#include "tests/support/wait.hpp"

#include <gmock/gmock.h>

namespace orvan::rt::comm
{

namespace
{

using exec::PollStatus;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using testing::Receiver;
using testing::RouterFixture;

/// A sender A that shows its replies: the "Content", or else the name of the error and the answering slot.
class SwitchTest : public ::testing::Test
{
protected:
    SwitchTest() { process_.router->Connect("A", sender_); }

    // The message is put last, so the caller's text supplies the receiver and may end in an open
    // list of further tags. The fixed slot and token are what sender_ looks for in the replies.
    void Send(const std::string& message)
    {
        process_.Send("LocalEndpoint=A{Slot=Reply}, Token=t, " + message);
    }

    std::vector<std::string> TakeReplies() { return std::exchange(replies_, {}); }

    // Suits switches that answer during the router's dispatch. For the others the result is empty,
    // and the replies are fetched later with TakeReplies.
    std::vector<std::string> Ask(const std::string& message)
    {
        Send(message);
        EXPECT_EQ(process_.router->Dispatch(), PollStatus::Idle);
        return TakeReplies();
    }

    RouterFixture process_;

private:
    std::vector<std::string> replies_;
    Receiver sender_{
        [this](const TagTree& reply)
        {
            // Checked for errors as well as results: either must go back to the slot that asked
            // and bring its token along.
            EXPECT_EQ(Fetch<const_string>(reply, Tag("RemoteEndpoint") / "Slot"), "Reply");
            EXPECT_EQ(Fetch<const_string>(reply, "Token"), "t");
            if (const TagTree* const name = Find(reply, Tag("Exception") / "Name"))
                replies_.push_back(std::string(Text(*name)) + " from " +
                                   FetchOr<std::string>(reply, Tag("LocalEndpoint") / "Slot", "?"));
            else
                replies_.push_back(ToText(FindOr(reply, "Content")));
        }};
};

// The slot follows, or a question mark if the reply names none.
constexpr const char* kInvalidMethod = "orvan::rt::bits::ttree::PayloadError from ";

} // namespace

TEST_F(SwitchTest, HandsMessagesToTheirSlots)
{
    const auto service = CreateSwitch(process_.objects, *process_.router, "S");
    // Drops the records of the setup, so the list below starts with the first Bind.
    process_.log.Take();
    service->Bind("Run", [&](const TagTree& request) { service->Respond(request, Tree("x=1")); });
    service->Bind("Fail", [](const TagTree&) { ORVAN_RAISE(diag::IoError, "file opening failed"); });
    EXPECT_THAT(Ask("RemoteEndpoint=S{Slot=Run}"), ElementsAre("x=1"));
    EXPECT_THAT(Ask("RemoteEndpoint=S{Slot=Fail}"), ElementsAre("orvan::rt::diag::IoError from Fail"));
    // The second time shows that a repeated refusal is answered again but not logged again: the
    // list below has one refusal for Other and two responses.
    for (int time = 0; time < 2; ++time)
        EXPECT_THAT(Ask("RemoteEndpoint=S{Slot=Other}"), ElementsAre(std::string(kInvalidMethod) + "Other"));
    EXPECT_THAT(Ask("RemoteEndpoint=S"), ElementsAre(std::string(kInvalidMethod) + "?"));

    service->Bind("Run", [&](const TagTree& request) { service->Respond(request); });
    // Unbinding twice leaves a single record, as the second call finds nothing to remove.
    service->Bind("Fail", nullptr);
    service->Bind("Fail", nullptr);
    // Trap takes the requests that no slot matches. Once it is gone too, a request to the unbound
    // Fail is dropped without a reply.
    service->Bind(TrapTag(), nullptr);
    EXPECT_THAT(Ask("RemoteEndpoint=S{Slot=Run}"), ElementsAre(""));
    EXPECT_THAT(Ask("RemoteEndpoint=S{Slot=Fail}"), IsEmpty());

    std::vector<std::string> records = process_.log.Take();
    // The router writes to the same log, and its records are not the subject here.
    std::erase_if(records, [](const std::string& record) { return record.find("Router") != record.npos; });
    for (std::string& record : records)
        record = record.substr(record.find(": ") + 2);
    EXPECT_THAT(records,
                ElementsAre("Slot bound (Slot=Run).", "Slot bound (Slot=Fail).",
                            "Request refused (Sender=A,Slot=Fail,Reason=\"file opening failed\").",
                            "Exceptional response (Slot=Fail).",
                            "Request refused (Sender=A,Slot=Other,Reason=\"invalid method: Other\").",
                            "Exceptional response (Slot=Other).", "Exceptional response (Slot=Other).",
                            "Exceptional response (Slot=Trap).", "Slot rebound (Slot=Run).",
                            "Slot unbound (Slot=Fail)."));
}

TEST_F(SwitchTest, RepliesNameTheSlotAndTheChannel)
{
    const auto service = CreateSwitch(process_.objects, *process_.router, "S");
    // The reply comes from S, the switch's own name, though the request went to S.x. Slot and
    // Channel are carried over, the latter with what is nested in it, while the unknown tag z is
    // left behind.
    EXPECT_EQ(service->CreateResponse(
                  Tree("LocalEndpoint=A{Slot=r}, RemoteEndpoint=S.x{Slot=Run, Channel=7{y}, z}, Token=t")),
              Tree("LocalEndpoint=S{Slot=Run, Channel=7{y}}, RemoteEndpoint=A{Slot=r}, Token=t"));
    // Without a RemoteEndpoint there is nothing to take the slot from.
    EXPECT_THROW(service->CreateResponse(Tree("LocalEndpoint=A")), bits::ttree::NavigationError);
}

TEST_F(SwitchTest, NeverAnswersAnError)
{
    const auto service = CreateSwitch(process_.objects, *process_.router, "S");
    service->Bind("Run", [&](const TagTree& message) { service->Respond(message); });
    // The receiver stands at the end, so a slot can be appended to the text.
    const std::string error = "Exception{Name=x, Category=y, Message=z}, RemoteEndpoint=S";
    process_.log.Take();
    EXPECT_THAT(Ask(error), IsEmpty());
    EXPECT_THAT(process_.log.Take(), Contains("WARN Runtime.Communication.Switch: Exception received "
                                              "(Category=y,Name=x,Message=\"z\")."));

    service->Bind(ExceptionTag(), nullptr);
    // Run would answer if it were called. An error goes to the Exception handler even if it names
    // a bound slot, and here that handler has been removed.
    EXPECT_THAT(Ask(error + "{Slot=Run}"), IsEmpty());
    EXPECT_THAT(Ask(error + "{Slot=Other}"), IsEmpty());

    std::vector<std::string> errors;
    service->Bind(ExceptionTag(), [&](const TagTree& message) { errors.push_back(ToText(message)); });
    Ask(error + "{Slot=Run}");
    // The handler for errors gets the message in place of Run, and gets it once.
    EXPECT_EQ(errors.size(), 1u);
}

TEST_F(SwitchTest, HandlersMayRebindThemselvesAndDestroyTheSwitch)
{
    auto service = CreateSwitch(process_.objects, *process_.router, "S");
    int calls = 0;
    // The captured text is used after the slot has let go of its handler.
    service->Bind("Run",
                  [&, text = std::string(100, 'x')](const TagTree& request)
                  {
                      // Unbinds the handler that is running. The switch has to keep it alive until
                      // it returns, or text would be gone before Respond uses it. A hundred
                      // characters don't fit into a string's internal buffer, so such a mistake
                      // would touch freed memory.
                      service->Bind("Run", nullptr);
                      // The new handler refers to the counter in the test and not to the closure
                      // that creates it, so it may outlive that closure.
                      service->Bind("Run", [&](const TagTree&) { ++calls; });
                      service->Respond(request, Tree(text));
                  });
    EXPECT_THAT(Ask("RemoteEndpoint=S{Slot=Run}"), ElementsAre(std::string(100, 'x')));
    EXPECT_THAT(Ask("RemoteEndpoint=S{Slot=Run}"), IsEmpty());
    EXPECT_EQ(calls, 1);

    // The switch is destroyed in the middle of its own call. After the handler returns, nothing of
    // the switch may be touched.
    service->Bind(TrapTag(), [&](const TagTree&) { service.reset(); });
    Ask("RemoteEndpoint=S");
    // The name S is free again once the old switch is gone.
    service = CreateSwitch(process_.objects, *process_.router, "S");
    service->Bind(ExceptionTag(), [&](const TagTree&) { service.reset(); });
    Ask("RemoteEndpoint=S, Exception");
    service = CreateSwitch(process_.objects, *process_.router, "S");
    service->Bind("Run",
                  [&](const TagTree&)
                  {
                      // With the switch gone, nobody is left to turn the exception into a reply,
                      // so it comes out of the router's Dispatch. That is why Send is used below:
                      // Ask would dispatch outside the expectation.
                      service.reset();
                      throw std::runtime_error("failed");
                  });
    Send("RemoteEndpoint=S{Slot=Run}");
    EXPECT_THROW(process_.router->Dispatch(), std::runtime_error);
}

TEST_F(SwitchTest, AQueueingSwitchWaitsForItsOwner)
{
    // The prefix is put before the names of the built-in slots, which makes GetQueueStatus answer
    // to MyGetQueueStatus.
    auto service = CreateQueueingSwitch(process_.objects, Tree("QueueSizeLimit=3, Service{Prefix=My}"),
                                        *process_.router, "S");
    service->Bind("Run", [&](TagTree request)
                  { service->Respond(request, std::move(Resolve(request, "Content"))); });
    EXPECT_EQ(service->Dispatch(), PollStatus::Idle);
    // The router has done its part when the messages are in the queue; nothing is answered until
    // the owner dispatches.
    for (const char* content : {"{a}", "{b}"})
        EXPECT_THAT(Ask(std::string("RemoteEndpoint=S{Slot=Run}, Content") + content), IsEmpty());
    Ask("RemoteEndpoint=S{Slot=MyGetQueueStatus}");
    Send("RemoteEndpoint=S{Slot=Run}");
    // Three messages are waiting, which is the limit. The fourth is refused by an exception out of
    // the router's Dispatch and not by a reply.
    EXPECT_THROW(process_.router->Dispatch(), QueueingError);

    // A limit of 0 handles nothing and just tells whether something is waiting.
    EXPECT_EQ(service->Dispatch(0), PollStatus::MoreWork);
    EXPECT_EQ(service->Dispatch(1), PollStatus::MoreWork);
    process_.router->Dispatch();
    EXPECT_THAT(TakeReplies(), ElementsAre("a"));
    // The queue now holds b, the status request and c. When the status request is taken out, c
    // alone is left, hence Size=1.
    Ask("RemoteEndpoint=S{Slot=Run}, Content{c}");
    EXPECT_EQ(service->Dispatch(), PollStatus::Idle);
    process_.router->Dispatch();
    EXPECT_THAT(TakeReplies(), ElementsAre("b", "Size=1", "c"));

    service->Bind(TrapTag(), [&](const TagTree&) { service.reset(); });
    Ask("RemoteEndpoint=S");
    Ask("RemoteEndpoint=S");
    process_.log.Take();
    // The first message destroys the switch while the second is still queued. Dispatch must notice
    // this and stop; the lost message is logged.
    EXPECT_EQ(service->Dispatch(), PollStatus::Stopped);
    EXPECT_THAT(process_.log.Take(), Contains("WARN Runtime.Communication.Switch: Inbound Queue is not empty "
                                              "(MessagesNum=1)."));

    for (const char* limit : {"-1", "2x", "''"})
    {
        // None of these limits keeps the switch from being created or from taking a message. From
        // the second round on, the new S is made while the old one still exists, as the assignment
        // destroys the old one afterwards.
        service = CreateQueueingSwitch(process_.objects, Tree(std::string("QueueSizeLimit=") + limit),
                                       *process_.router, "S");
        EXPECT_THAT(Ask("RemoteEndpoint=S"), IsEmpty());
    }
}

TEST_F(SwitchTest, AConversationAcrossAQueueHasNoEnd)
{
    const auto patient = CreateQueueingSwitch(process_.objects, TagTree(), *process_.router, "Patient");
    const auto hasty = CreateSwitch(process_.objects, *process_.router, "Hasty");
    int replies = 0;
    // The closure returned refers to the switch itself and not to the parameter, so it stays valid
    // after this call.
    const auto answer = [&](Switch& owner)
    {
        return [&](const TagTree& message)
        {
            ++replies;
            owner.Respond(message);
        };
    };
    patient->Bind("Talk", answer(*patient));
    hasty->Bind("Talk", answer(*hasty));
    process_.Send("LocalEndpoint=Patient{Slot=Talk}, RemoteEndpoint=Hasty{Slot=Talk}");
    // Each round carries one message to Hasty and its answer to Patient, which makes two replies.
    // The router runs empty in between, so it sees no circle, and 2000 rounds give 4000.
    for (int round = 0; round < 2000; ++round)
    {
        process_.router->Dispatch();
        patient->Dispatch();
    }
    EXPECT_EQ(replies, 4000);

    // Without a pause, the router would never return.
    const auto other = CreateSwitch(process_.objects, *process_.router, "Other");
    // Both sides answer during the router's own dispatch now. The router has to break the circle
    // itself, and says so in the log.
    other->Bind("Talk", answer(*other));
    process_.Send("LocalEndpoint=Other{Slot=Talk}, RemoteEndpoint=Hasty{Slot=Talk}");
    EXPECT_EQ(process_.router->Dispatch(), PollStatus::Idle);
    EXPECT_THAT(process_.log.Take(), Contains(HasSubstr("endpoints answer each other's replies")));
}

namespace
{

/// An executor whose tasks run when the test wants.
class ManualExecutor : public exec::Executor
{
public:
    // Nothing runs here, so a call stays pending until the test picks it. Calls are taken in the
    // order in which they came.
    void Submit(std::unique_ptr<exec::ExecutionTask> task) override { tasks_.push_back(std::move(task)); }

    void RethrowFailure() override {}

    // The task is removed after it has run, so it stays alive meanwhile. There must be one
    // waiting; the same goes for CancelNext.
    void RunNext()
    {
        tasks_.front()->Run(objects_);
        tasks_.erase(tasks_.begin());
    }

    void CancelNext()
    {
        tasks_.front()->Cancel();
        tasks_.erase(tasks_.begin());
    }

private:
    ObjectTree objects_;
    std::vector<std::unique_ptr<exec::ExecutionTask>> tasks_;
};

/// A switch S whose slot "Run" replies with its content, to which the call has added "Done".
class ActiveSwitchTest : public SwitchTest
{
protected:
    ActiveSwitchTest()
    {
        // The executor is registered before the switch is created from the same object tree.
        Register<exec::Executor>(process_.objects, &executor_);
        service_ =
            CreateActiveSwitch(process_.objects, Tree("QueueSizeLimit=2, Service"), *process_.router, "S");
        // AddDone is the part that the executor runs; the lambda is the completion, which runs in
        // the switch's Dispatch.
        service_->BindAsync("Run", AddDone, [this](TagTree request) { Reply(std::move(request)); });
    }

    static void AddDone(ObjectTree&, TagTree& request)
    {
        if (Find(request, "Fail"))
            throw std::runtime_error("failed");
        // Creates the Content if the request has none, so an empty request is answered with
        // "Done".
        Merge(request, Tag("Content") / "Done");
        // Wipes the receiver's slot from the request, as a call is free to change it. Replies and
        // errors must still find their way.
        Erase(request, "RemoteEndpoint");
        Merge(request, "RemoteEndpoint");
    }

    void Reply(TagTree request)
    {
        TagTree content = std::move(Resolve(request, "Content"));
        service_->Respond(request, std::move(content));
    }

    // Dispatching the switch runs the completions, which send the replies; dispatching the router
    // delivers them. The other way round, they would be left in the router.
    std::vector<std::string> Complete(PollStatus expected)
    {
        EXPECT_EQ(service_->Dispatch(), expected);
        process_.router->Dispatch();
        return TakeReplies();
    }

    // Declared before the switch, so it is destroyed after it.
    ManualExecutor executor_;
    std::unique_ptr<ActiveSwitch> service_;
};

} // namespace

TEST_F(ActiveSwitchTest, CompletesCallsThatHaveEnded)
{
    // Stopped means that there were no calls to wait for when Dispatch began.
    EXPECT_EQ(service_->Dispatch(), PollStatus::Stopped);
    Ask("RemoteEndpoint=S{Slot=Run}, Content{a}");
    Ask("RemoteEndpoint=S{Slot=Run}, Content{b}");
    // Two calls are pending, which is the limit. Unlike a queueing switch, this one tells the
    // sender of the refusal.
    EXPECT_THAT(Ask("RemoteEndpoint=S{Slot=Run}"), ElementsAre("orvan::rt::comm::QueueingError from Run"));
    EXPECT_THAT(Ask("RemoteEndpoint=S{Slot=GetQueueStatus}"), ElementsAre("Size=2"));

    // Calls are pending but none has ended, so there is nothing to do yet: Idle and not Stopped.
    EXPECT_THAT(Complete(PollStatus::Idle), IsEmpty());
    executor_.RunNext();
    EXPECT_EQ(service_->Dispatch(0), PollStatus::MoreWork);
    // a is completed while b is still with the executor.
    EXPECT_THAT(Complete(PollStatus::Idle), ElementsAre("a, Done"));
    executor_.RunNext();
    // Completes b, but the limit of one is used up, so it reports MoreWork without looking
    // further. The next Dispatch finds no calls and reports Stopped.
    EXPECT_EQ(service_->Dispatch(1), PollStatus::MoreWork);
    EXPECT_THAT(Complete(PollStatus::Stopped), ElementsAre("b, Done"));
}

TEST_F(ActiveSwitchTest, TellsTheSenderOfFailures)
{
    Ask("RemoteEndpoint=S{Slot=Run}, Fail");
    Ask("RemoteEndpoint=S{Slot=Run}");
    executor_.RunNext();
    executor_.CancelNext();
    // The first call has thrown and the second was cancelled before it ran; both are answered as
    // errors. The status is Idle, as this Dispatch still had calls to complete.
    EXPECT_THAT(Complete(PollStatus::Idle),
                ElementsAre("std::runtime_error from Run", "orvan::rt::exec::TaskCancelledError from Run"));
    // Here the call succeeds and the completion throws. The error still names Run, though AddDone
    // has emptied the receiver, so the slot can't have been read from the changed request.
    service_->BindAsync("Run", AddDone, [](const TagTree&) { throw std::runtime_error("failed"); });
    Ask("RemoteEndpoint=S{Slot=Run}");
    executor_.RunNext();
    EXPECT_THAT(Complete(PollStatus::Idle), ElementsAre("std::runtime_error from Run"));
}

TEST_F(ActiveSwitchTest, CallsOutliveTheirSlotAndTheSwitch)
{
    Ask("RemoteEndpoint=S{Slot=Run}");
    // A slot can't be removed while one of its calls is pending, but it can be given another
    // handler.
    EXPECT_THROW(service_->Bind("Run", nullptr), diag::LogicError);
    service_->Bind("Run", [](const TagTree&) {});
    executor_.RunNext();
    // The pending call ends with the completion it was started with, and not with the handler
    // bound since.
    EXPECT_THAT(Complete(PollStatus::Idle), ElementsAre("Done"));
    service_->Bind("Run", nullptr);

    // The first completion destroys the switch while the second call is still with the executor.
    service_->BindAsync("Run", AddDone, [&](const TagTree&) { service_.reset(); });
    Ask("RemoteEndpoint=S{Slot=Run}");
    Ask("RemoteEndpoint=S{Slot=Run}");
    executor_.RunNext();
    EXPECT_EQ(service_->Dispatch(), PollStatus::Stopped);
    EXPECT_EQ(service_, nullptr);
    // The task outlives the switch and must end without reaching for it.
    executor_.RunNext();
}

TEST_F(ActiveSwitchTest, CompletionsMayDispatchAndStartCalls)
{
    std::string order;
    service_->BindAsync("Run", AddDone,
                        [&](const TagTree&)
                        {
                            order += '<';
                            Ask("RemoteEndpoint=S{Slot=Run}");
                            // Completes the other call from within this completion, so the
                            // brackets nest.
                            service_->Dispatch();
                            order += '>';
                        });
    Ask("RemoteEndpoint=S{Slot=Run}");
    Ask("RemoteEndpoint=S{Slot=Run}");
    executor_.RunNext();
    executor_.RunNext();
    EXPECT_EQ(service_->Dispatch(), PollStatus::Idle);
    // The inner completion finds no further call that has ended, since the new ones have not been
    // run, and closes first.
    EXPECT_EQ(order, "<<>>");
    // Each completion has started one call. Neither was refused at the limit of two, so a call no
    // longer counts once its completion runs.
    EXPECT_THAT(Ask("RemoteEndpoint=S{Slot=GetQueueStatus}"), ElementsAre("Size=2"));
}

TEST_F(SwitchTest, CallsRunOnWorkersWhileTheRouterDispatches)
{
    struct Context : exec::ExecutionContext
    {
        ObjectTree& Objects() override { return objects; }

        ObjectTree objects;
    };

    // Each call of this factory makes a new context with an object tree of its own.
    const auto executor = exec::CreateExecutor([](exec::Executor&) { return std::make_unique<Context>(); },
                                               Tree("Threads=4"), diag::args::Propagation::Rethrow);
    Register(process_.objects, executor.get());
    const auto service = CreateActiveSwitch(process_.objects, TagTree(), *process_.router, "S");
    service->BindAsync(
        "Run",
        [](ObjectTree&, TagTree& request)
        {
            // Half of the numbers from 0 to 199 are odd, so 100 calls fail on a worker and 100
            // succeed.
            if (Fetch<int>(request, "Content") % 2 == 1)
                ORVAN_RAISE(diag::IoError, "file opening failed");
            MergeAssign(request, Tag("Content") / "Done", true);
        },
        [&](const TagTree& request) { service->Respond(request, Resolve(request, "Content")); });

    // The messages are just queued here. No limit is given for the switch, so all 200 can be
    // pending at once.
    for (int index = 0; index < 200; ++index)
        Send("RemoteEndpoint=S{Slot=Run}, Content=" + std::to_string(index));
    std::vector<std::string> replies;
    EXPECT_TRUE(testing::RepeatUntil([&] { return replies.size() == 200; },
                                     [&]
                                     {
                                         // Router and completions both run on this thread, so the
                                         // replies need no lock although the calls run on workers.
                                         process_.router->Dispatch();
                                         service->Dispatch();
                                         for (std::string& reply : TakeReplies())
                                             replies.push_back(std::move(reply));
                                     }));
    // The workers finish in no fixed order, so the replies are counted and not compared one by
    // one.
    EXPECT_EQ(
        std::ranges::count_if(replies, [](const auto& reply) { return reply.ends_with("{Done=true}"); }),
        100);
    EXPECT_EQ(std::count(replies.begin(), replies.end(), "orvan::rt::diag::IoError from Run"), 100);
}

} // namespace orvan::rt::comm
