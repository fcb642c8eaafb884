#pragma once

#include "runtime/bits/network/websocket/framing.hpp"

#include <cstddef>
#include <deque>

namespace orvan::rt::comm::tcp
{

/// The frames that wait until those before them have been sent.
class OutboundQueue
{
public:
    using Frame = bits::net::websocket::OutboundFrame;

    /// Only the latest ping needs an answer, so that a pong takes the place of one that waits already.
    void Push(Frame frame, bits::net::websocket::Opcode opcode);

    /// Takes out the first one.
    Frame Pop();

    void Clear();

    bool IsEmpty() const { return frames_.empty(); }

    /// The bytes of all payloads.
    std::size_t GetSize() const { return size_; }

private:
    std::deque<Frame> frames_;
    Frame* pong_ = nullptr; ///< the one among them, if there is one
    std::size_t size_ = 0;
};

} // namespace orvan::rt::comm::tcp
