/*
 * Turns trees into other trees, with an explicit stack in place of recursive calls where it
 * descends. Flattening and transposing share one walk that takes the source apart, finishes the
 * children of a node first and hands each finished subtree to a callback, which places it in the
 * rebuilt parent. Filtered copying walks destination, filter and source in step, while indexing
 * works on a single level.
 */
#include "runtime/bits/container/ttree/rewrite.hpp"

#include "runtime/bits/container/ttree/navigation.hpp"

#include <optional>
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
        // The payload is taken out before the tree is moved away; children join the result later,
        // through `place`.
        TagTree result(std::exchange(tree.payload, {}));
        levels.push_back({std::move(tree), std::move(note), std::move(result)});
    };
    open(std::move(source), {});
    for (;;)
    {
        Level& level = levels.back();
        if (auto* const child = level.source.FindNth(level.next))
        {
            // `next` stays on an entered child, whose tag is still read from the source when its
            // subtree comes back. `open` may reallocate the levels, so `level` must not be used
            // after it.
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

TagTree FlattenTree(TagTree source, const_string tag)
{
    struct Nothing
    {
    };

    return Rewrite<Nothing>(
        std::move(source), [](const TagTree::Tagged&) { return std::optional<Nothing>(std::in_place); },
        [&](TagTree& parent, const const_string& childTag, Nothing, TagTree subtree)
        {
            // Nested nodes with the tag have been dissolved by now: for tag t, a{x=1, t{t{x=2}}}
            // becomes a{x=2}.
            if (childTag != tag)
                parent.Append(childTag, std::move(subtree));
            else
                Combine(parent, std::move(subtree), Combiner::ReplaceChildren);
        });
}

TagTree TransposeTree(TagTree source, const_string tag)
{
    /// The new level above a child, if it gets one.
    using Group = std::optional<const_string>;
    return Rewrite<Group>(
        std::move(source),
        [&](const TagTree::Tagged& child) -> std::optional<Group>
        {
            // Read before the subtree is taken apart: for tag n, item{n=k, v} becomes k{item{v}}.
            // As this test comes first, a node with the tag that has such a child itself is kept.
            if (const auto* const name = child.tree.FindUnique(tag))
                return const_string::Copy(Text(name->tree));
            if (child.tag == tag)
                return std::nullopt;
            // A note without a group keeps the child under its own parent, whereas nullopt drops
            // it.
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
    TagTree indexed;
    for (const auto& child : tree)
    {
        // The size so far equals the child's position: the tags a, empty, empty become a, 1, 2.
        const const_string tag =
            child.tag.empty() ? const_string::Copy(std::to_string(indexed.Size())) : child.tag;
        // The default TrapRoot raises on a tag that is taken, while `tree` is still untouched.
        Merge(indexed, tag, ExtendEmptySource());
    }
    for (auto target = indexed.begin(); auto& child : tree)
        (target++)->tree = std::move(child.tree);
    indexed.payload = std::move(tree.payload);
    tree = std::move(indexed);
}

void CopyFiltered(TagTree& destination, const TagTree& filter, const TagTree& source)
{
    struct Level
    {
        TagTree* destination;
        const TagTree* filter;
        const TagTree* source;
        std::int64_t next;
    };

    std::vector<Level> levels{{&destination, &filter, &source, 0}};
    while (!levels.empty())
    {
        Level& level = levels.back();
        // Only here are payloads copied; nodes above a filter leaf are created without theirs.
        if (level.filter->Size() == 0)
        {
            *level.destination = *level.source;
            levels.pop_back();
            continue;
        }
        const auto* const wanted = level.filter->FindNth(level.next++);
        if (!wanted)
        {
            levels.pop_back();
            continue;
        }
        const auto* const found = level.source->FindUnique(wanted->tag);
        if (!found)
            continue;
        // A tag that the destination has twice isn't added again, and Resolve then raises.
        if (!level.destination->FindFirst(wanted->tag))
            level.destination->Append(wanted->tag);
        levels.push_back({&Resolve(*level.destination, wanted->tag), &wanted->tree, &found->tree, 0});
    }
}

} // namespace orvan::rt::bits::ttree
