/*
 * Turns a YAML text into a TagTree by pulling libyaml's events one at a time, and accepts only a
 * narrow part of the language: UTF-8, one document without markers, no anchors, aliases or tag
 * directives. The source feeds the text to the library in blocks and turns its failures into
 * errors, while the builder follows the events with a stack of open collections and a note of the
 * key that still waits for its value. Keys and values arrive as the same kind of event, so that
 * note decides how a scalar is read.
 */
#include "runtime/bits/container/ttree/serialization/base64.hpp"
#include "runtime/bits/container/ttree/serialization/text_format.hpp"

#include <yaml.h>

#include <new>
#include <vector>

namespace orvan::rt::bits::ttree
{

namespace
{

using diag::ColumnInfo;
using diag::LineInfo;

struct Event : yaml_event_t
{
    // Zeroed, so that the destructor finds nothing to free when the parser fails before it fills
    // the event.
    Event() : yaml_event_t() {}

    Event(const Event&) = delete;

    ~Event() { yaml_event_delete(this); }

    LineInfo Line() const { return LineInfo(start_mark.line + 1); }

    ColumnInfo Column() const { return ColumnInfo(start_mark.column + 1); }
};

/// The library's parser over a text in memory.
class EventSource
{
public:
    explicit EventSource(std::string_view text) : rest_(text)
    {
        if (!yaml_parser_initialize(&parser_))
            throw std::bad_alloc();
        yaml_parser_set_input(&parser_, ReadBlock, this);
    }

    // The parser keeps the address of this object for ReadBlock, so the object must stay where it
    // was made.
    EventSource(const EventSource&) = delete;

    ~EventSource() { yaml_parser_delete(&parser_); }

    void Read(Event& event)
    {
        if (!yaml_parser_parse(&parser_, &event))
            RaiseFailure();
    }

private:
    // Called by the library whenever it wants more text. A return of 1 means success, and success
    // with a size of 0 means the end of the text.
    static int ReadBlock(void* source, unsigned char* block, std::size_t size, std::size_t* sizeRead)
    {
        auto& [parser, rest] = *static_cast<EventSource*>(source);
        // The library compares each tag directive with all before it, which takes hours for a long list. A
        // document has two of its own, and one with more is refused: its text may as well end here.
        const bool hasDirectives = parser.tag_directives.top - parser.tag_directives.start > 2;
        *sizeRead = hasDirectives ? 0 : rest.copy(reinterpret_cast<char*>(block), size);
        rest.remove_prefix(*sizeRead);
        return 1;
    }

    [[noreturn]] void RaiseFailure() const
    {
        switch (parser_.error)
        {
        case YAML_MEMORY_ERROR:
            ORVAN_RAISE(LibyamlLoadError, "memory allocation failed");
        case YAML_READER_ERROR:
            ORVAN_RAISE(LibyamlLoadError, const_string::Copy(parser_.problem),
                        diag::PositionInfo(static_cast<std::int64_t>(parser_.problem_offset)));
        case YAML_SCANNER_ERROR:
        case YAML_PARSER_ERROR:
            ORVAN_RAISE(LibyamlLoadError, const_string::Copy(parser_.problem),
                        LineInfo(parser_.problem_mark.line + 1), ColumnInfo(parser_.problem_mark.column + 1));
        default:
            ORVAN_RAISE(LibyamlLogicError, "unknown parser failure");
        }
    }

    yaml_parser_t parser_;
    std::string_view rest_;
};

/// Builds the tree of one document, event by event.
class TreeBuilder
{
public:
    TreeBuilder(const ParserLimits& limits, TagTree& root) : limits_(limits), root_(root) {}

