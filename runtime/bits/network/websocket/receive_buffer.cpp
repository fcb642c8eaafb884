/*
 * Holds a connection's unread bytes between two offsets into one array. Reads fill the room behind
 * them, Commit moves the end over what came in, and Reserve shifts the bytes to the front or into
 * a larger array.
 */
#include "runtime/bits/network/websocket/receive_buffer.hpp"

#include "runtime/bits/error/error.hpp"

#include <cstring>

namespace orvan::rt::bits::net::websocket
{

void ReceiveBuffer::Commit(std::size_t count)
{
    const std::size_t room = Free().size();
    if (count > room)
        ORVAN_RAISE(diag::ArgumentError, "invalid bytes number",
                    diag::OrdinalInfo(static_cast<std::int64_t>(count)), diag::SizeInfo(room));
    end_ += count;
}

void ReceiveBuffer::Reserve(std::size_t capacity)
{
    const std::span<const char> received = Received();
    if (capacity > bytes_.size())
    {
        Array<char> larger(capacity);
        std::copy(received.begin(), received.end(), larger.begin());
        bytes_ = std::move(larger);
    }
    else if (begin_ > 0 && !received.empty())
    {
        // The old and the new place may overlap, which memcpy doesn't allow.
        std::memmove(bytes_.data(), received.data(), received.size());
    }
    // Has to come before the start is reset: offsets 6 and 10 become 0 and 4.
    end_ -= begin_;
    begin_ = 0;
}

} // namespace orvan::rt::bits::net::websocket
