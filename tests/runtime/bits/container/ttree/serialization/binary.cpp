/*
 * Checks the binary form of documents, where brackets enclose children, commas separate them and a
 * colon starts a payload. A document is written in the plain and in the folded style, the latter
 * joining nested tags with dots, and the reader takes either without being told which. Further
 * tests cover payloads that need their length in front, depth far beyond recursion, malformed
 * input, limits, and documents that the writer refuses.
 */
#include "runtime/bits/container/ttree/serialization/error.hpp"
#include "tests/support/document.hpp"

#include <gtest/gtest.h>

namespace orvan::rt::bits::ttree
{

namespace
{

using namespace std::string_view_literals;

constexpr BinarySaveOptions kFolded{args::BinaryTagStyle::Folded};

std::string Saved(const TagTree& document, const BinarySaveOptions& options = {})
{
    return Written([&](ByteSink& sink) { SaveBinary(sink, document, options); });
}

std::string RefusalOf(std::string_view bytes, const ParserLimits& limits = {})
{
    return orvan::RefusalOf([&] { LoadBinary(bytes, limits); });
}

} // namespace

TEST(Binary, IsWrittenAndReadByteForByte)
{
    // Folding goes on while a node has no payload and just one child. So a joins b in
    // "(a.b:P(c(d,e)))", but the payload of b ends the chain, and c with its two children starts a
    // new one. In the last row the comma would end a plain payload, so a quote and the four-byte
    // length 3 come first.
    const struct
    {
        std::string_view node;
        std::string_view bytes;
        std::string_view folded;
    } cases[] = {
        {"{}", "", ""},
        {"=P", ":P", ":P"},
        {"{a, b=Q}", "(a,b:Q)", "(a,b:Q)"},
        {"{a{b{c=P}}}", "(a(b(c:P)))", "(a.b.c:P)"},
        {"{a{b=P{c{d, e}}}}", "(a(b:P(c(d,e))))", "(a.b:P(c(d,e)))"},
        {"{''}", "()", "()"},
        {"{''=a, '', ''{''}}", "(:a,,())", "(:a,,.)"},
        {"=x{a=y{b}, c}", ":x(a:y(b),c)", ":x(a:y(b),c)"},
        {"{a=x:y.z}", "(a:x:y.z)", "(a:x:y.z)"},
        {"{a='x,y'}", "(a:'\3\0\0\0x,y)"sv, "(a:'\3\0\0\0x,y)"sv},
    };

    for (const auto& [node, bytes, folded] : cases)
    {
        const TagTree document = Node(node);
        EXPECT_EQ(Saved(document), bytes);
        EXPECT_EQ(Saved(document, kFolded), folded);
        EXPECT_EQ(LoadBinary(bytes), document) << bytes;
        EXPECT_EQ(LoadBinary(folded), document) << folded;
    }
    EXPECT_EQ(LoadBinary(":"), TagTree());
    // The shared tag a isn't joined when reading: each folded entry makes a child of its own.
    EXPECT_EQ(LoadBinary("(a.b:1,a.c:2)"), Tree("a{b=1}, a{c=2}"));
    EXPECT_EQ(LoadBinary("(Runtime.Bootstrap(Logging:'\3\0\0\0a/b,Configuration:'\1\0\0\0c))"sv),
              Tree("Runtime{Bootstrap{Logging=a/b, Configuration=c}}"));
}

TEST(Binary, PayloadsAreWrittenWithTheirLengthWherePlainOnesWouldNotDo)
{
    const std::string limit(15, 'x');

    // A payload as long as the limit is still plain, and a limit of 0 allows any length. A
    // bracket, a comma or a leading quote requires the length in any case, while a quote further
    // on or a null byte does no harm.
    const struct
    {
        std::string_view payload;
        std::uint64_t charPayloadLimit;
        bool isPlain;
    } cases[] = {
        {limit, 15, true}, {limit, 14, false}, {limit, 0, true}, {"x'y", 15, true},     {"'xy", 0, false},
        {"x(", 0, false},  {"x)", 0, false},   {",x", 0, false}, {"a\0\n"sv, 15, true},
    };

    for (const auto& [payload, charPayloadLimit, isPlain] : cases)
    {
        const TagTree document(Array<char>{payload});
        const std::string bytes = Saved(document, {.charPayloadLimit = charPayloadLimit});
        // The braces list single characters: the low byte of the length and three zeros. That is
        // enough for payloads this short.
        const std::string size{static_cast<char>(payload.size()), 0, 0, 0};
        EXPECT_EQ(bytes, (isPlain ? ":" : ":'" + size) + std::string(payload));
        EXPECT_EQ(LoadBinary(bytes), document);
    }
}

TEST(Binary, AnyDocumentSurvives)
{
    const TagTree document = AwkwardDocument();
    EXPECT_EQ(LoadBinary(Saved(document)), document);
    EXPECT_EQ(LoadBinary(Saved(document, kFolded)), document);

    // Deeper than any call stack.
    std::string bytes;
    for (int depth = 0; depth < 200'000; ++depth)
        bytes += "(a";
    bytes.append(200'000, ')');
    // Zero turns off both the depth and the node limit, which this document might exceed
    // otherwise.
    const TagTree deep = LoadBinary(bytes, {0, 0});
    EXPECT_TRUE(Saved(deep) == bytes);
    EXPECT_TRUE(LoadBinary(Saved(deep, kFolded), {0, 0}) == deep);
}

TEST(Binary, RefusesWhatIsNoDocument)
{
    // These break off or go wrong inside an open bracket. Those in the next loop go wrong where
    // the root is already complete.
    for (const std::string_view bytes : {"(", "(a", "(a b)", "(a:x", "(a(b):x)", "(a(b)(c))", "(a,(b)"})
        EXPECT_EQ(RefusalOf(bytes), "closing bracket expected") << bytes;
    for (const std::string_view bytes : {"a", " (a)", "(a)b", "(a)(b)", "(a))", ":x)", ":x,"})
        EXPECT_EQ(RefusalOf(bytes), "characters after root node") << bytes;

    // The input ends before the four bytes of the length are complete. In the next loop the length
    // is there but promises more characters than follow.
    for (const std::string_view bytes : {":'"sv, ":'\1\0\0"sv, "(a:'"sv})
        EXPECT_THROW(LoadBinary(bytes), BinaryLoadError);
    for (const std::string_view bytes : {":'\1\0\0\0"sv, "(a:'\xFF\xFF\xFF\xFFxyz)"sv})
    {
        EXPECT_THROW(LoadBinary(bytes), ExtractionError);
        EXPECT_EQ(RefusalOf(bytes), "end of range unexpected");
    }
}

TEST(Binary, CountsEveryNodeAndLevel)
{
    // The first limit is for depth, the second for nodes, and the root counts for neither:
    // "(a(b))" has two levels and two nodes. A folded tag counts once per part, so dots can't hide
    // levels.
    for (const std::string_view bytes : {"(a(b))", "(a.b)", "(a,b)"})
        EXPECT_EQ(RefusalOf(bytes, {2, 2}), "") << bytes;
    for (const std::string_view bytes : {"(a(b(c)))", "(a.b.c)", "(a(b.c))", "(a.b(c))"})
        EXPECT_EQ(RefusalOf(bytes, {2, 0}), "depth limit exceeded, value 3") << bytes;
    for (const std::string_view bytes : {"(a,b,c)", "(a.b,c)", "(a(b),c)"})
        EXPECT_EQ(RefusalOf(bytes, {0, 2}), "node number limit exceeded, value 3") << bytes;
}

TEST(Binary, RefusesToWriteWhatCouldNotBeReadBack)
{
    for (const char* node : {"{'a b'}", "{a{'b '}}"})
    {
        // The message ends with the offending blank itself, hence the two spaces.
        EXPECT_EQ(orvan::RefusalOf([&] { Saved(Node(node)); }), "invalid tag character, value  ");
        EXPECT_EQ(orvan::RefusalOf([&] { Saved(Node(node), kFolded); }), "invalid tag character, value  ");
    }

    // Only reserved, never touched.
    const TagTree huge(Array<char>(std::size_t{1} << 32));
    EXPECT_EQ(orvan::RefusalOf([&] { Saved(huge); }), "payload is too large");
}

} // namespace orvan::rt::bits::ttree
