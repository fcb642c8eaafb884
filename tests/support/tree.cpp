/*
 * Parses the short tree notation by recursive descent. The reader keeps a view of the text not yet
 * consumed, and each step cuts its part off the front. Lists of children call themselves for
 * nested braces, while malformed text ends in std::invalid_argument.
 */
#include "tests/support/tree.hpp"

#include <algorithm>
#include <stdexcept>

namespace orvan
{

namespace
{

constexpr std::string_view kSyntax = "={},' \n";

class Reader
{
public:
    explicit Reader(std::string_view text) : rest_(text) {}

    TagTree ReadAll()
    {
        TagTree tree;
        ReadChildren(tree);
        // The list also stops at a stray "}" or a missing comma, so "a}" and "a b" are refused
        // here.
        if (!rest_.empty())
            throw std::invalid_argument("tree text: unexpected " + std::string(rest_));
        return tree;
    }

private:
    void ReadChildren(TagTree& tree)
    {
        SkipBlanks();
        // A closing brace is left for the caller, which knows whether one was opened. The check
        // also lets "a{}" and a trailing comma add no child.
        while (!rest_.empty() && rest_.front() != '}')
        {
            const std::string tag = ReadWord();
            TagTree& child = tree.Append(tag).tree;
            if (Take('='))
                child.payload = rt::bits::Array<char>(ReadWord());
            if (Take('{'))
            {
                ReadChildren(child);
                if (!Take('}'))
                    throw std::invalid_argument("tree text: } expected");
            }
            if (!Take(','))
                break;
        }
    }

    std::string ReadWord()
    {
        SkipBlanks();
        const bool isQuoted = !rest_.empty() && rest_.front() == '\'';
        if (isQuoted)
            rest_.remove_prefix(1);
        const std::size_t size =
            std::min(isQuoted ? rest_.find('\'') : rest_.find_first_of(kSyntax), rest_.size());
        const std::string word(rest_.substr(0, size));
        // For "'x y'=1" the size is 3 and one more character goes for the closing quote, leaving
        // "=1".
        rest_.remove_prefix(std::min(size + isQuoted, rest_.size()));
        return word;
    }

    bool Take(char character)
    {
        SkipBlanks();
        const bool isThere = !rest_.empty() && rest_.front() == character;
        rest_.remove_prefix(isThere);
        if (isThere)
            SkipBlanks();
        return isThere;
    }

    // With only blanks left the search gives npos, which the minimum turns into the whole rest.
    void SkipBlanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \n"), rest_.size())); }

    std::string_view rest_;
};

} // namespace

TagTree Tree(std::string_view text)
{
    return Reader(text).ReadAll();
}

} // namespace orvan
