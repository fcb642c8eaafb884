/*
 * Reads JSON text into a tree and writes a tree as JSON. An object or array becomes a node with
 * children, a scalar becomes a payload, and two reserved member names carry the payload of a node
 * that can't be written as a bare string. Reader and writer each keep a stack of open scopes: one
 * step handles one child or one closing bracket, until the stack is empty. The reader keeps a view
 * of the remaining text, which it shortens only from the front. The writer knows no escapes and
 * puts what would need them into base64.
 */
#include "runtime/bits/container/ttree/serialization/base64.hpp"
#include "runtime/bits/container/ttree/serialization/text_format.hpp"

#include <boost/locale/utf.hpp>

#include <algorithm>
#include <charconv>
#include <iterator>
#include <optional>
#include <vector>

namespace orvan::rt::bits::ttree
{

namespace
{

// Members that hold the payload of their object's own node.
constexpr std::string_view kTextMember = "$text";
constexpr std::string_view kBinaryMember = "$binary";

// Besides the blank these are the codes 9 to 13, so vertical tab and form feed count as well.
constexpr CharacterSet kBlanks([](char character)
                               { return character == ' ' || (character >= '\t' && character <= '\r'); });

constexpr CharacterSet kDigits([](char character) { return character >= '0' && character <= '9'; });

/// What a string holds without an escape.
constexpr CharacterSet kStringCharacters([](char character)
                                         { return character != '"' && character != '\\'; });

// What the writer puts between quotes as it is. Control characters, bytes above "~", quotes and
// backslashes would need an escape, so payloads with them go out in base64.
constexpr CharacterSet kPayloadCharacters(
    [](char character)
    { return character >= ' ' && character <= '~' && kStringCharacters.Contains(character); });

/// Builds the tree while it reads.
class JsonReader
{
public:
    JsonReader(std::string_view text, const ParserLimits& limits, TagTree& document)
        : text_(text), rest_(text), limits_(limits), document_(document)
    {
    }

    // The first value is the root. If it is a scalar, no scope opens and the loop doesn't run.
    // Only blanks may follow the root.
    void ReadDocument()
    {
        ReadValue({});
        while (!scopes_.empty())
            ReadInScope();
        SkipBlanks();
        if (!rest_.empty())
            RaiseInvalidInput();
    }

private:
    struct Scope
    {
        TagTree* node;
        bool isArray;
        bool isEmpty = true;
    };

    [[noreturn]] void RaiseInvalidInput() const
    {
        // The rest always begins somewhere in the whole text, so the line feeds between the two
        // starts give the line: after two of them it is 3.
        const auto line = 1 + std::count(text_.data(), rest_.data(), '\n');
        ORVAN_RAISE(JsonLoadError, "invalid JSON input", diag::LineInfo(static_cast<std::uint64_t>(line)));
    }

    /// Reads the next member or element of the innermost object or array, or its end.
    void ReadInScope()
    {
        Scope& scope = scopes_.back();
        SkipBlanks();
        // Looked for before the comma, so "[]" passes. In "[1,]" the comma is taken first, and the
        // bracket then fails as a value.
        if (Take(scope.isArray ? "]" : "}"))
            return scopes_.pop_back();
        if (!scope.isEmpty)
            Expect(",");
        // Set before the value is read, since that may push a scope and leave this reference
        // dangling.
        scope.isEmpty = false;
        ReadValue(scope.isArray ? std::string_view() : ReadName());
    }

    // The name may be a view of decodedName_, so it holds only until the next name with an escape
    // is read.
    std::string_view ReadName()
    {
        SkipBlanks();
        Expect("\"");
        const std::string_view name = ReadString(decodedName_);
        SkipBlanks();
        Expect(":");
        return name;
    }

