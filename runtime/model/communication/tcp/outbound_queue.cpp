/*
 * Keeps frames in sending order with a running total of their payload bytes, and lets a new pong
 * overwrite a waiting one in its place.
 */
#include "runtime/model/communication/tcp/outbound_queue.hpp"

#include <utility>

namespace orvan::rt::comm::tcp
{

using bits::net::websocket::Opcode;

void OutboundQueue::Push(Frame frame, Opcode opcode)
{
    size_ += frame.Payload().size();
    if (opcode == Opcode::Pong && pong_)
    {
        size_ -= pong_->Payload().size();
        *pong_ = std::move(frame);
        return;
    }
    // Elements of a deque stay where they are when its ends change, so pong_ remains valid.
    frames_.push_back(std::move(frame));
    if (opcode == Opcode::Pong)
        pong_ = &frames_.back();
}

OutboundQueue::Frame OutboundQueue::Pop()
{
    // The queue must not be empty. A pong is forgotten before it leaves, or the next one would be
    // written into a removed element.
    if (pong_ == &frames_.front())
        pong_ = nullptr;
    Frame frame = std::move(frames_.front());
    frames_.pop_front();
    size_ -= frame.Payload().size();
    return frame;
}

void OutboundQueue::Clear()
{
    *this = {};
}

} // namespace orvan::rt::comm::tcp
