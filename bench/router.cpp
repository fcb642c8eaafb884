// Routing a message against building it: every benchmark but the first builds its messages, too.

#include "runtime/model/communication/switch.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/logging.hpp"

#include <benchmark/benchmark.h>

#include <thread>

namespace orvan::rt::comm
{

namespace
{

TagTree MakeMessage(const const_string& receiver)
{
    TagTree message;
    DocComposer{message}("LocalEndpoint", "Physics.Remote.Session.1")("RemoteEndpoint", receiver)(
        Tag("RemoteEndpoint") / "Slot", "Advance")(Tag("Schedule") / "Priority", "High")(
        Tag("Content") / "Steps", 4)(Tag("Content") / "Combine", true);
    return message;
}

class Counter : public Endpoint
{
public:
    void Deliver(TagTree, Router&, const const_string&) override { ++count; }

    std::int64_t count = 0;
};

/// A router with loggers that drop every record.
struct Process
{
    Process()
    {
        Register(objects, logging.get());
        router = CreateRouter(objects, TagTree());
    }

    ObjectTree objects;
    const std::unique_ptr<diag::log::LoggingController> logging = diag::log::CreateLoggingController();
    std::unique_ptr<Router> router;
};

void Build(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(MakeMessage("Physics.Remote.Peer"));
}

void ToEndpoint(benchmark::State& state)
{
    Process process;
    Counter counter;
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
    receiver->Bind("Advance", [&](const TagTree& request) { receiver->Respond(request); });
    for (auto _ : state)
    {
        process.router->Send(MakeMessage("Physics.Remote.Peer"));
        process.router->Dispatch();
    }
}

/// Threads that send while this one dispatches. The time is that of one message.
void FromThreads(benchmark::State& state)
{
    Process process;
    Counter counter;
    process.router->Connect("Physics.Remote.Peer", counter);
    constexpr int kMessages = 100000;
    for (auto _ : state)
    {
        counter.count = 0;
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < state.range(0); ++thread)
        {
            threads.emplace_back(
                [&]
                {
                    for (int index = 0; index < kMessages / state.range(0); ++index)
                        process.router->Send(MakeMessage("Physics.Remote.Peer"));
                });
        }
        while (counter.count < kMessages)
            process.router->Dispatch();
    }
    state.SetItemsProcessed(state.iterations() * kMessages);
}

BENCHMARK(Build);
BENCHMARK(ToEndpoint)->Arg(1)->Arg(100)->Arg(10000);
BENCHMARK(ToSlot);
BENCHMARK(WithReply);
BENCHMARK(FromThreads)->Arg(1)->Arg(4)->UseRealTime();

} // namespace

} // namespace orvan::rt::comm
