#pragma once

#include "runtime/bits/container/string/const_string.hpp"

#include <compare>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

/// A unit of the engine's text, which is UTF-16.
using TCHAR = char16_t;

/// Text that compares without regard to the case of ASCII letters, in order, equality and hash alike.
/// Where case matters, compare what ToConstString gives.
class FString
{
public:
    FString() noexcept = default;

    /// Reads UTF-8, so that a literal can stand wherever the engine asks for text.
    FString(const char* text);

    /// Keeps every unit, also those behind a NUL.
    explicit FString(std::u16string text);

    std::int32_t Len() const noexcept { return static_cast<std::int32_t>(text_.size()); }

    bool IsEmpty() const noexcept { return text_.empty(); }

    operator std::u16string_view() const noexcept { return text_; }

    FString& operator+=(const FString& other);

    friend FString operator+(FString left, const FString& right) { return std::move(left += right); }

    friend std::weak_ordering operator<=>(const FString& left, const FString& right) noexcept;

    friend bool operator==(const FString& left, const FString& right) noexcept
    {
        return left.Len() == right.Len() && left <=> right == 0;
    }

private:
    std::u16string text_;
};

/// A name in one word: copying and comparing cost nothing. The characters are kept once, as the first name
/// spelled them, and names that differ only in case are the same.
class FName
{
public:
    /// The name "None".
    constexpr FName() noexcept = default;

    /// An empty text gives "None".
    explicit FName(const FString& text);

    FName(const char* text) : FName(FString(text)) {}

    /// A name of a series: the base's text with a number of its own.
    FName(const FName& base, std::int32_t number) noexcept : entry_(base.entry_), number_(number) {}

    /// 0 for a name without a number, else one more than the digits at its end: 1 for "Rock_0".
    std::int32_t GetNumber() const noexcept { return number_; }

    bool IsNone() const noexcept { return *this == FName(); }

    FString ToString() const;

    /// Whether a text can be a name: it has no quotes, spaces, commas, line ends or tabs.
    static bool IsValidXName(const FString& text);

    /// The words of a name in CamelCase, each with a capital. That of a switch leaves out its leading "b".
    static FString NameToDisplayString(const FString& text, bool isBool);

    friend bool operator==(const FName&, const FName&) noexcept = default;

private:
    friend std::hash<FName>;

    std::uint32_t entry_ = 0;
    std::int32_t number_ = 0;
};

/// Text for people to read.
class FText
{
public:
    static FText FromString(FString text);

    const FString& ToString() const noexcept { return text_; }

    bool IsEmpty() const noexcept { return text_.IsEmpty(); }

private:
    FString text_;
};

/// Between the engine's text and the runtime's UTF-8. What is malformed becomes U+FFFD, and one NUL at the
/// very end is left out. A text too long for the engine's 32-bit lengths raises a ValueError.
orvan::const_string ToConstString(const FString& text);
orvan::const_string ToConstString(const FName& name);
FString ToFString(std::string_view text);

/// Paths may be of wide characters on some platforms. Every one of them is kept.
FString ToFString(std::wstring_view text);

/// Reads "(X=1.000,Y=2.000)": a number for each character of `names`, in their order.
bool ParseFields(std::string_view text, std::string_view names, std::span<float> fields);

// These let the engine's text into messages and formats.
std::string& CoerceTo(std::string& target, const FString& text);
std::string& CoerceTo(std::string& target, const FName& name);

template <>
struct std::hash<FString>
{
    std::size_t operator()(const FString& text) const noexcept;
};

template <>
struct std::hash<FName>
{
    std::size_t operator()(const FName& name) const noexcept
    {
        return std::hash<std::uint64_t>()(std::uint64_t{name.entry_} << 32 |
                                          static_cast<std::uint32_t>(name.number_));
    }
};
