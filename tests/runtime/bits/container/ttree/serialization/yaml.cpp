/*
 * Checks the YAML form of tag trees: which subset is loaded, which layout saving picks, and
 * whether the two agree over thousands of awkward texts. ToYaml collects the saver's output from a
 * sink, and Refusal returns the message of a failed load, or an empty text if it succeeds. A
 * mapping key becomes a tag and a sequence item a child without one. The key $payload holds the
 * text of a node that also has children, and the tag !binary marks base64.
 */
#include "tests/support/document.hpp"

#include <gtest/gtest.h>

#include <fstream>
#include <numeric>
#include <sstream>
#include <vector>

namespace orvan::rt::bits::ttree
{

namespace
{

std::string ToYaml(const TagTree& document, const YamlSaveOptions& options = {})
{
    return Written([&](ByteSink& sink) { SaveYaml(sink, document, options); });
}

std::string Refusal(std::string_view text, const ParserLimits& limits = {})
{
    return RefusalOf([&] { LoadYaml(text, limits); });
}

} // namespace

TEST(LoadYaml, BuildsATreeFromEveryFormThatItAccepts)
{
    // Plain scalars stay text: 007, ~ and null are payloads with that spelling. The key $payload
    // may stand before or after the other keys and adds no child. A quoted empty key, or an
    // explicit ? with nothing behind it, gives an empty tag. The key made of three dashes is not
    // taken for a document marker because a colon follows at once.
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
        {"A: !binary QUJD\nB: !binary |-\n  QU\n  I=\nC: !binary 'Q UJ D'\n$payload: !binary QQ",
         "=A{A=ABC, B=AB, C=ABC}"},
        {"-: 1\n---x: 2\n--: 3\n---: 4\n", "{-=1, ---x=2, --=3, ---=4}"},
    };

    for (const auto& [text, node] : cases)
        EXPECT_EQ(LoadYaml(text), Node(node)) << text;
}

TEST(LoadYaml, SaysWhatItRefusesAndWhere)
{
    // The first text is split into two literals because a hex escape swallows the hex digits after
    // it, so the letter a would become part of the second byte. Its length is passed because of
    // the zero byte at the end. Lines and columns count from 1, but a position is an offset from
    // 0: the control character after a, colon and blank is at 3.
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
        {"a: 1\n 'b': 2", "mapping values are not allowed in this context, line 2, column 5"},
        {"a: 1\n'b': 2", "non-empty key scalar style should be plain, line 2, column 1"},
        {"\"$payload\": 2", "non-empty key scalar style should be plain, line 1, column 1"},
        {"? |\n\n: 2", "empty key scalar style should be plain or quoted, line 1, column 3"},
        {"a: !!binary QQ", "type tag for value scalar should be '!binary', line 1, column 4"},
        {"a: 1\nb.c: 2", "invalid tag character, value ., line 2"},
        {"a: [", "did not find expected node content, line 2, column 1"},
        {"@", "found character that cannot start any token, line 1, column 1"},
        {"a: \x01", "control characters are not allowed, position 3"},
        {"a: \x80", "invalid leading UTF-8 octet, position 3"},
    };

    for (const auto& [text, refusal] : cases)
        EXPECT_EQ(Refusal(text), refusal) << text;

    // The escape puts a real tab into the encoded text. Blanks are accepted there, as 'Q UJ D'
    // shows above, but a tab is not.
    EXPECT_EQ(Refusal("a: !binary \"Q\\tQ\""), "attempt to decode a value not in base64 char set");
}

TEST(LoadYaml, CountsOpenCollectionsAndNodesBesideTheRoot)
{
    // Depth counts the collections open at once, and here the limit itself is the highest depth
    // that passes. A mapping and a sequence make two, a sequence inside that one makes three. The
    // last text has three collections, but the first sequence closes before the second opens.
    EXPECT_EQ(Refusal("a: [b]", {.depth = 2}), "");
    EXPECT_EQ(Refusal("a: [[b]]", {.depth = 2}), "depth limit exceeded, value 3");
    EXPECT_EQ(Refusal("a: [b]\nc: [d]", {.depth = 2}), "");

    // The limit applies to the nodes beside the root, while the value in the message includes it.
    // A $payload entry counts too: in the last text the root, the item, $payload and a make 4.
    EXPECT_EQ(Refusal("a: 1", {.nodeNumber = 1}), "");
    EXPECT_EQ(Refusal("a: 1\nb: 2", {.nodeNumber = 1}), "node number limit exceeded, value 3");
    EXPECT_EQ(Refusal("- $payload: 1\n  a: 2", {.nodeNumber = 2}), "node number limit exceeded, value 4");
}

