#include "runtime/bits/time/stopwatch.hpp"

#include <utility>

namespace orvan::rt::bits::time
{

namespace
{

using std::chrono::nanoseconds;

class SystemClockImpl final : public Clock
{
public:
    std::uint32_t GetMilliseconds() override
    {
        return std::chrono::duration_cast<std::chrono::milliseconds>(Now()).count();
    }

    std::optional<std::int64_t> GetCounter() override { return Now().count(); }

    std::int64_t GetCounterFrequency() override { return std::nano::den; }

private:
    static nanoseconds Now() { return std::chrono::steady_clock::now().time_since_epoch(); }
};

/// Correct across the timer's start from 0.
nanoseconds CoarseInterval(std::uint32_t from, std::uint32_t to)
{
    return std::chrono::milliseconds(to - from);
}

/// Whole seconds are split off first: counts times a billion overflow after some minutes.
nanoseconds FineInterval(std::int64_t counts, std::int64_t frequency)
{
    return std::chrono::seconds(counts / frequency) +
           nanoseconds(counts % frequency * std::nano::den / frequency);
}

class LowOverheadStopwatch final : public Stopwatch
{
public:
    explicit LowOverheadStopwatch(Clock& clock) : clock_(clock), mark_(clock.GetMilliseconds()) {}

    nanoseconds Restart() override
    {
        const std::uint32_t now = clock_.GetMilliseconds();
        return CoarseInterval(std::exchange(mark_, now), now);
    }

    nanoseconds Elapsed() override { return CoarseInterval(mark_, clock_.GetMilliseconds()); }

private:
    Clock& clock_;
    std::uint32_t mark_;
};

class HighResolutionStopwatch final : public Stopwatch
{
public:
    explicit HighResolutionStopwatch(Clock& clock)
        : clock_(clock), frequency_(clock.GetCounterFrequency()), mark_(Read())
    {
    }

    nanoseconds Restart() override
    {
        const Reading now = Read();
        const nanoseconds interval = Measure(now);
        mark_ = now;
        return interval;
    }

    nanoseconds Elapsed() override { return Measure(Read()); }

private:
    struct Reading
    {
        std::uint32_t milliseconds;
        std::optional<std::int64_t> counter;
    };

    Reading Read()
    {
        return {clock_.GetMilliseconds(), frequency_ != 0 ? clock_.GetCounter() : std::nullopt};
    }

    nanoseconds Measure(const Reading& now)
    {
        const nanoseconds coarse = CoarseInterval(mark_.milliseconds, now.milliseconds);
        if (!now.counter || !mark_.counter)
            return coarse;

        constexpr nanoseconds kTolerance{15'600'000}; // the coarsest step that a millisecond timer may have
        const nanoseconds fine = FineInterval(*now.counter - *mark_.counter, frequency_);
        if (std::chrono::abs(fine - coarse) < kTolerance)
            return fine;

        // The counter jumped, or its speed has changed.
        frequency_ = clock_.GetCounterFrequency();
        return coarse;
    }

    Clock& clock_;
    std::int64_t frequency_; // 0 once the counter can't be used any more
    Reading mark_;
};

} // namespace

Clock& SystemClock()
{
    static SystemClockImpl clock;
    return clock;
}

std::unique_ptr<Stopwatch> CreateHighResolutionStopwatch(Clock& clock)
{
    return std::make_unique<HighResolutionStopwatch>(clock);
}

std::unique_ptr<Stopwatch> CreateLowOverheadStopwatch(Clock& clock)
{
    return std::make_unique<LowOverheadStopwatch>(clock);
}

} // namespace orvan::rt::bits::time
