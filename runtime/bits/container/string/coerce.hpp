#pragma once

#include "runtime/bits/container/string/const_string.hpp"

#include <concepts>
#include <optional>
#include <string>
#include <string_view>

/// How values are written as text and read back: in documents, configurations, messages and text mesh files.
/// No locale has a say.
namespace orvan::rt::bits::str
{

/// Appends the text of a value and returns the target.
///
/// This is how every value gets into a message. A type of its own joins in with an overload in its namespace.
std::string& CoerceTo(std::string& target, int value);
std::string& CoerceTo(std::string& target, unsigned value);
std::string& CoerceTo(std::string& target, long value);
std::string& CoerceTo(std::string& target, unsigned long value);
std::string& CoerceTo(std::string& target, long long value);
std::string& CoerceTo(std::string& target, unsigned long long value);
std::string& CoerceTo(std::string& target, bool value);
/// Writes up to nine places, such as "12.34000016". Not every float is read back as the same one.
std::string& CoerceTo(std::string& target, float value);
/// Writes an address: "0x" and sixteen digits.
std::string& CoerceTo(std::string& target, const void* value);
std::string& CoerceTo(std::string& target, std::string_view text);
std::string& CoerceTo(std::string& target, const char* text);
std::string& CoerceTo(std::string& target, char character) = delete;

template <typename Text>
concept OwnedText = std::same_as<Text, std::string> || std::same_as<Text, const_string>;

/// The text of a value, as a std::string or a const_string.
template <OwnedText Text, typename Value>
Text Coerce(const Value& value)
{
    std::string text;
    CoerceTo(text, value);
    if constexpr (std::same_as<Text, std::string>)
        return text;
    else
        return const_string::Copy(text);
}

template <typename Value>
concept Readable = std::integral<Value> || std::same_as<Value, float>;

/// Reads an integer of any width, a float or a bool. The whole text must be the value: nothing is skipped
/// but leading zeros. Only signed types take a sign.
template <Readable Value>
std::optional<Value> TryCoerce(std::string_view text);

/// As TryCoerce, but a text that is no such value raises a CastError.
template <Readable Value>
Value Coerce(std::string_view text);

/// Reads the number that a text begins with, as far as it goes, and takes it off the text. There are readers
/// of float, int and unsigned. Without a number the text stays as it is.
template <Readable Value>
std::optional<Value> TakeNumber(std::string_view& text);

template <Readable Value>
Value CoerceOr(std::string_view text, Value fallback)
{
    return TryCoerce<Value>(text).value_or(fallback);
}

/// Whether the system can take a text as a path or an argument: it is UTF-8 without a NUL.
bool IsSystemText(std::string_view text);

} // namespace orvan::rt::bits::str
