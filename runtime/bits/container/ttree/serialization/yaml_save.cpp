/*
 * Writes a TagTree as YAML text straight into a byte sink. An explicit stack of open collections
 * replaces recursion: each round takes the next child of the innermost one, writes a leaf whole or
 * a key or dash with its children to follow, and drops a collection that has run out. A payload
 * becomes plain, quoted or base64 text depending on its content, and a node with both payload and
 * children gets a "$payload" entry in front. Indentation is written as an entry starts.
 */
#include "runtime/bits/container/ttree/serialization/base64.hpp"
#include "runtime/bits/container/ttree/serialization/text_format.hpp"

#include <vector>

namespace orvan::rt::bits::ttree
{

namespace
{

/// What has an escape in double quotes; the rest of ASCII and all beyond it goes out in base64.
constexpr CharacterSet kTextCharacters(
    [](char character)
    {
        return character == '\0' || (character >= '\b' && character <= '\r') || character == '\x1B' ||
               (character >= ' ' && character <= '~');
    });

constexpr CharacterSet kVisibleCharacters([](char character)
                                          { return character >= ' ' && character <= '~'; });

/// The longest key that readers find without a "?" in front of it.
constexpr std::size_t kMaxSimpleKeySize = 1024;

/// Whether a text without control characters means itself when it stands there without quotes.
bool IsPlain(std::string_view text)
{
    // The text must not be empty, because front() is taken; the callers see to that. A leading "-"
    // alone is no obstacle: "-5" is plain, "- 5" isn't. Likewise "a:b" is plain, "a: b" isn't.
    constexpr std::string_view kIndicators = " ?:,[]{}#&*!|>'\"%@`";
    return kIndicators.find(text.front()) == text.npos && text != "-" && !text.starts_with("- ") &&
           !text.starts_with("---") && !text.starts_with("...") && !text.ends_with(' ') &&
           !text.ends_with(':') && text.find(": ") == text.npos && text.find(" #") == text.npos;
}

class YamlWriter
{
public:
    // An indent outside 2 to 9 falls back to 2. With 1 there would be no blank between a dash and
    // the entry that shares its line.
    YamlWriter(ByteSink& sink, const YamlSaveOptions& options)
        : sink_(sink),
          options_(options),
          step_(options.indent >= 2 && options.indent <= 9 ? options.indent : 2)
    {
    }

    void WriteDocument(const TagTree& document)
    {
        if (document.Size() == 0)
        {
            if (!BeginsAsYaml(document))
                return WritePayloadEntry(document, 0);
            WritePayload(document, step_);
            return sink_.Write('\n');
        }
        OpenCollection(document, 0);
        while (!open_.empty())
            WriteNextEntry();
    }

private:
    struct Collection
    {
        const TagTree* node;
        TagTree::const_iterator next;
        bool isSequence;
        std::uint64_t column;
    };

    void OpenCollection(const TagTree& node, std::uint64_t column)
    {
        const bool isSequence = options_.sequenceStyle != args::YamlSequenceStyle::Mapping && IsList(node);
        // Asked before the push, while the innermost collection is still the parent. Indentless
        // moves a sequence's dashes back to the column of its key, say from 2 to 0. Inside another
        // sequence they stay deeper, or they would read as items of the outer one.
        const bool isMappingValue = !open_.empty() && !open_.back().isSequence;
        if (isSequence && isMappingValue && options_.sequenceStyle == args::YamlSequenceStyle::Indentless)
            column = open_.back().column;
        open_.push_back({&node, node.begin(), isSequence, column});
        const bool isDocument = open_.size() == 1;
        // begin() may be dereferenced, as callers pass only nodes with children. An empty or
        // overlong first key would open the document with a quote or "?", so a payload entry, even
        // an empty one, goes first.
        if (!node.payload.empty() || (isDocument && !isSequence && !IsPlainKey(node.begin()->tag)))
            WritePayloadEntry(node, column);
    }

    /// May be written in front of a document for nothing but its first byte, by which a loader tells the
    /// format.
    void WritePayloadEntry(const TagTree& node, std::uint64_t column)
    {
        StartEntry(column);
        sink_.Write("$payload:");
        WriteLeaf(node, column);
    }

    static bool IsPlainKey(std::string_view tag) { return !tag.empty() && tag.size() <= kMaxSimpleKeySize; }

    bool BeginsAsYaml(const TagTree& leaf) const
    {
        const std::string_view text = Text(leaf);
        return !text.empty() && IsTagCharacter(text.front()) && IsPlain(text) &&
               IsPlainText(text, options_.charPayloadLimit, kVisibleCharacters);
    }

