#pragma once

#include <chrono>
#include <compare>
#include <cstdint>

/// A point in time (UTC), counted in steps of 100 ns from the start of the year 1.
class FDateTime
{
public:
    constexpr FDateTime() noexcept = default;

    explicit constexpr FDateTime(std::int64_t ticks) noexcept : ticks_(ticks) {}

    explicit constexpr FDateTime(std::chrono::sys_time<std::chrono::nanoseconds> time) noexcept
        : ticks_(
              (std::chrono::floor<Tick>(time) - std::chrono::sys_days(std::chrono::year(1) / 1 / 1)).count())
    {
    }

    constexpr std::int64_t GetTicks() const noexcept { return ticks_; }

    friend constexpr auto operator<=>(const FDateTime&, const FDateTime&) noexcept = default;

private:
    using Tick = std::chrono::duration<std::int64_t, std::ratio<1, 10'000'000>>;

    std::int64_t ticks_ = 0;
};
