#pragma once

#include <chrono>
#include <cstdint>

namespace orvan::rt::bits::os
{

/// How often this process has called WakeAll.
std::uint32_t CountWakes() noexcept;

/// Sleeps for a time, or until WakeAll has been called more often than `wakes`. Whoever counts before looking
/// for work, and sleeps when there is none, misses no call.
void Sleep(std::chrono::nanoseconds time, std::uint32_t wakes);

/// Ends the sleep of all threads. Signal handlers may call it, too.
void WakeAll() noexcept;

} // namespace orvan::rt::bits::os
