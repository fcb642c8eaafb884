/*
 * Recognises, measures and parses the head of an HTTP request or response. While bytes are still
 * arriving, CanBeginRequest or CanBeginResponse tells early whether they can lead to a head, and
 * FindHeadSize tells where it ends. The parsers expect exactly the text of that size: they pass
 * one Scanner from step to step, each going on where the last one stopped, and a step that fails
 * ends the parse without a result. Sets of characters, filled at compile time, decide where an
 * element stops.
 */
#include "runtime/bits/network/websocket/http_head.hpp"

#include "runtime/bits/container/string/coerce.hpp"

#include <boost/algorithm/string/case_conv.hpp>
#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/trim.hpp>

#include <algorithm>

namespace orvan::rt::bits::net::websocket
{

namespace
{

/// A set of ASCII characters, from single ones and ranges such as "a-z".
class CharacterSet
{
public:
    consteval explicit CharacterSet(std::string_view definition)
    {
        while (!definition.empty())
        {
            // A minus at the end stands for itself: the tail "~-" has only two characters left, so
            // it is no range.
            const bool isRange = definition.size() > 2 && definition[1] == '-';
            for (int character = definition[0]; character <= definition[isRange ? 2 : 0]; ++character)
                isMember_[character] = true;
            definition.remove_prefix(isRange ? 3 : 1);
        }
    }

    constexpr bool Has(char character) const { return isMember_[static_cast<std::uint8_t>(character)]; }

private:
    bool isMember_[256] = {};
};

constexpr CharacterSet kBlanks(" \t");
constexpr CharacterSet kDigits("0-9");
constexpr CharacterSet kTokenCharacters("0-9A-Za-z!#$%&'*+.^_`|~-");
constexpr CharacterSet kTextCharacters("\t -~");
constexpr CharacterSet kHostCharacters("0-9A-Za-z._~-");
constexpr CharacterSet kAddressCharacters("0-9A-Fa-f:");
constexpr CharacterSet kPathCharacters("0-9A-Za-z._~%!$&'()*+,;=:@/?-");

/// Takes one element after another off a text. What isn't there leaves the text as it is.
class Scanner
{
public:
    explicit Scanner(std::string_view text) : rest_(text) {}

    std::string_view Rest() const { return rest_; }

    bool IsAtEnd() const { return rest_.empty(); }

    bool Skip(std::string_view literal)
    {
        if (!rest_.starts_with(literal))
            return false;
        rest_.remove_prefix(literal.size());
        return true;
    }

    bool SkipLineEnd() { return Skip("\r\n") || Skip("\n"); }

    void SkipEmptyLines()
    {
        while (SkipLineEnd())
        {
        }
    }

    bool SkipBlanks() { return !Take(kBlanks).empty(); }

    /// As many characters of the set as there are.
    std::string_view Take(const CharacterSet& set)
    {
        const auto end = std::ranges::find_if_not(rest_, [&](char character) { return set.Has(character); });
        const std::string_view taken(rest_.begin(), end);
        rest_.remove_prefix(taken.size());
        return taken;
    }

