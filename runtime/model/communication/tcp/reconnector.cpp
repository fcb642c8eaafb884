/*
 * Picks the endpoint to try next and the wait before it. Reset begins with a number of endpoints,
 * and Next steps through them without a wait; after the last one it either gives up or returns to
 * the first with a delay. The attempts left are not restored by Reset.
 */
#include "runtime/model/communication/tcp/reconnector.hpp"

#include "runtime/model/diagnostics/settings.hpp"

#include <algorithm>
#include <utility>

namespace orvan::rt::comm::tcp
{

namespace log = diag::log;

Reconnector::Reconnector(const TagTree& settings, const std::unique_ptr<log::Logger>& logger)
    : firstDelay_(log::FetchDurationOr(logger, settings, "Delay", std::chrono::nanoseconds::zero())),
      exponent_(log::FetchOr(logger, settings, "Exponent", 1.5f)),
      attemptsLeft_(log::FetchOptional<std::int32_t>(logger, settings, "Attempts", "no limit")),
      delay_(firstDelay_)
{
}

void Reconnector::Reset(std::size_t endpointCount)
{
    endpointCount_ = endpointCount;
    endpoint_ = 0;
    delay_ = firstDelay_;
    isHopeless_ = true;
}

std::optional<std::chrono::nanoseconds> Reconnector::Next(bool isLasting)
{
    isHopeless_ &= isLasting;
    // With a count of 0, as before any Reset, each call is the end of a pass.
    if (endpoint_ + 1 < endpointCount_)
    {
        ++endpoint_;
        return std::chrono::nanoseconds::zero();
    }
    // The exchange also readies the flag for the next pass. With 3 attempts, the first two passes
    // leave 2 and 1, and the end of the third gives up.
    if (std::exchange(isHopeless_, true) || (attemptsLeft_ && *attemptsLeft_ <= 1))
        return std::nullopt;
    if (attemptsLeft_)
        --*attemptsLeft_;
    endpoint_ = 0;
    if (firstDelay_.count() <= 0)
        return std::chrono::milliseconds(100);
    // The delay grows before its first use: 1 s with an exponent of 1.5 gives waits of 1.5 s, 2.25
    // s and 3.375 s.
    delay_ *= exponent_;
    // In this order a delay that isn't a number is a long one.
    constexpr std::chrono::duration<float> kLongest = std::chrono::hours(24);
    constexpr std::chrono::duration<float> kShortest = kShortestDelay;
    return std::chrono::duration_cast<std::chrono::nanoseconds>(
        std::max(kShortest, std::min(kLongest, delay_)));
}

} // namespace orvan::rt::comm::tcp
