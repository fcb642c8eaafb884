/*
 * Reads and writes trees in a compact bracketed form. Both directions walk the tree in a loop with
 * a stack of their own instead of recursion, so deep documents don't use up the call stack. The
 * reader consumes a view of the input from the front, alternating between a node's payload and the
 * next tag, and keeps the open parents on its stack. The writer keeps the children still to be
 * written for each open bracket. Both share the set of characters that a payload may hold without
 * a length before it.
 */
#include "runtime/bits/container/ttree/serialization/text_format.hpp"

#include <boost/endian/buffers.hpp>

#include <cstring>
#include <limits>
#include <vector>

// document = content; content = [":" payload] ["(" child {"," child} ")"]; child = tag {"." tag} content.
// A payload is either plain, up to the next bracket or comma, or an apostrophe, its length in 4 bytes, little
// end first, and as many bytes of any value.

namespace orvan::rt::bits::ttree
{

namespace
{

using PayloadSize = boost::endian::little_uint32_buf_t;

// Only the characters that end a plain payload are excluded; colons, dots, blanks and line feeds
// may stand in it.
constexpr CharacterSet
    kPlainPayloadCharacters([](char character)
                            { return character != '(' && character != ')' && character != ','; });

class BinaryReader
{
public:
    BinaryReader(std::string_view bytes, const ParserLimits& limits) : rest_(bytes), limits_(limits) {}

    // For ":a(b,c:d)" the root gets payload "a" and is pushed at the bracket, "b" and "c" are
    // appended to it, and ")" pops it, which ends the document. Only the innermost open node gets
    // children, so the lists that hold the nodes on the stack don't grow meanwhile and the
    // pointers stay good.
    void Read(TagTree& root)
    {
        Node node{&root, 0};
        std::vector<Node> parents;
        for (;;)
        {
            ReadPayload(*node.tree);
            if (Take('('))
            {
                parents.push_back(node);
            }
            else
            {
                // One node can close several brackets, as "c" does in "(a(b(c)))".
                while (!parents.empty() && Take(')'))
                    parents.pop_back();
                if (parents.empty())
                    break;
                if (!Take(','))
                    ORVAN_RAISE(BinaryLoadError, "closing bracket expected");
            }
            node = ReadTag(parents.back());
        }
        if (!rest_.empty())
            ORVAN_RAISE(BinaryLoadError, "characters after root node");
    }

private:
    struct Node
    {
        TagTree* tree;
        std::uint64_t depth;
    };

    /// Appends a child, or the chain of nodes that a dotted tag stands for, and returns the last one.
    Node ReadTag(Node node)
    {
        // For "a.b" this makes "a" and "b" below it, and only "b" is returned. A closing bracket
        // thus leads back past the whole chain in one step. Each link counts as a node and a
        // level, and both are checked before it is appended.
        do
        {
            CountAgainst(limits_.depth, ++node.depth, "depth limit exceeded");
            CountAgainst(limits_.nodeNumber, ++nodeCount_, "node number limit exceeded");
            node.tree = &node.tree->Append(TakeBytes(kTagCharacters.CountLeading(rest_))).tree;
        } while (Take('.'));
        return node;
    }

    // Without a colon the payload stays empty. A cut-off length raises BinaryLoadError, a cut-off
    // payload ExtractionError.
    void ReadPayload(TagTree& node)
    {
        if (!Take(':'))
            return;
        std::size_t size;
        if (Take('\''))
        {
            PayloadSize written;
            if (rest_.size() < sizeof written)
                ORVAN_RAISE(BinaryLoadError, "end of range unexpected");
            // Copied, since the length can stand at any address in the input.
            std::memcpy(&written, TakeBytes(sizeof written).data(), sizeof written);
            size = written.value();
            if (rest_.size() < size)
                ORVAN_RAISE(ExtractionError, "end of range unexpected");
        }
        else
        {
            size = kPlainPayloadCharacters.CountLeading(rest_);
        }
        node.payload = Array<char>(TakeBytes(size));
    }

