/*
 * Checks that values gathered during a frame show up once EndFrame has closed it, and that the
 * next frame starts again from 0.
 */
#include "engine/core/statistics.hpp"

#include <gtest/gtest.h>

TEST(Statistics, ShowTheLastFinishedFrame)
{
    const FStatGroup group = {"Test", "Advanced"};
    FStat counter(group, "Steps", EStatKind::Counter);
    FStat cycles(group, "Time", EStatKind::Cycles);
    counter.Set(1);
    counter.Add(2);
    {
        const FScopeCycleCounter scope(cycles);
        const std::uint32_t start = FPlatformTime::Cycles();
        // The unsigned difference stays right even if the cycle counter wraps around.
        while (FPlatformTime::Cycles() - start < 2)
            ;
    }
    EXPECT_EQ(counter.GetLastFrame(), 0);

    FStat::EndFrame();
    EXPECT_EQ(counter.GetLastFrame(), 3);
    EXPECT_GE(cycles.GetLastFrame(), 2);

    FStat::enabled = false;
    counter.Set(7);
    FStat::EndFrame();
    // While disabled, Set is ignored and EndFrame leaves the last result standing.
    EXPECT_EQ(counter.GetLastFrame(), 3);
    FStat::enabled = true;

    FStat::EndFrame();
    EXPECT_EQ(counter.GetLastFrame(), 0);
}