TEST(LoadYaml, GivesUpEarlyOnAListOfDirectives)
{
    std::string text = "a: 1\n";
    // A loader that compared each directive with those before it would make about half a trillion
    // comparisons here. The test leaves the wording of the refusal open and has no time limit of
    // its own, so a slow loader would show as a stalled run.
    for (int index = 0; index < 1000000; ++index)
        text += "%TAG !" + std::to_string(index) + "! x\n";
    EXPECT_NE(Refusal(text), "");
}

TEST(LoadYaml, ReadsAnyDepthWhenThereIsNoLimit)
{
    // Each dash opens a sequence inside the item before it, so the tree is a single chain that
    // ends in an empty item. The walk below follows it with a pointer and needs no recursion.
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

TEST(SaveYaml, LaysOutPayloadsSequencesAndMappings)
{
    TagTree document = Tree("Indent=4, SequenceStyle=Indented, Formats{=Binary, =Yaml, =Json}, "
                            "Document=Yaml{Loader}, Data, Blob");
    // Four bytes leave a remainder in base64: 00 10 83 give ABCD, and FF alone gives /w, without
    // padding.
    document.FindUnique("Data")->tree.payload = Array<char>(std::string_view("\0\x10\x83\xFF", 4));
    Array<char>& blob = document.FindUnique("Blob")->tree.payload;
    // Sixty bytes encode to 80 letters, more than a line of 76 holds, so this payload is written
    // as a block. The bytes 0 to 56 fill its first line, and 57, 58 and 59 give OTo7.
    blob.Resize(60);
    std::iota(blob.begin(), blob.end(), '\0');

    const std::string head = "Indent: 4\n"
                             "SequenceStyle: Indented\n"
                             "Formats:\n";
    const std::string tail =
        "Document:\n"
        "    $payload: Yaml\n"
        "    Loader:\n"
        "Data: !binary ABCD/w\n"
        "Blob: !binary |-\n"
        "    AAECAwQFBgcICQoLDA0ODxAREhMUFRYXGBkaGxwdHh8gISIjJCUmJygpKissLS4vMDEyMzQ1Njc4\n"
        "    OTo7\n";

    // Just the children of Formats depend on the style, as they have no tags. As a mapping they
    // share the empty key, and the loader has to keep all three apart to give the same document.
    const struct
    {
        args::YamlSequenceStyle style;
        std::string sequence;
    } cases[] = {
        {args::YamlSequenceStyle::Indented, "    - Binary\n    - Yaml\n    - Json\n"},
        {args::YamlSequenceStyle::Indentless, "- Binary\n- Yaml\n- Json\n"},
        {args::YamlSequenceStyle::Mapping, "    '': Binary\n    '': Yaml\n    '': Json\n"},
    };

    for (const auto& [style, sequence] : cases)
    {
        EXPECT_EQ(ToYaml(document, {.sequenceStyle = style}), head + sequence + tail);
        EXPECT_EQ(LoadYaml(head + sequence + tail), document);
    }
}

TEST(SaveYaml, ChoosesAFormForEachNode)
{
    const std::string letters(64, 'x');

    // A dash is padded to the indentation if a mapping follows, but a sequence inside a sequence
    // starts two columns further on, even with an indent of 10. Tabs and line breaks are escaped
    // in double quotes, while a character outside ASCII turns the payload to base64. So does a
    // text longer than charPayloadLimit, unless that is 0. A payloadLineWidth of 3 cuts YWJjZA
    // into two lines, and 0 gives a block without breaks.
    const struct
    {
        std::string node;
        std::string text;
        YamlSaveOptions options = {};
    } cases[] = {
        {"{}", "$payload:\n"},
        {"=<x", "$payload: <x\n"},
        {"{=a, B}", "$payload:\n'': a\nB:\n"},
        {"=x", "x\n"},
        {"{=, =a{B=b, C{=c}}}", "-\n-   $payload: a\n    B: b\n    C:\n        - c\n"},
        {"{{=a, {=b}}}", "- - a\n  - - b\n", {.indent = 10}},
        {"=x{=a, =b}", "$payload: x\n'': a\n'': b\n"},
        {"{A=-1.5, B='a b', C='a: b', D=' a', E=~}", "A: -1.5\nB: a b\nC: 'a: b'\nD: ' a'\nE: ~\n"},
        {"{A='a\tb\n'}", "A: \"a\\tb\\n\"\n"},
        {"{A=ü}", "A: !binary w7w\n"},
        {"{A=\x7F}", "A: !binary |-\n    fw\n", {.payloadLineWidth = 0}},
        {"{A=" + letters + "}", "A: " + letters + "\n"},
        {"{A=" + letters + "x}", "A: " + letters + "x\n", {.charPayloadLimit = 0}},
        {"{A=abcd}", "A: !binary |-\n    YWJ\n    jZA\n", {.charPayloadLimit = 3, .payloadLineWidth = 3}},
        {"{-=1, ---x=2}", "-: 1\n---x: 2\n"},
    };

    for (const auto& [node, text, options] : cases)
        EXPECT_EQ(ToYaml(Node(node), options), text);

    EXPECT_EQ(RefusalOf([] { ToYaml(Tree("a.b")); }), "invalid tag character, value .");
}

TEST(SaveYaml, WritesToAStream)
{
    const std::string letters(100, 'x');
    std::ostringstream stream;
    EXPECT_TRUE(WriteYaml(stream, Tree("A=" + letters)));
    EXPECT_EQ(stream.str(), "A: " + letters + "\n");
    // On Linux this device opens normally but refuses writes as if the disk were full. The long
    // payload overflows the stream's buffer; a short one could stay there, and the failure would
    // show up only at a later flush.
    std::ofstream full("/dev/full");
    EXPECT_FALSE(WriteYaml(full, Tree("A=" + std::string(100'000, 'x'))));
}

TEST(SaveYaml, WritesWhatLoadYamlReads)
{
    // Tags up to and beyond what YAML accepts in front of a plain colon.
    TagTree document = AwkwardDocument();
    // YAML allows at most 1024 characters for a key that is not introduced by ?, so 1025 is the
    // first size that needs the explicit form.
    for (const std::size_t size : {1024, 1025, 5000})
    {
        document.Append(std::string(size, '-'), Node("=x"));
        document.Append("").tree.Append(std::string(size, 'k'), Node("{=a, {B}}"));
    }
    // Every short text of characters that mean something to YAML, where a text can stand.
    constexpr std::string_view kCharacters = "a-.:#'\"?,[&|%\\ \t\n\r";
    std::vector<std::string> texts = {""};
    // The list feeds itself in order of length: a text shorter than three characters is extended
    // by each of the 18 characters, and the loop ends at the first text of three. That makes 1 +
    // 18 + 324 + 5832 = 6175 texts. Access goes by index because push_back may move the elements.
    for (std::size_t index = 0; texts[index].size() < 3; ++index)
    {
        for (const char character : kCharacters)
            texts.push_back(texts[index] + character);
    }
    // This reference is used while more children are appended to the document, so Append has to
    // leave existing nodes where they are.
    TagTree& items = document.Append("Items").tree;
    for (const std::string& text : texts)
    {
        // The same characters can mean different things at the start of a document, behind a dash
        // and behind a key, so each text is tried in all three places.
        const TagTree leaf{Array<char>(text)};
        EXPECT_EQ(LoadYaml(ToYaml(leaf)), leaf) << text;
        items.Append("", leaf);
        document.Append("Value", leaf);
    }

    for (const auto style : {args::YamlSequenceStyle::Indented, args::YamlSequenceStyle::Indentless,
                             args::YamlSequenceStyle::Mapping})
    {
        for (const std::uint64_t indent : {0, 3, 9})
        {
            const std::string text = ToYaml(document, {.indent = indent, .sequenceStyle = style});
            // The document has more than 12000 nodes, so the node limit is lifted. Comparing
            // inside EXPECT_TRUE makes a failure print the indent instead of two huge trees.
            EXPECT_TRUE(LoadYaml(text, {.nodeNumber = 0}) == document) << indent;
        }
    }
}

} // namespace orvan::rt::bits::ttree
