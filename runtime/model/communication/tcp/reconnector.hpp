#pragma once

#include "runtime/bits/container/ttree/core.hpp"
#include "runtime/model/diagnostics/logger.hpp"

#include <chrono>
#include <cstdint>
#include <optional>

namespace orvan::rt::comm::tcp
{

/// Spaces out the attempts to reach a peer that may have several endpoints.
///
/// When all of them have failed, it waits for the setting "Delay" times "Exponent", and that much longer
/// after each further pass. Without a delay it waits for a tenth of a second each time. "Attempts" bounds the
/// passes in its whole life, and looking up the peer's name counts as one. It also gives up when no endpoint
/// has failed in a way that may pass.
class Reconnector
{
public:
    /// Never less after a pass: a peer that refuses at once must not keep the process busy.
    static constexpr std::chrono::milliseconds kShortestDelay{10};

    explicit Reconnector(const TagTree& settings, const std::unique_ptr<diag::log::Logger>& logger = nullptr);

    /// Starts over with the first of so many endpoints and the shortest wait.
    void Reset(std::size_t endpointCount);

    /// The position of the endpoint to try. It is one of those that Reset was told of.
    std::size_t Endpoint() const { return endpoint_; }

    /// Goes on to the next endpoint, after this one's failure, which may be there to stay. The result is how
    /// long to wait before it is tried, or nothing when the peer is given up.
    std::optional<std::chrono::nanoseconds> Next(bool isLasting = false);

private:
    const std::chrono::duration<float> firstDelay_;
    const float exponent_;
    std::optional<std::int32_t> attemptsLeft_;
    std::chrono::duration<float> delay_;
    std::size_t endpointCount_ = 0;
    std::size_t endpoint_ = 0;
    bool isHopeless_ = true; ///< as far as this pass tells
};

} // namespace orvan::rt::comm::tcp
