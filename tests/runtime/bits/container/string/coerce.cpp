/*
 * Checks the conversions between values and text in both directions. CoerceTo appends to a string
 * and Coerce returns a new value, while TryCoerce, CoerceOr and TakeNumber read without throwing
 * when the text does not fit. Coerce and TryCoerce want the whole text to be a value, whereas
 * TakeNumber removes a number from the front and leaves the rest. Tables of texts and values pin
 * down the accepted grammar and its limits.
 */
#include "runtime/bits/container/string/coerce.hpp"

#include "runtime/bits/error/error.hpp"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>
#include <limits>

namespace orvan::rt::bits::str
{

namespace
{

constexpr float kInfinity = std::numeric_limits<float>::infinity();

// Tries both ways of reading on each text, so that the one returning nothing and the one that
// throws cannot come to disagree about what is valid.
template <typename Value>
void ExpectRefused(std::initializer_list<std::string_view> texts)
{
    for (const std::string_view text : texts)
    {
        EXPECT_EQ(TryCoerce<Value>(text), std::nullopt) << '"' << text << '"';
        EXPECT_THROW(Coerce<Value>(text), diag::CastError) << '"' << text << '"';
    }
}

} // namespace

TEST(Coerce, WritesIntegersInFull)
{
    EXPECT_EQ(Coerce<std::string>(0), "0");
    // The smallest value has no positive counterpart in its type, so a writer that simply negates
    // it would overflow.
    EXPECT_EQ(Coerce<std::string>(std::numeric_limits<int>::min()), "-2147483648");
    EXPECT_EQ(Coerce<std::string>(std::numeric_limits<unsigned>::max()), "4294967295");
    EXPECT_EQ(Coerce<std::string>(std::uint16_t{65535}), "65535");
    EXPECT_EQ(Coerce<std::string>(std::numeric_limits<std::int64_t>::min()), "-9223372036854775808");
    EXPECT_EQ(Coerce<const_string>(std::numeric_limits<std::uint64_t>::max()), "18446744073709551615");
}

TEST(Coerce, WritesAddressesWithAllDigits)
{
    // A null pointer gets no special text. Addresses are filled up with zeros to 16 digits, in
    // capitals after a small x.
    EXPECT_EQ(Coerce<std::string>(static_cast<const void*>(nullptr)), "0x0000000000000000");
    EXPECT_EQ(Coerce<const_string>(reinterpret_cast<const void*>(0x1F)), "0x000000000000001F");
    EXPECT_EQ(Coerce<std::string>(reinterpret_cast<const void*>(0xFEDCBA9876543210)), "0xFEDCBA9876543210");
}

TEST(Coerce, AppendsToWhatIsThere)
{
    std::string text = "a=";
    // The result must be the target itself and not a copy, since the nested calls below append to
    // what the inner call returns.
    EXPECT_EQ(&CoerceTo(text, 5), &text);
    CoerceTo(CoerceTo(text, ", b="), true);
    CoerceTo(CoerceTo(text, const_string(", c=")), 0.5f);
    EXPECT_EQ(text, "a=5, b=true, c=0.5");
}

TEST(Coerce, WritesFloatsToNinePlaces)
{
    constexpr float kNan = std::numeric_limits<float>::quiet_NaN();
    // Values from 0.001 to below 100000 are written plainly, others with an exponent of at least
    // two digits. Trailing zeros go, but one place after the point stays. Zero loses its sign and
    // NaN keeps it. The last digits are those of the writer and not the exact expansion: the float
    // nearest to 3.14159265 is about 3.14159274, but is written as 3.141592736.
    const std::pair<float, std::string_view> cases[] = {
        {0.0f, "0.0"},
        {-0.0f, "0.0"},
        {0.5f, "0.5"},
        {1.0f, "1.0"},
        {-2.5f, "-2.5"},
        {0.1f, "0.1"},
        {0.10000001f, "0.100000008"},
        {3.14159265f, "3.141592736"},
        {12.34f, "12.34000016"},
        {7.015625f, "7.015625"},
        {99999.0f, "99999.0"},
        {100000.0f, "1.0e05"},
        {123456.0f, "1.234560016e05"},
        {1e10f, "1.0e10"},
        {0.001f, "0.001"},
        {0.0001f, "1.0e-04"},
        {0.0002f, "1.999999936e-04"},
        {1e-10f, "1.0e-10"},
        {1.10000008e-12f, "1.100000024e-12"},
        {-1e-5f, "-1.0e-05"},
        {std::numeric_limits<float>::denorm_min(), "1.401298528e-45"},
        {std::numeric_limits<float>::max(), "3.40282368e38"},
        {kInfinity, "inf"},
        {-kInfinity, "-inf"},
        {kNan, "nan"},
        {-kNan, "-nan"},
    };
    for (const auto& [value, text] : cases)
        EXPECT_EQ(Coerce<std::string>(value), text);
}

TEST(Coerce, ReadsIntegersWithinTheirRange)
{
    EXPECT_EQ(Coerce<int>("+5"), 5);
    EXPECT_EQ(Coerce<int>("-0"), 0);
    // Leading zeros do not count towards the range, however long they make the text.
    EXPECT_EQ(Coerce<int>("-00000000000007"), -7);
    EXPECT_EQ(Coerce<int>("-2147483648"), std::numeric_limits<int>::min());
    EXPECT_EQ(Coerce<unsigned>(std::string("4294967295")), 4294967295);
    EXPECT_EQ(Coerce<std::uint16_t>(const_string("65535")), 65535);
    EXPECT_EQ(Coerce<std::int64_t>("-9223372036854775808"), std::numeric_limits<std::int64_t>::min());
    EXPECT_EQ(Coerce<std::uint64_t>("0018446744073709551615"), std::numeric_limits<std::uint64_t>::max());

    // Neither spaces nor a second sign are skipped, and a number followed by anything else is
    // refused as a whole. The last two texts are one step beyond the limits of int.
    ExpectRefused<int>({"", "-", "+", "+-1", "-+1", "--1", " 5", "5 ", "5.0", "1e3", "0x10", "12x",
                        "2147483648", "-2147483649"});
    // Unsigned types take no sign at all, not even for zero or in front of a positive number.
    ExpectRefused<unsigned>({"", "+5", "-1", "-0", "4294967296"});
    ExpectRefused<std::uint16_t>({"65536"});
    // 18446744073709551616 is 2 to the power of 64 and would wrap around to 0. The last text has a
    // null pointer besides its length of zero.
    ExpectRefused<std::uint64_t>({"+1", "18446744073709551616", "100000000000000000000", std::string_view()});
}

TEST(Coerce, ReadsOnlyTheTextOfTheRange)
{
    // The characters after the range are digits as well, so reading on to the terminating NUL
    // would give 234 instead of 23.
    EXPECT_EQ(Coerce<int>(std::string_view("1234").substr(1, 2)), 23);
    EXPECT_EQ(Coerce<float>(std::string_view("1.234").substr(0, 3)), 1.2f);
    // A NUL within the range is a character like others and makes the text invalid.
    ExpectRefused<int>({std::string_view("12\0", 3)});
}

TEST(Coerce, ReadsFlags)
{
    EXPECT_TRUE(Coerce<bool>("true"));
    EXPECT_FALSE(Coerce<bool>("false"));
    ExpectRefused<bool>({"", "True", "TRUE", "1", "0", "yes", " true", "true "});
}

TEST(Coerce, ReadsFloats)
{
    // Numbers a little too large become infinite, as 9e38 does, and those a little too small
    // become zero, as 1e-46 does. Further out, as with 1e39 and 1e-75, they are refused below. The
    // text written for the largest float, 3.40282368e38, therefore reads back as infinity.
    const std::pair<std::string, float> cases[] = {
        {"1.0", 1.0f},
        {"1.5", 1.5f},
        {".5", 0.5f},
        {"5.", 5.0f},
        {"+5", 5.0f},
        {"-0.25", -0.25f},
        {"1e3", 1000.0f},
        {"1E+3", 1000.0f},
        {"5.e1", 50.0f},
        {"2.5e-3", 0.0025f},
        {"12.5e-1", 1.25f},
        {"16777216000", 16777216000.0f},
        {"0.50000000000000000000", 0.5f},
        {"1e38", 1e38f},
        {"9e38", kInfinity},
        {"3.40282368e38", kInfinity},
        {"-inf", -kInfinity},
        {"INF", kInfinity},
        {"-Infinity", -kInfinity},
        {"1e-46", 0.0f},
        // Zeros have no weight, however many there are.
        {"000000000000005", 5.0f},
        {"0." + std::string(100, '0') + "1", 0.0f},
    };
    for (const auto& [text, value] : cases)
        EXPECT_EQ(TryCoerce<float>(text), value) << text;

    // Comparing cannot tell -0 from 0, and NaN differs even from itself, so these cases need
    // checks of their own.
    EXPECT_TRUE(std::signbit(Coerce<float>("-0")));
    for (const std::string_view text : {"nan", "NaN", "nan(1)", "nan()"})
        EXPECT_TRUE(std::isnan(Coerce<float>(text))) << text;
    EXPECT_TRUE(std::signbit(Coerce<float>("-nan")));

    // The last texts go for the exponent: 1.5e-2147483648 is 15 with an exponent one lower still,
    // which no longer fits an int.
    ExpectRefused<float>({"",
                          "-",
                          ".",
                          "-.",
                          "e5",
                          ".e5",
                          "1e",
                          "1e+",
                          "1e+-1",
                          "1.5f",
                          "1,5",
                          " 1",
                          "1 ",
                          "+-1",
                          "1..2",
                          "0x1p3",
                          "1e39",
                          "1e-75",
                          "nanx",
                          "nan(",
                          "nan(1",
                          "nan()x",
                          "na",
                          "infin",
                          "infinityx",
                          "1e99999999999",
                          "1.5e-2147483648",
                          "12345678901e2147483647"});
}

TEST(Coerce, TakesNumbersOffTheFrontOfAText)
{
    // The longest beginning that forms a number is taken, so an exponent without digits stays
    // behind: "3e+x" gives 3 and leaves "e+x". When there is no number, or it is out of range like
    // 1e39, nothing is removed.
    const struct
    {
        std::string_view text;
        std::optional<float> number;
        std::string_view rest;
    } floats[] = {
        {"1.5 2", 1.5f, " 2"},
        {"1.5.5", 1.5f, ".5"},
        {"-2e1e1", -20.0f, "e1"},
        {"3e", 3.0f, "e"},
        {"3e+x", 3.0f, "e+x"},
        {"5.e", 5.0f, "e"},
        {"infinit", kInfinity, "init"},
        {"-infinityx", -kInfinity, "x"},
        {"+nan(\n)", {}, "+nan(\n)"},
        {" 1", {}, " 1"},
        {"-x", {}, "-x"},
        {".e1", {}, ".e1"},
        {"1e39 ", {}, "1e39 "},
    };

    for (const auto& [text, number, expectedRest] : floats)
    {
        std::string_view rest = text;
        EXPECT_EQ(TakeNumber<float>(rest), number) << text;
        EXPECT_EQ(rest, expectedRest) << text;
    }

    std::string_view integers = "+12/-3/99999999999";
    EXPECT_EQ(TakeNumber<int>(integers), 12);
    integers.remove_prefix(1);
    // Refusing the sign must leave the text untouched, because the next line reads the same -3 as
    // an int.
    EXPECT_EQ(TakeNumber<unsigned>(integers), std::nullopt);
    EXPECT_EQ(TakeNumber<int>(integers), -3);
    integers.remove_prefix(1);
    // A number that overflows is not cut down to the digits that would fit; it stays in the text
    // completely.
    EXPECT_EQ(TakeNumber<int>(integers), std::nullopt);
    EXPECT_EQ(integers, "99999999999");
}

TEST(Coerce, FallsBackWithoutAnError)
{
    EXPECT_EQ(CoerceOr<float>("2.5", 7), 2.5f);
    EXPECT_EQ(CoerceOr<float>("abc", 7), 7.0f);
    // The trailing space makes the whole text invalid, so the 12 in front of it is not used.
    EXPECT_EQ(CoerceOr<int>("12 ", -1), -1);
    EXPECT_FALSE(CoerceOr("false", true));
    EXPECT_TRUE(CoerceOr("", true));
}

TEST(Coerce, SaysWhichConversionFailed)
{
    try
    {
        Coerce<int>("12x");
        // Reports the missing exception and leaves the test, as there would be no error to look
        // into.
        FAIL();
    }
    catch (const diag::CastError& error)
    {
        EXPECT_EQ(*boost::get_error_info<diag::PhraseInfo>(error), "coercion failed");
        EXPECT_EQ(*boost::get_error_info<diag::ApiInfo>(error), "Boost.Coerce");
        // The source is recorded as a string view although a literal was passed.
        EXPECT_EQ(*boost::get_error_info<diag::SourceInfo>(error), diag::TypeName(typeid(std::string_view)));
        EXPECT_EQ(*boost::get_error_info<diag::TargetInfo>(error), "int");
        EXPECT_STREQ(*boost::get_error_info<boost::throw_file>(error),
                     "runtime/bits/container/string/coerce.cpp");
    }
}

} // namespace orvan::rt::bits::str
