#pragma once

#include "engine/core/containers.hpp"
#include "engine/core/text.hpp"

#include <cstdint>

class UEnum;

/// How bytes are written as text.
enum class EKelvorEncoding : std::uint8_t
{
    /// The text's own 16-bit units, the lower byte first, with a zero unit behind them.
    raw,
    utf8,
    /// Two digits for each byte.
    hex,
    /// Three digits for each byte.
    dec,
    base64
};

const UEnum& StaticEnum(EKelvorEncoding);

namespace orvan::kelvor
{

/// Bytes as scripts hold them, in the form that the runtime takes.
inline std::string_view AsText(const TArray<std::uint8_t>& bytes)
{
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

inline TArray<std::uint8_t> AsBytes(std::string_view text)
{
    return {text.begin(), text.end()};
}

/// The bytes that a text stands for. False, with no bytes, when it isn't written so.
bool Encode(TArray<std::uint8_t>& target, const FString& source, EKelvorEncoding encoding);

/// Writes bytes as text. False for an encoding that doesn't exist.
bool Decode(FString& target, const TArray<std::uint8_t>& source, EKelvorEncoding encoding);

} // namespace orvan::kelvor
