#pragma once

#include "runtime/bits/container/array/array.hpp"
#include "runtime/bits/container/ttree/serialization/byte_sink.hpp"

#include <cstdint>
#include <string>
#include <string_view>

namespace orvan::rt::bits::ttree
{

/// How many characters the bytes take in base64, without padding and line breaks.
constexpr std::uint64_t Base64Size(std::uint64_t byteCount)
{
    return byteCount / 3 * 4 + (byteCount % 3 * 4 + 2) / 3;
}

/// Writes bytes in base64, without padding, with a line feed between lines of the given width; 0 is one line.
/// Each line after the first begins with `indent` blanks.
void WriteBase64(ByteSink& sink, std::string_view bytes, std::uint64_t lineWidth = 0,
                 std::uint64_t indent = 0);

/// The bytes in base64 on one line, padded with "=" to whole groups of four.
std::string EncodeBase64(std::string_view bytes);

/// The bytes of a base64 text, with or without padding. Blanks and line ends are skipped, and "=" before the
/// end is read as zero bits. Raises ExtractionError "attempt to decode a value not in base64 char set" for
/// any other character.
Array<char> ReadBase64(std::string_view text);

} // namespace orvan::rt::bits::ttree
