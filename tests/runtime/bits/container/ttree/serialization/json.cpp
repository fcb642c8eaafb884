/*
 * Checks JSON text against tag trees in both directions: saving is compared with exact text,
 * loading with trees written in a short node notation, and the last tests feed one into the other.
 * ToJson gathers what the saver writes to a sink into a string, and Refusal returns the message of
 * a failed load, or an empty text if the load succeeds. By default a payload becomes a string, a
 * base64 object or null, and children without tags become an array. A payload that stands beside
 * children goes under a reserved key.
 */
#include "tests/support/document.hpp"

#include <gtest/gtest.h>

namespace orvan::rt::bits::ttree
{

namespace
{

std::string ToJson(const TagTree& document, const JsonSaveOptions& options = {})
{
    return Written([&](ByteSink& sink) { SaveJson(sink, document, options); });
}

std::string Refusal(std::string_view text, const ParserLimits& limits = {})
{
    return RefusalOf([&] { LoadJson(text, limits); });
}

TagTree Example()
{
    TagTree tree = Tree("Indent=4, SequenceStyle=Array, Positions{=0, =1.5, =-2}, Details, Title, "
                        "Saver=Object{FileBuffer=4096}");
    // The bytes 0 and 1 cannot stand in a JSON string as they are, so this payload is saved as
    // base64: 16 bits fill two letters and part of a third, which gives AAE without padding.
    tree.FindUnique("Title")->tree.payload = {'\0', '\1'};
    return tree;
}

} // namespace

TEST(SaveJson, LaysOutPayloadsSequencesAndObjects)
{
    constexpr const char* kIndented = R"({
    "Indent": "4",
    "SequenceStyle": "Array",
    "Positions": [
        "0",
        "1.5",
        "-2"
    ],
    "Details": null,
    "Title": {"$binary": "AAE"},
    "Saver": {
        "$text": "Object",
        "FileBuffer": "4096"
    }
})";
    constexpr const char* kCompact =
        R"({"Indent":"4","SequenceStyle":"Array","Positions":["0","1.5","-2"],"Details":null,)"
        R"("Title":{"$binary":"AAE"},"Saver":{"$text":"Object","FileBuffer":"4096"}})";
    EXPECT_EQ(ToJson(Example()), kIndented);
    EXPECT_EQ(ToJson(Example(), {.indent = 0}), kCompact);
    // The indented and the compact text must load to the same tree, so the whitespace between
    // tokens may not leave a trace in it.
    EXPECT_EQ(LoadJson(kIndented), Example());
    EXPECT_EQ(LoadJson(kCompact), Example());
}

TEST(SaveJson, ChoosesAFormForEachNode)
{
    using enum args::JsonSequenceStyle;
    // By default a payload of 64 letters is still written as a string and one of 65 is not. The 21
    // groups encode the first 63 letters of the longer one, and its last two letters give eHg.
    // With charPayloadLimit at 0 the length no longer matters.
    const std::string letters(64, 'x');
    std::string encodedLetters;
    for (int group = 0; group < 21; ++group)
        encodedLetters += "eHh4";

    // A quote, backslash, tab or line break sends a payload to base64; it is not escaped. In the
    // default style, children form an array if none of them has a tag and the node has no payload.
    // Otherwise they are object members, where the empty key may occur repeatedly, so a reader
    // that drops duplicate keys would lose nodes.
    const struct
    {
        std::string node;
        std::string text;
        JsonSaveOptions options = {};
    } cases[] = {
        {"{}", "{}"},
        {"{A}", R"({"A":null})"},
        {"=a", R"("a")"},
        {"='say \"hi\"'", R"({"$binary":"c2F5ICJoaSI"})"},
        {"='a\\b'", R"({"$binary":"YVxi"})"},
        {"='a\tb'", R"({"$binary":"YQli"})"},
        {"=" + letters, "\"" + letters + "\""},
        {"=" + letters + "x", R"({"$binary":")" + encodedLetters + "eHg\"}"},
        {"=" + letters + "x", "\"" + letters + "x\"", {.charPayloadLimit = 0}},
        {"{=a, =b}", R"(["a","b"])"},
        {"{=a, =b}", R"({"":"a","":"b"})", {.sequenceStyle = Object}},
        {"{A=a, =b}", R"({"A":"a","":"b"})"},
        {"=x{=a, =b}", R"({"$text":"x","":"a","":"b"})"},
        {"='\n'{A=a}", R"({"$binary":"Cg","A":"a"})"},
    };

    // Each case is copied, not bound by reference, because the array is const and the indent is
    // overwritten below.
    for (auto [node, text, options] : cases)
    {
        options.indent = 0;
        EXPECT_EQ(ToJson(Node(node), options), text);
    }
    EXPECT_EQ(RefusalOf([] { ToJson(Tree("a.b")); }), "invalid tag character, value .");
}

