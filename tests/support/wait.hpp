#pragma once

#include <chrono>
#include <thread>

namespace orvan::testing
{

/// Repeats a step until something is the case, or fails after a long while.
template <typename Condition, typename Step>
bool RepeatUntil(Condition condition, Step step)
{
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (!condition())
    {
        if (std::chrono::steady_clock::now() > deadline)
            return false;
        step();
        std::this_thread::yield();
    }
    return true;
}

template <typename Condition>
bool WaitUntil(Condition condition)
{
    return RepeatUntil(condition, [] {});
}

} // namespace orvan::testing
