// Runs the components that a configuration asks for, until the process is told to end.

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/os/sleep.hpp"
#include "runtime/bits/storage/filesystem/error.hpp"
#include "runtime/bits/storage/filesystem/file_mapping.hpp"
#include "runtime/model/communication/router.hpp"
#include "runtime/model/data/document.hpp"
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

/// Delivers messages and completes input and output, until a signal or the router ends it.
class Pump : public Peer
{
public:
    explicit Pump(const ObjectTree& objects)
        : router_(Fetch<comm::Router>(objects)), proactor_(Fetch<exec::Proactor>(objects))
    {
        // The loop would stop for good as soon as it has nothing to wait for.
        proactor_.Schedule(std::chrono::nanoseconds::max(), [] {});
    }

    void Deconstruct() override {}

    PollStatus Poll() override
    {
        if (isInterrupted)
            return PollStatus::Stopped;
        constexpr std::uint32_t kMostHandlers = 100;
        const PollStatus proactor = proactor_.Poll(exec::PollMode::NonBlocking, kMostHandlers);
        // All that wait now, so that no peer sends faster than its messages are dealt with. Not all that
        // follow, or endpoints that keep each other busy would lock the peers out.
        PollStatus router = PollStatus::MoreWork;
        for (auto waiting = FetchOr<std::uint64_t>(router_.Status(), "Size", 0) + 1;
             waiting > 0 && router == PollStatus::MoreWork && !isInterrupted; --waiting)
            router = router_.Dispatch(1);
        if (router == PollStatus::Stopped || proactor == PollStatus::Stopped)
            return PollStatus::Stopped;
        return std::max(router, proactor);
    }

private:
    comm::Router& router_;
    exec::Proactor& proactor_;
};

void Run(const char* bootstrapFile)
{
    const auto bootstrap = bits::fs::CreateFileMapping(bootstrapFile);
    const std::unique_ptr<Framework> framework = CreateRootFramework(bootstrap->GetView());
    framework->RegisterPeer(CreatePeer);
    framework->RegisterPeer([](ObjectTree& objects) { return std::make_unique<Pump>(objects); });
    framework->Run();
}

/// What went wrong, and with what, in one line. The log has the rest.
std::string DescribeBriefly(const boost::exception& error)
{
    const auto* const phrase = boost::get_error_info<diag::PhraseInfo>(error);
    std::string text(phrase ? *phrase : "unknown error");
    if (const auto* const path = boost::get_error_info<bits::fs::PathInfo>(error))
        text += ": " + path->string();
    for (const const_string* const detail :
         {boost::get_error_info<bits::ttree::QueryInfo>(error), boost::get_error_info<diag::NameInfo>(error),
          boost::get_error_info<diag::SourceInfo>(error)})
    {
        if (detail)
            text.append(": ").append(*detail);
    }
    if (const auto* const code = boost::get_error_info<diag::ErrorCodeInfo>(error))
        text += ": " + code->message();
    return text;
}

} // namespace

} // namespace orvan::rt

int main(int argumentCount, char** arguments)
{
    if (argumentCount != 2)
    {
        std::cerr << "usage: runner BOOTSTRAP-DOCUMENT\n";
        return 2;
    }
    for (const int signal : {SIGINT, SIGTERM})
        std::signal(signal, &orvan::rt::Interrupt);
    std::signal(SIGPIPE, SIG_IGN); // Whoever reads the log may go away.
    try
    {
        orvan::rt::Run(arguments[1]);
        return 0;
    }
    catch (const boost::exception& error)
    {
        std::cerr << "runner: " << orvan::rt::DescribeBriefly(error) << '\n';
    }
    catch (const std::exception& error)
    {
        std::cerr << "runner: " << error.what() << '\n';
    }
    catch (...)
    {
        std::cerr << "runner: unknown error\n";
    }
    return 1;
}
