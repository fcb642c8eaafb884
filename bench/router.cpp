// Routing a message against building it: every benchmark but the first builds its messages, too.

#include "runtime/model/communication/switch.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/logging.hpp"

#include <benchmark/benchmark.h>

#include <deque>
#include <mutex>
#include <thread>

namespace orvan::rt::comm
{

namespace
{

TagTree MakeMessage(const const_string& receiver)
{
    TagTree message;
    // The slot goes beneath the RemoteEndpoint node, which so has the receiver as its own value
    // and the slot as a child.
    DocComposer{message}("LocalEndpoint", "Physics.Remote.Session.1")("RemoteEndpoint", receiver)(
        Tag("RemoteEndpoint") / "Slot", "Advance")(Tag("Schedule") / "Priority", "High")(
        Tag("Content") / "Steps", 4)(Tag("Content") / "Combine", true);
    return message;
}

// Drops each message and counts it. The count is a plain integer without a lock, so deliveries and
// the code that reads it must be in the same thread.
class Counter : public Endpoint
{
public:
    void Deliver(TagTree, Router&, const const_string&) override { ++count; }

    std::int64_t count = 0;
};

/// A router with loggers that drop every record.
struct Process
{
    explicit Process(const TagTree& configuration = {})
    {
        // The router is created from these objects, so the logging has to be registered first.
        // Only a plain pointer is registered; this struct stays the owner.
        Register(objects, logging.get());
        router = CreateRouter(objects, configuration);
    }

    // Members are destroyed in reverse order, so the router goes first, while the logging and the
    // objects it was created with still exist.
    ObjectTree objects;
    const std::unique_ptr<diag::log::LoggingController> logging = diag::log::CreateLoggingController();
    std::unique_ptr<Router> router;
};

// The share of building in the other benchmarks, to be subtracted from their times.
void Build(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(MakeMessage("Physics.Remote.Peer"));
}

void ToEndpoint(benchmark::State& state)
{
    Process process;
    Counter counter;
    // Starts at 1 because the real receiver is connected after the loop: an argument of 100 makes
    // 99 others and this one, an argument of 1 only this one. The joined name is a temporary
    // string, so its characters have to be copied.
    for (int index = 1; index < state.range(0); ++index)
        process.router->Connect(const_string::Copy("Physics.Remote.Peer" + std::to_string(index)), counter);
    process.router->Connect("Physics.Remote.Peer", counter);
    for (auto _ : state)
    {
        process.router->Send(MakeMessage("Physics.Remote.Peer"));
        process.router->Dispatch();
    }
}

void ToSlot(benchmark::State& state)
{
    Process process;
    const auto receiver = CreateSwitch(process.objects, *process.router, "Physics.Remote.Peer");
    // The handler does nothing, so what is left to measure is the way to it.
    receiver->Bind("Advance", [](const TagTree&) {});
    for (auto _ : state)
    {
        process.router->Send(MakeMessage("Physics.Remote.Peer"));
        process.router->Dispatch();
    }
}

void WithReply(benchmark::State& state)
{
    Process process;
    Counter sender;
    process.router->Connect("Physics.Remote.Session.1", sender);
    const auto receiver = CreateSwitch(process.objects, *process.router, "Physics.Remote.Peer");
    // The reply needs somewhere to go: MakeMessage names Physics.Remote.Session.1 as the local
    // endpoint, and the sender is connected under that name.
    receiver->Bind("Advance", [&](const TagTree& request) { receiver->Respond(request); });
    for (auto _ : state)
    {
        process.router->Send(MakeMessage("Physics.Remote.Peer"));
        process.router->Dispatch();
    }
}

/// Many messages wait at once, and now and then some of them get more urgent.
void ToEndpointFromAgeingQueue(benchmark::State& state)
{
    constexpr int kMessages = 100000;
    TagTree configuration;
    // Has to be set before the process is made, whose constructor hands the configuration to the
    // router.
    MergeAssign(configuration, Tag("Scheduling") / "AgeingFrequency", state.range(0));
    Process process(configuration);
    Counter counter;
    process.router->Connect("Physics.Remote.Peer", counter);
    // Built once, before the loop and without content or priority, so that the time goes into
    // queueing rather than building.
    TagTree message;
    DocComposer{message}("LocalEndpoint", "Physics.Remote.Session.1")("RemoteEndpoint",
                                                                      "Physics.Remote.Peer");
    for (auto _ : state)
    {
        for (int count = 0; count < kMessages; ++count)
            process.router->Send(message);
        // Called only after all sends, so that the messages pile up first.
        process.router->Dispatch();
    }
    state.SetItemsProcessed(state.iterations() * kMessages);
}

/// What a router is at the least when threads send: a queue with a lock.
class PlainQueue
{
public:
    // Takes the message by value, so that it is built before the lock is taken and only moved
    // while it is held.
    void Send(TagTree message)
    {
        const std::lock_guard lock(mutex_);
        messages_.push_back(std::move(message));
    }

    void Dispatch()
    {
        for (;;)
        {
            std::unique_lock lock(mutex_);
            if (messages_.empty())
                return;
            const TagTree message = std::move(messages_.front());
            messages_.pop_front();
            // Unlocks before counting and before the message is freed at the end of the round, so
            // senders wait only for the move and the removal.
            lock.unlock();
            ++count;
        }
    }

    // Changed outside the lock, so only the thread that dispatches may use it.
    std::int64_t count = 0;

private:
    std::mutex mutex_;
    std::deque<TagTree> messages_;
};

/// Threads send what this one receives.
template <typename Queue>
void SendFromThreads(benchmark::State& state, Queue& queue, const std::int64_t& count)
{
    constexpr int kMessages = 10000;
    for (auto _ : state)
    {
        // The count goes on from one iteration to the next, so the goal is relative: after 10,000
        // messages the second iteration waits for 20,000.
        const std::int64_t end = count + kMessages;
        // These threads join when the vector is destroyed at the end of the iteration, so no
        // sender reaches into the next one.
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < state.range(0); ++thread)
        {
            threads.emplace_back(
                [&]
                {
                    // The number of threads must divide kMessages, as 4 does with 2,500 messages
                    // each. A remainder would never be sent, and the loop below would wait for it
                    // forever.
                    for (int index = 0; index < kMessages / state.range(0); ++index)
                        queue.Send(MakeMessage("Physics.Remote.Peer"));
                });
        }
        // A dispatch may find the queue empty while threads are still building, so it is repeated
        // until all messages have arrived.
        while (count < end)
            queue.Dispatch();
    }
    state.SetItemsProcessed(state.iterations() * kMessages);
}

void ThreadsToPlainQueue(benchmark::State& state)
{
    PlainQueue queue;
    SendFromThreads(state, queue, queue.count);
}

void ThreadsToEndpoint(benchmark::State& state)
{
    Process process;
    Counter counter;
    process.router->Connect("Physics.Remote.Peer", counter);
    SendFromThreads(state, *process.router, counter.count);
}

BENCHMARK(Build);
BENCHMARK(ToEndpoint)->Arg(1)->Arg(100)->Arg(10000);
BENCHMARK(ToSlot);
BENCHMARK(WithReply);
BENCHMARK(ToEndpointFromAgeingQueue)->Arg(0)->Arg(100)->Arg(1);
// Much of the work is done in the sending threads, which the processor time of the main thread
// would miss, so the elapsed time is taken.
BENCHMARK(ThreadsToPlainQueue)->Arg(1)->Arg(4)->UseRealTime();
BENCHMARK(ThreadsToEndpoint)->Arg(1)->Arg(4)->UseRealTime();

} // namespace

} // namespace orvan::rt::comm
