/*
 * Turns payloads into WebSocket frames and received bytes back into frames. An outbound frame gets
 * its header and its masking in the constructor. For receiving, GetStreamBuffer, Consume and Yield
 * take turns on one buffer: Yield measures the frame at its front, and if bytes are missing it
 * leaves the size in expectedSize_, from which GetStreamBuffer makes room. A frame too large to be
 * held is handed out with its beginning only, and skippedSize_ tells later calls how much to throw
 * away.
 */
#include "runtime/bits/network/websocket/framing.hpp"

#include "runtime/bits/network/websocket/error.hpp"

#include <algorithm>
#include <cstring>

namespace orvan::rt::bits::net::websocket
{

namespace
{

constexpr std::uint8_t kFinal = 0x80;
constexpr std::uint8_t kOpcode = 0x0f;
constexpr std::uint8_t kMasked = 0x80;
constexpr std::uint8_t kLength = 0x7f;
/// Lengths above 125 stand behind one of these marks, in two or in eight bytes.
constexpr std::uint8_t kShortLength = 126;
constexpr std::uint8_t kLongLength = 127;

/// Masks or unmasks: it is the same.
void ApplyMask(std::span<char> bytes, const MaskingKey& key)
{
    // Two copies of the key fill the word, and steps of 8 bytes keep its rhythm of 4, so the loop
    // for the last bytes can go on with the same index. As both words are copied from memory, byte
    // order doesn't matter.
    std::uint64_t keys;
    std::memcpy(&keys, key.data(), key.size());
    std::memcpy(reinterpret_cast<char*>(&keys) + key.size(), key.data(), key.size());

    std::size_t index = 0;
    for (; index + sizeof(keys) <= bytes.size(); index += sizeof(keys))
    {
        std::uint64_t word;
        std::memcpy(&word, &bytes[index], sizeof(word));
        word ^= keys;
        std::memcpy(&bytes[index], &word, sizeof(word));
    }
    for (; index < bytes.size(); ++index)
        bytes[index] ^= key[index % key.size()];
}

std::uint64_t ReadBigEndian(std::span<const char> bytes)
{
    std::uint64_t value = 0;
    for (const char byte : bytes)
        value = value << 8 | static_cast<std::uint8_t>(byte);
    return value;
}

} // namespace

OutboundFrame::OutboundFrame(Opcode opcode, std::string payload, const std::optional<MaskingKey>& key)
    : payload_(std::move(payload))
{
    const std::size_t size = payload_.size();
    // Up to 125 the size is its own mark. 300 takes two bytes: mark 126, then 0x01 and 0x2c, as
    // the loop below shifts by 8 and then by 0. 65536 is the first to take eight.
    const int lengthBytes = size < kShortLength ? 0 : size <= 0xffff ? 2 : 8;
    const std::size_t mark = lengthBytes == 0 ? size : lengthBytes == 2 ? kShortLength : kLongLength;

    char* next = header_.data();
    *next++ = static_cast<char>(kFinal | static_cast<std::uint8_t>(opcode));
    *next++ = static_cast<char>((key ? kMasked : 0) | mark);
    for (int shift = 8 * lengthBytes; shift > 0;)
        *next++ = static_cast<char>(size >> (shift -= 8));
    if (key)
    {
        next = std::ranges::copy(*key, next).out;
        ApplyMask(payload_, *key);
    }
    headerSize_ = static_cast<std::size_t>(next - header_.data());
}

Packetizer::Packetizer(ReceiveBuffer buffer, const Limits& limits)
    : buffer_(std::move(buffer)), limits_(limits)
{
    buffer_.Reserve(limits_.initialBuffer);
}

std::span<char> Packetizer::GetStreamBuffer()
{
    const std::size_t received = buffer_.Received().size();
    // What a large frame has taken isn't kept for the next one.
    constexpr std::size_t kLargestKept = std::size_t{4} << 20;
    if (received == 0 && buffer_.Capacity() > kLargestKept)
        buffer_ = ReceiveBuffer(limits_.initialBuffer);
    const std::size_t room = std::max<std::size_t>(limits_.minimalBuffer, 1);
    buffer_.Reserve(expectedSize_ > 0 ? expectedSize_ : received + room);
    return buffer_.Free();
}

std::optional<Frame> Packetizer::Yield()
{
    // The rest of an oversized frame has to go first, or its payload would be read as a header. It
    // may take several calls until skippedSize_ is 0.
    const std::size_t skipped = std::min<std::uint64_t>(skippedSize_, buffer_.Received().size());
    buffer_.Drop(skipped);
    skippedSize_ -= skipped;
    const std::span<char> received = buffer_.Received();
    if (received.size() < 2)
        return std::nullopt;
    const auto first = static_cast<std::uint8_t>(received[0]);
    const auto second = static_cast<std::uint8_t>(received[1]);

    const std::uint8_t mark = second & kLength;
    const std::size_t lengthBytes = mark == kShortLength ? 2 : mark == kLongLength ? 8 : 0;
    MaskingKey key{};
    const std::size_t keyBytes = second & kMasked ? key.size() : 0;
    const std::size_t headerSize = 2 + lengthBytes + keyBytes;
    if (received.size() < headerSize)
        return std::nullopt;

    const std::uint64_t payloadSize =
        lengthBytes > 0 ? ReadBigEndian(received.subspan(2, lengthBytes)) : mark;
    const bool isFinal = first & kFinal;
    const auto opcode = Opcode(first & kOpcode);
    // The inner minimum keeps the subtraction from wrapping around when the limit is smaller than
    // the header. With the default limit and a header of 14 bytes, 8388594 bytes of payload fit.
    const std::size_t room = limits_.maximalBuffer - std::min<std::size_t>(headerSize, limits_.maximalBuffer);
    const bool isTooLarge = payloadSize > room || headerSize > limits_.maximalBuffer;
    if (isTooLarge && payloadSize > limits_.largestSkipped)
        ORVAN_RAISE(FramingError, "buffer size limit exceeded");
    constexpr std::size_t kBeginning = 65536;
    const std::size_t keptSize = isTooLarge ? std::min(room, kBeginning) : payloadSize;
    expectedSize_ = headerSize + keptSize;
    if (received.size() < expectedSize_)
        return std::nullopt;

    // Unmasking works in place and waits until the kept bytes are there, since a second pass over
    // the same bytes would mask them again.
    const std::span<char> payload = received.subspan(headerSize, keptSize);
    if (keyBytes > 0)
    {
        std::ranges::copy(received.subspan(2 + lengthBytes, keyBytes), key.begin());
        ApplyMask(payload, key);
    }
    buffer_.Drop(expectedSize_);
    expectedSize_ = 0;
    skippedSize_ = payloadSize - keptSize;
    return Frame{isFinal, opcode, {payload.data(), payload.size()}, isTooLarge};
}

} // namespace orvan::rt::bits::net::websocket