    void Consume(const Event& event)
    {
        switch (event.type)
        {
        case YAML_STREAM_START_EVENT:
            if (event.data.stream_start.encoding != YAML_UTF8_ENCODING)
                ORVAN_RAISE(YamlLoadError, "stream should be encoded in UTF-8");
            break;
        case YAML_DOCUMENT_START_EVENT:
            if (event.data.document_start.tag_directives.start !=
                event.data.document_start.tag_directives.end)
                ORVAN_RAISE(YamlLoadError, "tag directive is illegal", event.Line(), event.Column());
            // A second document in the stream has to begin with "---", so this check also keeps
            // the text to a single document.
            if (!event.data.document_start.implicit)
                ORVAN_RAISE(YamlLoadError, "document indicator should be implicit", event.Line(),
                            event.Column());
            break;
        case YAML_DOCUMENT_END_EVENT:
            if (!event.data.document_end.implicit)
                ORVAN_RAISE(YamlLoadError, "document end indicator should be implicit", event.Line(),
                            event.Column());
            break;
        case YAML_ALIAS_EVENT:
            ORVAN_RAISE(YamlLoadError, "alias is illegal", event.Line(), event.Column());
        case YAML_SCALAR_EVENT:
            CheckAnchor(event, event.data.scalar.anchor);
            if (IsKeyExpected())
                ReadKey(event);
            else
                ReadValue(event);
            break;
        case YAML_SEQUENCE_START_EVENT:
            CheckAnchor(event, event.data.sequence_start.anchor);
            if (event.data.sequence_start.tag)
                ORVAN_RAISE(YamlLoadError, "type tag for sequence is illegal", event.Line(), event.Column());
            OpenCollection(event, false);
            break;
        case YAML_MAPPING_START_EVENT:
            CheckAnchor(event, event.data.mapping_start.anchor);
            if (event.data.mapping_start.tag)
                ORVAN_RAISE(YamlLoadError, "type tag for mapping is illegal", event.Line(), event.Column());
            OpenCollection(event, true);
            break;
        case YAML_SEQUENCE_END_EVENT:
        case YAML_MAPPING_END_EVENT:
            // pending_ needs no repair here: it was cleared when the collection opened, so a
            // parent mapping expects its next key.
            open_.pop_back();
            break;
        case YAML_STREAM_END_EVENT:
            break;
        default:
            ORVAN_RAISE(LibyamlLogicError, "unknown parser event");
        }
    }

private:
    struct Collection
    {
        TagTree& node;
        bool isMapping;
    };

    /// What has been read of a mapping's next entry.
    enum class Pending
    {
        Nothing,
        Key,
        PayloadKey,
    };

    static void CheckAnchor(const Event& event, const yaml_char_t* anchor)
    {
        if (anchor)
            ORVAN_RAISE(YamlLoadError, "anchor is illegal", event.Line(), event.Column());
    }

    static std::string_view ScalarText(const Event& event)
    {
        return {reinterpret_cast<const char*>(event.data.scalar.value), event.data.scalar.length};
    }

    static Array<char> ReadPayload(const Event& event)
    {
        const auto* const tag = reinterpret_cast<const char*>(event.data.scalar.tag);
        if (!tag)
            return Array<char>(ScalarText(event));
        // The library has already resolved the handle: "!binary" arrives as written, whereas
        // "!!binary" arrives in its long form and is refused.
        if (tag != std::string_view("!binary"))
            ORVAN_RAISE(YamlLoadError, "type tag for value scalar should be '!binary'", event.Line(),
                        event.Column());
        return ReadBase64(ScalarText(event));
    }

    // True between the entries of a mapping. In "k: [a]" it holds for k, but not for a, because
    // the innermost collection is then a sequence.
    bool IsKeyExpected() const
    {
        return !open_.empty() && open_.back().isMapping && pending_ == Pending::Nothing;
    }

