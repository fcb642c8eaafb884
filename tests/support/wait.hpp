#pragma once

#include <chrono>

namespace orvan::testing
{

/// Repeats a step until something is the case, or fails after a long while.
///
/// It doesn't yield between steps: while other programs keep the processors busy, each time would cost a turn
/// of theirs, and thousands of steps would take minutes.
template <typename Condition, typename Step>
bool RepeatUntil(Condition condition, Step step)
{
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (!condition())
    {
        if (std::chrono::steady_clock::now() > deadline)
            return false;
        step();
    }
    return true;
}

template <typename Condition>
bool WaitUntil(Condition condition)
{
    return RepeatUntil(condition, [] {});
}

} // namespace orvan::testing
