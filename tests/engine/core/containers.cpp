/*
 * Checks that a TMap is walked in the order of insertion, also after overwriting, erasing, copying
 * and moving.
 */
#include "engine/core/containers.hpp"

#include <gtest/gtest.h>

#include <string>

namespace
{

std::string Walk(const TMap<int, std::string>& map)
{
    std::string text;
    for (const auto& [key, value] : map)
        text += std::to_string(key) + value + ' ';
    return text;
}

} // namespace

TEST(Map, KeepsTheOrderOfInsertion)
{
    TMap<int, std::string> map = {{3, "c"}, {1, "a"}, {2, "b"}};
    // Overwriting keeps a key's place, while key 1, erased and added again, goes to the end.
    map[3] = "C";
    EXPECT_EQ(map.erase(1), 1);
    EXPECT_EQ(map.erase(1), 0);
    map[1] = "A";
    EXPECT_EQ(Walk(map), "3C 2b 1A ");

    TMap<int, std::string> copy = map;
    map.clear();
    EXPECT_FALSE(map.contains(2));
    EXPECT_EQ(Walk(copy), "3C 2b 1A ");
    copy.find(2)->second = "B";
    map = std::move(copy);
    EXPECT_EQ(Walk(map), "3C 2B 1A ");
}