    // A count equal to the limit still passes: with a depth limit of 50, level 51 raises. The root
    // is level 0 and isn't counted as a node.
    static void CountAgainst(std::uint64_t limit, std::uint64_t count, const const_string& phrase)
    {
        if (limit > 0 && count > limit)
            ORVAN_RAISE(BinaryLoadError, phrase, diag::ValueInfo<std::uint64_t>(count));
    }

    bool Take(char expected)
    {
        const bool isThere = !rest_.empty() && rest_.front() == expected;
        rest_.remove_prefix(isThere);
        return isThere;
    }

    // The size must not exceed what is left, so callers compare it first or get it by counting in
    // the rest.
    std::string_view TakeBytes(std::size_t size)
    {
        const std::string_view taken = rest_.substr(0, size);
        rest_.remove_prefix(size);
        return taken;
    }

    std::string_view rest_;
    const ParserLimits& limits_;
    std::uint64_t nodeCount_ = 0;
};

class BinaryWriter
{
public:
    BinaryWriter(ByteSink& sink, const BinarySaveOptions& options) : sink_(sink), options_(options) {}

    void Write(const TagTree& document)
    {
        struct Siblings
        {
            TagTree::const_iterator next;
            TagTree::const_iterator end;
        };

        const TagTree* node = &document;
        std::vector<Siblings> open;
        for (;;)
        {
            WritePayload({node->payload.data(), node->payload.size()});
            if (node->Size() > 0)
            {
                sink_.Write('(');
                open.push_back({node->begin(), node->end()});
            }
            else
            {
                // Closes every bracket whose last child has just been written, before a comma for
                // the next sibling.
                for (; !open.empty() && open.back().next == open.back().end; open.pop_back())
                    sink_.Write(')');
                if (open.empty())
                    return;
                sink_.Write(',');
            }
            // The iterator moves on before the child is written, because the child's own children
            // may be pushed and move the stack's entries.
            node = &WriteTag(*open.back().next++);
        }
    }

private:
    /// Returns the node that the written tag leads to: with folding, the first one below that has a payload
    /// or not exactly one child.
    const TagTree& WriteTag(const TagTree::Tagged& child)
    {
        const TagTree::Tagged* last = &child;
        sink_.Write(CheckedTag<BinarySaveError>(last->tag));
        // A node with a payload ends the chain, since a dotted tag has no place for the payload of
        // an inner link.
        while (options_.tagStyle == args::BinaryTagStyle::Folded && last->tree.Size() == 1 &&
               last->tree.payload.empty())
        {
            last = &*last->tree.begin();
            sink_.Write('.');
            sink_.Write(CheckedTag<BinarySaveError>(last->tag));
        }
        return last->tree;
    }

    void WritePayload(std::string_view payload)
    {
        if (payload.empty())
            return;
        sink_.Write(':');
        // A leading apostrophe would be read as the start of a length, so such a payload takes the
        // long form even if it is short. "a,b" becomes ":'", the bytes 3 0 0 0, and "a,b".
        if (payload.front() == '\'' ||
            !IsPlainText(payload, options_.charPayloadLimit, kPlainPayloadCharacters))
        {
            if (payload.size() > std::numeric_limits<std::uint32_t>::max())
                ORVAN_RAISE(BinarySaveError, "payload is too large", diag::SizeInfo(payload.size()));
            const PayloadSize size(static_cast<std::uint32_t>(payload.size()));
            sink_.Write('\'');
            sink_.Write({reinterpret_cast<const char*>(&size), sizeof size});
        }
        sink_.Write(payload);
    }

    ByteSink& sink_;
    const BinarySaveOptions& options_;
};

} // namespace

TagTree LoadBinary(std::string_view bytes, const ParserLimits& limits)
{
    // Stands outside the call, so that nodes read before a failure are still there if ReadOn
    // returns normally.
    TagTree document;
    ReadOn(limits, [&] { BinaryReader(bytes, limits).Read(document); });
    return document;
}

// Doesn't flush: the end of the document may stay in the sink until the caller does.
void SaveBinary(ByteSink& sink, const TagTree& document, const BinarySaveOptions& options)
{
    BinaryWriter(sink, options).Write(document);
}

} // namespace orvan::rt::bits::ttree
