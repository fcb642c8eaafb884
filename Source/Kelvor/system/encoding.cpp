/*
 * Converts between text and bytes in five notations, for scripts. Encode reads text through
 * ReadBytes and Decode writes it through WriteBytes; each of these picks a pair of helpers by the
 * encoding. An empty optional means failure on the way through, and the two public functions turn
 * it into false and an empty target.
 */
#include "Source/Kelvor/system/encoding.hpp"

#include "engine/object/class.hpp"
#include "runtime/bits/container/ttree/serialization/base64.hpp"

#include <algorithm>
#include <optional>

namespace ttree = orvan::rt::bits::ttree;

namespace orvan::kelvor
{

namespace
{

using Bytes = TArray<std::uint8_t>;

// "A" becomes 41 00 00 00: its unit and the zero unit. Empty text gives no bytes at all, not a
// lone zero unit.
Bytes ToUnits(std::u16string_view text)
{
    Bytes bytes;
    if (text.empty())
        return bytes;
    bytes.reserve(2 * text.size() + 2);
    for (const TCHAR unit : text)
    {
        bytes.push_back(static_cast<std::uint8_t>(unit));
        bytes.push_back(static_cast<std::uint8_t>(unit >> 8));
    }
    bytes.insert(bytes.end(), 2, 0);
    return bytes;
}

FString FromUnits(const Bytes& bytes)
{
    std::u16string text;
    text.reserve(bytes.size() / 2);
    // An odd last byte has no partner and is dropped.
    for (std::size_t index = 0; index + 1 < bytes.size(); index += 2)
        text.push_back(static_cast<TCHAR>(bytes[index] | bytes[index + 1] << 8));
    // Takes away one zero unit, the one that ToUnits appends, so that text survives the round
    // trip. Further zero units stay.
    if (text.ends_with(u'\0'))
        text.pop_back();
    return FString(std::move(text));
}

/// How each byte is written as a number.
struct Notation
{
    std::uint32_t base;
    std::uint32_t digits;
};

constexpr Notation kHexadecimal = {16, 2};
constexpr Notation kDecimal = {10, 3};

/// 16 for what isn't a digit.
std::uint32_t DigitValue(TCHAR unit)
{
    if (unit >= '0' && unit <= '9')
        return unit - '0';
    // Setting this bit turns "A" to "F" into small letters, so both cases are read.
    const TCHAR letter = unit | 0x20;
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : 16;
}

// Reads groups of fixed width without separators: "1F" in hexadecimal is 1 * 16 + 15 = 31. Empty
// text is valid and gives no bytes.
std::optional<Bytes> ReadNumbers(std::u16string_view text, Notation notation)
{
    if (text.size() % notation.digits != 0)
        return std::nullopt;
    Bytes bytes;
    bytes.reserve(text.size() / notation.digits);
    for (; !text.empty(); text.remove_prefix(notation.digits))
    {
        std::uint32_t number = 0;
        for (const TCHAR unit : text.substr(0, notation.digits))
        {
            const std::uint32_t digit = DigitValue(unit);
            if (digit >= notation.base)
                return std::nullopt;
            number = number * notation.base + digit;
        }
        // Three decimal digits reach 999, so "300" must be refused here. Two hexadecimal digits
        // can't exceed 255.
        if (number > 255)
            return std::nullopt;
        bytes.push_back(static_cast<std::uint8_t>(number));
    }
    return bytes;
}

FString WriteNumbers(const Bytes& bytes, Notation notation)
{
    // The text starts as zeros and each group is filled from its right end, so leading zeros need
    // no step of their own: 7 in decimal leaves "007", and 0 leaves "000" untouched.
    std::u16string text(bytes.size() * notation.digits, u'0');
    auto end = text.begin();
    for (std::uint32_t number : bytes)
    {
        end += notation.digits;
        for (auto digit = end; number > 0; number /= notation.base)
            *--digit = u"0123456789ABCDEF"[number % notation.base];
    }
    return FString(std::move(text));
}

/// Takes whole groups only, padded with "=".
std::optional<Bytes> ReadBase64(std::string_view text)
{
    if (text.size() % 4 != 0)
        return std::nullopt;
    // At most two signs are padding. In "A===" the third one stays and fails the test for digits
    // below, while "QQ==" is read as "QQ".
    for (int padding = 0; padding < 2 && text.ends_with('='); ++padding)
        text.remove_suffix(1);
    const auto isDigit = [](char c)
    {
        return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '+' ||
               c == '/';
    };
    if (!std::ranges::all_of(text, isDigit))
        return std::nullopt;
    const auto bytes = ttree::ReadBase64(text);
    return Bytes(bytes.begin(), bytes.end());
}

std::optional<Bytes> ReadBytes(const FString& text, EKelvorEncoding encoding)
{
    switch (encoding)
    {
    case EKelvorEncoding::raw:
        return ToUnits(text);
    case EKelvorEncoding::utf8:
        return AsBytes(ToConstString(text));
    case EKelvorEncoding::hex:
        return ReadNumbers(text, kHexadecimal);
    case EKelvorEncoding::dec:
        return ReadNumbers(text, kDecimal);
    case EKelvorEncoding::base64:
        return ReadBase64(ToConstString(text));
    }
    return std::nullopt;
}

std::optional<FString> WriteBytes(const Bytes& bytes, EKelvorEncoding encoding)
{
    switch (encoding)
    {
    case EKelvorEncoding::raw:
        return FromUnits(bytes);
    case EKelvorEncoding::utf8:
        return ToFString(AsText(bytes));
    case EKelvorEncoding::hex:
        return WriteNumbers(bytes, kHexadecimal);
    case EKelvorEncoding::dec:
        return WriteNumbers(bytes, kDecimal);
    case EKelvorEncoding::base64:
        return ToFString(ttree::EncodeBase64(AsText(bytes)));
    }
    return std::nullopt;
}

} // namespace

bool Encode(TArray<std::uint8_t>& target, const FString& source, EKelvorEncoding encoding)
{
    std::optional<Bytes> bytes = ReadBytes(source, encoding);
    // Moving the bytes out leaves the optional engaged, so has_value still tells the outcome
    // afterwards.
    target = std::move(bytes).value_or(Bytes());
    return bytes.has_value();
}

bool Decode(FString& target, const TArray<std::uint8_t>& source, EKelvorEncoding encoding)
{
    std::optional<FString> text = WriteBytes(source, encoding);
    target = std::move(text).value_or(FString());
    return text.has_value();
}

} // namespace orvan::kelvor

// The parameter has no name, as its type alone selects the overload. The numbers must match the
// order of the constants in EKelvorEncoding.
const UEnum& StaticEnum(EKelvorEncoding)
{
    static const UEnum type(
        {"/Script/Kelvor", "system/fundamental_260419"}, "EKelvorEncoding",
        {{"raw", 0, "RAW"}, {"utf8", 1, "UTF-8"}, {"hex", 2, "HEX"}, {"dec", 3, "DEC"}, {"base64", 4}});
    return type;
}
