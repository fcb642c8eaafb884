#pragma once

#include <cstdint>
#include <utility>

namespace orvan::rt::comm
{

/// Bounds the replies that follow from a message, each caused by the one before.
///
/// Endpoints that answer every reply with another one would never stop. So a message leaves its receivers a
/// number of further replies, which they share, and each reply passes on one less. The scope holds the number
/// for the replies that this thread sends at present.
class ReplyScope
{
public:
    static constexpr std::uint32_t kFirst = 1000;

    explicit ReplyScope(std::uint32_t remaining) noexcept : outer_(std::exchange(remaining_, remaining)) {}

    ReplyScope(const ReplyScope&) = delete;

    ~ReplyScope() { remaining_ = outer_; }

    static std::uint32_t Remaining() noexcept { return remaining_; }

private:
    static inline thread_local std::uint32_t remaining_ = kFirst;

    const std::uint32_t outer_;
};

} // namespace orvan::rt::comm
