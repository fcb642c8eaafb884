/*
 * Follows paths through trees to find, create, replace, merge and erase nodes. StepReader turns
 * the atoms of a path into steps, and Select finds the child that a step means. Merge sends all
 * steps but the last through SelectOrCreate and the last one through Place, which inserts the
 * source or hands it to CombineInto. Source and destination may overlap, so a combination of
 * children is first planned as a list of changes, then takes its content, and changes the
 * destination last. Helpers report failure as null or false, which Resolve, Merge, Combine and
 * Erase turn into errors.
 */
#include "runtime/bits/container/ttree/navigation.hpp"

#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/container/ttree/steps.hpp"

#include <cassert>
#include <vector>

namespace orvan::rt::bits::ttree
{

// A thread starts without a record. The constant initialisation spares readers of the variable a
// check whether it has been set up.
constinit thread_local LookupRecord* detail::lookupRecord = nullptr;

// Needs a current record; Text tests for one before it calls this.
void detail::NoteReading(const TagTree& node)
{
    lookupRecord->AddText(node);
}

namespace
{

template <typename Payload>
using Tagged = typename BasicTagTree<Payload>::Tagged;

using detail::lookupRecord;

template <typename Payload>
Tagged<Payload>* SelectUnique(BasicTagTree<Payload>& node, std::string_view tag)
{
    // For registries the test isn't even compiled, as the record takes documents only.
    if constexpr (std::is_same_v<BasicTagTree<Payload>, TagTree>)
    {
        // Comes before the lookup and doesn't depend on its result, so the record also hears of
        // tags that no child has.
        if (lookupRecord)
            lookupRecord->Add(node, tag);
    }
    return node.FindUnique(tag);
}

// How far down a combination goes: the whole node, its direct children, or all levels that both
// trees share. DepthOf makes these from the numbers 0 to 2, so their order matters.
enum class Depth
{
    Root,
    Children,
    Recursive,
};

// What happens where the destination has something already: Trap refuses, Keep leaves it, Replace
// puts the source's in its place. PolicyOf depends on this order.
enum class Policy
{
    Trap,
    Keep,
    Replace,
};

// A combiner is three times its depth plus its policy. 5 gives 5 / 3 = 1, Children, and 5 % 3 = 2,
// Replace. A new policy would change the factor here and in PolicyOf.
Depth DepthOf(Combiner combiner)
{
    return Depth(int(combiner) / 3);
}

Policy PolicyOf(Combiner combiner)
{
    return Policy(int(combiner) % 3);
}

/// The first or the last child with a tag in the order of children. Goes through those with the tag and from
/// the end inwards at once, as either may be many.
template <typename Payload>
Tagged<Payload>* SelectOutermost(BasicTagTree<Payload>& node, std::string_view tag, bool isFirst)
{
    Tagged<Payload>* selected = node.FindFirst(tag);
    std::int64_t inwards = 0;
    // Ends after as many rounds as there are children with the tag, or sooner if the probe from
    // the end meets one. For the first "a" in x, a, a, with the last one newest, round one selects
    // position 2 and probes x; round two selects position 1, probes it and returns it.
    for (Tagged<Payload>* child = selected; child; child = node.NextWithSameTag(*child))
    {
        if ((node.PositionOf(*child) < node.PositionOf(*selected)) == isFirst)
            selected = child;
        // Never null: each round stands for another child with the tag, so inwards stays below the
        // number of children.
        Tagged<Payload>* const outer = node.FindNth(isFirst ? inwards : -1 - inwards);
        if (outer->tag == tag)
            return outer;
        ++inwards;
    }
    // All children with the tag have been compared by now. Null if there were none.
    return selected;
}

template <typename Payload>
Tagged<Payload>* Select(BasicTagTree<Payload>& node, const Step& step)
{
    switch (step.select)
    {
    case Step::Select::UniqueTag:
        return SelectUnique(node, step.tag);
    case Step::Select::NewestTag:
        return node.FindFirst(step.tag);
    case Step::Select::OnlyChild:
        // Null for a leaf as well as for several children.
        return node.Size() == 1 ? node.FindNth(0) : nullptr;
    case Step::Select::Nth:
        return node.FindNth(step.ordinal);
    case Step::Select::FirstTag:
    case Step::Select::LastTag:
        break;
    }
    return SelectOutermost(node, step.tag, step.select == Step::Select::FirstTag);
}

template <typename Payload>
Tagged<Payload>& Create(BasicTagTree<Payload>& node, const Step& step)
{
    // Only FirstTag inserts in front, so that the same step selects the new child afterwards.
    return node.Emplace(step.select == Step::Select::FirstTag ? 0 : node.Size(), step.tag);
}

/// Whether a moved source contains the very tree that it is to go into. That is the caller's mistake, and too
/// slow to look for in every build.
template <typename Payload>
[[maybe_unused]] bool Encloses(const MergeSource<Payload>& source, const BasicTagTree<Payload>& node)
{
    // A tree that is its own destination doesn't count as enclosed; Merge deals with that case
    // itself.
    if (source.GetKind() != MergeSource<Payload>::Kind::Move || source.GetTree() == &node)
        return false;
    std::vector<const BasicTagTree<Payload>*> pending{source.GetTree()};
    while (!pending.empty() && pending.back() != &node)
    {
        const BasicTagTree<Payload>& current = *pending.back();
        pending.pop_back();
        for (const auto& child : current)
            pending.push_back(&child.tree);
    }
    // The search stops with the node on top of the stack, so anything left means that it was
    // found.
    return !pending.empty();
}

/// A source that goes in as a whole, to be moved from. One that is to be copied is copied now, before the
/// destination changes, of which it may be a part.
template <typename Payload>
BasicTagTree<Payload>&& Detach(const MergeSource<Payload>& source, BasicTagTree<Payload>& copy)
{
    // Only a reference: the source keeps its content until the caller moves from the result.
    if (source.GetKind() == MergeSource<Payload>::Kind::Move)
        return std::move(*source.GetTree());
    if (source.GetKind() == MergeSource<Payload>::Kind::Copy)
        copy = *source.GetTree();
    // Without a tree to insert, this is the caller's copy as it came, an empty node.
    return std::move(copy);
}

/// The selected child, or a new one where no child has the tag.
template <typename Payload>
Tagged<Payload>* SelectOrCreate(BasicTagTree<Payload>& node, const Step& step, MergeSource<Payload>& source,
                                BasicTagTree<Payload>& copy)
{
    Tagged<Payload>* const selected = Select(node, step);
    // Several children with a plain tag also select nothing. FindFirst tells this from a missing
    // tag, so an ambiguous step yields null rather than one more child.
    if (selected || !step.IsByTag() || node.FindFirst(step.tag))
        return selected;
    // Below a new child all is new, so the source will go in as a whole.
    if (source.GetKind() == MergeSource<Payload>::Kind::Copy)
        source = Detach(source, copy);
    return &Create(node, step);
}

/// One of the changes that a combination makes, in the order of the source.
template <typename Payload>
struct Change
{
    enum class Kind
    {
        Append,
        Replace,
        ReplacePayload,
    };

