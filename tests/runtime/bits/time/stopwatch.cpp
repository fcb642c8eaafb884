#include "runtime/bits/time/stopwatch.hpp"

#include <gtest/gtest.h>

namespace orvan::rt::bits::time
{

namespace
{

using namespace std::chrono_literals;

struct ManualClock final : Clock
{
    std::uint32_t milliseconds = 5000;
    std::optional<std::int64_t> counter = 7;
    std::int64_t frequency = 3'000'000;

    std::uint32_t GetMilliseconds() override { return milliseconds; }

    std::optional<std::int64_t> GetCounter() override { return counter; }

    std::int64_t GetCounterFrequency() override { return frequency; }

    void Pass(std::uint32_t coarse, std::int64_t fine)
    {
        milliseconds += coarse;
        *counter += fine;
    }
};

} // namespace

TEST(HighResolutionStopwatch, MeasuresWithTheCounter)
{
    ManualClock clock;
    const auto stopwatch = CreateHighResolutionStopwatch(clock);
    clock.Pass(1, 3001);
    EXPECT_EQ(stopwatch->Elapsed(), 1'000'333ns);
    clock.Pass(0, 1);
    EXPECT_EQ(stopwatch->Restart(), 1'000'666ns);
    clock.Pass(0, 2);
    EXPECT_EQ(stopwatch->Elapsed(), 666ns);
}

TEST(HighResolutionStopwatch, MeasuresLongTimes)
{
    ManualClock clock;
    clock.frequency = 1'000'000'000;
    const auto stopwatch = CreateHighResolutionStopwatch(clock);
    clock.Pass(86'400'000, 86'400'000'000'001);
    EXPECT_EQ(stopwatch->Elapsed(), 24h + 1ns);
}

TEST(HighResolutionStopwatch, TrustsTheMillisecondsWhenTheCounterJumps)
{
    ManualClock clock;
    const auto stopwatch = CreateHighResolutionStopwatch(clock);

    // The counter runs at twice its speed now, which the stopwatch finds out.
    clock.frequency *= 2;
    clock.Pass(20, 6000 * 20);
    EXPECT_EQ(stopwatch->Restart(), 20ms);
    clock.Pass(20, 6000 * 20 + 6);
    EXPECT_EQ(stopwatch->Restart(), 20ms + 1us);

    // A jump while the counter has gone for good.
    clock.frequency = 0;
    clock.Pass(5, -1'000'000);
    EXPECT_EQ(stopwatch->Restart(), 5ms);
    clock.frequency = 6'000'000;
    clock.Pass(5, 6001 * 5);
    EXPECT_EQ(stopwatch->Elapsed(), 5ms);
}

TEST(HighResolutionStopwatch, DoesWithoutACounterThatCannotBeRead)
{
    ManualClock clock;
    clock.counter.reset();
    const auto stopwatch = CreateHighResolutionStopwatch(clock);
    clock.milliseconds += 3;
    clock.counter = 100;
    EXPECT_EQ(stopwatch->Restart(), 3ms);
    clock.Pass(0, 3);
    EXPECT_EQ(stopwatch->Restart(), 1us);
}

TEST(LowOverheadStopwatch, CountsAcrossTheTimersStartFromZero)
{
    ManualClock clock;
    clock.milliseconds = -6;
    const auto stopwatch = CreateLowOverheadStopwatch(clock);
    clock.milliseconds = 10;
    EXPECT_EQ(stopwatch->Elapsed(), 16ms);
    EXPECT_EQ(stopwatch->Restart(), 16ms);
    EXPECT_EQ(stopwatch->Elapsed(), 0ms);
}

TEST(Stopwatch, FollowsTheSystemsTime)
{
    const auto stopwatch = CreateHighResolutionStopwatch();
    const auto start = std::chrono::steady_clock::now();
    while (std::chrono::steady_clock::now() - start < 2ms)
    {
    }
    const auto elapsed = stopwatch->Elapsed();
    EXPECT_GE(elapsed, 2ms);
    EXPECT_LE(elapsed, stopwatch->Elapsed());
}

} // namespace orvan::rt::bits::time
