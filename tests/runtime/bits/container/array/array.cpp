/*
 * Checks that resizing an array either completes or leaves it as it was, and that checked access
 * refuses positions past the end. Failures are provoked by sizes that overflow and by elements
 * whose copying throws after a set number of copies.
 */
#include "runtime/bits/container/array/array.hpp"

#include "runtime/bits/error/error.hpp"

#include <gtest/gtest.h>

#include <string>

namespace orvan::rt::bits
{

TEST(Array, ReplacesItsContentsOnlyWhenTheNewOnesAreComplete)
{
    Array<int> numbers{1, 2, 3};
    // The fill value is an element of the array itself, so it has to stay readable while the
    // contents move to larger storage.
    numbers.Resize(5, numbers[2]);
    EXPECT_EQ(numbers, (Array<int>{1, 2, 3, 3, 3}));
    numbers.Resize(2);
    EXPECT_EQ(numbers, (Array<int>{1, 2}));
    // The sizes in bytes wrap around to 8 and to 0.
    for (const std::size_t count : {(std::size_t{1} << 62) + 2, std::size_t{1} << 62, SIZE_MAX})
        EXPECT_THROW(numbers.Resize(count), std::bad_alloc);
    EXPECT_EQ(numbers, (Array<int>{1, 2}));
    numbers.Resize(0);
    EXPECT_EQ(numbers.data(), nullptr);
}

TEST(Array, DestroysWhatItHadBuiltWhenAnElementFails)
{
    struct Element
    {
        std::string text = "long enough to own storage that a leak would show";
        int* copiesLeft;

        explicit Element(int* copies) : copiesLeft(copies) {}

        // Declaring this leaves the type without a move constructor, so moving elements to new
        // storage counts as copying too.
        Element(const Element& other) : text(other.text), copiesLeft(other.copiesLeft)
        {
            if ((*copiesLeft)-- == 0)
                throw std::runtime_error("");
        }
    };

    // Exactly enough for building the three elements; a fourth copy would throw.
    int copiesLeft = 3;
    Array<Element> elements(3, Element(&copiesLeft));
    // Growing to six takes three copies of old elements and three of the fill value. With 1 the
    // second copy throws, with 4 the fifth, so both halves of the work get interrupted.
    for (const int copies : {1, 4})
    {
        copiesLeft = copies;
        EXPECT_THROW(elements.Resize(6, elements[0]), std::runtime_error);
        EXPECT_EQ(elements.size(), 3u);
    }
}

TEST(Array, ChecksPositionsOnRequest)
{
    const Array<int> numbers{1, 2};
    EXPECT_EQ(numbers.at(1), 2);
    EXPECT_THROW(numbers.at(2), diag::LookupError);
    EXPECT_THROW(Array<int>().at(0), diag::LookupError);
}

} // namespace orvan::rt::bits