    Kind kind;
    BasicTagTree<Payload>* target; ///< the node that changes
    // Read by Take only; once changes are applied, it may be gone.
    Tagged<Payload>* source;
    // Set for Append only, and kept here because the source's child may not outlive the changes
    // before this one.
    const_string tag;
    BasicTagTree<Payload> content{};

    // Changes don't compete for content: a tree that is taken whole is not descended into, and
    // where the combination descends, only the payload is taken.
    void Take(bool isMoved)
    {
        BasicTagTree<Payload>& tree = source->tree;
        if (kind == Kind::ReplacePayload)
            content.payload = isMoved ? std::exchange(tree.payload, Payload()) : tree.payload;
        else
            content = isMoved ? std::move(tree) : tree;
    }

    // The target is still in its place: appending doesn't move siblings, and Replace occurs only
    // for distinct direct children, none of which holds another target.
    void Apply()
    {
        if (kind == Kind::Append)
            target->Append(tag, std::move(content));
        else if (kind == Kind::Replace)
            *target = std::move(content);
        else
            target->payload = std::move(content.payload);
    }
};

/// False when the combiner refuses; what comes before that in the source is combined.
template <typename Payload>
bool CombineChildren(BasicTagTree<Payload>& destination, const MergeSource<Payload>& source,
                     Combiner combiner)
{
    using Kind = typename Change<Payload>::Kind;

    struct Level
    {
        BasicTagTree<Payload>* destination;
        BasicTagTree<Payload>* source;
        std::int64_t next;
    };

    bool isMoved = source.GetKind() == MergeSource<Payload>::Kind::Move;
    bool isRefused = false;
    std::vector<Change<Payload>> changes;
    std::vector<Level> levels{{&destination, source.GetTree(), 0}};
    while (!levels.empty() && !isRefused)
    {
        // Valid until levels grows, which is why the push below is the last thing in a round.
        Level& level = levels.back();
        // Neither tree changes during this loop, so positions stay right; one past the end yields
        // null and closes the level.
        Tagged<Payload>* const child = level.source->FindNth(level.next++);
        if (!child)
        {
            levels.pop_back();
            continue;
        }
        Tagged<Payload>* const existing = level.destination->FindFirst(child->tag);
        // A tag must be unique in the source and occur at most once in the destination. With
        // source a, b, b, c and an empty destination, a is noted for appending, the first b
        // refuses, and c is never looked at. Trap refuses any tag that exists, so it never
        // descends, even when recursive.
        if (!level.source->FindUnique(child->tag) ||
            (existing &&
             (PolicyOf(combiner) == Policy::Trap || level.destination->NextWithSameTag(*existing))))
        {
            isRefused = true;
        }
        else if (!existing)
        {
            changes.push_back({Kind::Append, level.destination, child, child->tag});
        }
        else
        {
            // Combined with what it is in, a tree would change while it is taken from.
            isMoved = isMoved && &existing->tree != source.GetTree();
            // Replace exchanges the whole subtree at depth Children, but only the payload when
            // recursive, as the levels below get changes of their own. Keep notes nothing for the
            // existing child itself.
            const bool isRecursive = DepthOf(combiner) == Depth::Recursive;
            if (PolicyOf(combiner) == Policy::Replace)
                changes.push_back(
                    {isRecursive ? Kind::ReplacePayload : Kind::Replace, &existing->tree, child, {}});
            if (isRecursive)
                levels.push_back({&existing->tree, &child->tree, 0});
        }
    }

    // The source may be a part of the destination, or the other way round.
    for (Change<Payload>& change : changes)
        change.Take(isMoved);
    // Starts only when every change holds its content, as applying one may free parts of the
    // source. A refusal doesn't prevent it: the changes noted before still take effect.
    for (Change<Payload>& change : changes)
        change.Apply();
    return !isRefused;
}

template <typename Payload>
bool CombineInto(BasicTagTree<Payload>& destination, const MergeSource<Payload>& source, Combiner combiner)
{
    if (DepthOf(combiner) != Depth::Root)
        return CombineChildren(destination, source, combiner);
    BasicTagTree<Payload> copy;
    // The assignment takes its operand by value, so a source inside the destination is moved out
    // before the old content is freed.
    if (PolicyOf(combiner) == Policy::Replace)
        destination = Detach(source, copy);
    // At the root, Trap always refuses and Keep succeeds without touching either tree.
    return PolicyOf(combiner) != Policy::Trap;
}

/// The last step of a merge.
template <typename Payload>
Tagged<Payload>* Place(BasicTagTree<Payload>& node, const Step& step, MergeSource<Payload>& source,
                       BasicTagTree<Payload>& copy, Combiner combiner)
{
    using Kind = typename MergeSource<Payload>::Kind;
    // Without a source the last step is like those before it: an existing child is returned
    // unchanged.
    if (source.GetKind() == Kind::Nothing)
        return SelectOrCreate(node, step, source, copy);

    // Every tag form but the plain one adds another child.
    const bool isPlain = step.select == Step::Select::UniqueTag;
    if (step.IsByTag() && (!isPlain || !node.FindFirst(step.tag)))
    {
        // The order matters: a copy is made before the node changes, while a moved source is
        // emptied only after the insertion, which may throw.
        BasicTagTree<Payload>&& content = Detach(source, copy);
        Tagged<Payload>& created = Create(node, step);
        created.tree = std::move(content);
        return &created;
    }
    // Null if a plain tag is ambiguous or a position doesn't exist. An existing child can't serve
    // as a new node either.
    Tagged<Payload>* const existing = Select(node, step);
    if (!existing || source.GetKind() == Kind::NewNode)
        return nullptr;
    // After a refusal the child may already be partly combined.
    return CombineInto(existing->tree, source, combiner) ? existing : nullptr;
}

/// The selected child and the node that holds it.
template <typename Payload>
struct Selection
{
    // Erase needs it, since a child is removed through the node that holds it.
    BasicTagTree<Payload>* parent;
    Tagged<Payload>* child;
};

template <typename Payload>
Selection<Payload> Walk(BasicTagTree<Payload>& tree, std::span<const PathAtom> atoms)
{
    StepReader steps(atoms, StepReader::Purpose::Select);
    Selection<Payload> selection{&tree, Select(tree, steps.Next())};
    // Stops at the first step that selects nothing and leaves child null.
    while (selection.child && steps.HasNext())
    {
        selection.parent = &selection.child->tree;
        selection.child = Select(*selection.parent, steps.Next());
    }
    return selection;
}

} // namespace

template <typename Payload>
BasicTagTree<Payload>* Find(BasicTagTree<Payload>& tree, const Path& path)
{
    // Most paths are plain tags, which need no reader.
    BasicTagTree<Payload>* node = &tree;
    std::span<const PathAtom> atoms = path.Atoms();
    for (; !atoms.empty() && atoms.front().kind == PathAtom::Kind::Tag; atoms = atoms.subspan(1))
    {
        Tagged<Payload>* const child = SelectUnique(*node, atoms.front().text);
        if (!child)
            return nullptr;
        node = &child->tree;
    }
    // An empty path means the tree itself.
    if (atoms.empty())
        return node;
    // The reader starts at the node that the plain tags have led to, with the atoms that remain.
    Tagged<Payload>* const child = Walk(*node, atoms).child;
    return child ? &child->tree : nullptr;
}

template <typename Payload>
BasicTagTree<Payload>& Resolve(BasicTagTree<Payload>& tree, const Path& path)
{
    if (BasicTagTree<Payload>* const node = Find(tree, path))
        return *node;
    ORVAN_RAISE(NavigationError, "path resolution failed", QueryInfo(path.ToText()));
}

// Records nest: the new one takes over the thread's readings until its destructor puts the outer
// one back. They must therefore end on the same thread, in reverse order.
LookupRecord::LookupRecord() : outer_(std::exchange(lookupRecord, this)) {}

LookupRecord::~LookupRecord()
{
    lookupRecord = outer_;
}

const LookupRecord::Tags* LookupRecord::Find(const TagTree& node) const
{
    // Nodes are told apart by address, not by content.
    const auto found = tags_.find(&node);
    return found == tags_.end() ? nullptr : &found->second;
}

const TagTree& EmptyTree()
{
    // One instance for the whole process, so references to it outlive the call.
    static const TagTree tree;
    return tree;
}

const TagTree& FindOr(const TagTree& tree, const Path& path)
{
    const TagTree* const node = Find(tree, path);
    // Callers can't tell a missing node from an empty one, except by its address.
    return node ? *node : EmptyTree();
}

template <typename Payload>
BasicTagTree<Payload>& Merge(BasicTagTree<Payload>& tree, const Path& path,
                             std::type_identity_t<MergeSource<Payload>> source, Combiner combiner)
{
    using Kind = typename MergeSource<Payload>::Kind;
    assert(!Encloses(source, tree));
    // A replacement that is refused half-way has freed tags, which the path may refer to.
    const bool mayFreePath = PolicyOf(combiner) == Policy::Replace && DepthOf(combiner) != Depth::Root;
    // Rendered in advance only where the path may be lost; otherwise the text is made when an
    // error needs it.
    const const_string text = mayFreePath ? path.ToText() : const_string();

    // Must outlive the loop, since SelectOrCreate may make it the source for later steps.
    BasicTagTree<Payload> copy;
    StepReader steps(path.Atoms(), source.GetKind() == Kind::Nothing ? StepReader::Purpose::Select
                                                                     : StepReader::Purpose::Place);
    for (BasicTagTree<Payload>* node = &tree;;)
    {
        const Step step = steps.Next();
        // Moving the node "a" to a place below itself reaches the source as the current node at
        // the second step and fails there. A copy may go into its own original, as it is detached
        // first.
        const bool isInItself = source.GetKind() == Kind::Move && source.GetTree() == node;
        Tagged<Payload>* const child = isInItself        ? nullptr
                                       : steps.HasNext() ? SelectOrCreate(*node, step, source, copy)
                                                         : Place(*node, step, source, copy, combiner);
        if (!child)
            ORVAN_RAISE(NavigationError, "fail to merge path", QueryInfo(mayFreePath ? text : path.ToText()));
        if (!steps.HasNext())
            return child->tree;
        // Later insertions don't invalidate this, as children keep their addresses.
        node = &child->tree;
    }
}

template <typename Payload>
BasicTagTree<Payload>& Combine(BasicTagTree<Payload>& destination,
                               std::type_identity_t<MergeSource<Payload>> source, Combiner combiner)
{
    assert(!Encloses(source, destination));
    // What was combined before the refusal stays in the destination.
    if (!CombineInto(destination, source, combiner))
        ORVAN_RAISE(CombinationError, "fail to combine trees");
    return destination;
}

template <typename Payload>
void Erase(BasicTagTree<Payload>& tree, const Path& path)
{
    const Selection<Payload> selection = Walk(tree, path.Atoms());
    if (!selection.child)
        ORVAN_RAISE(NavigationError, "fail to erase path", QueryInfo(path.ToText()));
    selection.parent->Erase(*selection.child);
}

// The templates are defined in this source file, so other payloads would need a line of their own
// below to link.
#define ORVAN_INSTANTIATE(Payload)                                                                           \
    template BasicTagTree<Payload>* Find(BasicTagTree<Payload>&, const Path&);                               \
    template BasicTagTree<Payload>& Resolve(BasicTagTree<Payload>&, const Path&);                            \
    template BasicTagTree<Payload>& Merge(BasicTagTree<Payload>&, const Path&, MergeSource<Payload>,         \
                                          Combiner);                                                         \
    template BasicTagTree<Payload>& Combine(BasicTagTree<Payload>&, MergeSource<Payload>, Combiner);         \
    template void Erase(BasicTagTree<Payload>&, const Path&);

ORVAN_INSTANTIATE(Array<char>)
ORVAN_INSTANTIATE(void*)
#undef ORVAN_INSTANTIATE

} // namespace orvan::rt::bits::ttree
