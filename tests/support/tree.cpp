#include "tests/support/tree.hpp"

#include <algorithm>
#include <ostream>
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
        if (!rest_.empty())
            throw std::invalid_argument("tree text: unexpected " + std::string(rest_));
        return tree;
    }

private:
    void ReadChildren(TagTree& tree)
    {
        SkipBlanks();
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

    void SkipBlanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \n"), rest_.size())); }

    std::string_view rest_;
};

void AppendWord(std::string& text, std::string_view word)
{
    if (word.find_first_of(kSyntax) == word.npos)
        text += word;
    else
        text.append("'").append(word).append("'");
}

} // namespace

TagTree Tree(std::string_view text)
{
    return Reader(text).ReadAll();
}

std::string ToText(const TagTree& tree)
{
    std::string text;
    for (const auto& child : tree)
    {
        if (!text.empty())
            text += ", ";
        AppendWord(text, child.tag);
        if (!child.tree.payload.empty())
        {
            text += '=';
            AppendWord(text, {child.tree.payload.data(), child.tree.payload.size()});
        }
        if (child.tree.Size() > 0)
            text += "{" + ToText(child.tree) + "}";
        if (text.empty())
            text = "''";
    }
    return text;
}

} // namespace orvan

namespace orvan::rt::bits::ttree
{

void PrintTo(const TagTree& tree, std::ostream* stream)
{
    *stream << "\"" << std::string_view(tree.payload.data(), tree.payload.size()) << "\" {" << ToText(tree)
            << "}";
}

} // namespace orvan::rt::bits::ttree
