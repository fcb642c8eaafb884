/*
 * Checks that handlers may connect and disconnect others, and even destroy the signal, while it
 * calls them.
 */
#include "physics/engine/signal.hpp"

#include <gtest/gtest.h>

#include <optional>
#include <string>

namespace orvan::physics
{

TEST(Signal, HandlersMayConnectDisconnectAndDestroy)
{
    std::string calls;
    std::optional<Signal<char>> signal(std::in_place);
    SignalConnection second;
    signal->Connect(
        [&](char name)
        {
            calls += name;
            second.Disconnect();
            signal->Connect([&](char) { calls += "new "; });
        });
    second = signal->Connect([&](char) { calls += "never "; });
    signal->Connect([&](char) { calls += "third "; });
    (*signal)('1');
    // What is disconnected during a call is skipped, and what is connected waits for the next.
    EXPECT_EQ(calls, "1third ");

    calls.clear();
    signal->Connect([&](char) { signal.reset(); });
    signal->Connect([&](char) { calls += "never "; });
    (*signal)('2');
    // Destroying the signal ends the call before later handlers.
    EXPECT_EQ(calls, "2third new ");
    second.Disconnect();
}

} // namespace orvan::physics