    void ReadKey(const Event& event)
    {
        const std::string_view key = ScalarText(event);
        const yaml_scalar_style_t style = event.data.scalar.style;
        if (event.data.scalar.tag)
            ORVAN_RAISE(YamlLoadError, "type tag for key scalar is illegal", event.Line(), event.Column());
        if (!key.empty() && style != YAML_PLAIN_SCALAR_STYLE)
            ORVAN_RAISE(YamlLoadError, "non-empty key scalar style should be plain", event.Line(),
                        event.Column());
        if (style == YAML_LITERAL_SCALAR_STYLE || style == YAML_FOLDED_SCALAR_STYLE)
            ORVAN_RAISE(YamlLoadError, "empty key scalar style should be plain or quoted", event.Line(),
                        event.Column());
        // Tested before the characters of a tag are, and it makes no child: the value goes to the
        // mapping's own node.
        if (key == "$payload")
        {
            pending_ = Pending::PayloadKey;
            return;
        }
        const std::size_t valid = kTagCharacters.CountLeading(key);
        if (valid < key.size())
            ORVAN_RAISE(YamlLoadError, "invalid tag character", diag::ValueInfo<char>(key[valid]),
                        event.Line());
        // Made now, so that the beginning of a document shows which value it breaks off in.
        entry_ = &open_.back().node.Append(key).tree;
        pending_ = Pending::Key;
    }

    void ReadValue(const Event& event)
    {
        // Read before NodeForValue is called, so that a value refused for its tag or its base64
        // adds no item to a sequence.
        Array<char> payload = ReadPayload(event);
        (pending_ == Pending::PayloadKey ? open_.back().node : NodeForValue()).payload = std::move(payload);
        pending_ = Pending::Nothing;
        CountNode();
    }

    void OpenCollection(const Event& event, bool isMapping)
    {
        // Counts the collection about to open, so a limit of 2 refuses a third level. Scalars
        // don't count towards the depth, and 0 means no limit.
        const std::uint64_t depth = open_.size() + 1;
        if (limits_.depth != 0 && depth > limits_.depth)
            ORVAN_RAISE(YamlLoadError, "depth limit exceeded", diag::ValueInfo<std::uint64_t>(depth));
        CountNode();
        if (IsKeyExpected())
            ORVAN_RAISE(YamlLoadError, "key should be scalar", event.Line(), event.Column());
        if (pending_ == Pending::PayloadKey)
            ORVAN_RAISE(YamlLoadError, "payload should be scalar", event.Line(), event.Column());

        // NodeForValue looks at pending_ and the innermost collection, so it has to run before
        // either changes.
        open_.push_back({NodeForValue(), isMapping});
        pending_ = Pending::Nothing;
    }

    /// The node that the latest key has been made, or a new item of a sequence, or the root.
    TagTree& NodeForValue()
    {
        if (pending_ == Pending::Key)
            return *entry_;
        return open_.empty() ? root_ : open_.back().node.Append("").tree;
    }

    // Counts collections and value scalars, the one behind "$payload" included, but no keys:
    // {$payload: x, a: y} counts 3.
    void CountNode()
    {
        CheckLimit<YamlLoadError>(++nodeCount_, limits_.nodeNumber, "node number limit exceeded");
    }

    const ParserLimits& limits_;
    TagTree& root_;
    // From the root's collection to the innermost. Children are appended to the innermost node
    // alone, so no node further out gains a child while the references to those inside it are in
    // use.
    std::vector<Collection> open_;
    TagTree* entry_ = nullptr; ///< of the mapping, whose key has been read
    Pending pending_ = Pending::Nothing;
    std::uint64_t nodeCount_ = 0;
};

} // namespace

TagTree LoadYaml(std::string_view text, const ParserLimits& limits)
{
    TagTree document;
    TreeBuilder builder(limits, document);
    // The document and its builder stand outside the lambda, so what was stored before an
    // exception leaves the lambda is still in the tree.
    const auto read = [&]
    {
        EventSource source(text);
        for (yaml_event_type_t type = YAML_NO_EVENT; type != YAML_STREAM_END_EVENT;)
        {
            // A new event for each turn: the parser overwrites what it is given without freeing
            // it, and the destructor releases it once the builder is done.
            Event event;
            source.Read(event);
            builder.Consume(event);
            type = event.type;
        }
    };
    ReadOn(limits, read);
    return document;
}

} // namespace orvan::rt::bits::ttree