    void ReadValue(std::string_view name)
    {
        SkipBlanks();
        const bool isArray = Take("[");
        if (isArray || Take("{"))
        {
            // Only objects and arrays count as levels: "[[1]]" has depth 2.
            CheckLimit<JsonLoadError>(scopes_.size() + 1, limits_.depth, "depth limit exceeded");
            scopes_.push_back({&MakeNode(name), isArray});
            return;
        }

        // The root and the elements of arrays come with an empty name, which matches neither
        // reserved member. So a scope is open whenever the next line uses the innermost one.
        const bool isBinary = name == kBinaryMember;
        // Made first, so that the beginning of a document shows which value it breaks off in.
        TagTree& node = isBinary || name == kTextMember ? *scopes_.back().node : MakeNode(name);
        const std::optional<std::string_view> value = ReadScalar();
        // Numbers and truth values keep their spelling, so 1.50 stays "1.50". A null leaves the
        // payload untouched.
        if (value)
            node.payload = isBinary ? ReadBase64(*value) : Array<char>(*value);
    }

    /// The node for a value: a new child of the innermost scope, or the root.
    TagTree& MakeNode(std::string_view tag)
    {
        // The root isn't counted, and neither are the reserved members with a scalar, which make
        // no node.
        if (scopes_.empty())
            return document_;
        CheckLimit<JsonLoadError>(++nodeCount_, limits_.nodeNumber, "node number limit exceeded");
        return scopes_.back().node->Append(tag).tree;
    }

    /// The text of a string, number or truth value; nothing for null.
    std::optional<std::string_view> ReadScalar()
    {
        if (Take("\""))
            return ReadString(decodedValue_);
        if (Take("null"))
            return std::nullopt;
        const std::string_view start = rest_;
        if (!Take("true") && !Take("false"))
            SkipNumber();
        // The length is what the reader has consumed since the start: for "-1.5,\n" the rest
        // shrinks from 6 to 2 characters, which gives "-1.5".
        return start.substr(0, start.size() - rest_.size());
    }

    /// Reads up to the closing quote. A text with escapes is decoded into the given one.
    std::string_view ReadString(std::string& decoded)
    {
        std::string_view text = TakeBytes(kStringCharacters.CountLeading(rest_));
        // Without an escape the result is a view of the input, and nothing is copied.
        if (Take("\""))
            return text;
        decoded.clear();
        do
        {
            // Text before an escape and the escape itself are added in turn. If the input ends
            // inside the string, ReadEscape finds no backslash and raises.
            decoded += text;
            ReadEscape(decoded);
            text = TakeBytes(kStringCharacters.CountLeading(rest_));
        } while (!Take("\""));
        return decoded += text;
    }

    void ReadEscape(std::string& decoded)
    {
        // The two strings belong together by position: "n" is at index 5 of the first, the line
        // feed at index 5 of the second. Change them together.
        constexpr std::string_view kEscapes = "\"\\/bfnrt";
        constexpr std::string_view kCharacters = "\"\\/\b\f\n\r\t";
        Expect("\\");
        if (Take("u"))
        {
            boost::locale::utf::utf_traits<char>::encode(ReadCodePoint(), std::back_inserter(decoded));
            return;
        }
        // A backslash at the very end of the input is treated like an unknown escape.
        const std::size_t index = rest_.empty() ? kEscapes.npos : kEscapes.find(rest_.front());
        if (index == kEscapes.npos)
            RaiseInvalidInput();
        rest_.remove_prefix(1);
        decoded += kCharacters[index];
    }

    /// Reads what stands behind "\u". Characters beyond the first 65536 are written as two surrogates.
    boost::locale::utf::code_point ReadCodePoint()
    {
        using Utf16 = boost::locale::utf::utf_traits<char16_t>;
        const char16_t first = ReadCodeUnit();
        // A second surrogate can't come first, and a first one must be followed by a second. D83D
        // and DE00 together give 1F600.
        if (Utf16::is_second_surrogate(first))
            RaiseInvalidInput();
        if (!Utf16::is_first_surrogate(first))
            return first;
        Expect("\\u");
        const char16_t second = ReadCodeUnit();
        if (!Utf16::is_second_surrogate(second))
            RaiseInvalidInput();
        return Utf16::combine_surrogate(first, second);
    }

