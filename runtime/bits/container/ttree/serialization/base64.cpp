/*
 * Turns bytes into base64 text and back, with one alphabet string for writing and a lookup table
 * derived from it for reading. Writing goes to a sink block by block, so it needs only a small
 * fixed buffer however long the input is; the variant that returns a string runs the same writer
 * over memory and then pads. Reading takes two passes: the first checks the characters and counts
 * digits to size the result, the second gathers bits into bytes.
 */
#include "runtime/bits/container/ttree/serialization/base64.hpp"

#include "runtime/bits/container/ttree/serialization/error.hpp"

#include <algorithm>
#include <array>

namespace orvan::rt::bits::ttree
{

namespace
{

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// Both marks lie above the digit values 0 to 63, so one lookup tells digits, blanks and foreign
// characters apart.
constexpr std::uint8_t kSkipped = 64;
constexpr std::uint8_t kForeign = 65;

constexpr auto kValues = []
{
    std::array<std::uint8_t, 256> values;
    values.fill(kForeign);
    for (std::size_t value = 0; value < kAlphabet.size(); ++value)
        values[static_cast<std::uint8_t>(kAlphabet[value])] = static_cast<std::uint8_t>(value);
    values['='] = 0;
    for (const char blank : {'\n', '\r', ' '})
        values[static_cast<std::uint8_t>(blank)] = kSkipped;
    return values;
}();

// Gives 0 beyond the end, so that a last group of one or two bytes still fills 24 bits.
std::uint32_t ByteAt(std::string_view bytes, std::size_t index)
{
    return index < bytes.size() ? static_cast<std::uint8_t>(bytes[index]) : 0;
}

/// Encodes up to three bytes.
void EncodeGroup(std::string_view bytes, char* target)
{
    const std::uint32_t bits = ByteAt(bytes, 0) << 16 | ByteAt(bytes, 1) << 8 | ByteAt(bytes, 2);
    target[0] = kAlphabet[bits >> 18];
    target[1] = kAlphabet[bits >> 12 & 63];
    target[2] = kAlphabet[bits >> 6 & 63];
    target[3] = kAlphabet[bits & 63];
}

} // namespace

void WriteBase64(ByteSink& sink, std::string_view bytes, std::uint64_t lineWidth, std::uint64_t indent)
{
    std::uint64_t roomInLine = lineWidth;
    while (!bytes.empty())
    {
        // A multiple of 3, so that only the last block can end in a partial group.
        constexpr std::size_t kBlock = 768;
        const std::string_view block = bytes.substr(0, kBlock);
        bytes.remove_prefix(block.size());

        char encoded[kBlock / 3 * 4];
        for (std::size_t index = 0; index < block.size(); index += 3)
            EncodeGroup(block.substr(index, 3), encoded + index / 3 * 4);
        // Cuts off the characters made from absent bytes: a last group of one byte keeps 2
        // characters, one of two bytes keeps 3.
        std::string_view text(encoded, Base64Size(block.size()));

        // Breaks a line only when more text follows, so a full last line gets no line feed.
        while (lineWidth > 0 && text.size() > roomInLine)
        {
            sink.Write(text.substr(0, roomInLine));
            sink.Write('\n');
            sink.Fill(indent, ' ');
            text.remove_prefix(roomInLine);
            roomInLine = lineWidth;
        }
        sink.Write(text);
        // Wraps around if the width is 0, but then the loop above never uses it.
        roomInLine -= text.size();
    }
}

std::string EncodeBase64(std::string_view bytes)
{
    MemoryBuffer memory;
    ByteSink sink(memory);
    WriteBase64(sink, bytes);
    // The sink may still hold characters back, and the padding depends on the full length.
    sink.Flush();
    memory.bytes.append((4 - memory.bytes.size() % 4) % 4, '=');
    return std::move(memory.bytes);
}

Array<char> ReadBase64(std::string_view text)
{
    // If nothing but padding and blanks is there, npos + 1 is 0 and the text becomes empty.
    text = text.substr(0, text.find_last_not_of("=\n\r ") + 1); // without padding

    const auto isDigit = [](char character)
    {
        const std::uint8_t value = kValues[static_cast<std::uint8_t>(character)];
        if (value == kForeign)
            ORVAN_RAISE(ExtractionError, "attempt to decode a value not in base64 char set");
        return value != kSkipped;
    };
    const auto count = static_cast<std::size_t>(std::count_if(text.begin(), text.end(), isDigit));
    // A digit carries 6 bits, and a rest below 8 bits is dropped: 6 digits give 3 + 2 * 3 / 4 = 4
    // bytes, just as many as the loop below writes.
    Array<char> bytes(count / 4 * 3 + count % 4 * 3 / 4);

    char* target = bytes.begin();
    std::uint32_t bits = 0;
    int bitCount = 0;
    for (const char character : text)
    {
        const std::uint8_t value = kValues[static_cast<std::uint8_t>(character)];
        if (value == kSkipped)
            continue;
        bits = bits << 6 | value;
        bitCount += 6;
        if (bitCount >= 8)
        {
            bitCount -= 8;
            *target++ = static_cast<char>(bits >> bitCount);
        }
    }
    return bytes;
}

} // namespace orvan::rt::bits::ttree
