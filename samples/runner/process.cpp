#include "samples/runner/process.hpp"

#include "runtime/bits/os/sleep.hpp"
#include "runtime/model/communication/router.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/exception_record.hpp"
#include "runtime/model/execution/proactor.hpp"
#include "runtime/system/peer.hpp"

#include <csignal>
#include <iostream>

namespace orvan::rt
{

namespace
{

using exec::PollStatus;

volatile std::sig_atomic_t isInterrupted = false;

void Interrupt(int)
{
    isInterrupted = true;
    bits::os::WakeAll();
}

/// Delivers messages, completes input and output, and polls the process's own work, until a signal or the
/// router ends it.
class Pump : public Peer
{
public:
    Pump(ObjectTree& objects, const PeerFactory& createWorker)
        : router_(Fetch<comm::Router>(objects)),
          proactor_(Fetch<exec::Proactor>(objects)),
          worker_(createWorker ? createWorker(objects) : nullptr)
    {
        // The loop would stop for good as soon as it has nothing to wait for.
        proactor_.Schedule(std::chrono::nanoseconds::max(), [] {});
    }

    void Deconstruct() override
    {
        if (worker_)
            worker_->Deconstruct();
    }

    PollStatus Poll() override
    {
        if (isInterrupted)
            return PollStatus::Stopped;
        constexpr std::uint32_t kMostHandlers = 100;
        // Who waits for this process's work shall not wait for its rest, too.
        const PollStatus proactor =
            mayWait_ ? proactor_.Poll(exec::PollMode::Blocking, 1, std::chrono::milliseconds(100))
                     : proactor_.Poll(exec::PollMode::NonBlocking, kMostHandlers);
        // All that wait now, so that no peer sends faster than its messages are dealt with. Not all that
        // follow, or endpoints that keep each other busy would lock the peers out.
        PollStatus router = PollStatus::MoreWork;
        for (auto waiting = FetchOr<std::uint64_t>(router_.Status(), "Size", 0) + 1;
             waiting > 0 && router == PollStatus::MoreWork && !isInterrupted; --waiting)
            router = router_.Dispatch(1);
        const PollStatus worker = worker_ ? worker_->Poll() : PollStatus::Idle;
        if (std::min({proactor, router, worker}) == PollStatus::Stopped)
            return PollStatus::Stopped;
        mayWait_ = worker_ && std::max(router, worker) == PollStatus::Idle;
        return std::max({proactor, router, worker});
    }

private:
    comm::Router& router_;
    exec::Proactor& proactor_;
    const std::unique_ptr<Peer> worker_;
    bool mayWait_ = false;
};

void Run(const char* bootstrapFile, const PeerFactory& createWorker)
{
    const std::unique_ptr<Framework> framework = CreateRootFrameworkFrom(bootstrapFile);
    framework->RegisterPeer(CreatePeer);
    framework->RegisterPeer([&](ObjectTree& objects)
                            { return std::make_unique<Pump>(objects, createWorker); });
    framework->Run();
}

} // namespace

int RunProcess(int argumentCount, char** arguments, const PeerFactory& createWorker)
{
    const std::string name = boost::filesystem::path(arguments[0]).filename().string();
    if (argumentCount != 2)
    {
        std::cerr << "usage: " << name << " BOOTSTRAP-DOCUMENT\n";
        return 2;
    }
    for (const int signal : {SIGINT, SIGTERM})
        std::signal(signal, &Interrupt);
    std::signal(SIGPIPE, SIG_IGN); // Whoever reads the log may go away.
    try
    {
        Run(arguments[1], createWorker);
        return 0;
    }
    catch (...)
    {
        std::cerr << name << ": " << diag::SummarizeException() << '\n'; // The log has the rest.
        return 1;
    }
}

} // namespace orvan::rt
