#include "runtime/bits/os/sleep.hpp"

#include "runtime/bits/time/after.hpp"

#include <climits>

#include <atomic>
#include <cerrno>
#include <ctime>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace orvan::rt::bits::os
{

namespace
{

std::atomic<std::uint32_t> wakeCount = 0;

} // namespace

std::uint32_t CountWakes() noexcept
{
    return wakeCount;
}

void Sleep(std::chrono::nanoseconds time, std::uint32_t wakes)
{
    using std::chrono::steady_clock;
    const steady_clock::time_point end = time::After(time);
    while (wakeCount == wakes)
    {
        const std::chrono::nanoseconds rest = end - steady_clock::now();
        if (rest.count() <= 0)
            return;
        const std::timespec duration{rest.count() / std::nano::den, rest.count() % std::nano::den};
        // Returns at once if the count has changed, and early for any signal.
        ::syscall(SYS_futex, &wakeCount, FUTEX_WAIT_PRIVATE, wakes, &duration, nullptr, 0);
    }
}

void WakeAll() noexcept
{
    const int previous = errno; // of what a signal has interrupted
    ++wakeCount;
    ::syscall(SYS_futex, &wakeCount, FUTEX_WAKE_PRIVATE, INT_MAX, nullptr, nullptr, 0);
    errno = previous;
}

} // namespace orvan::rt::bits::os