    template <typename Number>
    bool TakeNumber(Number& number)
    {
        // The digits are taken even if they make no Number; number is 0 then, and the callers give
        // up.
        const std::optional<Number> value = str::TryCoerce<Number>(Take(kDigits));
        number = value.value_or(0);
        return value.has_value();
    }

private:
    std::string_view rest_;
};

/// What was taken since a scanner's text was this one.
std::string_view TakenSince(std::string_view start, const Scanner& scanner)
{
    // Works by length, so the scanner's text has to be a tail of start: with 10 characters at the
    // start and 4 left, the first 6 were taken.
    return start.substr(0, start.size() - scanner.Rest().size());
}

/// In the pattern, "0" is any digit and a blank is one or more of them.
bool CanBegin(std::string_view text, std::string_view pattern)
{
    Scanner scanner(text);
    scanner.SkipEmptyLines();
    // This may be the first half of an empty line whose LF hasn't arrived.
    if (scanner.Rest() == "\r")
        return true;
    for (const char expected : pattern)
    {
        // Text that ends before the pattern does may still go on well: "GE" passes for "GET ",
        // "GEX" doesn't.
        if (scanner.IsAtEnd())
            return true;
        const char first = scanner.Rest().front();
        if (expected == ' ' ? !scanner.SkipBlanks()
                            : !(expected == '0' ? kDigits.Has(first) : first == expected))
            return false;
        if (expected != ' ')
            scanner.Skip({&first, 1});
    }
    return true;
}

bool ParseVersion(Scanner& scanner, HttpVersion& version)
{
    return scanner.Skip("HTTP/") && scanner.TakeNumber(version.major) && scanner.Skip(".") &&
           scanner.TakeNumber(version.minor);
}

bool ParseAuthority(Scanner& scanner, std::optional<std::string>& authority)
{
    // Takes "localhost:80" and, in brackets, addresses with colons. The port is read only to be
    // checked and stays in the text, as CheckRequest compares the whole with the host field.
    const std::string_view start = scanner.Rest();
    const bool hasHost = scanner.Skip("[") ? !scanner.Take(kAddressCharacters).empty() && scanner.Skip("]")
                                           : !scanner.Take(kHostCharacters).empty();
    std::uint16_t port;
    if (!hasHost || (scanner.Skip(":") && !scanner.TakeNumber(port)))
        return false;
    authority = TakenSince(start, scanner);
    return true;
}

bool ParseTarget(Scanner& scanner, RequestHead& head)
{
    if (scanner.Skip("http://") && !ParseAuthority(scanner, head.authority))
        return false;
    head.path = scanner.Take(kPathCharacters);
    return head.path.starts_with('/');
}

void AddField(HeaderFields& fields, std::string_view name, std::string value)
{
    // A value continued over lines still has their line ends inside: "a\r\n b" becomes "a b".
    std::erase_if(value, boost::is_any_of("\r\n"));
    boost::trim_if(value, boost::is_any_of(" \t"));
    const auto [field, isNew] =
        fields.try_emplace(boost::to_lower_copy(std::string(name), std::locale::classic()), value);
    // "a" and a later "b" become "a, b", in the order of arrival, so a list of protocols may be
    // spread over several fields.
    if (!isNew)
        field->second += ", " + value;
}

/// The fields with the empty line behind them. A line that begins with blanks goes on with the value.
bool ParseFields(Scanner& scanner, HeaderFields& fields)
{
    while (!scanner.SkipLineEnd())
    {
        const std::string_view name = scanner.Take(kTokenCharacters);
        // A blank in front of the colon fails, as it isn't in the token set.
        if (name.empty() || !scanner.Skip(":"))
            return false;
        const std::string_view start = scanner.Rest();
        std::string_view value;
        do
        {
            scanner.Take(kTextCharacters);
            // Measured before the line end is skipped, so the last one stays out of the value,
            // while those between continued lines are in it.
            value = TakenSince(start, scanner);
            if (!scanner.SkipLineEnd())
                return false;
        } while (scanner.SkipBlanks());
        AddField(fields, name, std::string(value));
    }
    return true;
}

} // namespace

bool CanBeginRequest(std::string_view text)
{
    return CanBegin(text, "GET ");
}

bool CanBeginResponse(std::string_view text)
{
    return CanBegin(text, "HTTP/0.0 000 ");
}

std::optional<std::size_t> FindHeadSize(std::string_view text)
{
    Scanner scanner(text);
    scanner.SkipEmptyLines();
    while (!scanner.IsAtEnd())
    {
        const std::size_t lineEnd = scanner.Rest().find('\n');
        if (lineEnd == std::string_view::npos)
            return std::nullopt;
        scanner = Scanner(scanner.Rest().substr(lineEnd + 1));
        // "GET / HTTP/1.1\r\n\r\n" gives 18: the first line ends after 16, and the line end right
        // behind it is the empty line.
        if (scanner.SkipLineEnd())
            return TakenSince(text, scanner).size();
    }
    return std::nullopt;
}

std::optional<RequestHead> ParseRequestHead(std::string_view text)
{
    Scanner scanner(text);
    scanner.SkipEmptyLines();
    RequestHead head;
    // The last condition needs the text to end with the empty line, so bytes of the first frames
    // mustn't be passed along.
    const bool isValid = scanner.Skip("GET") && scanner.SkipBlanks() && ParseTarget(scanner, head) &&
                         scanner.SkipBlanks() && ParseVersion(scanner, head.version) &&
                         scanner.SkipLineEnd() && ParseFields(scanner, head.fields) && scanner.IsAtEnd();
    return isValid ? std::optional(std::move(head)) : std::nullopt;
}

std::optional<ResponseHead> ParseResponseHead(std::string_view text)
{
    Scanner scanner(text);
    scanner.SkipEmptyLines();
    ResponseHead head;
    // Blanks after the status and a reason behind them are required: "HTTP/1.1 101" with its line
    // end right behind is refused.
    if (!ParseVersion(scanner, head.version) || !scanner.SkipBlanks() || !scanner.TakeNumber(head.status) ||
        !scanner.SkipBlanks())
        return std::nullopt;
    head.reason = scanner.Take(kTextCharacters);
    const bool isValid = !head.reason.empty() && scanner.SkipLineEnd() && ParseFields(scanner, head.fields) &&
                         scanner.IsAtEnd();
    return isValid ? std::optional(std::move(head)) : std::nullopt;
}

} // namespace orvan::rt::bits::net::websocket
