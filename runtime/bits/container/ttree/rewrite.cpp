#include "runtime/bits/container/ttree/rewrite.hpp"

#include "runtime/bits/container/ttree/combine.hpp"
#include "runtime/bits/container/ttree/error.hpp"

#include <optional>
#include <set>
#include <vector>

namespace orvan::rt::bits::ttree
{

namespace
{

/// Rebuilds a tree from its leaves up.
///
/// `enter(child)` sees each child before its subtree is rewritten and returns nothing to drop it, else a note
/// that `place(parent, tag, note, subtree)` gets back afterwards.
template <typename Note, typename Enter, typename Place>
TagTree Rewrite(TagTree source, Enter enter, Place place)
{
    struct Level
    {
        TagTree source;
        Note note;
        TagTree result;
        std::int64_t next = 0;
    };

    std::vector<Level> levels;
    const auto open = [&](TagTree tree, Note note)
    {
        TagTree result(std::exchange(tree.payload, {}));
        levels.push_back({std::move(tree), std::move(note), std::move(result)});
    };
    open(std::move(source), {});
    for (;;)
    {
        Level& level = levels.back();
        if (auto* const child = level.source.FindNth(level.next))
        {
            if (std::optional<Note> note = enter(*child))
                open(std::move(child->tree), std::move(*note));
            else
                ++level.next;
            continue;
        }
        Level done = std::move(level);
        levels.pop_back();
        if (levels.empty())
            return std::move(done.result);
        Level& parent = levels.back();
        place(parent.result, parent.source.FindNth(parent.next++)->tag, done.note, std::move(done.result));
    }
}

} // namespace

TagTree FlattenTree(TagTree source, std::string_view tag)
{
    struct Nothing
    {
    };

    return Rewrite<Nothing>(
        std::move(source), [](const TagTree::Tagged&) { return std::optional<Nothing>(std::in_place); },
        [&](TagTree& parent, const const_string& childTag, Nothing, TagTree subtree)
        {
            if (childTag != tag)
                parent.Append(childTag, std::move(subtree));
            else if (!CombineChildren(parent, subtree, Combiner::ReplaceChildren))
                ORVAN_RAISE(CombinationError, "fail to combine trees");
        });
}

TagTree TransposeTree(TagTree source, std::string_view tag)
{
    /// The new level above a child, if it gets one.
    using Group = std::optional<const_string>;
    return Rewrite<Group>(
        std::move(source),
        [&](const TagTree::Tagged& child) -> std::optional<Group>
        {
            if (const auto* const name = child.tree.FindUnique(tag))
                return const_string::Copy({name->tree.payload.data(), name->tree.payload.size()});
            if (child.tag == tag)
                return std::nullopt;
            return Group();
        },
        [](TagTree& parent, const const_string& childTag, const Group& group, TagTree subtree)
        {
            TagTree& target = group ? parent.Append(*group).tree : parent;
            target.Append(childTag, std::move(subtree));
        });
}

void IndexUntaggedChildren(TagTree& tree)
{
    std::vector<const_string> tags;
    std::set<const_string> known;
    for (const auto& child : tree)
    {
        tags.push_back(child.tag.empty() ? const_string::Copy(std::to_string(tags.size())) : child.tag);
        if (!known.insert(tags.back()).second)
            ORVAN_RAISE(NavigationError, "fail to merge path", QueryInfo(tags.back()));
    }
    TagTree indexed;
    for (std::size_t position = 0; position < tags.size(); ++position)
        indexed.Append(tags[position], std::move(tree.FindNth(position)->tree));
    std::swap(indexed.payload, tree.payload);
    tree = std::move(indexed);
}

void CopyFiltered(TagTree& destination, const TagTree& filter, const TagTree& source)
{
    struct Part
    {
        TagTree* destination;
        const TagTree* filter;
        const TagTree* source;
    };

    std::vector<Part> parts{{&destination, &filter, &source}};
    while (!parts.empty())
    {
        const Part part = parts.back();
        parts.pop_back();
        if (part.filter->Size() == 0)
        {
            *part.destination = *part.source;
            continue;
        }
        for (const auto& wanted : *part.filter)
        {
            const auto* const found = part.source->FindUnique(wanted.tag);
            if (!found)
                continue;
            if (!part.destination->FindFirst(wanted.tag))
                part.destination->Append(wanted.tag);
            parts.push_back({&Resolve(*part.destination, wanted.tag), &wanted.tree, &found->tree});
        }
    }
}

} // namespace orvan::rt::bits::ttree
