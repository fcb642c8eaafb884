#include "runtime/model/communication/tcp/reconnector.hpp"

#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

namespace orvan::rt::comm::tcp
{

using namespace std::chrono_literals;

TEST(Reconnector, WaitsLongerAfterEachPassUntilItGivesUp)
{
    Reconnector reconnector(Tree("Attempts=5, Exponent=2, Delay{Seconds=1}"));
    EXPECT_EQ(reconnector.Next(), 2s);
    reconnector.Reset(2);
    for (const auto delay : {2s, 4s, 8s})
    {
        EXPECT_EQ(reconnector.Endpoint(), 0u);
        EXPECT_EQ(reconnector.Next(), 0s);
        EXPECT_EQ(reconnector.Endpoint(), 1u);
        EXPECT_EQ(reconnector.Next(), delay);
    }
    reconnector.Reset(1);
    EXPECT_EQ(reconnector.Next(), std::nullopt);
    EXPECT_EQ(reconnector.Next(), std::nullopt);
}

TEST(Reconnector, GivesUpOnceNoEndpointIsWorthAnotherAttempt)
{
    Reconnector reconnector(Tree("Delay{Seconds=1}, Exponent=1"));
    for (const bool firstIsLasting : {false, true})
    {
        reconnector.Reset(2);
        EXPECT_EQ(reconnector.Next(firstIsLasting), 0s);
        EXPECT_EQ(reconnector.Next(true),
                  firstIsLasting ? std::nullopt : std::optional<std::chrono::nanoseconds>(1s));
    }
}

TEST(Reconnector, KeepsDelaysWithinBounds)
{
    constexpr auto kDay =
        std::chrono::duration_cast<std::chrono::nanoseconds>(std::chrono::duration<float>(24h));

    const struct
    {
        const char* settings;
        std::chrono::nanoseconds second;
        std::chrono::nanoseconds hundredth;
    } cases[] = {
        {"", 100ms, 100ms},
        {"Attempts=3x, Delay{Seconds=1}, Exponent=0.5", 250ms, 10ms},
        {"Delay{Seconds=1}, Exponent=1000000", kDay, kDay},
        {"Delay{Seconds=-1}", 100ms, 100ms},
    };

    for (const auto& [settings, second, hundredth] : cases)
    {
        Reconnector reconnector(Tree(settings));
        reconnector.Next();
        EXPECT_EQ(reconnector.Next(), second) << settings;
        for (int attempt = 3; attempt < 100; ++attempt)
            reconnector.Next();
        EXPECT_EQ(reconnector.Next(), hundredth) << settings;
    }
}

} // namespace orvan::rt::comm::tcp
