/*
 * Checks operations that reshape a whole tree: hoisting the children of tagged nodes, grouping
 * children by a named payload, numbering untagged children and copying what a filter tree names.
 * Most expectations are small trees in text form, with the ambiguous and clashing tags that each
 * operation refuses or passes over.
 */
#include "runtime/bits/container/ttree/rewrite.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

namespace orvan::rt::bits::ttree
{

TEST(Rewrite, FlattenHoistsTheChildrenOfEveryNodeWithTheTag)
{
    EXPECT_EQ(FlattenTree(Tree("a{K{x, y}}, K{z}"), "K"), Tree("a{x, y}, z"));
    // Both nested K nodes go, along with the payload 9, and the hoisted x=2 replaces the earlier
    // x=1.
    EXPECT_EQ(FlattenTree(Tree("x=1, K=9{K{x=2}}"), "K"), Tree("x=2"));
    EXPECT_EQ(FlattenTree(Tree("x=1{y}, x"), "K"), Tree("x=1{y}, x"));
    EXPECT_THROW(FlattenTree(Tree("x, x, K{x}"), "K"), CombinationError);

    // The tag may belong to a node that goes on the way.
    TagTree tree = Tree("a{'a tag with storage of its own'{x}}, 'a tag with storage of its own'{y}");
    // The tag refers into the tree that is being consumed, so it has to stay readable after its
    // node is gone.
    const const_string& tag = tree.FindNth(0)->tree.FindNth(0)->tag;
    EXPECT_EQ(FlattenTree(std::move(tree), tag), Tree("a{x}, y"));
}

TEST(Rewrite, TransposeGroupsChildrenByTheirNames)
{
    EXPECT_EQ(TransposeTree(Tree("a=1{Name=X, p}, b{Name=Y, q}, c{r}, d{Name=X}"), "Name"),
              Tree("X{a=1{p}}, Y{b{q}}, c{r}, X{d}"));
    // Two names are ambiguous, so a isn't grouped, but both of them are still removed.
    EXPECT_EQ(TransposeTree(Tree("a{Name=X, Name=Y, p}"), "Name"), Tree("a{p}"));
}

TEST(Rewrite, IndicesStandInForMissingTags)
{
    TagTree tree = Tree("''{x}, a, ''");
    tree.payload = Array<char>(std::string_view("kept"));
    // The number is the position among all children, so the second untagged one becomes 2 and not
    // 1.
    IndexUntaggedChildren(tree);
    EXPECT_EQ(ToText(tree), "=kept{0{x}, a, 2}");

    // The untagged child at position 1 would get a tag that is already taken.
    tree = Tree("1{x}, ''{y}");
    EXPECT_THROW(IndexUntaggedChildren(tree), NavigationError);
    EXPECT_EQ(tree, Tree("1{x}, ''{y}"));
}

TEST(Rewrite, FiltersNameThePartsToCopy)
{
    const TagTree source = Tree("s=1{v=2{p=3{q}, n=4}, t}, d, d");
    TagTree copy = Tree("s=0{v{p=old{gone}, kept}}");
    // A leaf of the filter copies the whole node, so p=3{q} replaces old{gone}. Nodes on the way
    // keep their own payload, and the doubled d in the source is passed over.
    CopyFiltered(copy, Tree("d, s{missing, t, v{p}}"), source);
    EXPECT_EQ(copy, Tree("s=0{v{p=3{q}, kept}, t}"));

    // What comes before an ambiguous tag is there already.
    TagTree ambiguous = Tree("v, v");
    EXPECT_THROW(CopyFiltered(ambiguous, Tree("t, v"), Tree("t=1, v")), NavigationError);
    EXPECT_EQ(ambiguous, Tree("v, v, t=1"));
}

TEST(Rewrite, DepthDoesNotMatter)
{
    TagTree deep;
    TagTree* node = &deep;
    for (int level = 0; level < 300'000; ++level)
        node = &node->Append("a").tree;
    const TagTree expected = deep;
    EXPECT_TRUE(FlattenTree(deep, "K") == expected);
    EXPECT_TRUE(TransposeTree(deep, "K") == expected);
    CopyFiltered(deep, expected, expected);
    EXPECT_TRUE(deep == expected);
}

} // namespace orvan::rt::bits::ttree