TEST(LoadJson, TakesTextsAndNumbersAsTheyAreMeant)
{
    // Numbers, true and false keep their spelling, so -0.50e-07 is not normalised, while null and
    // the empty string both give an empty payload. Repeated keys stay separate children. With a
    // scalar value, $text and $binary set the payload and the later one wins, except that null
    // leaves an earlier payload alone; with an object or array they are ordinary tags. In base64,
    // blanks and trailing = signs are skipped, but = between letters counts as zero bits: Q=FB
    // gives 40 01 41 in hex.
    const struct
    {
        std::string_view text;
        std::string_view node;
    } cases[] = {
        {"[]", "{}"},
        {" \t\n\v\f\r{ \t\n\v\f\r} \t\n\v\f\r", "{}"},
        {R"({ "Indent" : 4, "Positions": [0, 1.5, -2], "Details": null, "UpdateNormals": true })",
         "{Indent=4, Positions{=0, =1.5, =-2}, Details, UpdateNormals=true}"},
        {"[NaN, -inf, .5, 5., +1, 1E3, Infinity, nan(a, b), 12345678901, -0.50e-07, false]",
         "{=NaN, =-inf, =.5, =5., =+1, =1E3, =Infinity, ='nan(a, b)', =12345678901, =-0.50e-07, =false}"},
        {R"({"\u0061\/": "\b\f\n\r\t\"\\\/", "b": "ü"})", "{a/='\b\f\n\r\t\"\\/', b=ü}"},
        {R"(["J\u00e4ger \u65E5\uD83D\ude00!", "\uffff\ud800\udc00"])",
         "{='Jäger 日😀!', ='\uFFFF\U00010000'}"},
        {R"({"\u0024text": "\u0024", "$binary": "\/\/\/\/"})", "='\xFF\xFF\xFF'"},
        {R"({"a": "", "a": null, "": [{}]})", "{a, a, {{}}}"},
        {R"({"$text": "x", "a": {"$binary": "Q UI", "$text": null}, "b": {"$text": "x", "$text": 2}})",
         "=x{a=AB, b=2}"},
        {R"([{"$binary": "QQ=="}, {"$binary": "QUI = "}, {"$binary": "Q=FB"}, {"$binary": "=="}])",
         "{=A, =AB, ='@\x01\x41', {}}"},
        {R"({"$text": {}, "$binary": ["a"]})", "{$text, $binary{=a}}"},
        // A document may be a lone payload.
        {R"("a")", "=a"},
        {" 12 ", "=12"},
        {"true", "=true"},
        {"null", "{}"},
    };

    for (const auto& [text, node] : cases)
        EXPECT_EQ(LoadJson(text), Node(node)) << text;
}