    /// Writes the next child of the innermost collection, or as much of it as stands before its own children.
    void WriteNextEntry()
    {
        // Copied, not referenced: OpenCollection pushes onto the vector and may move its elements.
        const auto [node, next, isSequence, column] = open_.back();
        if (next == node->end())
            return open_.pop_back();
        // Advanced before the child opens, so that the walk goes on with the next sibling once the
        // child is done.
        ++open_.back().next;

        StartEntry(column);
        if (isSequence)
            sink_.Write('-');
        else
            WriteKey(next->tag, column);

        if (next->tree.Size() == 0)
            return WriteLeaf(next->tree, column);
        if (isSequence)
            isBehindDash_ = true;
        else
            sink_.Write('\n');
        OpenCollection(next->tree, column + step_);
    }

    /// The first entry of a collection that is a sequence's item shares the line of its dash.
    void StartEntry(std::uint64_t column)
    {
        // With a step of 4, a dash at column 2 is followed by 3 blanks, which puts the entry at
        // column 6, in line with those after it.
        sink_.Fill(isBehindDash_ ? step_ - 1 : column, ' ');
        isBehindDash_ = false;
    }

    void WriteKey(std::string_view tag, std::uint64_t column)
    {
        if (tag.empty())
            return sink_.Write("'':");
        const bool isSimple = tag.size() <= kMaxSimpleKeySize;
        if (!isSimple)
            sink_.Write("? ");
        sink_.Write(CheckedTag<YamlSaveError>(tag));
        if (!isSimple)
        {
            sink_.Write('\n');
            sink_.Fill(column, ' ');
        }
        sink_.Write(':');
    }

    /// Writes the payload behind the key or dash that stands at the column.
    void WriteLeaf(const TagTree& node, std::uint64_t column)
    {
        if (!node.payload.empty())
            sink_.Write(' ');
        WritePayload(node, column + step_);
        sink_.Write('\n');
    }

    /// Lines after the first begin at the column.
    void WritePayload(const TagTree& node, std::uint64_t column)
    {
        const std::string_view payload = Text(node);
        if (payload.empty())
            return;
        if (IsPlainText(payload, options_.charPayloadLimit, kTextCharacters))
            return WriteText(payload);
        sink_.Write("!binary ");
        // At a width of 76, 57 bytes fill 76 characters and stay on the line, while 58 need a
        // block. The "-" of its header keeps the last line break out of the value.
        if (Base64Size(payload.size()) > options_.payloadLineWidth)
        {
            sink_.Write("|-\n");
            sink_.Fill(column, ' ');
        }
        WriteBase64(sink_, payload, options_.payloadLineWidth, column);
    }

    void WriteText(std::string_view text)
    {
        if (kVisibleCharacters.CountLeading(text) < text.size())
            WriteDoubleQuoted(text);
        else if (IsPlain(text))
            sink_.Write(text);
        else
            WriteSingleQuoted(text);
    }

    void WriteSingleQuoted(std::string_view text)
    {
        sink_.Write('\'');
        for (const char character : text)
        {
            // Single quotes know no other escape: a: it's becomes 'a: it''s', and a backslash
            // stays as it is.
            if (character == '\'')
                sink_.Write('\'');
            sink_.Write(character);
        }
        sink_.Write('\'');
    }

    void WriteDoubleQuoted(std::string_view text)
    {
        sink_.Write('"');
        for (const char character : text)
            WriteEscaped(character);
        sink_.Write('"');
    }

    void WriteEscaped(char character)
    {
        switch (character)
        {
        case '"':
            return sink_.Write("\\\"");
        case '\\':
            return sink_.Write("\\\\");
        case '\0':
            return sink_.Write("\\0");
        case '\b':
            return sink_.Write("\\b");
        case '\t':
            return sink_.Write("\\t");
        case '\n':
            return sink_.Write("\\n");
        case '\v':
            return sink_.Write("\\v");
        case '\f':
            return sink_.Write("\\f");
        case '\r':
            return sink_.Write("\\r");
        case '\x1B':
            return sink_.Write("\\e");
        default:
            return sink_.Write(character);
        }
    }

    ByteSink& sink_;
    const YamlSaveOptions& options_;
    const std::uint64_t step_;
    std::vector<Collection> open_;
    bool isBehindDash_ = false;
};

} // namespace

void SaveYaml(ByteSink& sink, const TagTree& document, const YamlSaveOptions& options)
{
    YamlWriter(sink, options).WriteDocument(document);
}

std::ostream& WriteYaml(std::ostream& stream, const TagTree& document)
{
    // The options are a temporary that lives until SaveYaml returns, which is as long as the
    // writer refers to them.
    WriteToStream(stream, [&](ByteSink& sink) { SaveYaml(sink, document, {.charPayloadLimit = 0}); });
    return stream;
}

} // namespace orvan::rt::bits::ttree
