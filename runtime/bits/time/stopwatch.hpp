#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>

namespace orvan::rt::bits::time
{

/// The two timers that stopwatches read.
class Clock
{
public:
    virtual ~Clock() = default;

    /// Milliseconds, starting again at 0 after 49.7 days.
    virtual std::uint32_t GetMilliseconds() = 0;

    /// The fine counter, or nothing if it can't be read.
    virtual std::optional<std::int64_t> GetCounter() = 0;

    /// The counts per second of the fine counter, or 0 if there is none.
    virtual std::int64_t GetCounterFrequency() = 0;
};

/// The steady time of the system. Any thread may use it.
Clock& SystemClock();

/// Measures the time since its last mark, which is first set when it is made. Used by one thread at a time.
class Stopwatch
{
public:
    virtual ~Stopwatch() = default;

    /// The time since the mark, which moves to now.
    virtual std::chrono::nanoseconds Restart() = 0;

    /// The time since the mark.
    virtual std::chrono::nanoseconds Elapsed() = 0;
};

/// Reads the fine counter, and falls back to milliseconds where the two timers disagree. The clock must
/// outlive the stopwatch.
std::unique_ptr<Stopwatch> CreateHighResolutionStopwatch(Clock& clock = SystemClock());

/// Reads the milliseconds only.
std::unique_ptr<Stopwatch> CreateLowOverheadStopwatch(Clock& clock = SystemClock());

} // namespace orvan::rt::bits::time