    char16_t ReadCodeUnit()
    {
        constexpr std::size_t kDigitNumber = 4;
        const std::string_view digits = TakeBytes(kDigitNumber);
        std::uint16_t unit = 0;
        const char* const end = digits.data() + digits.size();
        // The length is checked first, because the input may end early. The parser stops at the
        // first character that is no hexadecimal digit, so "12G4" ends before the fourth and is
        // refused. Four digits always fit in 16 bits.
        if (digits.size() < kDigitNumber || std::from_chars(digits.data(), end, unit, 16).ptr != end)
            RaiseInvalidInput();
        return unit;
    }

    // Checks the form only and computes no value, so no number is too large. It takes more than
    // standard JSON does: a leading plus, leading zeros, ".5", "5.", infinity and nan, in any case
    // of letters.
    void SkipNumber()
    {
        TakeSign();
        if (TakeWord("inf"))
        {
            // The longer word is optional. After "infin" the letters "in" remain, and whatever
            // reads on refuses them.
            TakeWord("inity");
            return;
        }
        if (TakeWord("nan"))
        {
            if (Take("("))
            {
                // Without a closing bracket the search gives npos; the minimum then skips to the
                // end, where the next line raises.
                rest_.remove_prefix(std::min(rest_.find(')'), rest_.size()));
                Expect(")");
            }
            return;
        }

        const std::size_t wholeDigits = SkipDigits();
        const std::size_t fractionDigits = Take(".") ? SkipDigits() : 0;
        // Digits may be absent on one side of the point, but not on both.
        if (wholeDigits + fractionDigits == 0)
            RaiseInvalidInput();
        if (TakeWord("e"))
        {
            TakeSign();
            if (SkipDigits() == 0)
                RaiseInvalidInput();
        }
    }

    std::size_t SkipDigits()
    {
        const std::size_t count = kDigits.CountLeading(rest_);
        rest_.remove_prefix(count);
        return count;
    }

    // Returns fewer bytes if the text ends before, so a caller that needs an exact number must
    // check the size.
    std::string_view TakeBytes(std::size_t size)
    {
        const std::string_view taken = rest_.substr(0, size);
        rest_.remove_prefix(taken.size());
        return taken;
    }

    void TakeSign() { Take("-") || Take("+"); }

    /// Takes a word of any case, given in lower case.
    bool TakeWord(std::string_view word)
    {
        // Setting this bit turns an upper-case ASCII letter into its lower-case one. The words
        // hold only letters, so no other character can match.
        const auto isSame = [](char character, char lower) { return (character | 0x20) == lower; };
        const std::string_view start = rest_.substr(0, word.size());
        // Compares the lengths as well, so a rest shorter than the word is no match.
        const bool isThere = std::equal(start.begin(), start.end(), word.begin(), word.end(), isSame);
        if (isThere)
            rest_.remove_prefix(word.size());
        return isThere;
    }

    bool Take(std::string_view token)
    {
        const bool isThere = rest_.starts_with(token);
        if (isThere)
            rest_.remove_prefix(token.size());
        return isThere;
    }

    void Expect(std::string_view token)
    {
        if (!Take(token))
            RaiseInvalidInput();
    }

    void SkipBlanks()
    {
        while (!rest_.empty() && kBlanks.Contains(rest_.front()))
            rest_.remove_prefix(1);
    }

    const std::string_view text_;
    std::string_view rest_;
    const ParserLimits& limits_;
    TagTree& document_;
    std::string decodedName_;
    std::string decodedValue_;
    // Innermost last. Only the node of the last one gets children, so the lists that hold the
    // nodes of all open scopes don't grow meanwhile.
    std::vector<Scope> scopes_;
    std::uint64_t nodeCount_ = 0;
};

// Writes in one pass from the root down. A scope is pushed when its bracket opens and popped just
// before it closes, so the number of scopes is also the depth of indentation.
class JsonWriter
{
public:
    JsonWriter(ByteSink& sink, const JsonSaveOptions& options) : sink_(sink), options_(options) {}

    void WriteDocument(const TagTree& document)
    {
        // Alone, "null" would be taken for a word in YAML.
        if (document.Size() == 0 && document.payload.empty())
            return sink_.Write("{}");
        WriteNode(document);
        while (!scopes_.empty())
            WriteInScope();
    }

private:
    /// An object or array whose children are being written.
    struct Scope
    {
        TagTree::const_iterator next;
        TagTree::const_iterator end;
        bool isArray;
        bool isFirst = true;
    };

