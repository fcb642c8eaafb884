/*
 * Checks the conversions between UTF-8, UTF-16 and wide text, then the comparison of strings and
 * the parsing and display of names. FString and FName both ignore case, but a name also keeps one
 * shared spelling and splits off a number at its end. Malformed text is replaced, while text of
 * impossible length is refused.
 */
#include "engine/core/text.hpp"

#include "runtime/bits/container/string/format.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <vector>

using orvan::const_string;
using namespace std::string_literals;
using namespace std::string_view_literals;

TEST(Text, ConvertsBothWays)
{
    const std::pair<std::string_view, std::u16string_view> cases[] = {
        {"", u""},
        {"abcdefgh", u"abcdefgh"},
        {"\xC3\xA9", u"\u00E9"},
        {"\xF0\x9F\x91\x95!", u"\U0001F455!"},
        {"a\0b"sv, u"a\0b"sv},
    };
    for (const auto& [bytes, units] : cases)
    {
        EXPECT_TRUE(std::u16string_view(ToFString(bytes)) == units) << bytes;
        EXPECT_EQ(ToConstString(FString(std::u16string(units))), bytes);
    }
}

TEST(Text, TakesWideCharacters)
{
    // Text made from wide characters keeps its final NUL, unlike the bytes in the next test.
    EXPECT_TRUE(std::u16string_view(ToFString(L"\u00E9\U0001F455\0"s)) == u"\u00E9\U0001F455\0"sv);
}

TEST(Text, LeavesOutOneFinalNul)
{
    EXPECT_TRUE(std::u16string_view(ToFString("abc\0\0"sv)) == u"abc\0"sv);
    EXPECT_EQ(ToConstString(FString(u"abc\0\0"s)), "abc\0"sv);
}

TEST(Text, ReplacesWhatIsMalformed)
{
    // The literal is split because b is a hexadecimal digit and would otherwise join the escape
    // before it. A stray byte and a sequence cut short give one U+FFFD each.
    EXPECT_TRUE(std::u16string_view(ToFString("a\xFF"
                                              "b\xC3")) == u"a\uFFFDb\uFFFD"sv);
    // Surrogates without their partner are replaced in the same way, here by the three bytes of
    // U+FFFD.
    EXPECT_EQ(ToConstString(FString(u"a\xDC00"
                                    u"b\xD800"s)),
              "a\xEF\xBF\xBD"
              "b\xEF\xBF\xBD");
}

TEST(Text, RefusesWhatIsTooLong)
{
    // Never read.
    const std::string_view text("", std::size_t{INT32_MAX} + 2);
    // Even less one final NUL, the length would be one more than INT32_MAX, so the size has to be
    // refused before the bytes are touched.
    EXPECT_THROW(ToFString(text), orvan::rt::diag::ValueError);
}

TEST(Text, IgnoresCase)
{
    std::vector<FString> texts = {"b", "A", "c", "ab"};
    std::ranges::sort(texts);
    const std::vector<FString> sorted = {"a", "AB", "B", "C"};
    EXPECT_TRUE(texts == sorted);
    // Strings that compare equal must hash equal, or hashed containers would lose them.
    EXPECT_EQ(std::hash<FString>()("Tag"), std::hash<FString>()("tAG"));
    EXPECT_FALSE(FString("a") == FString("b"));
}

TEST(Text, GetsIntoMessages)
{
    std::string text = "ab";
    CoerceTo(text, FString("xyz"));
    EXPECT_EQ(text, "abxyz");
    EXPECT_EQ(orvan::rt::bits::str::CoerceFmt("{} in {}", FName("Rock_3"), FString("Level")),
              "Rock_3 in Level");
}

TEST(Name, KeepsTheFirstSpelling)
{
    // This spelling has to be the first one the process sees, as later ones take it over.
    const FName name("TestNameSpelling");
    EXPECT_TRUE(name == FName("testnamespelling"));
    EXPECT_EQ(ToConstString(FName("testnamespelling")), "TestNameSpelling");
    EXPECT_TRUE(FName("").IsNone());
    EXPECT_EQ(ToConstString(FName()), "None");
    EXPECT_TRUE(FName("none").IsNone());
}

TEST(Name, HasANumber)
{
    // The stored number is the suffix plus 1, which leaves 0 for names without one: Rock_0 has 1
    // and Rock_12 has 13. A leading zero, a value too large for an int or nothing before the
    // underscore keeps the suffix as plain text, so that each name reads back unchanged.
    const std::pair<const char*, int> cases[] = {
        {"Rock", 0},  {"Rock_0", 1},           {"Rock_12", 13}, {"Rock_012", 0},
        {"Rock_", 0}, {"Rock_12345678901", 0}, {"_7", 0},
    };
    for (const auto& [text, number] : cases)
    {
        EXPECT_EQ(FName(text).GetNumber(), number) << text;
        EXPECT_EQ(ToConstString(FName(text)), text);
    }
    // The given number replaces that of Rock_5, and 3 is shown as _2.
    EXPECT_TRUE(FName(FName("Rock_5"), 3) == FName("Rock_2"));
}

TEST(Name, ShowsItsWords)
{
    // In a run of capitals the last one starts the next word if a small letter follows. A digit
    // stays with the word before it.
    const std::pair<const char*, const char*> cases[] = {
        {"KelvorCustomLayout", "Kelvor Custom Layout"},
        {"RGBColor", "RGB Color"},
        {"wind_speed", "Wind Speed"},
        {"Two Words", "Two Words"},
        {"Level3Detail", "Level3 Detail"},
        {"", ""},
    };
    for (const auto& [name, words] : cases)
        EXPECT_EQ(ToConstString(FName::NameToDisplayString(name, false)), words);
    // The flag marks a boolean, whose leading b is left out.
    EXPECT_EQ(ToConstString(FName::NameToDisplayString("bIsOpen", true)), "Is Open");
    EXPECT_TRUE(FName::IsValidXName("Wind|Speed"));
    EXPECT_FALSE(FName::IsValidXName("Wind Speed"));
}
