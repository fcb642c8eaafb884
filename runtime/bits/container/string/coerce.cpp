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

/// The value of a digit; more than nine for any other character.
std::uint32_t DigitOf(char character)
{
    return static_cast<std::uint32_t>(character) - '0';
}

bool IsDigit(char character)
{
    return DigitOf(character) <= 9;
}

// The readers below read a value that a text begins with and return where it ends, or null when there is
// none. All of it stays in registers, unlike a std::optional or a std::string_view that is moved on.

template <typename Integer>
const char* ReadNumber(const char* position, const char* end, Integer& result)
{
    using Limits = std::numeric_limits<Integer>;
    const bool isNegative = Limits::is_signed && position != end && *position == '-';
    position += isNegative || (Limits::is_signed && position != end && *position == '+');

    // Eighteen digits fit, whatever they are.
    const char* const digits = position;
    const char* const sureEnd = position + std::min<std::ptrdiff_t>(end - position, 18);
    std::uint64_t value = 0;
    for (std::uint32_t digit; position != sureEnd && (digit = DigitOf(*position)) <= 9; ++position)
        value = value * 10 + digit;
    bool fits = position != digits;
    if (position == sureEnd)
    {
        for (; position != end && IsDigit(*position); ++position)
            fits = fits && !__builtin_mul_overflow(value, 10, &value) &&
                   !__builtin_add_overflow(value, DigitOf(*position), &value);
    }
    if (!fits || value > static_cast<std::uint64_t>(Limits::max()) + isNegative)
        return nullptr;
    result = static_cast<Integer>(isNegative ? 0 - value : value);
    return position;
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

/// Gives digits * 10^exponent, unless the exponent is far out of range.
bool Scale(std::uint32_t digits, std::int64_t exponent, float& result)
{
    if (exponent > kMaxExponent || exponent < 2 * kMinExponent)
        return false;
    if (exponent >= 0)
        result = static_cast<float>(digits) * kPowersOfTen[exponent];
    else if (exponent >= kMinExponent)
        result = static_cast<float>(digits) / kPowersOfTen[-exponent];
    else
        result = (static_cast<float>(digits / 10 * 10) + static_cast<float>(digits % 10)) /
                 kPowersOfTen[-kMinExponent] / kPowersOfTen[kMinExponent - exponent];
    return true;
}

/// Reads digits, optionally with a point among them, and an exponent.
const char* ReadDecimal(const char* position, const char* end, float& result)
{
    const char* const begin = position;
    std::uint64_t digits = 0;
    std::int64_t exponent = 0;

    // Nine digits count before the point.
    for (; position != end && IsDigit(*position); ++position)
    {
        if (digits < 100'000'000)
            digits = digits * 10 + DigitOf(*position);
        else
            ++exponent;
    }
    bool hasDigits = position != begin;

    // As many places count as fit behind them.
    if (position != end && *position == '.')
    {
        const char* const places = ++position;
        if (exponent == 0)
        {
            for (; position != end && IsDigit(*position); ++position)
            {
                const std::uint64_t longer = digits * 10 + DigitOf(*position);
                if (longer > std::numeric_limits<std::uint32_t>::max())
                    break;
                digits = longer;
            }
            exponent = places - position;
        }
        while (position != end && IsDigit(*position))
            ++position;
        hasDigits = hasDigits || position != places;
    }
    if (!hasDigits)
        return nullptr;

    int power;
    const char* const powerEnd =
        position != end && (*position | 0x20) == 'e' ? ReadNumber(position + 1, end, power) : nullptr;
    if (powerEnd)
        return Scale(static_cast<std::uint32_t>(digits), exponent + power, result) ? powerEnd : nullptr;
    // However many places it has, a small number is no error.
    result = 0;
    if (exponent >= 2 * kMinExponent && !Scale(static_cast<std::uint32_t>(digits), exponent, result))
        return nullptr;
    return position;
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

/// Reads "nan", "nan(any note on the same line)", "inf" or "infinity".
const char* ReadNonFinite(std::string_view text, float& result)
{
    if (TakeWord(text, "inf"))
    {
        TakeWord(text, "inity");
        result = std::numeric_limits<float>::infinity();
        return text.data();
    }
    if (!TakeWord(text, "nan"))
        return nullptr;
    if (text.starts_with('('))
    {
        const std::size_t noteEnd = text.find_first_of(")\r\n");
        if (noteEnd == text.npos || text[noteEnd] != ')')
            return nullptr;
        text.remove_prefix(noteEnd + 1);
    }
    result = std::numeric_limits<float>::quiet_NaN();
    return text.data();
}

const char* ReadNumber(const char* position, const char* end, float& result)
{
    const bool isNegative = position != end && *position == '-';
    position += isNegative || (position != end && *position == '+');
    const bool isDecimal = position != end && (IsDigit(*position) || *position == '.');
    const char* const stop =
        isDecimal ? ReadDecimal(position, end, result) : ReadNonFinite({position, end}, result);
    if (stop && isNegative)
        result = -result;
    return stop;
}

/// Reads a value that is the whole text.
template <typename Value>
bool Read(std::string_view text, Value& result)
{
    const char* const end = text.data() + text.size();
    const char* const stop = ReadNumber(text.data(), end, result);
    return stop && stop == end; // no text at all begins and ends with null
}

bool Read(std::string_view text, bool& result)
{
    result = text == "true";
    return result || text == "false";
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
    Value value;
    const char* const stop = ReadNumber(text.data(), text.data() + text.size(), value);
    if (!stop)
        return std::nullopt;
    text.remove_prefix(stop - text.data());
    return value;
}

template <Readable Value>
std::optional<Value> TryCoerce(std::string_view text)
{
    Value value;
    return Read(text, value) ? std::optional(value) : std::nullopt;
}

template <Readable Value>
Value Coerce(std::string_view text)
{
    if (Value value; Read(text, value))
        return value;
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
