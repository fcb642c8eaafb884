#pragma once

#include "numeric/geometry/vector.hpp"
#include "runtime/bits/container/string/coerce.hpp"
#include "runtime/bits/error/error.hpp"

#include <algorithm>
#include <optional>
#include <string_view>

namespace orvan::numeric::geometry
{

/// A place in a Wavefront text. Blanks before what is taken are skipped; what isn't there is not taken.
struct WavefrontScanner
{
    std::string_view rest;

    /// Takes what an action takes, or nothing if that returns false.
    template <typename Action>
    bool Try(Action&& action)
    {
        WavefrontScanner attempt = *this;
        if (!action(attempt))
            return false;
        *this = attempt;
        return true;
    }

    void SkipBlanks()
    {
        while (rest.starts_with(' ') || rest.starts_with('\t'))
            rest.remove_prefix(1);
    }

    /// Takes a keyword, also from the front of a longer word.
    bool Take(std::string_view keyword)
    {
        SkipBlanks();
        if (!rest.starts_with(keyword))
            return false;
        rest.remove_prefix(keyword.size());
        return true;
    }

    template <typename Value>
    std::optional<Value> TakeNumber()
    {
        SkipBlanks();
        return rt::bits::str::TakeNumber<Value>(rest);
    }

    /// Takes a number whose line must not be dropped, as others refer to it by its place. What is too small
    /// for a float is 0; what is too large raises diag::ParseError.
    std::optional<float> TakeFloat();

    /// Takes three numbers or none.
    std::optional<Vector3> TakeVector()
    {
        WavefrontScanner attempt = *this;
        Vector3 vector;
        for (float* const target : {&vector.x, &vector.y, &vector.z})
        {
            const auto number = attempt.TakeFloat();
            if (!number)
                return std::nullopt;
            *target = *number;
        }
        *this = attempt;
        return vector;
    }

    /// Takes what is left of the line, without its end but with what may look like a comment.
    std::string_view TakeLine()
    {
        SkipBlanks();
        const std::string_view line = rest.substr(0, rest.find_first_of("\r\n"));
        rest.remove_prefix(line.size());
        return line;
    }

    bool TakeLineEnd() { return Take("\r\n") || Take("\r") || Take("\n"); }
};

/// Raises diag::ParseError for a text with zero bytes, such as one of 16-bit characters. None of its lines
/// would be known, so all of them would be dropped.
void CheckIsText(std::string_view text);

/// Reads a text line by line. A line is the first statement whose keyword it begins with and whose rest the
/// reader takes; `Read` returns false for what doesn't fit. A line that is none of them is dropped, or
/// refused if the reader is strict. What a reader leaves on its line is always refused.
template <std::size_t Count, typename Statement, typename Reader>
void ReadWavefront(std::string_view text, const Statement (&statements)[Count], Reader& reader, bool isStrict)
{
    WavefrontScanner scanner{text};
    scanner.Take("\xEF\xBB\xBF"); // a byte order mark
    const auto readStatement = [&](const auto& statement)
    {
        return scanner.Try([&](WavefrontScanner& line)
                           { return line.Take(statement.keyword) && reader.Read(statement, line); });
    };

    do
    {
        if (std::ranges::none_of(statements, readStatement) && !isStrict)
            scanner.TakeLine();
    } while (scanner.TakeLineEnd());

    if (!scanner.rest.empty())
        ORVAN_RAISE(rt::diag::ParseError, "wavefront parsing incomplete",
                    rt::diag::PositionInfo(scanner.rest.data() - text.data()));
}

} // namespace orvan::numeric::geometry
