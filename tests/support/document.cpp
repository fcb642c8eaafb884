/*
 * Builds trees for format tests and turns the outcome of writing or reading into plain strings
 * that a test can compare. Trees come either from the short text notation or from a fixed set of
 * payloads. Output is collected in memory, and a refusal becomes one line of text.
 */
#include "tests/support/document.hpp"

#include "runtime/bits/error/error.hpp"

#include <sstream>

namespace orvan
{

namespace
{

template <typename Info>
void Print(std::ostream& stream, const char* name, const rt::diag::Error& error)
{
    if (const auto* const detail = boost::get_error_info<Info>(error))
        stream << name << *detail;
}

} // namespace

TagTree Node(std::string_view text)
{
    // The text has no tag before "=", so "=5{a}" parses to one child with an empty tag, payload
    // "5" and child "a"; that child is the result.
    return Tree(text).at(0).tree;
}

TagTree AwkwardDocument()
{
    using namespace std::string_view_literals;

    TagTree document;
    const auto add = [&](std::string_view payload)
    {
        document.Append("Leaf", TagTree(Array<char>(payload)));
        document.Append("", TagTree(Array<char>(payload)));
        TagTree& node = document.Append("Node", TagTree(Array<char>(payload))).tree;
        node.Append("", TagTree(Array<char>(payload)));
        node.Append("-1_z").tree.Append("", TagTree(Array<char>(payload))).tree.Append("A");
    };

    // The sv suffix keeps the length of each literal, so "a\0b" stays three bytes instead of
    // ending at the NUL.
    for (const std::string_view payload :
         {""sv, "a  b"sv, "\"a\" 'b' \\n `c`"sv, "a\nb\r\nc\td"sv, "\0"sv, "a\0b"sv, "J\xC3\xBCrgen"sv,
          "\xFF\xFE\x80"sv, "<a>&amp;</a>"sv, "- a: [b] # {c}"sv, "null"sv, "~"sv, "0x10"sv, "$text"sv,
          "\x7F\x1B"sv, "]]>"sv})
        add(payload);
    for (const std::size_t size : {15, 16, 57, 58, 64, 65, 76, 77, 300, 10000})
    {
        add(std::string(size, 'x'));
        add(std::string(size, '\0'));
    }
    return document;
}

std::string Written(const std::function<void(rt::bits::ttree::ByteSink&)>& write)
{
    rt::bits::ttree::MemoryBuffer buffer;
    rt::bits::ttree::ByteSink sink(buffer);
    write(sink);
    // The sink must hand over what it still holds before the buffer is read.
    sink.Flush();
    return buffer.bytes;
}

std::string RefusalOf(const std::function<void()>& action)
{
    using namespace rt::diag;

    std::ostringstream refusal;
    try
    {
        action();
    }
    catch (const SerializationError& error)
    {
        Print<PhraseInfo>(refusal, "", error);
        Print<ValueInfo<char>>(refusal, ", value ", error);
        Print<ValueInfo<std::uint64_t>>(refusal, ", value ", error);
        Print<LineInfo>(refusal, ", line ", error);
        Print<ColumnInfo>(refusal, ", column ", error);
        Print<PositionInfo>(refusal, ", position ", error);
    }
    return refusal.str();
}

} // namespace orvan
