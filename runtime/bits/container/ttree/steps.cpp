/*
 * Breaks path atoms into steps, one per call, and parses a query only as far as the walk has come.
 * Last tags and ordinals give one step each; dotted texts and queries give one for each part
 * between dots, with an offset that remembers where the next part begins. Wildcards and indices
 * are understood in queries alone.
 */
#include "runtime/bits/container/ttree/steps.hpp"

#include "runtime/bits/container/ttree/error.hpp"

#include <charconv>
#include <optional>

namespace orvan::rt::bits::ttree
{

namespace
{

/// One optional sign and decimal digits, nothing else.
std::optional<std::int64_t> ParseIndex(std::string_view text)
{
    // The library reads a minus itself, but no plus.
    if (text.starts_with('+'))
    {
        text.remove_prefix(1);
        if (text.starts_with('-'))
            return std::nullopt;
    }
    std::int64_t value;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // Empty text, "12a" and numbers beyond 64 bits all end here; value is set only on success.
    if (error != std::errc() || end != text.data() + text.size())
        return std::nullopt;
    return value;
}

} // namespace

Step StepReader::NextOther()
{
    const PathAtom& atom = atoms_.front();
    switch (atom.kind)
    {
    case PathAtom::Kind::LastTag:
        atoms_ = atoms_.subspan(1);
        return {Step::Select::LastTag, atom.text};
    case PathAtom::Kind::Ordinal:
        atoms_ = atoms_.subspan(1);
        return {Step::Select::Nth, "", atom.ordinal};
    case PathAtom::Kind::Tag:
    case PathAtom::Kind::Dotted:
    case PathAtom::Kind::Query:
        break;
    }

    const std::string_view text = atom.text;
    const std::size_t dot = text.find('.', offset_);
    const bool isLast = dot == text.npos;
    const std::string_view component = text.substr(offset_, isLast ? text.npos : dot - offset_);
    // Runs before atoms_ and offset_ move, since ParseComponent reads the front atom. In "a.b" the
    // first call takes a and leaves the offset at 2, the second takes b and drops the atom.
    const Step step = atom.kind == PathAtom::Kind::Query
                          ? ParseComponent(component, isLast && atoms_.size() == 1)
                          : Step{Step::Select::UniqueTag, component};
    if (isLast)
        atoms_ = atoms_.subspan(1);
    offset_ = isLast ? 0 : dot + 1;
    return step;
}

Step StepReader::ParseComponent(std::string_view component, bool isLast) const
{
    const std::string_view text = atoms_.front().text;
    const auto query = [&] { return QueryInfo(const_string::Copy(text)); };
    // The component is a piece of the text, so the distance between their pointers is its offset:
    // in "a.b[x]" the bad index is reported at 2 + 2 = 4.
    const auto position = [&](std::size_t offset)
    { return diag::PositionInfo(static_cast<std::int64_t>(component.data() - text.data() + offset)); };

    const std::size_t bracket = component.find('[');
    const std::string_view tag = component.substr(0, bracket);
    const bool isWildcard = tag == "*";
    // Callers know this phrase as it is spelt.
    if (isWildcard && isLast && purpose_ == Purpose::Place)
        ORVAN_RAISE(QueryError, "asterisk shold not be used for merge", query(), position(0));
    if (bracket == component.npos)
        return isWildcard ? Step{Step::Select::OnlyChild} : Step{Step::Select::UniqueTag, tag};

    if (component.back() != ']')
        ORVAN_RAISE(QueryError, "closing bracket expected", query(), position(component.size() - 1));
    // For "a[12]" this takes 5 - 1 - 2 = 2 characters. The check above ensures that both brackets
    // are there, so the size can't wrap.
    const std::string_view index = component.substr(bracket + 1, component.size() - bracket - 2);
    if (index == "*")
        return isWildcard ? Step{Step::Select::Nth} : Step{Step::Select::NewestTag, tag};

    const std::optional<std::int64_t> ordinal = ParseIndex(index);
    if (!ordinal)
        ORVAN_RAISE(QueryError, "ill-formed index", query(), position(bracket + 1));
    if (isWildcard)
        return {Step::Select::Nth, "", *ordinal};
    if (*ordinal == 0)
        return {Step::Select::FirstTag, tag};
    if (*ordinal == -1)
        return {Step::Select::LastTag, tag};
    ORVAN_RAISE(QueryError, "arbitrary indices on tag ranges are not supported", query(),
                diag::OrdinalInfo(*ordinal), position(bracket + 1));
}

} // namespace orvan::rt::bits::ttree
