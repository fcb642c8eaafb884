/*
 * Checks the formatting of arguments into fields in braces, numbered or not. Each argument is
 * appended by the CoerceTo overload for its type, so a type from another namespace takes part by
 * declaring its own, as Price does. Errors in the format itself raise FormatError, while a
 * well-formed field without an argument raises LookupError.
 */
#include "runtime/bits/container/string/format.hpp"

#include <gtest/gtest.h>

namespace shop
{

struct Price
{
    int cents;
};

// Formatting finds this through the namespace of its argument. The using declaration is needed
// because this function hides the overloads for numbers and text by having the same name.
std::string& CoerceTo(std::string& target, const Price& price)
{
    using orvan::rt::bits::str::CoerceTo;
    return CoerceTo(CoerceTo(target, price.cents), " cents");
}

} // namespace shop

namespace orvan::rt::bits::str
{

TEST(Format, PutsArgumentsInTheirFields)
{
    EXPECT_EQ(CoerceFmt("a{}b", 5), "a5b");
    EXPECT_EQ(CoerceFmt("{} {}", 1, 2), "1 2");
    EXPECT_EQ(CoerceFmt("{1} {0}", "x", "y"), "y x");
    // Only empty fields advance the automatic count, so the {} after {1} still means argument 0.
    EXPECT_EQ(CoerceFmt("{1} {}", "a", "b"), "b a");
    EXPECT_EQ(CoerceFmt("{0}{0}", "ab"), "abab");
    // A leading zero is allowed: field 1 gives 2, then the empty fields give 1 and 2.
    EXPECT_EQ(CoerceFmt("{01}{}{}", 1, 2), "212");
    EXPECT_EQ(CoerceFmt("x", 1, 2, 3), "x");
    EXPECT_EQ(CoerceFmt("", 1), "");
    EXPECT_EQ(CoerceFmt("{{}}{{{}}}", 7), "{}{7}");
    EXPECT_EQ(CoerceFmt("{}{}{}{}{}{}{}{}", 1u, 2u, 3u, 4u, 5u, 6u, 7u, 8u), "12345678");
    // The format continues after the NUL. The expected literal is split because \0 followed by 1
    // would be read as a single octal escape.
    EXPECT_EQ(CoerceFmt("\xC3\xBC\0{}", 1), std::string("\xC3\xBC\0"
                                                        "1",
                                                        4));
}

TEST(Format, TakesEveryKindOfArgument)
{
    const const_string pattern = const_string::Copy("{} {} {} {} {} {} {} {}");
    const char* const name = "name";
    std::string text = "text";
    EXPECT_EQ(CoerceFmt(pattern, name, text, const_string("tag"), std::int64_t{-1}, ~std::uint64_t{0}, true,
                        1.5f, shop::Price{99}),
              "name text tag -1 18446744073709551615 true 1.5 99 cents");
}

TEST(Format, RefusesAWrongFormat)
{
    // A single brace at the very end counts as an unexpected end, but as an invalid format when
    // text follows. In "{{}" the first two braces are an escaped one, which leaves the last
    // without a partner. The number with 20 nines exceeds 64 bits and so is no valid field.
    const std::pair<const_string, const_string> cases[] = {
        {"a{", "end of format string unexpected"},  {"a}", "end of format string unexpected"},
        {"{{}", "end of format string unexpected"}, {"{}}", "end of format string unexpected"},
        {"a}b", "invalid format string"},           {"a{1", "end of format field unexpected"},
        {"{ 1}", "invalid format field"},           {"{1 }", "invalid format field"},
        {"{+1}", "invalid format field"},           {"{-1}", "invalid format field"},
        {"{1a}", "invalid format field"},           {"{x}", "invalid format field"},
        {"{1{}", "invalid format field"},           {"{99999999999999999999}", "invalid format field"},
    };
    for (const auto& [format, phrase] : cases)
    {
        try
        {
            CoerceFmt(format, 0, 1);
            ADD_FAILURE() << format;
        }
        catch (const FormatError& error)
        {
            EXPECT_EQ(*boost::get_error_info<diag::PhraseInfo>(error), phrase) << format;
        }
    }
}

TEST(Format, RefusesAFieldWithoutArgument)
{
    // The second {} stands for index 1 with only one argument there. The largest 64-bit number is
    // still a valid field, and its index is reported as signed, hence -1.
    const std::pair<const_string, std::int64_t> cases[] = {
        {"{1}", 1}, {"{}{}", 1}, {"{18446744073709551615}", -1}};
    for (const auto& [format, index] : cases)
    {
        try
        {
            CoerceFmt(format, "only");
            ADD_FAILURE() << format;
        }
        catch (const diag::LookupError& error)
        {
            EXPECT_EQ(*boost::get_error_info<diag::PhraseInfo>(error), "field index is out of range");
            EXPECT_EQ(*boost::get_error_info<diag::OrdinalInfo>(error), index);
            EXPECT_EQ(*boost::get_error_info<diag::SizeInfo>(error), 1u);
        }
    }
}

} // namespace orvan::rt::bits::str