TEST(LoadJson, RefusesEverythingElse)
{
    // Many of these lie just outside what is accepted: .5, 5. and nan(a, b) load, but a lone
    // period, an exponent without digits or an unclosed bracket after nan does not. A high
    // surrogate must be followed at once by a low one.
    for (const char* const text : {"",
                                   " ",
                                   "[1,]",
                                   "[1 2]",
                                   "[,1]",
                                   "[,]",
                                   "{,}",
                                   R"({"a":1,})",
                                   "{a:1}",
                                   R"({"a" 1})",
                                   R"({"a":})",
                                   "{}x",
                                   "[] []",
                                   "\xEF\xBB\xBF{}",
                                   "[\xC2\xA0]",
                                   "[",
                                   "{",
                                   "[}",
                                   "{]",
                                   "]",
                                   R"({"a")",
                                   R"(["a)",
                                   R"(["\)",
                                   R"(["\x"])",
                                   R"(["\u004"])",
                                   R"(["\u004)",
                                   R"(["\u-041"])",
                                   R"(["\ud83d"])",
                                   R"(["\ud83d\n"])",
                                   R"(["\ud83d\u0041"])",
                                   R"(["\ud83d\ud83d"])",
                                   R"(["\ude00\ud83d"])",
                                   "[nullx]",
                                   "[NULL]",
                                   "[True]",
                                   "[1.2.3]",
                                   "[12a]",
                                   "[.]",
                                   "[-]",
                                   "[1e]",
                                   "[1e+]",
                                   "[nan(a]",
                                   "[in]",
                                   "['a']"})
        EXPECT_EQ(Refusal(text), "invalid JSON input, line 1") << text;
    EXPECT_EQ(Refusal("{\n\"a\": 1\n,,\n}"), "invalid JSON input, line 3");

    // The base64 error names no line. A blank inside the encoded text is accepted, as in Q UI
    // above, but the tab that this escape produces is not.
    EXPECT_EQ(Refusal(R"({"$binary": "Q\tQ"})"), "attempt to decode a value not in base64 char set");
}

TEST(LoadJson, AcceptsOneLevelAndOneNodeMoreThanTheLimits)
{
    // Depth counts the containers open at once, the root included. With a limit of 1 two levels
    // pass and the third is reported as value 3. Three arrays side by side still reach just two
    // levels.
    EXPECT_EQ(Refusal(R"({"a": {}})", {.depth = 1}), "");
    EXPECT_EQ(Refusal(R"({"a": {"b": {}}})", {.depth = 1}), "depth limit exceeded, value 3");
    EXPECT_EQ(Refusal("[[], [], []]", {.depth = 1}), "");

    // The root is not counted, and neither are $text and $binary: the last text has four members
    // but two nodes, a and b. In the text before it, the 2 in the inner array is the third node.
    EXPECT_EQ(Refusal("[1, 2]", {.nodeNumber = 1}), "");
    EXPECT_EQ(Refusal("[1, [2]]", {.nodeNumber = 1}), "node number limit exceeded, value 3");
    EXPECT_EQ(Refusal(R"({"a": 1, "b": {"$text": 2, "$binary": ""}})", {.nodeNumber = 1}), "");
}

TEST(Json, BringsBackAnyDocument)
{
    for (const std::uint64_t indent : {0, 4})
        EXPECT_EQ(LoadJson(ToJson(AwkwardDocument(), {.indent = indent})), AwkwardDocument());
    // A document without children and one whose single child has neither tag nor payload must stay
    // apart: the first is saved as {}, the second as an array holding null.
    for (const char* const node : {"{}", "=a", "='\n'", "{''}", "{a}"})
        EXPECT_EQ(LoadJson(ToJson(Node(node))), Node(node)) << node;
}

TEST(Json, CopesWithAnyDepthWhenThereIsNoLimit)
{
    // The null in the middle lets the text come back unchanged: an empty array there would load as
    // a node without children and be saved as null. Zero switches both limits off. Loading and
    // saving meet a million levels, so a stack frame per level would probably exhaust the stack.
    constexpr std::size_t kDepth = 1000000;
    const std::string text = std::string(kDepth, '[') + "null" + std::string(kDepth, ']');
    EXPECT_EQ(ToJson(LoadJson(text, {.depth = 0, .nodeNumber = 0}), {.indent = 0}), text);
}

} // namespace orvan::rt::bits::ttree
