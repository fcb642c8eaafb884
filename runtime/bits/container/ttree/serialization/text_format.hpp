#pragma once

#include "runtime/bits/container/ttree/serialization/error.hpp"
#include "runtime/bits/container/ttree/serialization/formats.hpp"

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>

// What the readers and writers of the formats share.

namespace orvan::rt::bits::ttree
{

/// A set of characters, kept as a table.
class CharacterSet
{
public:
    /// The characters for which the test holds.
    template <typename Test>
    constexpr explicit CharacterSet(Test test)
    {
        for (std::size_t code = 0; code < members_.size(); ++code)
            members_[code] = test(static_cast<char>(code));
    }

    constexpr bool Contains(char character) const { return Flag(character) != 0; }

    /// How many characters at the start of the text are in the set.
    constexpr std::size_t CountLeading(std::string_view text) const
    {
        std::size_t count = 0;
        // Eight at a time: most texts are in the set as a whole.
        while (text.size() - count >= 8 && ContainsEight(text.data() + count))
            count += 8;
        while (count < text.size() && Contains(text[count]))
            ++count;
        return count;
    }

private:
    constexpr bool ContainsEight(const char* text) const
    {
        // Without a branch for each, and written out, since the compiler leaves a loop as it is.
        return (Flag(text[0]) & Flag(text[1]) & Flag(text[2]) & Flag(text[3]) & Flag(text[4]) &
                Flag(text[5]) & Flag(text[6]) & Flag(text[7])) != 0;
    }

    constexpr unsigned Flag(char character) const { return members_[static_cast<std::uint8_t>(character)]; }

    std::array<bool, 256> members_{};
};

inline constexpr CharacterSet kTagCharacters(IsTagCharacter);

/// Whether a payload is written as it is, and not in an encoded form. A size limit of 0 is none.
inline bool IsPlainText(std::string_view payload, std::uint64_t sizeLimit, const CharacterSet& textCharacters)
{
    return (sizeLimit == 0 || payload.size() <= sizeLimit) &&
           textCharacters.CountLeading(payload) == payload.size();
}

/// Whether a node is nothing but a list of its children: it has no payload, and they have no tags.
inline bool IsList(const TagTree& node)
{
    return node.payload.empty() &&
           std::all_of(node.begin(), node.end(), [](const auto& child) { return child.tag.empty(); });
}

/// The text itself. Raises the error with the phrase and the first character that is not allowed.
template <typename Error>
std::string_view Checked(std::string_view text, const CharacterSet& allowed, const const_string& phrase)
{
    const std::size_t valid = allowed.CountLeading(text);
    if (valid < text.size())
        ORVAN_RAISE(Error, phrase, diag::ValueInfo<char>(text[valid]));
    return text;
}

template <typename Error>
std::string_view CheckedTag(std::string_view tag)
{
    return Checked<Error>(tag, kTagCharacters, "invalid tag character");
}

/// Reads as far as it goes. Only where the whole document is wanted, it is an error if that isn't to the end.
template <typename Read>
void ReadOn(const ParserLimits& limits, Read read)
{
    try
    {
        read();
    }
    catch (const std::exception&)
    {
        if (!limits.takesBeginning)
            throw;
    }
}

/// Raises the error when a reader's count passes its limit by more than one, which is what the text formats
/// have always accepted. A limit of 0 is none.
template <typename Error>
void CheckLimit(std::uint64_t count, std::uint64_t limit, const const_string& phrase)
{
    if (limit != 0 && count > limit && count - limit > 1)
        ORVAN_RAISE(Error, phrase, diag::ValueInfo<std::uint64_t>(count));
}

} // namespace orvan::rt::bits::ttree
