#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <array>
#include <cstdint>
#include <span>
#include <string>

namespace orvan::rt::bits::ttree
{

/// One step of a path. It refers to its text, which must outlive it.
struct PathAtom
{
    enum class Kind
    {
        Tag,     ///< the only child with the tag
        LastTag, ///< the last child with the tag; a source is always appended as a new one
        Ordinal, ///< the child at a position; never created
        Dotted,  ///< several tags in one text, separated by dots
        Query,   ///< a text in the query language
    };

    Kind kind;
    TagKey text = "";
    std::int64_t ordinal = 0;
};

/// A path that is known when the program is written: constants are made of it without any cost.
template <std::size_t Count>
struct PathExpr
{
    std::array<PathAtom, Count> atoms;

    template <std::size_t More>
    constexpr PathExpr<Count + More> operator/(const PathExpr<More>& rest) const
    {
        return [&]<std::size_t... First, std::size_t... Second>(std::index_sequence<First...>,
                                                                std::index_sequence<Second...>)
        {
            return PathExpr<Count + More>{{atoms[First]..., rest.atoms[Second]...}};
        }
        (std::make_index_sequence<Count>(), std::make_index_sequence<More>());
    }

    constexpr PathExpr<Count + 1> operator/(TagKey tag) const
    {
        return *this / PathExpr<1>{{PathAtom{PathAtom::Kind::Tag, tag}}};
    }
};

/// The only child with the tag. Longer paths go on with `/`: Tag("Streams") / "Vertices" / "Positions".
constexpr PathExpr<1> Tag(TagKey tag)
{
    return {{PathAtom{PathAtom::Kind::Tag, tag}}};
}

/// The last child with the tag, or a new one behind it.
constexpr PathExpr<1> LastTag(TagKey tag)
{
    return {{PathAtom{PathAtom::Kind::LastTag, tag}}};
}

/// The child at a position, which counts from the end when it is negative.
constexpr PathExpr<1> Nth(std::int64_t ordinal)
{
    return {{PathAtom{PathAtom::Kind::Ordinal, "", ordinal}}};
}

/// Tags separated by dots, without any other syntax.
constexpr PathExpr<1> Dotted(TagKey text)
{
    return {{PathAtom{PathAtom::Kind::Dotted, text}}};
}

/// A text in the query language: a.b, a[0], a[-1], a[*], *, *[*], *[2].
constexpr PathExpr<1> Query(TagKey text)
{
    return {{PathAtom{PathAtom::Kind::Query, text}}};
}

/// What an operation takes as its path: a path, or a plain text, which is one tag and never parsed.
///
/// It refers to its argument and lives no longer than the call.
class Path
{
public:
    template <std::size_t Count>
    Path(const PathExpr<Count>& path) noexcept : atoms_(path.atoms)
    {
    }

    Path(TagKey tag) noexcept : single_{PathAtom::Kind::Tag, tag}, atoms_(&single_, 1) {}

    Path(const char* tag) noexcept : Path(TagKey(tag)) {}

    Path(std::string_view tag) noexcept : Path(TagKey(tag)) {}

    Path(const std::string& tag) noexcept : Path(TagKey(tag)) {}

    Path(const const_string& tag) noexcept : Path(TagKey(tag)) {}

    Path(const Path&) = delete;
    Path& operator=(const Path&) = delete;

    std::span<const PathAtom> Atoms() const noexcept { return atoms_; }

    /// The path as errors show it: Streams.Vertices.*[2]
    const_string ToText() const;

private:
    PathAtom single_{PathAtom::Kind::Tag};
    std::span<const PathAtom> atoms_;
};

} // namespace orvan::rt::bits::ttree

namespace orvan
{

using rt::bits::ttree::Dotted;
using rt::bits::ttree::LastTag;
using rt::bits::ttree::Nth;
using rt::bits::ttree::Query;
using rt::bits::ttree::Tag;

} // namespace orvan
