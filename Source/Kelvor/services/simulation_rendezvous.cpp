/*
 * Pumps the service's router and proactor until a condition holds, time runs out or one of them
 * stops. Rendezvous reads the options and leaves the work to Wait, whose loop delivers what is
 * pending and normally asks for the condition once nothing is. Handlers run inside that loop and
 * may release the service, so its validity is checked after Dispatch and after the non-blocking
 * poll.
 */
#include "Source/Kelvor/services/simulation_rendezvous.hpp"

#include "runtime/bits/time/after.hpp"
#include "runtime/model/communication/router.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/execution/proactor.hpp"

#include <chrono>

namespace orvan::kelvor
{

using rt::exec::PollMode;
using rt::exec::PollStatus;
using namespace std::chrono_literals;

namespace
{

/// Whether the condition holds before the time is over.
bool Wait(const UKelvorTarskBase& service, const std::function<bool()>& isMet,
          std::chrono::nanoseconds timeout)
{
    using Clock = std::chrono::steady_clock;
    using rt::bits::time::After;
    // Peers that never rest get a little more time to let the condition come true.
    const Clock::time_point deadline = After(timeout);
    // An unlimited wait passes the largest duration there is, where another second could overflow,
    // so waits of an hour or more go without it.
    const Clock::time_point lastDeadline = timeout < std::chrono::hours(1) ? deadline + 1s : deadline;
    constexpr std::uint32_t kMessages = 1000;

    const auto framework = service.GetTarsk().GetFramework(); // which a handler may release
    auto& router = Fetch<rt::comm::Router>(service.GetObjectTree());
    auto& proactor = Fetch<rt::exec::Proactor>(service.GetObjectTree());
    while (true)
    {
        const PollStatus routed = router.Dispatch(kMessages);
        if (!service.IsValid())
            return isMet();
        const PollStatus polled = proactor.Poll(PollMode::NonBlocking, 1);
        if (!service.IsValid())
            return isMet();
        if (routed == PollStatus::Stopped || polled == PollStatus::Stopped)
            return false;
        const Clock::time_point now = Clock::now();
        // While messages keep coming, the condition isn't asked until the later deadline has
        // passed.
        if (routed != PollStatus::Idle || polled != PollStatus::Idle)
        {
            if (now < lastDeadline)
                continue;
            return isMet();
        }
        if (isMet())
            return true;
        if (now >= deadline)
            return false;
        // Nothing is pending here, so the thread waits for work for the rest of the time instead
        // of spinning.
        if (proactor.Poll(PollMode::Blocking, 1, deadline - now) == PollStatus::Stopped)
            return false;
    }
}

} // namespace

void Rendezvous(const UKelvorTarskBase& service, const TagTree* options, const std::function<bool()>& isMet)
{
    if (!options || isMet())
        return;
    auto timeout = std::chrono::nanoseconds::max();
    if (const TagTree* const duration = Find(*options, "Timeout"))
        timeout = rt::bits::ttree::FetchDuration<std::chrono::nanoseconds>(*duration);
    const bool isSilent = Find(*options, "Silent") != nullptr;
    // Being stopped counts as giving up too. The mere presence of Silent suppresses the error,
    // whatever its value.
    if (!Wait(service, isMet, timeout) && !isSilent)
        ORVAN_RAISE(rt::diag::RuntimeError, "simulator did not respond");
}

} // namespace orvan::kelvor
