#pragma once

#include "runtime/bits/network/websocket/receive_buffer.hpp"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace orvan::rt::bits::net::websocket
{

enum class Opcode : std::uint8_t
{
    Continuation = 0,
    Text = 1,
    Binary = 2,
    Close = 8,
    Ping = 9,
    Pong = 10,
};

using MaskingKey = std::array<char, 4>;

/// A whole message to be sent as one frame. Clients have to mask theirs.
class OutboundFrame
{
public:
    OutboundFrame(Opcode opcode, std::string payload, const std::optional<MaskingKey>& key = std::nullopt);

    /// The bytes to send: these, and the payload behind them.
    std::string_view Header() const { return {header_.data(), headerSize_}; }

    std::string_view Payload() const { return payload_; }

private:
    std::array<char, 14> header_;
    std::size_t headerSize_;
    std::string payload_;
};

/// A received frame. The packetizer holds its payload until the next call of GetStreamBuffer.
struct Frame
{
    bool isFinal;
    Opcode opcode;
    std::string_view payload;
    bool isTooLarge = false; ///< and has only the beginning of its payload, as the rest is skipped
};

/// Finds the frames in what a connection receives: read into the stream buffer, consume what was read, and
/// take frames until there is none.
class Packetizer
{
public:
    struct Limits
    {
        std::uint32_t initialBuffer = 8192;
        std::uint32_t minimalBuffer = 512; ///< free room for a read while no frame has begun
        std::uint32_t maximalBuffer = 8388608;
        std::uint64_t largestSkipped = 0; ///< of the frames that don't fit into the maximal buffer
    };

    /// Goes on with what is in the buffer already.
    Packetizer(ReceiveBuffer buffer, const Limits& limits);

    /// Room for the next read, of one byte at least.
    std::span<char> GetStreamBuffer();

    void Consume(std::size_t count) { buffer_.Commit(count); }

    /// The next complete frame, or the next one that is too large: larger, header included, than the maximal
    /// buffer. Raises FramingError "buffer size limit exceeded" as soon as one is announced that isn't even
    /// to be skipped.
    std::optional<Frame> Yield();

private:
    ReceiveBuffer buffer_;
    Limits limits_;
    std::size_t expectedSize_ = 0;  ///< of the frame that is only partly there, once its header is complete
    std::uint64_t skippedSize_ = 0; ///< what is still to come of a frame that is too large
};

} // namespace orvan::rt::bits::net::websocket
