/*
 * Checks a string type that refers to its text in one of three ways: as a view of characters
 * elsewhere, in place within the object, or in storage shared between copies. The tests tell these
 * apart by the address of the characters and by OwnsText. Comparison, hashing, order and output
 * must not depend on which way is used, and shared storage must last until its last copy is gone,
 * also across threads.
 */
#include "runtime/bits/container/string/const_string.hpp"

#include <boost/container_hash/hash.hpp>
#include <gtest/gtest.h>

#include <iomanip>
#include <sstream>
#include <stdexcept>
#include <thread>

namespace orvan
{

namespace
{

// Text is in place when its characters lie among the bytes of the object itself.
bool HoldsTextInPlace(const const_string& text)
{
    const char* const object = reinterpret_cast<const char*>(&text);
    return text.data() >= object && text.data() < object + sizeof(text);
}

} // namespace

TEST(ConstString, CopiesNeverCopyALongText)
{
    static constexpr char kLiteral[] = "tag";
    const const_string view = kLiteral;
    const const_string viewCopy = view;
    EXPECT_EQ(viewCopy.data(), kLiteral);
    EXPECT_FALSE(viewCopy.OwnsText());

    // Seven characters still fit into the object, so a copy has its own. With the eight below, the
    // copy points to the same characters as the original.
    const const_string inplace = const_string::Copy("seven c");
    const const_string inplaceCopy = inplace;
    EXPECT_TRUE(HoldsTextInPlace(inplace));
    EXPECT_TRUE(HoldsTextInPlace(inplaceCopy));
    EXPECT_EQ(inplaceCopy, "seven c");

    const const_string shared = const_string::Copy("eight ch");
    const const_string sharedCopy = shared;
    EXPECT_FALSE(HoldsTextInPlace(shared));
    EXPECT_EQ(sharedCopy.data(), shared.data());
    EXPECT_TRUE(sharedCopy.OwnsText());
}

TEST(ConstString, SharedTextLivesAsLongAsItsLastCopy)
{
    const_string first = const_string::Copy("a text too long to be held in place");
    const_string second = first;
    const_string third;
    third = second;
    first.clear();
    // Clearing again must not give up a second share, or the text would vanish under the other
    // two.
    first.clear();
    EXPECT_TRUE(first.empty());

    // Assigning a string to itself must not release the text before taking it again. Once second
    // gets another text, third is the last owner.
    const const_string& self = third;
    third = self;
    second = const_string::Copy("another text");
    EXPECT_EQ(third, "a text too long to be held in place");

    const const_string taken = std::move(third);
    EXPECT_EQ(taken, "a text too long to be held in place");
}

TEST(ConstString, CopiesComeAndGoOnDifferentThreads)
{
    const_string text = const_string::Copy("a text that two threads share");
    // Each thread gets its own copy of the closure, and with it a share of the text. Shares are
    // then taken and dropped on three threads at once, so the count has to be atomic. Nothing is
    // compared: the test fails by crashing or through a sanitizer.
    const auto copyOften = [text]
    {
        for (int i = 0; i < 10'000; ++i)
            const_string(text).clear();
    };
    std::thread first(copyOften);
    std::thread second(copyOften);
    text.clear();
    first.join();
    second.join();
}

TEST(ConstString, EndsWithNulOnDemand)
{
    for (const std::size_t size : {3, 12})
    {
        // The view stops in the middle of a literal, so no NUL follows it and c_str has to provide
        // a terminated text. Asking again must give the same pointer. Sizes 3 and 12 lie on either
        // side of what fits in place.
        const_string text = const_string::View("a path.and its rest", size);
        const std::string expected(text);
        const char* const terminated = text.c_str();
        EXPECT_EQ(terminated, expected);
        EXPECT_EQ(text.c_str(), terminated);
    }

    const_string literal = "ended";
    const char* const characters = literal.data();
    // A literal already ends with NUL, so its own characters are returned.
    EXPECT_EQ(literal.c_str(), characters);
}

TEST(ConstString, IsItsCharactersWhereverTheyAre)
{
    const const_string view = "abcdefgh";
    const const_string shared = const_string::Copy("abcdefgh");
    EXPECT_EQ(view, shared);
    // Equal strings need equal hashes, or a hash table would miss a key held in another way.
    EXPECT_EQ(std::hash<const_string>()(view), std::hash<const_string>()(shared));
    EXPECT_EQ(view, std::string("abcdefgh"));

    for (const_string empty : {const_string(), const_string(""), const_string::Copy("")})
    {
        EXPECT_EQ(empty, const_string());
        EXPECT_EQ(empty.size(), 0u);
        EXPECT_EQ(boost::hash<const_string>()(empty), 0u);
        EXPECT_STREQ(empty.c_str(), "");
    }
}

TEST(ConstString, HashesAsStoredDocumentsDo)
{
    // Fixed values, so that a change of the hash function shows up here. The second text has bytes
    // above 0x7F, whose hash could depend on whether char is signed.
    EXPECT_EQ(boost::hash<const_string>()("Material"), 0xe74f99bcaeede841);
    EXPECT_EQ(boost::hash<const_string>()("Stoff f\xC3\xBCr"), 0xaf8c527dd92e5b2e);
}

TEST(ConstString, OrdersByUnsignedBytesThenLength)
{
    // The literal "a\0b" counts with all three characters and sorts before "ab", as 0 is less than
    // b. The byte 0x80 comes last, but would be first if compared as a signed char.
    const const_string ordered[] = {"", "a", "a\0b", "ab", "abc", "abd", "b", "\x80"};
    for (std::size_t i = 0; i < std::size(ordered); ++i)
    {
        for (std::size_t j = 0; j < std::size(ordered); ++j)
        {
            EXPECT_EQ(ordered[i] < ordered[j], i < j) << i << ' ' << j;
            EXPECT_EQ(ordered[i] == ordered[j], i == j) << i << ' ' << j;
        }
    }
    EXPECT_NE(const_string("a\0b"), "a");
}

TEST(ConstString, StreamsAsOneFormattedText)
{
    std::ostringstream stream;
    stream << std::setfill('.') << std::setw(6) << const_string("a\0b") << std::left << std::setw(5)
           << const_string("cd") << const_string("e");
    // The width covers the whole text, embedded NUL included: three dots and three characters,
    // then two characters and three dots. It applies once, so the e is not padded. That makes 6 +
    // 5 + 1 = 12.
    EXPECT_EQ(stream.str(), std::string("...a\0bcd...e", 12));
}

TEST(ConstString, RefusesALengthItCannotHold)
{
    const char* const text = "text";
    // The limit is 2 to the power of 62, less one. The text has only four characters, so making a
    // view must not read any of them.
    EXPECT_EQ(const_string::View(text, const_string::kMaxSize).size(), 4611686018427387903u);
    EXPECT_THROW(const_string::View(text, const_string::kMaxSize + 1), std::length_error);
    EXPECT_THROW(const_string::Build(const_string::kMaxSize + 1, [](char*) {}), std::length_error);
}

} // namespace orvan
