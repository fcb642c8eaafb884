/*
 * Checks how nodes are found, created, merged and erased through paths, which are joined from
 * tags, positions and query texts. Helpers turn a refusal into one line of text and a missing node
 * into "-", so most expectations are plain strings. Tests that change a tree compare it as a whole
 * afterwards, which also shows changes in places that should have been left alone. The later tests
 * let source, destination and path share storage, where a wrong order of copying and replacing
 * would read what is already gone.
 */
#include "runtime/bits/container/ttree/navigation.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

namespace orvan::rt::bits::ttree
{

namespace
{

/// "phrase | query | ordinal | position" of the error that an action raises, or "none".
template <typename Action>
std::string ErrorOf(Action action)
{
    // Only an AccessError becomes text. Any other exception passes through to the test.
    try
    {
        action();
        return "none";
    }
    catch (const AccessError& error)
    {
        std::string text(*boost::get_error_info<diag::PhraseInfo>(error));
        // A detail is added only when the error carries it. The signs keep the two numbers apart:
        // "p.q[007] | #7 | @4" has the ordinal 7 and the position 4.
        if (const auto* query = boost::get_error_info<QueryInfo>(error))
            text.append(" | ").append(*query);
        if (const auto* ordinal = boost::get_error_info<diag::OrdinalInfo>(error))
            text += " | #" + std::to_string(*ordinal);
        if (const auto* position = boost::get_error_info<diag::PositionInfo>(error))
            text += " | @" + std::to_string(*position);
        return text;
    }
}

/// The payload of the node at a path, or "-" for none.
std::string At(const TagTree& tree, const Path& path)
{
    const TagTree* const node = Find(tree, path);
    // A node without payload gives an empty string, which differs from the "-" of a missing node.
    return node ? std::string(node->payload.begin(), node->payload.end()) : "-";
}

} // namespace

TEST(Navigation, StaticPathsSelectOneChildAtEachLevel)
{
    const TagTree tree = Tree("a{b=1, c{d=2}, b=3}, ''{''=4}, 'x.y'=5");
    const std::string runtimeTag = "c";
    EXPECT_EQ(At(tree, Tag("a") / runtimeTag / "d"), "2");
    // Grouping on the right makes no difference to the path.
    EXPECT_EQ(At(tree, Tag("a") / (Tag("c") / "d")), "2");
    // The children of a are b=1, c and b=3, so position 1 is c and -1 is the second b, which its
    // tag alone can't select.
    EXPECT_EQ(At(tree, Tag("a") / Nth(1) / "d"), "2");
    EXPECT_EQ(At(tree, Tag("a") / Nth(-1)), "3");
    EXPECT_EQ(At(tree, Tag("a") / "b"), "-") << "two children carry the tag";
    EXPECT_EQ(At(tree, Dotted("a.c.d")), "2");
    // One dot separates two empty tags, which lead to the inner node of ''{''=4}.
    EXPECT_EQ(At(tree, Dotted(".")), "4");
    EXPECT_EQ(At(tree, "x.y"), "5") << "a plain text is one tag";

    // The walk already ends at the ambiguous b, but the error names the whole path, with a
    // position written as *[-2].
    EXPECT_EQ(ErrorOf([&] { Resolve(tree, Tag("a") / "b" / Nth(-2) / "e"); }),
              "path resolution failed | a.b.*[-2].e");
    // The addresses are compared, as the fallback is the shared empty tree and not a fresh one.
    EXPECT_EQ(&FindOr(tree, "nothing"), &EmptyTree());
}

TEST(Navigation, QueriesSelectByTagAndPosition)
{
    TagTree tree = Tree("x=2, x=3, y{z=4}, '**'=5");
    // The newest x stands first, so positions and age disagree. The query x[-1] must give 3, the
    // last by position.
    tree.Emplace(0, "x", TagTree(Array<char>(std::string_view("1"))));

    // The tree has five children, so *[4] and *[-5] are the outermost positions that exist. A bare
    // x is ambiguous, while x[*] takes the first match. In "missing.b[" the first tag already
    // finds nothing, so the open bracket after it raises no error.
    const struct
    {
        const char* query;
        const char* expected;
    } cases[] = {
        {"x", "-"},
        {"x[0]", "1"},
        {"x[-1]", "3"},
        {"x[*]", "1"},
        {"x[+0]", "1"},
        {"x[-01]", "3"},
        {"*", "-"},
        {"*[*]", "1"},
        {"*[2]", "3"},
        {"*[-1]", "5"},
        {"*[-5]", "1"},
        {"*[-6]", "-"},
        {"*[5]", "-"},
        {"y.z", "4"},
        {"y.*", "4"},
        {"**", "5"},
        {"y..z", "-"},
        {"", "-"},
        {"missing.b[", "-"},
        {"x]", "-"},
        {"y.z.*[0]", "-"},
        {"*[9223372036854775807]", "-"},
        {"*[-9223372036854775808]", "-"},
    };

    for (const auto& [query, expected] : cases)
        EXPECT_EQ(At(tree, Query(query)), expected) << query;
}

TEST(Navigation, ManyChildrenWithOneTagAreErasedOneByOne)
{
    // Would take minutes if each one looked at all others.
    constexpr int kCount = 300'000;
    // These erase the first match of a tag, its last match and the first child of all, which are
    // different ways to reach a child.
    for (const char* query : {"a[0]", "a[-1]", "*[0]"})
    {
        TagTree tree;
        tree.Append("b");
        for (int index = 0; index < kCount; ++index)
            tree.Append("a");
        // With *[0] the leading b would go first, so it is taken out beforehand and just one tag
        // is left. With the other two queries b is the child that remains at the end.
        if (query[0] == '*')
            tree.Erase(*tree.FindUnique("b"));
        while (tree.Size() > 1)
            Erase(tree, Query(query));
        EXPECT_EQ(tree.Size(), 1u);
    }
}

TEST(Navigation, MalformedQueriesTellWhere)
{
    // The tags before each mistake have to exist here, since a lookup that fails earlier never
    // gets to the mistake.
    TagTree tree = Tree("a{b}, p{q}");

    // Positions count from the start of the query. In p.q[007] the index starts at 4, and in
    // p.q[1]z the stray z is at 6. The index 9223372036854775808 is one more than a signed 64-bit
    // number can hold.
    const struct
    {
        const char* query;
        const char* expected;
    } cases[] = {
        {"a[0", "closing bracket expected | a[0 | @2"},
        {"p.q[1]z", "closing bracket expected | p.q[1]z | @6"},
        {"a[1.5]", "closing bracket expected | a[1.5] | @2"},
        {"a[]", "ill-formed index | a[] | @2"},
        {"a[ 1]", "ill-formed index | a[ 1] | @2"},
        {"a[+-1]", "ill-formed index | a[+-1] | @2"},
        {"a[-]", "ill-formed index | a[-] | @2"},
        {"a[0][1]", "ill-formed index | a[0][1] | @2"},
        {"a[9223372036854775808]", "ill-formed index | a[9223372036854775808] | @2"},
        {"p.q[007]", "arbitrary indices on tag ranges are not supported | p.q[007] | #7 | @4"},
    };

    for (const auto& [query, expected] : cases)
    {
        EXPECT_EQ(ErrorOf([&] { Find(tree, Query(query)); }), expected);
        // All cases share one tree, so a refused merge that changed it would show in the
        // comparison at the end.
        EXPECT_EQ(ErrorOf([&] { Merge(tree, Query(query)); }), expected);
    }
    // The asterisk at 2 is refused before the missing bracket is noticed.
    EXPECT_EQ(ErrorOf([&] { Merge(tree, Query("a.*["), ExtendEmptySource()); }),
              "asterisk shold not be used for merge | a.*[ | @2");
    EXPECT_THROW(Find(tree, Query("a[")), diag::ArgumentError);
    Merge(tree, Tag("a") / Query("*") / "c", ExtendEmptySource());
    EXPECT_EQ(tree, Tree("a{b{c}}, p{q}")) << "an asterisk on the way is fine";
}

TEST(Navigation, MergeGetsOrCreates)
{
    TagTree tree;
    TagTree& created = Merge(tree, Tag("a") / "b" / "c");
    // Without a source, a path that exists already gives back its node and adds nothing.
    EXPECT_EQ(&Merge(tree, Tag("a") / "b" / "c"), &created);
    Merge(tree, Tag("a") / LastTag(""));
    Merge(tree, Tag("a") / LastTag(""));
    Merge(tree, Tag("a") / LastTag(""), ExtendEmptySource());
    // This puts an empty b in front of b{c}, which makes the tag ambiguous for the refusals below.
    Merge(tree, Query("a.b[0]"), ExtendEmptySource());
    EXPECT_EQ(tree, Tree("a{b, b{c}, '', ''}"));

    EXPECT_EQ(ErrorOf([&] { Merge(tree, Tag("a") / "b" / "d"); }), "fail to merge path | a.b.d");
    EXPECT_EQ(ErrorOf([&] { Merge(tree, "a", ExtendEmptySource()); }), "fail to merge path | a");
    // A position can't name a child that is to be created, but "new" has been added by then.
    EXPECT_EQ(ErrorOf([&] { Merge(tree, Tag("new") / Nth(0)); }), "fail to merge path | new.*[0]");
    EXPECT_EQ(tree, Tree("a{b, b{c}, '', ''}, new")) << "created levels stay";
    // The last b is the one with the child c, so the empty one stays.
    Erase(tree, Query("a.b[-1]"));
    EXPECT_EQ(tree, Tree("a{b, '', ''}, new"));
    // Two children of a have an empty tag, and erasing doesn't choose between them.
    EXPECT_EQ(ErrorOf([&] { Erase(tree, Tag("a") / ""); }), "fail to erase path | a.");
}

TEST(Navigation, CombinersDecideWhatBecomesOfAnExistingNode)
{
    const TagTree before = Tree("first, d=old{a=1{p}, x}, last");
    TagTree source = Tree("a{q}, z=2");
    source.payload = Array<char>(std::string_view("new"));

    // The source meets d at three places: at d itself, at the child a that both have, and at z
    // that only the source has. KeepChildren leaves a=1{p} alone and adds z=2, whereas
    // KeepRecursive also goes into a and adds q next to p. ReplaceRecursive takes over the empty
    // payload of the source's a but keeps p. The last column shows that a node whose content was
    // moved out keeps its tag in the source.
    const struct
    {
        Combiner combiner;
        const char* expected; ///< null when it refuses
        const char* restOfMoved;
    } cases[] = {
        {Combiner::TrapRoot, nullptr, "=new{a{q}, z=2}"},
        {Combiner::KeepRoot, "first, d=old{a=1{p}, x}, last", "=new{a{q}, z=2}"},
        {Combiner::ReplaceRoot, "first, d=new{a{q}, z=2}, last", ""},
        {Combiner::TrapChildren, nullptr, "=new{a{q}, z=2}"},
        {Combiner::KeepChildren, "first, d=old{a=1{p}, x, z=2}, last", "=new{a{q}, z}"},
        {Combiner::ReplaceChildren, "first, d=old{a{q}, x, z=2}, last", "=new{a, z}"},
        {Combiner::TrapRecursive, nullptr, "=new{a{q}, z=2}"},
        {Combiner::KeepRecursive, "first, d=old{a=1{p, q}, x, z=2}, last", "=new{a{q}, z}"},
        {Combiner::ReplaceRecursive, "first, d=old{a{p, q}, x, z=2}, last", "=new{a{q}, z}"},
    };

    for (const auto& [combiner, expected, restOfMoved] : cases)
    {
        const auto check = [&](const auto& merge)
        {
            // Each call gets fresh copies, since both trees may change. A refusal must leave the
            // destination equal to what it was before.
            TagTree tree = before;
            TagTree moved = source;
            // The result has to be the node in the tree itself, hence the comparison of addresses.
            if (expected)
                EXPECT_EQ(&merge(tree, moved), Find(tree, "d"));
            else
                EXPECT_EQ(ErrorOf([&] { merge(tree, moved); }), "fail to merge path | d");
            EXPECT_EQ(tree, expected ? Tree(expected) : before) << int(combiner);
            return moved;
        };
        check([&](TagTree& tree, TagTree&) -> TagTree& { return Merge(tree, "d", source, combiner); });
        check([&](TagTree& tree, TagTree&) -> TagTree& { return Merge(tree, Query("d"), source, combiner); });
        // Only this call hands over the moved tree, so only its remainder is of interest.
        const TagTree rest = check([&](TagTree& tree, TagTree& moved) -> TagTree&
                                   { return Merge(tree, "d", std::move(moved), combiner); });
        EXPECT_EQ(ToText(rest), restOfMoved) << int(combiner);

        // Where nothing has the tag yet, every combiner appends the whole source.
        TagTree tree = Tree("other");
        Merge(tree, Tag("new") / "d", source, combiner);
        EXPECT_EQ(tree, Tree("other, new{d=new{a{q}, z=2}}"));
    }
}

TEST(Navigation, ASourceMayLieInsideItsDestination)
{
    // The source is d.a. Its own child a stands against d.a itself.
    const TagTree before = Tree("d=0{a=1{a=2{a=3}, b}, x}");
    for (int combiner = 0; combiner < 9; ++combiner)
    {
        // A detached copy of the source gives the outcome to expect, be it a tree or an error.
        // Merging in place has to match it, both by copy and by move. With ReplaceRoot, for
        // example, d becomes 1{a=2{a=3}, b}, although the source lies in the very content that is
        // being replaced.
        const TagTree separate = Resolve(before, Tag("d") / "a");
        TagTree expected = before;
        const std::string error = ErrorOf([&] { Merge(expected, "d", separate, Combiner(combiner)); });

        TagTree copied = before;
        EXPECT_EQ(ErrorOf([&] { Merge(copied, "d", Resolve(copied, Tag("d") / "a"), Combiner(combiner)); }),
                  error);
        EXPECT_EQ(copied, expected) << combiner;

        TagTree moved = before;
        EXPECT_EQ(
            ErrorOf([&]
                    { Merge(moved, "d", std::move(Resolve(moved, Tag("d") / "a")), Combiner(combiner)); }),
            error);
        EXPECT_EQ(moved, expected) << combiner;
    }
    TagTree tree = Tree("a=1{b}");
    // The new levels c and d belong to the source as well, yet the copy inside d shows the tree as
    // it was before they were added.
    Merge(tree, Tag("a") / "c" / "d", tree);
    EXPECT_EQ(tree, Tree("a=1{b, c{d{a=1{b}}}}"));
}

TEST(Navigation, ADestinationMayLieInsideACopiedSource)
{
    // What is appended first isn't copied with the next child, which holds the destination.
    TagTree tree = Tree("x=1, a{b=2{x{y}}}");
    // The x{y} in b gives way to x=1, while the copy of a that is added next to it still holds
    // b=2{x{y}}.
    Combine(Resolve(tree, Tag("a") / "b"), tree, Combiner::ReplaceChildren);
    EXPECT_EQ(tree, Tree("x=1, a{b=2{x=1, a{b=2{x{y}}}}}"));
}

TEST(Navigation, ATreeIsNotMovedIntoItself)
{
    TagTree tree = Tree("a=1{b}");
    EXPECT_EQ(ErrorOf([&] { Merge(tree, Tag("a") / "c", std::move(tree)); }), "fail to merge path | a.c");
    EXPECT_EQ(ErrorOf([&] { Merge(tree, Tag("a") / "b" / "c", std::move(Resolve(tree, "a"))); }),
              "fail to merge path | a.b.c");
    // Neither attempt leaves a new c behind, so the refusal comes before any level is created.
    EXPECT_EQ(tree, Tree("a=1{b}"));
}

TEST(Navigation, ErrorsOutliveTheTagsThatTheyName)
{
    TagTree tree = Tree("'a name with storage of its own'{x{'a name with storage of its own'}}");
    // The path refers to a tag stored inside x, which goes away as soon as the merge replaces x.
    // The error raised later must have its own copy of the text.
    const const_string& tag = tree.at(0).tree.at(0).tree.at(0).tag;
    // The first child replaces the tag, the second one is refused.
    EXPECT_EQ(ErrorOf([&] { Merge(tree, tag, Tree("x, y, y"), Combiner::ReplaceChildren); }),
              "fail to merge path | a name with storage of its own");
}

TEST(Navigation, AMovedSourceSurvivesAFailure)
{
    TagTree tree;
    TagTree source = Tree("a=1{b}");
    // Only the length is real here. It has to be refused before any character is read, and before
    // anything is taken out of the source.
    const std::string_view tooLong("", const_string::kMaxSize + 1);
    EXPECT_THROW(Merge(tree, tooLong, std::move(source)), std::length_error);
    EXPECT_EQ(source, Tree("a=1{b}"));
}

TEST(Navigation, CombineRefusesAmbiguousTagsWhereItMeetsThem)
{
    TagTree tree = Tree("x");
    EXPECT_EQ(ErrorOf([&] { Combine(tree, Tree("c, a, a"), Combiner::KeepChildren); }),
              "fail to combine trees");
    // The child c came before the doubled a and stays added, so a failed combination isn't undone.
    EXPECT_EQ(tree, Tree("x, c"));
    tree = Tree("a, a");
    EXPECT_THROW(Combine(tree, Tree("a"), Combiner::ReplaceRecursive), CombinationError);
    // This combiner refuses even an empty source, whereas TrapChildren objects only to children
    // that clash, and an empty source has none.
    EXPECT_THROW(Combine(tree, TagTree(), Combiner::TrapRoot), NavigationError);
    EXPECT_EQ(Combine(tree, TagTree(), Combiner::TrapChildren), Tree("a, a"));
}

} // namespace orvan::rt::bits::ttree
