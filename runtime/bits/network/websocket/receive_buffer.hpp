#pragma once

#include "runtime/bits/container/array/array.hpp"

#include <cstddef>
#include <span>

namespace orvan::rt::bits::net::websocket
{

/// What has come in over a connection and isn't used yet, and the room for more.
class ReceiveBuffer
{
public:
    explicit ReceiveBuffer(std::size_t capacity) : bytes_(capacity) {}

    std::size_t Capacity() const { return bytes_.size(); }

    /// The received bytes. They stay in place until Reserve is called.
    std::span<char> Received() { return {bytes_.data() + begin_, end_ - begin_}; }

    /// The room behind them, for the next read.
    std::span<char> Free() { return {bytes_.data() + end_, bytes_.size() - end_}; }

    /// Takes over what a read has put into the free room. Raises ArgumentError "invalid bytes number" for
    /// more than that.
    void Commit(std::size_t count);

    /// Drops received bytes, the oldest first.
    void Drop(std::size_t count) { begin_ += count; }

    /// Makes room for this many received bytes in all.
    void Reserve(std::size_t capacity);

private:
    Array<char> bytes_;
    std::size_t begin_ = 0;
    std::size_t end_ = 0;
};

} // namespace orvan::rt::bits::net::websocket