    /// Writes a leaf, or the beginning of an object or array.
    void WriteNode(const TagTree& node)
    {
        const bool hasPayload = !node.payload.empty();
        if (node.Size() == 0)
            return hasPayload ? WriteLeaf(node) : sink_.Write("null");

        const bool isArray = options_.sequenceStyle == args::JsonSequenceStyle::Array && IsList(node);
        // Pushed before the line starts, so that the content is indented one level deeper than its
        // bracket.
        scopes_.push_back({node.begin(), node.end(), isArray});
        sink_.Write(isArray ? '[' : '{');
        StartLine();
        if (hasPayload)
        {
            WritePayloadMember(node);
            // A node that gets here has at least one child, so this comma is always followed by
            // another entry. The first child then writes none of its own.
            sink_.Write(',');
            StartLine();
        }
    }

    /// Writes the next child of the innermost object or array, or its end.
    void WriteInScope()
    {
        Scope& scope = scopes_.back();
        if (scope.next == scope.end)
        {
            // Fetched before the pop, which destroys the scope. The pop comes before the new line,
            // so that the bracket stands at the depth of its parent.
            const char bracket = scope.isArray ? ']' : '}';
            scopes_.pop_back();
            StartLine();
            return sink_.Write(bracket);
        }
        if (!scope.isFirst)
        {
            sink_.Write(',');
            StartLine();
        }
        scope.isFirst = false;
        // Advanced before the child is written, which may push a scope and invalidate the
        // reference to this one.
        const auto& child = *scope.next++;
        if (!scope.isArray)
        {
            sink_.Write('"');
            // Tags go out without escapes, so they have to pass the check first.
            sink_.Write(CheckedTag<JsonSaveError>(child.tag));
            EndName();
        }
        WriteNode(child.tree);
    }

    // A payload that is no plain text needs an object around it, as a bare string would be read
    // back as text.
    void WriteLeaf(const TagTree& node)
    {
        if (IsText(node))
            return WriteString(Text(node));
        sink_.Write('{');
        WritePayloadMember(node);
        sink_.Write('}');
    }

    void WritePayloadMember(const TagTree& node)
    {
        const bool isText = IsText(node);
        sink_.Write('"');
        sink_.Write(isText ? kTextMember : kBinaryMember);
        EndName();
        if (isText)
            return WriteString(Text(node));
        sink_.Write('"');
        // Without a line width, so the string has no line feed inside.
        WriteBase64(sink_, Text(node));
        sink_.Write('"');
    }

    bool IsText(const TagTree& node) const
    {
        return IsPlainText(Text(node), options_.charPayloadLimit, kPayloadCharacters);
    }

    void WriteString(std::string_view text)
    {
        sink_.Write('"');
        sink_.Write(text);
        sink_.Write('"');
    }

    void EndName()
    {
        // The blank after the colon is left out when there is no indentation.
        constexpr std::string_view kEnd = "\": ";
        sink_.Write(kEnd.substr(0, options_.indent == 0 ? 2 : 3));
    }

    // With an indent of 4 and two open scopes a line begins with 8 blanks; with 0 the whole
    // document stays on one line.
    void StartLine()
    {
        if (options_.indent == 0)
            return;
        sink_.Write('\n');
        sink_.Fill(scopes_.size() * options_.indent, ' ');
    }

    ByteSink& sink_;
    const JsonSaveOptions& options_;
    std::vector<Scope> scopes_;
};

} // namespace

TagTree LoadJson(std::string_view text, const ParserLimits& limits)
{
    // The reader fills this tree in place, so what was read before a failure is kept if ReadOn
    // returns normally.
    TagTree document;
    ReadOn(limits, [&] { JsonReader(text, limits, document).ReadDocument(); });
    return document;
}

// Leaves the last block in the sink; the caller flushes and learns there whether all was taken.
void SaveJson(ByteSink& sink, const TagTree& document, const JsonSaveOptions& options)
{
    JsonWriter(sink, options).WriteDocument(document);
}

} // namespace orvan::rt::bits::ttree
