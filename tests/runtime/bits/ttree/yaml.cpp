#include "runtime/bits/container/ttree/serialization/error.hpp"
#include "runtime/bits/container/ttree/serialization/formats.hpp"
#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

#include <sstream>

namespace orvan::rt::bits::ttree
{

namespace
{

/// A node from "=payload{children}".
TagTree Node(std::string_view text)
{
    return Tree(text).at(0).tree;
}

template <typename Info>
void Print(std::ostream& stream, const char* name, const diag::Error& error)
{
    if (const auto* const detail = boost::get_error_info<Info>(error))
        stream << name << *detail;
}

/// What is said against a text, with the value that is blamed and the place; the library's own words are
/// left out.
std::string RefusalOf(std::string_view text, const ParserLimits& limits = {})
{
    std::ostringstream refusal;
    try
    {
        LoadYaml(text, limits);
    }
    catch (const YamlLoadError& error)
    {
        if (dynamic_cast<const LibyamlLoadError*>(&error))
            refusal << "libyaml";
        else
            Print<diag::PhraseInfo>(refusal, "", error);
        Print<diag::ValueInfo<char>>(refusal, ", value ", error);
        Print<diag::ValueInfo<std::uint64_t>>(refusal, ", value ", error);
        Print<diag::LineInfo>(refusal, ", line ", error);
        Print<diag::ColumnInfo>(refusal, ", column ", error);
        Print<diag::PositionInfo>(refusal, ", position ", error);
    }
    return refusal.str();
}

} // namespace

TEST(LoadYaml, BuildsATreeFromEveryFormThatItAccepts)
{
    const struct
    {
        std::string_view text;
        std::string_view node;
    } cases[] = {
        {"", "{}"},
        {"# nothing\n\n   # here\n", "{}"},
        {"\xEF\xBB\xBFNo: 007\n", "{No=007}"},
        {"just a text", "='just a text'"},
        {"- a\n- b", "{=a, =b}"},
        {"-\n- - a\n  - B: c\n", "{=, {=a, {B=c}}}"},
        {"{A: [1, ~, {B: null}], C: }", "{A{=1, =~, {B=null}}, C}"},
        {"A: 'a b '\nB: \"\\x41\\tb\"\nC: |-\n  a\n   b\nD: >-\n  a\n  b\nE: a\n  b",
         "{A='a b ', B='A\tb', C='a\n b', D='a b', E='a b'}"},
        {"'': 1\n\"\": 2\n? \n: 3\n", "{=1, =2, =3}"},
        {"A: 1\nA: 2\nA:\n- 3\n", "{A=1, A=2, A{=3}}"},
        {"A: 1\n$payload: x\nB:\n  $payload: y\n$payload: z", "=z{A=1, B=y}"},
        {"A: !binary QUJD\nB: !binary |-\n  QU\n  JD\nC: !binary 'Q UJ D'\n$payload: !binary QQ",
         "=A{A=ABC, B=ABC, C=ABC}"},
        {"-: 1\n---x: 2\n--: 3\n---: 4\n", "{-=1, ---x=2, --=3, ---=4}"},
    };

    for (const auto& [text, node] : cases)
        EXPECT_EQ(LoadYaml(text), Node(node)) << text;
}

TEST(LoadYaml, SaysWhatItRefusesAndWhere)
{
    const struct
    {
        std::string_view text;
        std::string_view refusal;
    } cases[] = {
        {std::string_view("\xFF\xFE"
                          "a\0",
                          4),
         "stream should be encoded in UTF-8"},
        {"%TAG ! x\n---\na", "tag directive is illegal, line 1, column 1"},
        {"%YAML 1.1\n---\na", "document indicator should be implicit, line 1, column 1"},
        {"---\na", "document indicator should be implicit, line 1, column 1"},
        {"a: 1\n---\nb: 2", "document indicator should be implicit, line 2, column 1"},
        {"a: 1\n...\n", "document end indicator should be implicit, line 2, column 1"},
        {"a: *b", "alias is illegal, line 1, column 4"},
        {"a: &b c", "anchor is illegal, line 1, column 4"},
        {"&a b: c", "anchor is illegal, line 1, column 1"},
        {"a: &b [c]", "anchor is illegal, line 1, column 4"},
        {"a: &b {c: d}", "anchor is illegal, line 1, column 4"},
        {"a: !b [c]", "type tag for sequence is illegal, line 1, column 4"},
        {"a: !b {c: d}", "type tag for mapping is illegal, line 1, column 4"},
        {"a:\n  $payload: [b]", "payload should be scalar, line 2, column 13"},
        {"a:\n  $payload: {b: c}", "payload should be scalar, line 2, column 13"},
        {"[a]: b", "key should be scalar, line 1, column 1"},
        {"!binary a: b", "type tag for key scalar is illegal, line 1, column 1"},
        {"a: 1\n 'b': 2", "libyaml, line 2, column 5"},
        {"a: 1\n'b': 2", "non-empty key scalar style should be plain, line 2, column 1"},
        {"\"$payload\": 2", "non-empty key scalar style should be plain, line 1, column 1"},
        {"? |\n\n: 2", "empty key scalar style should be plain or quoted, line 1, column 3"},
        {"a: !!binary QQ", "type tag for value scalar should be '!binary', line 1, column 4"},
        {"a: 1\nb.c: 2", "invalid tag character, value ., line 2"},
        {"a: [", "libyaml, line 2, column 1"},
        {"@", "libyaml, line 1, column 1"},
        {"a: \x01", "libyaml, position 3"},
        {"a: \x80", "libyaml, position 3"},
    };

    for (const auto& [text, refusal] : cases)
        EXPECT_EQ(RefusalOf(text), refusal) << text;

    EXPECT_THROW(LoadYaml("a: !binary \"Q\\tQ\""), ExtractionError);
}

TEST(LoadYaml, CountsOpenCollectionsAndNodesBesideTheRoot)
{
    EXPECT_EQ(RefusalOf("a: [b]", {.depth = 2}), "");
    EXPECT_EQ(RefusalOf("a: [[b]]", {.depth = 2}), "depth limit exceeded, value 3");
    EXPECT_EQ(RefusalOf("a: [b]\nc: [d]", {.depth = 2}), "");

    EXPECT_EQ(RefusalOf("a: 1", {.nodeNumber = 1}), "");
    EXPECT_EQ(RefusalOf("a: 1\nb: 2", {.nodeNumber = 1}), "node number limit exceeded, value 3");
    EXPECT_EQ(RefusalOf("- $payload: 1\n  a: 2", {.nodeNumber = 2}), "node number limit exceeded, value 4");
}

TEST(LoadYaml, ReadsAnyDepthWhenThereIsNoLimit)
{
    constexpr std::size_t kDepth = 100000;
    std::string text;
    for (std::size_t level = 0; level < kDepth; ++level)
        text += "- ";
    const TagTree tree = LoadYaml(text, {.depth = 0, .nodeNumber = 0});
    std::size_t depth = 0;
    for (const TagTree* node = &tree; node->Size() > 0; node = &node->at(0).tree)
        ++depth;
    EXPECT_EQ(depth, kDepth);
}

} // namespace orvan::rt::bits::ttree
