#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <chrono>
#include <cstdint>
#include <string_view>

namespace orvan::rt::comm
{

/// The first is served first.
enum class Priority
{
    Highest,
    High,
    Normal,
    Low,
    Lowest,
};

/// A queued message.
struct Parcel
{
    using Clock = std::chrono::steady_clock;

    /// Raises NavigationError "ill-formed message" for a message without its two endpoints, and CastError for
    /// an unknown priority.
    Parcel(TagTree content, std::uint32_t repliesLeft);

    TagTree message;
    // These texts are a part of the message, and gone when a receiver has taken it.
    std::string_view localEndpoint;
    std::string_view remoteEndpoint;
    std::string_view token;
    Priority priority;
    Clock::time_point deadline;
    /// The number of replies that may still follow from the message, one by way of the other.
    std::uint32_t repliesLeft;
    /// The number of parcels that had left the queue when this one came.
    std::uint64_t epoch = 0;
};

} // namespace orvan::rt::comm
