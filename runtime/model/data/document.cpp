/*
 * Holds the parts of document access that need no template: size checks, the raising of errors,
 * and durations. The readers of durations first collect all units from a node; the integral ones
 * then add them up in 128 bits and clamp the sum, while the float one adds in floating point.
 * MakeDurationTree goes the other way and splits a duration into the units they read.
 */
#include "runtime/model/data/document.hpp"

#include "runtime/bits/container/ttree/error.hpp"

#include <algorithm>
#include <limits>

namespace orvan::rt::bits::ttree
{

namespace detail
{

// An empty payload passes as an array without elements. With elements of 4 bytes, 12 bytes pass as
// three and 10 bytes raise.
void CheckArraySize(const TagTree& node, std::size_t elementSize, const std::type_info& element)
{
    if (node.payload.size() % elementSize != 0)
        ORVAN_RAISE(PayloadError, "array size is incompatible", diag::MakeTargetInfo(element));
}

void CheckValueSize(const TagTree& node, std::size_t size, const std::type_info& value)
{
    if (node.payload.size() != size)
        ORVAN_RAISE(PayloadError, "value size is incompatible", diag::MakeTargetInfo(value));
}

void RaiseCoercionFailed(const std::type_info& target, const Path* path)
{
    if (!path)
        ORVAN_RAISE(PayloadError, "payload coercion failed", diag::MakeTargetInfo(target));
    ORVAN_RAISE(PayloadError, "payload coercion failed", diag::MakeTargetInfo(target),
                QueryInfo(path->ToText()));
}

} // namespace detail

void RaiseUnknownName(std::string_view text, const const_string& phrase, const Path* path)
{
    if (!path)
        ORVAN_RAISE(diag::CastError, phrase, diag::MakeSourceInfo(text));
    ORVAN_RAISE(diag::CastError, phrase, diag::MakeSourceInfo(text), QueryInfo(path->ToText()));
}

namespace
{

struct Units
{
    std::int64_t nanoseconds;
    std::int64_t microseconds;
    std::int64_t milliseconds;
    std::int64_t seconds;
    // A number of minutes or hours that doesn't fit 32 bits counts as 0, which is why
    // MakeDurationTree limits these two.
    std::int32_t minutes;
    std::int32_t hours;
};

Units FetchUnits(const TagTree& node)
{
    return {
        FetchOr<std::int64_t>(node, "Nanoseconds", 0),  FetchOr<std::int64_t>(node, "Microseconds", 0),
        FetchOr<std::int64_t>(node, "Milliseconds", 0), FetchOr<std::int64_t>(node, "Seconds", 0),
        FetchOr<std::int32_t>(node, "Minutes", 0),      FetchOr<std::int32_t>(node, "Hours", 0),
    };
}

// Even the largest 64-bit number of seconds, about 9.2e18, is only 9.2e27 in nanoseconds, far
// below the 1.7e38 that this type holds.
__extension__ using WideCount = __int128;

template <typename Duration>
Duration Saturated(WideCount count)
{
    // Clamping has to come before the cast, which would wrap. 3000000 hours are 1.08e19 ns and
    // become the maximum of about 9.22e18.
    return Duration(static_cast<std::int64_t>(
        std::clamp<WideCount>(count, Duration::min().count(), Duration::max().count())));
}

} // namespace

template <>
std::chrono::nanoseconds FetchDuration(const TagTree& node)
{
    const Units units = FetchUnits(node);
    const WideCount seconds = WideCount(units.hours) * 3600 + WideCount(units.minutes) * 60 + units.seconds;
    return Saturated<std::chrono::nanoseconds>(seconds * 1'000'000'000 +
                                               WideCount(units.milliseconds) * 1'000'000 +
                                               WideCount(units.microseconds) * 1'000 + units.nanoseconds);
}

template <>
std::chrono::milliseconds FetchDuration(const TagTree& node)
{
    const Units units = FetchUnits(node);
    const WideCount seconds = WideCount(units.hours) * 3600 + WideCount(units.minutes) * 60 + units.seconds;
    // The divisions drop their remainders before the sum: 1500 microseconds and 700000 nanoseconds
    // give 1 ms, not 2.
    return Saturated<std::chrono::milliseconds>(seconds * 1'000 + units.milliseconds +
                                                units.microseconds / 1'000 + units.nanoseconds / 1'000'000);
}

template <>
std::chrono::duration<float> FetchDuration(const TagTree& node)
{
    const Units units = FetchUnits(node);
    // Small units are summed apart from the large ones, as a float near 3600 s moves in steps of
    // about 0.00024 s. Added to an hour one by one, 100 microseconds and 100000 nanoseconds would
    // both vanish; together they count.
    const float fine = float(units.microseconds) * 1e-6f + float(units.milliseconds) * 1e-3f +
                       float(units.nanoseconds) * 1e-9f;
    const float coarse = float(units.hours) * 3600.f + float(units.minutes) * 60.f + float(units.seconds);
    return std::chrono::duration<float>(coarse + fine);
}

TagTree MakeDurationTree(std::chrono::microseconds duration)
{
    TagTree tree;
    const auto take = [&]<typename Unit>(const char* tag, Unit limit)
    {
        // The cast rounds towards zero, so parts keep the sign: -90 s becomes -1 minute and -30
        // seconds. What exceeds the limit stays in the duration for the smaller units.
        const Unit part = std::clamp(std::chrono::duration_cast<Unit>(duration), -limit, limit);
        duration -= part;
        if (part.count() != 0)
            MergeAssign(tree, tag, std::int64_t{part.count()});
    };
    // The largest units are read as 32 bits.
    constexpr std::int32_t kMax = std::numeric_limits<std::int32_t>::max();
    // Larger units must come first, as each call takes its part away. The longest duration has
    // about 2.56 billion hours, more than kMax, and the excess goes on to minutes and then
    // seconds.
    take("Hours", std::chrono::hours(kMax));
    take("Minutes", std::chrono::minutes(kMax));
    take("Seconds", std::chrono::seconds::max());
    take("Milliseconds", std::chrono::milliseconds::max());
    take("Microseconds", std::chrono::microseconds::max());
    return tree;
}

} // namespace orvan::rt::bits::ttree
