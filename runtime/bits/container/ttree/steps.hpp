#pragma once

#include "runtime/bits/container/ttree/path.hpp"

#include <cassert>

namespace orvan::rt::bits::ttree
{

/// One selection among the children of a node: what every kind of path comes down to.
struct Step
{
    enum class Select
    {
        UniqueTag, ///< the only child with the tag
        FirstTag,  ///< the first child with the tag in the order of children
        LastTag,   ///< the last one
        NewestTag, ///< the one that was inserted last
        OnlyChild, ///< the only child, whatever its tag
        Nth,       ///< the child at a position
    };

    Select select;
    TagKey tag = "";
    std::int64_t ordinal = 0;

    bool IsByTag() const { return select < Select::OnlyChild; }
};

/// Reads a path step by step. Texts are parsed as the walk goes, so that an error in a part that is never
/// reached stays unseen.
class StepReader
{
public:
    enum class Purpose
    {
        Select,
        Place, ///< a source goes to the last step, which therefore must name a tag
    };

    StepReader(std::span<const PathAtom> atoms, Purpose purpose) : atoms_(atoms), purpose_(purpose) {}

    bool HasNext() const { return !atoms_.empty(); }

    /// Raises QueryError for a malformed component of a query.
    Step Next()
    {
        assert(HasNext());
        const PathAtom& atom = atoms_.front();
        if (atom.kind != PathAtom::Kind::Tag)
            return NextOther();
        atoms_ = atoms_.subspan(1);
        return {Step::Select::UniqueTag, atom.text};
    }

private:
    Step NextOther();
    Step ParseComponent(std::string_view component, bool isLast) const;

    std::span<const PathAtom> atoms_;
    Purpose purpose_;
    /// Where the next component of a text begins.
    std::size_t offset_ = 0;
};

} // namespace orvan::rt::bits::ttree
