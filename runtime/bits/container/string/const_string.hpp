#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>
#include <iosfwd>
#include <string>
#include <string_view>

namespace orvan
{

/// Adds a value to a hash. Stored documents hold such hashes, so the result must never change.
constexpr std::uint64_t CombineHash(std::uint64_t hash, std::uint64_t value) noexcept
{
    constexpr std::uint64_t kMultiplier = 0xc6a4a7935bd1e995;
    value *= kMultiplier;
    value ^= value >> 47;
    value *= kMultiplier;
    return (hash ^ value) * kMultiplier + 0xe6546b64;
}

/// Stable 64-bit hash of a text, which stored documents hold too.
constexpr std::uint64_t HashText(std::string_view text) noexcept
{
    std::uint64_t hash = 0;
    for (const char character : text)
        hash = CombineHash(hash, static_cast<std::uint64_t>(std::int64_t{character}));
    return hash;
}

/// An immutable byte string in two words: the type of tags, keys, phrases and message fragments.
///
/// A literal is viewed, up to 7 characters are held in place, and a longer text is held once and shared by
/// all copies, so that copying never allocates. Copies may live on different threads.
class const_string
{
public:
    static constexpr std::size_t kMaxSize = (std::size_t{1} << 62) - 1;

    constexpr const_string() noexcept = default;

    /// Views a literal.
    template <std::size_t Size>
    constexpr const_string(const char (&literal)[Size]) noexcept : word_{literal}, size_(kView | (Size - 1))
    {
    }

    template <std::size_t Size>
    const_string(char (&buffer)[Size]) = delete;

    /// Views a text that outlives every copy of the result. The byte behind the text must be readable.
    static constexpr const_string View(const char* text, std::size_t size)
    {
        return const_string(text, kView | CheckedSize(size));
    }

    static const_string View(const char* text) { return View(text, std::strlen(text)); }

    static const_string View(const std::string& text) { return View(text.data(), text.size()); }

    /// Owns a copy of the text.
    static const_string Copy(std::string_view text)
    {
        return Build(text.size(), [text](char* target) { std::memcpy(target, text.data(), text.size()); });
    }

    /// Owns `size` characters that `write(char*)` fills in.
    template <typename Write>
    static const_string Build(std::size_t size, Write&& write)
    {
        const_string result;
        char* const target = result.Allocate(size);
        if (size > 0)
            write(target);
        return result;
    }

    constexpr const_string(const const_string& other) noexcept : word_(other.word_), size_(other.size_)
    {
        if (IsShared())
            AddReference();
    }

    constexpr const_string(const_string&& other) noexcept : word_(other.word_), size_(other.size_)
    {
        other.word_ = {};
        other.size_ = 0;
    }

    const_string& operator=(const const_string& other) noexcept
    {
        const_string copy(other);
        swap(copy);
        return *this;
    }

    const_string& operator=(const_string&& other) noexcept
    {
        const_string taken(static_cast<const_string&&>(other));
        swap(taken);
        return *this;
    }

    constexpr ~const_string()
    {
        if (IsShared())
            DropReference();
    }

    void clear() noexcept { *this = const_string(); }

    void swap(const_string& other) noexcept
    {
        std::swap(word_, other.word_);
        std::swap(size_, other.size_);
    }

    constexpr std::size_t size() const noexcept { return size_ & kMaxSize; }

    constexpr bool empty() const noexcept { return size() == 0; }

    constexpr const char* data() const noexcept { return size_ & kOutside ? word_.text : word_.inplace; }

    constexpr const char* begin() const noexcept { return data(); }

    constexpr const char* end() const noexcept { return data() + size(); }

    constexpr operator std::string_view() const noexcept { return {data(), size()}; }

    /// The characters with a NUL behind them. A view without one turns into an owned copy first.
    const char* c_str();

    /// Whether the characters live as long as this string, wherever they came from.
    constexpr bool OwnsText() const noexcept { return (size_ & kShared) != kView; }

    int compare(std::string_view other) const noexcept { return std::string_view(*this).compare(other); }

    friend constexpr bool operator==(const const_string& left, const const_string& right) noexcept
    {
        return std::string_view(left) == std::string_view(right);
    }

    friend constexpr std::strong_ordering operator<=>(const const_string& left,
                                                      const const_string& right) noexcept
    {
        return std::string_view(left) <=> std::string_view(right);
    }

    friend constexpr bool operator==(const const_string& left, std::string_view right) noexcept
    {
        return std::string_view(left) == right;
    }

    friend constexpr bool operator==(const const_string& left, const char* right) noexcept
    {
        return std::string_view(left) == std::string_view(right);
    }

    friend constexpr bool operator==(const const_string& left, const std::string& right) noexcept
    {
        return std::string_view(left) == std::string_view(right);
    }

    friend std::ostream& operator<<(std::ostream& stream, const const_string& text);

    friend std::size_t hash_value(const const_string& text) noexcept { return HashText(text); }

private:
    // The two highest bits of the size tell where the characters are and who owns them.
    static constexpr std::uint64_t kInplace = std::uint64_t{1} << 62;
    static constexpr std::uint64_t kOutside = std::uint64_t{1} << 63;
    static constexpr std::uint64_t kView = kOutside;
    static constexpr std::uint64_t kShared = kOutside | kInplace;

    union Word
    {
        const char* text = nullptr;
        char inplace[8];
    };

    constexpr const_string(const char* text, std::uint64_t size) noexcept : word_{text}, size_(size) {}

    static constexpr std::size_t CheckedSize(std::size_t size)
    {
        if (size > kMaxSize)
            ThrowTooLong();
        return size;
    }

    [[noreturn]] static void ThrowTooLong();

    constexpr bool IsShared() const noexcept { return (size_ & kShared) == kShared; }

    char* Allocate(std::size_t size);
    void AddReference() const noexcept;
    void DropReference() noexcept;

    Word word_;
    std::uint64_t size_ = 0;
};

static_assert(sizeof(const_string) == 16);

} // namespace orvan

template <>
struct std::hash<orvan::const_string>
{
    /// A table that compares with std::equal_to<> can be searched for any text.
    using is_transparent = void;

    std::size_t operator()(std::string_view text) const noexcept
    {
        return std::hash<std::string_view>()(text);
    }
};
