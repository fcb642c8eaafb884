#include "runtime/bits/container/string/coerce.hpp"

#include "runtime/bits/error/error.hpp"

#include <boost/locale/utf.hpp>

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <limits>

namespace orvan::rt::bits::str
{

namespace
{

constexpr int kMaxExponent = std::numeric_limits<float>::max_exponent10;
constexpr int kMinExponent = std::numeric_limits<float>::min_exponent10;

constexpr std::array<float, kMaxExponent + 1> kPowersOfTen = {
    1e0f,  1e1f,  1e2f,  1e3f,  1e4f,  1e5f,  1e6f,  1e7f,  1e8f,  1e9f,  1e10f, 1e11f, 1e12f,
    1e13f, 1e14f, 1e15f, 1e16f, 1e17f, 1e18f, 1e19f, 1e20f, 1e21f, 1e22f, 1e23f, 1e24f, 1e25f,
    1e26f, 1e27f, 1e28f, 1e29f, 1e30f, 1e31f, 1e32f, 1e33f, 1e34f, 1e35f, 1e36f, 1e37f, 1e38f};

template <typename Integer>
std::string& AppendInteger(std::string& target, Integer value)
{
    using Limits = std::numeric_limits<Integer>;
    constexpr std::size_t kMaxLength = Limits::digits10 + 1 + Limits::is_signed;
    const std::size_t size = target.size();
    target.resize(size + kMaxLength);
    const char* const end = std::to_chars(&target[size], &target[size] + kMaxLength, value).ptr;
    target.resize(end - target.data());
    return target;
}

template <typename Integer>
std::optional<Integer> TakeInteger(std::string_view& text)
{
    const char* first = text.data();
    const char* const end = first + text.size();
    if (std::numeric_limits<Integer>::is_signed && text.starts_with('+') && !text.starts_with("+-"))
        ++first;
    Integer value;
    const auto [stop, error] = std::from_chars(first, end, value);
    if (error != std::errc())
        return std::nullopt;
    text.remove_prefix(stop - text.data());
    return value;
}

// Floats are written and read in these very single-precision steps. Better rounding would change the texts
// and the values of stored documents.

/// A positive value as an integer and nine places, times a power of ten.
struct Decimal
{
    std::uint32_t integer;
    std::uint32_t places;
    int exponent;
};

Decimal ToDecimal(float value, bool scientific)
{
    int exponent = 0;
    bool isTenfold = false;
    if (scientific)
    {
        exponent = static_cast<int>(std::log10(value));
        if (exponent > 0)
            value /= kPowersOfTen[exponent];
        else
        {
            const int first = std::min(-exponent, kMaxExponent);
            value *= kPowersOfTen[first];
            value *= kPowersOfTen[-exponent - first];
            if (value < 1)
            {
                value *= 10;
                --exponent;
                isTenfold = true;
            }
        }
    }

    float integer;
    float places = std::modf(value, &integer) * 1e9f + 0.5f;
    if (isTenfold)
        places = std::floor(places * 10) * 0.1f;
    places = std::floor(places);
    if (places >= 1e9f)
    {
        places -= 1e9f;
        ++integer;
        if (scientific && integer >= 10)
        {
            integer /= 10;
            ++exponent;
        }
    }
    return {static_cast<std::uint32_t>(integer), static_cast<std::uint32_t>(places), exponent};
}

/// Gives digits * 10^exponent, or nothing when the exponent is far out of range.
std::optional<float> Scale(std::uint32_t digits, std::int64_t exponent)
{
    if (exponent > kMaxExponent || exponent < 2 * kMinExponent)
        return std::nullopt;
    if (exponent >= 0)
        return static_cast<float>(digits) * kPowersOfTen[exponent];
    if (exponent >= kMinExponent)
        return static_cast<float>(digits) / kPowersOfTen[-exponent];
    const float value = static_cast<float>(digits / 10 * 10) + static_cast<float>(digits % 10);
    return value / kPowersOfTen[-kMinExponent] / kPowersOfTen[kMinExponent - exponent];
}

bool IsDigit(char character)
{
    return character >= '0' && character <= '9';
}

/// Takes digits, optionally with a point among them, and an exponent.
std::optional<float> TakeDecimal(std::string_view& text)
{
    const char* position = text.data();
    const char* const end = position + text.size();
    std::uint32_t digits = 0;
    std::int64_t exponent = 0;

    // Nine digits count before the point.
    for (; position != end && IsDigit(*position); ++position)
    {
        if (digits < 100'000'000)
            digits = digits * 10 + (*position - '0');
        else
            ++exponent;
    }
    bool hasDigits = position != text.data();

    // As many places count as fit behind them.
    if (position != end && *position == '.')
    {
        const char* const places = ++position;
        bool fits = exponent == 0;
        for (; position != end && IsDigit(*position); ++position)
        {
            const std::uint64_t longer = std::uint64_t{digits} * 10 + (*position - '0');
            fits = fits && longer <= std::numeric_limits<std::uint32_t>::max();
            if (fits)
            {
                digits = static_cast<std::uint32_t>(longer);
                --exponent;
            }
        }
        hasDigits = hasDigits || position != places;
    }
    if (!hasDigits)
        return std::nullopt;
    text.remove_prefix(position - text.data());

    if (text.starts_with('e') || text.starts_with('E'))
    {
        std::string_view rest = text.substr(1);
        if (const auto power = TakeInteger<int>(rest))
        {
            text = rest;
            return Scale(digits, exponent + *power);
        }
    }
    // However many places it has, a small number is no error.
    return exponent < 2 * kMinExponent ? 0.0f : Scale(digits, exponent);
}

/// Takes a word in letters of any case.
bool TakeWord(std::string_view& text, std::string_view lower)
{
    const std::string_view word = text.substr(0, lower.size());
    if (!std::ranges::equal(word, lower, {}, [](char character) { return character | 0x20; }))
        return false;
    text.remove_prefix(lower.size());
    return true;
}

/// Takes "nan", "nan(any note on the same line)", "inf" or "infinity".
std::optional<float> TakeNonFinite(std::string_view& text)
{
    if (TakeWord(text, "inf"))
    {
        TakeWord(text, "inity");
        return std::numeric_limits<float>::infinity();
    }
    if (!TakeWord(text, "nan"))
        return std::nullopt;
    if (text.starts_with('('))
    {
        const std::size_t noteEnd = text.find_first_of(")\r\n");
        if (noteEnd == text.npos || text[noteEnd] != ')')
            return std::nullopt;
        text.remove_prefix(noteEnd + 1);
    }
    return std::numeric_limits<float>::quiet_NaN();
}

std::optional<float> TakeFloat(std::string_view& text)
{
    std::string_view rest = text;
    const bool isNegative = rest.starts_with('-');
    if (isNegative || rest.starts_with('+'))
        rest.remove_prefix(1);

    const bool isDecimal = !rest.empty() && (IsDigit(rest.front()) || rest.front() == '.');
    const std::optional<float> value = isDecimal ? TakeDecimal(rest) : TakeNonFinite(rest);
    if (!value)
        return std::nullopt;
    text = rest;
    return isNegative ? -*value : *value;
}

std::optional<bool> ReadBool(std::string_view text)
{
    if (text == "true")
        return true;
    if (text == "false")
        return false;
    return std::nullopt;
}

} // namespace

std::string& CoerceTo(std::string& target, int value)
{
    return AppendInteger(target, value);
}

std::string& CoerceTo(std::string& target, unsigned value)
{
    return AppendInteger(target, value);
}

std::string& CoerceTo(std::string& target, long value)
{
    return AppendInteger(target, value);
}

std::string& CoerceTo(std::string& target, unsigned long value)
{
    return AppendInteger(target, value);
}

std::string& CoerceTo(std::string& target, long long value)
{
    return AppendInteger(target, value);
}

std::string& CoerceTo(std::string& target, unsigned long long value)
{
    return AppendInteger(target, value);
}

std::string& CoerceTo(std::string& target, bool value)
{
    return target.append(value ? "true" : "false");
}

std::string& CoerceTo(std::string& target, float value)
{
    char text[18]; // "-1.234567891e-05" and some room
    target.reserve(sizeof(text));
    if (std::isnan(value) || std::isinf(value))
        return target.append(std::signbit(value) ? "-" : "").append(std::isnan(value) ? "nan" : "inf");

    const float magnitude = std::abs(value);
    const bool scientific = value != 0 && (magnitude >= 1e5f || magnitude < 1e-3);
    const Decimal decimal = ToDecimal(magnitude, scientific);

    char* end = text;
    if (value < 0)
        *end++ = '-';
    end = std::to_chars(end, std::end(text), decimal.integer).ptr;
    // The digit in front keeps the zeros that the places start with, and its place is the point's.
    char* const point = end;
    end = std::to_chars(point, std::end(text), 1'000'000'000 + decimal.places).ptr;
    *point = '.';
    while (end[-1] == '0' && end - 2 != point)
        --end;
    if (scientific)
    {
        *end++ = 'e';
        if (decimal.exponent < 0)
            *end++ = '-';
        const int power = std::abs(decimal.exponent);
        *end++ = static_cast<char>('0' + power / 10);
        *end++ = static_cast<char>('0' + power % 10);
    }
    return target.append(text, end - text);
}

std::string& CoerceTo(std::string& target, const void* value)
{
    char text[] = "0x0000000000000000";
    auto address = reinterpret_cast<std::uintptr_t>(value);
    for (char* digit = std::end(text) - 2; address != 0; address /= 16)
        *digit-- = "0123456789ABCDEF"[address % 16];
    return target.append(text);
}

std::string& CoerceTo(std::string& target, std::string_view text)
{
    return target.append(text);
}

std::string& CoerceTo(std::string& target, const char* text)
{
    return target.append(text);
}

template <Readable Value>
std::optional<Value> TakeNumber(std::string_view& text)
{
    if constexpr (std::same_as<Value, float>)
        return TakeFloat(text);
    else
        return TakeInteger<Value>(text);
}

template <Readable Value>
std::optional<Value> TryCoerce(std::string_view text)
{
    if constexpr (std::same_as<Value, bool>)
        return ReadBool(text);
    else
    {
        const std::optional<Value> value = TakeNumber<Value>(text);
        return text.empty() ? value : std::nullopt;
    }
}

template <Readable Value>
Value Coerce(std::string_view text)
{
    if (const std::optional<Value> value = TryCoerce<Value>(text))
        return *value;
    // This error has always named that library, which has no part in it here.
    ORVAN_RAISE(diag::CastError, "coercion failed", diag::ApiInfo("Boost.Coerce"),
                diag::MakeSourceInfo(typeid(text)), diag::MakeTargetInfo(typeid(Value)));
}

#define ORVAN_READABLE(Value)                                                                                \
    template std::optional<Value> TryCoerce<Value>(std::string_view);                                        \
    template Value Coerce<Value>(std::string_view);

ORVAN_READABLE(signed char)
ORVAN_READABLE(unsigned char)
ORVAN_READABLE(short)
ORVAN_READABLE(unsigned short)
ORVAN_READABLE(int)
ORVAN_READABLE(unsigned)
ORVAN_READABLE(long)
ORVAN_READABLE(unsigned long)
ORVAN_READABLE(long long)
ORVAN_READABLE(unsigned long long)
ORVAN_READABLE(float)
ORVAN_READABLE(bool)

template std::optional<float> TakeNumber<float>(std::string_view&);
template std::optional<int> TakeNumber<int>(std::string_view&);
template std::optional<unsigned> TakeNumber<unsigned>(std::string_view&);

bool IsSystemText(std::string_view text)
{
    const char* position = text.data();
    const char* const end = position + text.size();
    while (position != end)
    {
        const boost::locale::utf::code_point character =
            boost::locale::utf::utf_traits<char>::decode(position, end);
        if (character == 0 || !boost::locale::utf::is_valid_codepoint(character))
            return false;
    }
    return true;
}

} // namespace orvan::rt::bits::str
