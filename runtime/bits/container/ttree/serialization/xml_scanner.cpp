/*
 * Splits XML text into parts that the caller pulls one at a time, and checks the syntax on the
 * way. The unread rest of the text shrinks from the front, a flag tells whether a start tag is
 * still being read, and a stack of open names is matched against the closing tags. Names and
 * sources are views into the text, which must therefore outlive the scanner; from their position
 * the line and column for errors are worked out. References are decoded only on request.
 */
#include "runtime/bits/container/ttree/serialization/xml_scanner.hpp"

#include "runtime/bits/container/ttree/serialization/error.hpp"
#include "runtime/bits/container/ttree/serialization/text_format.hpp"

#include <boost/locale/utf.hpp>

#include <algorithm>
#include <charconv>
#include <iterator>

namespace orvan::rt::bits::ttree
{

namespace
{

constexpr CharacterSet
    kBlanks([](char character)
            { return std::string_view(" \t\n\r").find(character) != std::string_view::npos; });

// Names may hold more than a tag may: that is for the reader to judge.
constexpr CharacterSet kElementNameCharacters(
    [](char character)
    { return !kBlanks.Contains(character) && character != '/' && character != '>' && character != '?'; });

// The '=' must end the name, or a="1" would be taken as a name as a whole.
constexpr CharacterSet kAttributeNameCharacters(
    [](char character)
    {
        return kElementNameCharacters.Contains(character) && character != '<' && character != '=' &&
               character != '!';
    });

std::string_view TakeLeading(std::string_view& text, const CharacterSet& characters)
{
    const std::string_view leading = text.substr(0, characters.CountLeading(text));
    text.remove_prefix(leading.size());
    return leading;
}

} // namespace

// The text ends at its first null character, so what follows it is never read. A UTF-8 byte order
// mark at the start is passed over.
XmlScanner::XmlScanner(std::string_view text, args::XmlWhitespaces whitespaces)
    : text_(text.substr(0, text.find('\0'))),
      rest_(text_),
      trimsText_(whitespaces == args::XmlWhitespaces::Trim)
{
    Take("\xEF\xBB\xBF");
}

XmlScanner::Part XmlScanner::Next()
{
    // After an Element part, its attributes come one by one. For <a b="1"/> the calls return
    // Element, Attribute and ElementEnd, so an empty element also gets its end reported.
    if (isInTag_)
    {
        SkipBlanks();
        if (!rest_.empty() && kAttributeNameCharacters.Contains(rest_.front()))
            return ReadAttribute();
        isInTag_ = false;
        if (Take('/'))
        {
            Expect('>', "expected >");
            return EndElement();
        }
        Expect('>', "expected >");
    }

    for (;;)
    {
        // Outside of elements blanks never matter. Inside, without trimming, blanks between two
        // tags are reported as a text.
        if (trimsText_ || openNames_.empty())
            SkipBlanks();
        // If an element is still open at the end of the text, this goes on to ReadText, which
        // raises the error.
        if (rest_.empty() && openNames_.empty())
            return Part::TextEnd;
        if (!rest_.starts_with('<'))
            return ReadText();

        rest_.remove_prefix(1);
        if (Take('!'))
        {
            if (ReadCharacterData())
                return Part::CharacterData;
        }
        else if (Take('?'))
        {
            if (ReadInstruction())
                return Part::Instruction;
        }
        else
        {
            // Without an open element the '/' is not taken, and ReadElement then fails for want of
            // a name.
            return !openNames_.empty() && Take('/') ? ReadElementEnd() : ReadElement();
        }
    }
}

/// Reads on behind "<!". False if something else than character data is skipped there.
bool XmlScanner::ReadCharacterData()
{
    if (Take("[CDATA["))
    {
        source_ = TakePast("]]>");
        return true;
    }
    if (Take("--"))
        TakePast("-->");
    else if (Take("DOCTYPE"))
        SkipDocumentType();
    else
        TakePast(">");
    return false;
}

/// Reads on behind "<?". False for the XML declaration, which is skipped.
bool XmlScanner::ReadInstruction()
{
    // Leaves the target in name_ and the data behind the blanks in source_. For <?a b c?> these
    // are "a" and "b c".
    source_ = TakePast("?>");
    name_ = TakeLeading(source_, kElementNameCharacters);
    const std::string_view blanks = TakeLeading(source_, kBlanks);
    return name_ != "xml" || blanks.empty();
}

XmlScanner::Part XmlScanner::ReadElement()
{
    name_ = TakeLeading(rest_, kElementNameCharacters);
    if (name_.empty())
        Fail("expected element name");
    openNames_.push_back(name_);
    isInTag_ = true;
    return Part::Element;
}

XmlScanner::Part XmlScanner::ReadAttribute()
{
    name_ = TakeLeading(rest_, kAttributeNameCharacters);
    SkipBlanks();
    Expect('=', "expected =");
    SkipBlanks();
    // The null character stands for the end of the text and can't be met in it, since the
    // constructor cuts the text there.
    const char quote = rest_.empty() ? '\0' : rest_.front();
    if (quote != '"' && quote != '\'')
        Fail("expected ' or \"");
    rest_.remove_prefix(1);
    // Without a closing quote this takes the whole rest, and Expect then fails at the end of the
    // text.
    source_ = rest_.substr(0, rest_.find(quote));
    rest_.remove_prefix(source_.size());
    Expect(quote, "expected ' or \"");
    return Part::Attribute;
}

XmlScanner::Part XmlScanner::ReadText()
{
    if (openNames_.empty())
        Fail("expected <");
    source_ = rest_.substr(0, rest_.find('<'));
    rest_.remove_prefix(source_.size());
    if (rest_.empty())
        Fail("unexpected end of data");
    // Needs no test for an empty source: the blanks in front were skipped, so the text starts with
    // another character, at which the loop stops.
    while (trimsText_ && kBlanks.Contains(source_.back()))
        source_.remove_suffix(1);
    return Part::Text;
}

XmlScanner::Part XmlScanner::ReadElementEnd()
{
    if (TakeLeading(rest_, kElementNameCharacters) != openNames_.back())
        Fail("invalid closing tag name");
    SkipBlanks();
    Expect('>', "expected >");
    return EndElement();
}

XmlScanner::Part XmlScanner::EndElement()
{
    openNames_.pop_back();
    return Part::ElementEnd;
}

// In <!DOCTYPE a [<!ENTITY b "c">]> the first '>' stands at depth 1 and is passed over; the
// second, behind the bracket, ends the declaration.
void XmlScanner::SkipDocumentType()
{
    // An internal subset stands in brackets.
    for (std::size_t depth = 0; !rest_.empty();)
    {
        const char character = rest_.front();
        rest_.remove_prefix(1);
        if (character == '>' && depth == 0)
            return;
        if (character == '[')
            ++depth;
        else if (character == ']' && depth > 0)
            --depth;
    }
    Fail("unexpected end of data");
}

// Returns the source itself if it has no '&', otherwise a view of decoded_, which holds until the
// next call that decodes. Since it may lie outside the text, the result is no piece for LineOf or
// ColumnOf.
std::string_view XmlScanner::Decode()
{
    std::size_t reference = source_.find('&');
    if (reference == source_.npos)
        return source_;

    decoded_.clear();
    std::string_view source = source_;
    for (; reference != source.npos; reference = source.find('&'))
    {
        // What has been decoded is not looked at again, so "&amp;lt;" becomes "&lt;" and not "<".
        decoded_ += source.substr(0, reference);
        source.remove_prefix(reference);
        source.remove_prefix(DecodeReference(source));
    }
    decoded_ += source;
    return decoded_;
}

/// Decodes the reference, or what looks like one, at the start of a text. Returns how long it is.
std::size_t XmlScanner::DecodeReference(std::string_view source)
{
    constexpr struct
    {
        std::string_view name;
        char character;
    } kNamed[] = {{"&lt;", '<'}, {"&gt;", '>'}, {"&amp;", '&'}, {"&quot;", '"'}, {"&apos;", '\''}};

    for (const auto& [name, character] : kNamed)
    {
        if (source.starts_with(name))
        {
            decoded_ += character;
            return name.size();
        }
    }
    // An unknown name is no error: only its '&' is taken, and the rest follows as ordinary text.
    if (!source.starts_with("&#"))
    {
        decoded_ += '&';
        return 1;
    }

    // For "&#x20AC;" the digits start at 3, next stops at the ';' at 7, and the length returned is
    // 8. The character is added as three bytes of UTF-8.
    const bool isHex = source.starts_with("&#x");
    const char* const digits = source.data() + (isHex ? 3 : 2);
    const char* const end = source.data() + source.size();
    boost::locale::utf::code_point code = 0;
    // Fails when there are no digits and when the number is too large for the type, as well as for
    // values that are no code points.
    const auto [next, failure] = std::from_chars(digits, end, code, isHex ? 16 : 10);
    if (failure != std::errc() || !boost::locale::utf::is_valid_codepoint(code))
        Fail("invalid numeric character entity", source);
    if (next == end || *next != ';')
        Fail("expected ;", source.substr(static_cast<std::size_t>(next - source.data())));
    boost::locale::utf::utf_traits<char>::encode(code, std::back_inserter(decoded_));
    return next + 1 - source.data();
}

void XmlScanner::SkipBlanks()
{
    while (!rest_.empty() && kBlanks.Contains(rest_.front()))
        rest_.remove_prefix(1);
}

bool XmlScanner::Take(std::string_view token)
{
    const bool isThere = rest_.starts_with(token);
    if (isThere)
        rest_.remove_prefix(token.size());
    return isThere;
}

void XmlScanner::Expect(char character, const const_string& phrase)
{
    if (!Take(character))
        Fail(phrase);
}

/// Goes behind the next such token and returns what stands before it.
std::string_view XmlScanner::TakePast(std::string_view token)
{
    // If the token is missing, this is the whole rest, and Take then fails.
    const std::string_view before = rest_.substr(0, rest_.find(token));
    rest_.remove_prefix(before.size());
    if (!Take(token))
        Fail("unexpected end of data");
    return before;
}

// The piece must be a view into text_, though it may be empty or stand at its end, because only
// its address is used.
diag::LineInfo XmlScanner::LineOf(std::string_view piece) const
{
    return diag::LineInfo(1 + static_cast<std::uint64_t>(std::count(text_.data(), piece.data(), '\n')));
}

diag::ColumnInfo XmlScanner::ColumnOf(std::string_view piece) const
{
    // Columns count bytes from 1. In "ab\ncd" the piece "d" has 4 bytes before it and its line
    // starts at 3, which gives column 2.
    const std::string_view before = text_.substr(0, static_cast<std::size_t>(piece.data() - text_.data()));
    const std::size_t lineStart = before.rfind('\n') + 1; // 0 on the first line
    return diag::ColumnInfo(before.size() - lineStart + 1);
}

void XmlScanner::Fail(const const_string& phrase, std::string_view piece) const
{
    ORVAN_RAISE(RapidxmlLoadError, phrase, LineOf(piece), ColumnOf(piece));
}

} // namespace orvan::rt::bits::ttree
