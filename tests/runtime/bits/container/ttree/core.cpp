/*
 * Puts the tree container through lookup by tag, access by position, insertion, erasure, copy,
 * move, printing and end-of-life flags. Two helpers turn the children into plain string vectors,
 * one in child order and the other in the order in which the tag lookup yields them, so that a
 * tree can be compared with a simple list. Several tests take a reference, an address or a flag
 * before a change and look at it afterwards, so the order of their statements is part of what they
 * check.
 */
#include "runtime/bits/container/ttree/core.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "tests/support/tree.hpp"

#include <gmock/gmock.h>

#include <random>

namespace orvan::rt::bits::ttree
{

namespace
{

std::vector<std::string> TagsOf(const TagTree& tree)
{
    std::vector<std::string> tags;
    for (const auto& child : tree)
        tags.emplace_back(child.tag);
    return tags;
}

// Starts at FindFirst and follows NextWithSameTag until it gives null, so the result has the order
// of the lookup and not that of the positions. A tag that no child carries gives an empty vector.
std::vector<std::string> PayloadsWithTag(TagTree& tree, std::string_view tag)
{
    std::vector<std::string> payloads;
    for (auto* child = tree.FindFirst(tag); child; child = tree.NextWithSameTag(*child))
        payloads.emplace_back(child->tree.payload.begin(), child->tree.payload.end());
    return payloads;
}

} // namespace

TEST(TagTree, FindsChildrenByTagNewestFirstWhereverTheyStand)
{
    TagTree tree;
    tree.Append("x", TagTree(Array<char>(std::string_view("1"))));
    // "2" goes in front of "1", then "3" goes between them. By position that reads 2, 3, 1, while
    // newest first reads 3, 2, 1, so the two orders can't be mistaken for each other.
    tree.Emplace(0, "x", TagTree(Array<char>(std::string_view("2"))));
    tree.Emplace(1, "x", TagTree(Array<char>(std::string_view("3"))));
    EXPECT_EQ(ToText(tree), "x=2, x=3, x=1");
    EXPECT_THAT(PayloadsWithTag(tree, "x"), testing::ElementsAre("3", "2", "1"));
    // Null has two reasons here: three children carry "x", and none carries "X".
    EXPECT_EQ(tree.FindUnique("x"), nullptr);
    EXPECT_EQ(tree.FindUnique("X"), nullptr);

    // More children than fit one chain, and a copy, keep that order.
    for (int index = 0; index < 100; ++index)
    {
        tree.Append(std::to_string(index));
        ASSERT_THAT(PayloadsWithTag(tree, "x"), testing::ElementsAre("3", "2", "1")) << index;
    }
    // A copy that merely appended the children by position would make "1" the newest of them and
    // answer 1, 3, 2.
    TagTree copy(tree);
    EXPECT_THAT(PayloadsWithTag(copy, "x"), testing::ElementsAre("3", "2", "1"));
    EXPECT_EQ(copy, tree);
}

TEST(TagTree, AgreesWithAPlainListThroughRandomChanges)
{
    // The fixed seed makes each run go through the same changes, so a failure can be repeated.
    std::mt19937 random(1);
    TagTree tree;
    std::vector<std::string> expected;
    for (int change = 0; change < 5000; ++change)
    {
        // The range includes the end of the list, which is a place to insert but has no child to
        // erase. That case, and with it the empty list, is therefore sent to the insertion below.
        const std::size_t position = random() % (expected.size() + 1);
        // About three changes in five insert, so the tree gains some 1000 children in all. With
        // 400 possible tags, many of them come to be shared.
        if (random() % 5 < 3 || position == expected.size())
        {
            const std::string tag = "a long enough tag " + std::to_string(random() % 400);
            tree.Emplace(position, tag);
            expected.insert(expected.begin() + position, tag);
        }
        else
        {
            tree.Erase(*tree.FindNth(position));
            expected.erase(expected.begin() + position);
        }
    }
    ASSERT_EQ(TagsOf(tree), expected);
    for (const std::string& tag : expected)
    {
        const auto count = std::count(expected.begin(), expected.end(), tag);
        ASSERT_EQ(std::ssize(PayloadsWithTag(tree, tag)), count);
        ASSERT_EQ(tree.FindUnique(tag) != nullptr, count == 1);
    }
}

TEST(TagTree, ChildrenStayWhereTheyAre)
{
    TagTree tree = Tree("a, b{c}");
    // Taken before a thousand insertions in front, the erasure of a sibling and a move of the
    // whole tree. The same address is expected after all of them.
    const TagTree& inner = tree.FindUnique("b")->tree.FindUnique("c")->tree;
    for (int index = 0; index < 1000; ++index)
        tree.Emplace(0, "x");
    tree.Erase(*tree.FindUnique("a"));
    const TagTree moved = std::move(tree);
    EXPECT_EQ(&moved.FindUnique("b")->tree.FindUnique("c")->tree, &inner);
    EXPECT_EQ(tree.Size(), 0u);
}

TEST(TagTree, PositionsOutsideAreRefused)
{
    TagTree tree;
    try
    {
        tree.at(0);
        FAIL();
    }
    catch (const LookupError& error)
    {
        EXPECT_EQ(*boost::get_error_info<diag::PhraseInfo>(error), "unable to index empty tree");
    }
    // The tree has no children again, but the refusal expected now is the one that carries the
    // ordinal and the size.
    tree.Erase(tree.Append("a"));
    try
    {
        tree.at(5);
        FAIL();
    }
    catch (const diag::LookupError& error)
    {
        EXPECT_EQ(*boost::get_error_info<diag::PhraseInfo>(error), "index is out of range");
        EXPECT_EQ(*boost::get_error_info<diag::OrdinalInfo>(error), 5);
        EXPECT_EQ(*boost::get_error_info<diag::SizeInfo>(error), 0u);
    }
    tree = Tree("a, b, c");
    EXPECT_EQ(tree.FindNth(-1)->tag, "c");
    EXPECT_EQ(tree.FindNth(-3)->tag, "a");
    // Three children allow the ordinals -3 to 2. The values 3 and -4 are the nearest ones outside,
    // and the two extremes would expose arithmetic that overflows when it is combined with the
    // size.
    for (const std::int64_t ordinal : {std::int64_t{3}, std::int64_t{-4}, INT64_MIN, INT64_MAX})
        EXPECT_EQ(tree.FindNth(ordinal), nullptr) << ordinal;
}

TEST(TagTree, WorksAtAnyDepthAndWidth)
{
    constexpr std::size_t kCount = 1'000'000;
    TagTree deep;
    TagTree* node = &deep;
    // Each new child becomes the parent of the next, which gives one chain of a million levels.
    // Copying, comparing or destroying it with one call per level could exhaust the stack.
    for (std::size_t level = 0; level < kCount; ++level)
        node = &node->Append("a").tree;
    TagTree deepCopy(deep);
    EXPECT_TRUE(deepCopy == deep);
    // The only difference is at the very bottom, so the comparison has to get there to see it.
    node->Append("b");
    EXPECT_FALSE(deepCopy == deep);

    TagTree wide;
    for (std::size_t index = 0; index < kCount; ++index)
        wide.Append(std::to_string(index));
    const TagTree wideCopy(wide);
    EXPECT_TRUE(wideCopy == wide);
    // Each tag spells its own position, so the expected number can be read off the tag.
    EXPECT_EQ(wideCopy.PositionOf(*wideCopy.FindUnique("765432")), 765432u);
}

TEST(TagTree, IsShownAsText)
{
    for (const char* text : {"", "a", "a=1{b=3, ''=4{c}}, 'x y'='1, 2', ''"})
        EXPECT_EQ(ToText(Tree(text)), text);
    TagTree mesh = Tree("positions, details");
    mesh.payload = Array<char>(std::string_view("Shirt"));
    // The length has to be given, because a view made from the bare literal would end at its first
    // null character and be empty.
    mesh.FindNth(0)->tree.payload = Array<char>(std::string_view("\0\0\x80?", 4));
    EXPECT_THAT(ToText(mesh), testing::MatchesRegex("=Shirt\\{positions=<4 bytes #[0-9]+>, details\\}"));
    EXPECT_EQ(testing::PrintToString(mesh), "{" + ToText(mesh) + "}");
    EXPECT_EQ(testing::PrintToString(TagTree()), "{}");
}

TEST(TagTree, SharesTheCharactersOfOwnedTags)
{
    TagTree tree;
    std::string buffer = "a tag that is not stored in place";
    const const_string owned = const_string::Copy(buffer);
    // The same data pointer shows that the characters of an owned string aren't copied.
    EXPECT_EQ(tree.Append(owned).tag.data(), owned.data());
    const auto& viewed = tree.Append(const_string::View(buffer));
    // The viewed tag has to keep its text when the buffer changes, so the tree can't go on
    // pointing into the buffer.
    buffer[0] = 'x';
    EXPECT_EQ(viewed.tag, owned);
}

TEST(TagTree, TellsWhoWatchesOfAnEnd)
{
    TagTree tree = Tree("a{b, c}, d");
    TagTree& a = tree.FindUnique("a")->tree;
    const auto aIsGone = TagTree::WatchEnd(a);
    const auto bIsGone = TagTree::WatchEnd(a.FindUnique("b")->tree);
    const auto cIsGone = TagTree::WatchEnd(a.FindUnique("c")->tree);
    EXPECT_EQ(TagTree::WatchEnd(a), aIsGone);

    // The move carries the watched nodes along without ending them, and the reference to a stays
    // usable. The emptied tree then gets an unrelated child of the same name, which must not
    // affect them.
    TagTree moved = std::move(tree);
    tree.Append("a");
    a.Erase(*a.FindUnique("b"));
    EXPECT_TRUE(*bIsGone);
    EXPECT_FALSE(*aIsGone || *cIsGone);
    // Assigning to a replaces its content, which ends its child c, but a itself stays in its
    // parent. It ends only when the parent's content is replaced below.
    a = TagTree();
    EXPECT_TRUE(*cIsGone);
    EXPECT_FALSE(*aIsGone);
    moved = TagTree();
    EXPECT_TRUE(*aIsGone);
}

} // namespace orvan::rt::bits::ttree
