#pragma once

#include <chrono>

namespace orvan::rt::bits::time
{

/// The time that is a delay away from now, or the last one there is.
inline std::chrono::steady_clock::time_point After(std::chrono::nanoseconds delay)
{
    using Time = std::chrono::steady_clock::time_point;
    const Time now = std::chrono::steady_clock::now();
    return delay < Time::max() - now ? now + delay : Time::max();
}

} // namespace orvan::rt::bits::time
