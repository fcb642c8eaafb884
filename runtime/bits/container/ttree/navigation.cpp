#include "runtime/bits/container/ttree/navigation.hpp"

#include "runtime/bits/container/ttree/combine.hpp"
#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/container/ttree/steps.hpp"

#include <vector>

namespace orvan::rt::bits::ttree
{

namespace
{

template <typename Payload>
using Tagged = typename BasicTagTree<Payload>::Tagged;

enum class Depth
{
    Root,
    Children,
    Recursive,
};

enum class Policy
{
    Trap,
    Keep,
    Replace,
};

Depth DepthOf(Combiner combiner)
{
    return Depth(int(combiner) / 3);
}

Policy PolicyOf(Combiner combiner)
{
    return Policy(int(combiner) % 3);
}

template <typename Payload>
Tagged<Payload>* Select(BasicTagTree<Payload>& node, const Step& step)
{
    switch (step.select)
    {
    case Step::Select::UniqueTag:
        return node.FindUnique(step.tag);
    case Step::Select::NewestTag:
        return node.FindFirst(step.tag);
    case Step::Select::OnlyChild:
        return node.Size() == 1 ? node.FindNth(0) : nullptr;
    case Step::Select::Nth:
        return node.FindNth(step.ordinal);
    case Step::Select::FirstTag:
    case Step::Select::LastTag:
        break;
    }
    Tagged<Payload>* selected = node.FindFirst(step.tag);
    for (Tagged<Payload>* child = selected; child; child = node.NextWithSameTag(*child))
    {
        const bool isEarlier = node.PositionOf(*child) < node.PositionOf(*selected);
        if (isEarlier == (step.select == Step::Select::FirstTag))
            selected = child;
    }
    return selected;
}

template <typename Payload>
Tagged<Payload>& Create(BasicTagTree<Payload>& node, const Step& step)
{
    return node.Emplace(step.select == Step::Select::FirstTag ? 0 : node.Size(), step.tag);
}

/// The selected child, or a new one where no child has the tag.
template <typename Payload>
Tagged<Payload>* SelectOrCreate(BasicTagTree<Payload>& node, const Step& step, MergeSource<Payload>& source)
{
    Tagged<Payload>* const selected = Select(node, step);
    if (selected || !step.IsByTag() || node.FindFirst(step.tag))
        return selected;
    source.Detach();
    return &Create(node, step);
}

template <typename Payload>
bool Contains(const BasicTagTree<Payload>& tree, const BasicTagTree<Payload>& node)
{
    std::vector<const BasicTagTree<Payload>*> pending{&tree};
    while (!pending.empty())
    {
        const BasicTagTree<Payload>& current = *pending.back();
        pending.pop_back();
        if (&current == &node)
            return true;
        for (const auto& child : current)
            pending.push_back(&child.tree);
    }
    return false;
}

} // namespace

template <typename Payload>
bool CombineChildren(BasicTagTree<Payload>& destination, BasicTagTree<Payload>& source, Combiner combiner)
{
    struct Level
    {
        BasicTagTree<Payload>* destination;
        BasicTagTree<Payload>* source;
        std::int64_t next;
    };

    std::vector<Level> levels{{&destination, &source, 0}};
    while (!levels.empty())
    {
        Level& level = levels.back();
        Tagged<Payload>* const child = level.source->FindNth(level.next++);
        if (!child)
        {
            levels.pop_back();
            continue;
        }
        if (!level.source->FindUnique(child->tag))
            return false;
        Tagged<Payload>* const existing = level.destination->FindFirst(child->tag);
        if (!existing)
        {
            level.destination->Append(child->tag).tree = std::move(child->tree);
            continue;
        }
        if (PolicyOf(combiner) == Policy::Trap || level.destination->NextWithSameTag(*existing))
            return false;
        if (DepthOf(combiner) == Depth::Recursive)
        {
            if (PolicyOf(combiner) == Policy::Replace)
                existing->tree.payload = std::exchange(child->tree.payload, Payload());
            levels.push_back({&existing->tree, &child->tree, 0});
        }
        else if (PolicyOf(combiner) == Policy::Replace)
        {
            existing->tree = std::move(child->tree);
        }
    }
    return true;
}

namespace
{

template <typename Payload>
bool CombineInto(BasicTagTree<Payload>& destination, MergeSource<Payload>& source, Combiner combiner)
{
    if (DepthOf(combiner) == Depth::Root)
    {
        if (PolicyOf(combiner) == Policy::Replace)
        {
            source.Detach();
            destination = std::move(source.GetTree());
        }
        return PolicyOf(combiner) != Policy::Trap;
    }
    source.Detach();
    BasicTagTree<Payload>& tree = source.GetTree();
    if (source.GetKind() == MergeSource<Payload>::Kind::Move && Contains(destination, tree))
    {
        BasicTagTree<Payload> copy(tree);
        return CombineChildren(destination, copy, combiner);
    }
    return CombineChildren(destination, tree, combiner);
}

/// The last step of a merge.
template <typename Payload>
Tagged<Payload>* Place(BasicTagTree<Payload>& node, const Step& step, MergeSource<Payload>& source,
                       Combiner combiner)
{
    using Kind = typename MergeSource<Payload>::Kind;
    if (source.GetKind() == Kind::Nothing)
        return SelectOrCreate(node, step, source);

    // Every tag form but the plain one adds another child.
    const bool isPlain = step.select == Step::Select::UniqueTag;
    if (step.IsByTag() && (!isPlain || !node.FindFirst(step.tag)))
    {
        source.Detach();
        Tagged<Payload>& created = Create(node, step);
        created.tree = std::move(source.GetTree());
        return &created;
    }
    Tagged<Payload>* const existing = Select(node, step);
    if (!existing || source.GetKind() == Kind::NewNode)
        return nullptr;
    return CombineInto(existing->tree, source, combiner) ? existing : nullptr;
}

/// The selected child and the node that holds it.
template <typename Payload>
struct Selection
{
    BasicTagTree<Payload>* parent;
    Tagged<Payload>* child;
};

template <typename Payload>
Selection<Payload> Walk(BasicTagTree<Payload>& tree, const Path& path)
{
    StepReader steps(path.Atoms(), StepReader::Purpose::Select);
    Selection<Payload> selection{&tree, Select(tree, steps.Next())};
    while (selection.child && steps.HasNext())
    {
        selection.parent = &selection.child->tree;
        selection.child = Select(*selection.parent, steps.Next());
    }
    return selection;
}

} // namespace

template <typename Payload>
void MergeSource<Payload>::Detach()
{
    if (kind_ == Kind::Copy && !std::exchange(isDetached_, true))
        copy_ = *tree_;
}

template <typename Payload>
BasicTagTree<Payload>* Find(BasicTagTree<Payload>& tree, const Path& path)
{
    Tagged<Payload>* const child = Walk(tree, path).child;
    return child ? &child->tree : nullptr;
}

template <typename Payload>
BasicTagTree<Payload>& Resolve(BasicTagTree<Payload>& tree, const Path& path)
{
    if (BasicTagTree<Payload>* const node = Find(tree, path))
        return *node;
    ORVAN_RAISE(NavigationError, "path resolution failed", QueryInfo(path.ToText()));
}

const TagTree& EmptyTree()
{
    static const TagTree tree;
    return tree;
}

const TagTree& FindOr(const TagTree& tree, const Path& path, const TagTree& fallback)
{
    const TagTree* const node = Find(tree, path);
    return node ? *node : fallback;
}

template <typename Payload>
BasicTagTree<Payload>& Merge(BasicTagTree<Payload>& tree, const Path& path,
                             std::type_identity_t<MergeSource<Payload>> source, Combiner combiner)
{
    const bool isPlacing = source.GetKind() != MergeSource<Payload>::Kind::Nothing;
    StepReader steps(path.Atoms(), isPlacing ? StepReader::Purpose::Place : StepReader::Purpose::Select);
    for (BasicTagTree<Payload>* node = &tree;;)
    {
        const Step step = steps.Next();
        Tagged<Payload>* const child =
            steps.HasNext() ? SelectOrCreate(*node, step, source) : Place(*node, step, source, combiner);
        if (!child)
            ORVAN_RAISE(NavigationError, "fail to merge path", QueryInfo(path.ToText()));
        if (!steps.HasNext())
            return child->tree;
        node = &child->tree;
    }
}

template <typename Payload>
BasicTagTree<Payload>& Combine(BasicTagTree<Payload>& destination,
                               std::type_identity_t<MergeSource<Payload>> source, Combiner combiner)
{
    if (!CombineInto(destination, source, combiner))
        ORVAN_RAISE(CombinationError, "fail to combine trees");
    return destination;
}

template <typename Payload>
void Erase(BasicTagTree<Payload>& tree, const Path& path)
{
    const Selection<Payload> selection = Walk(tree, path);
    if (!selection.child)
        ORVAN_RAISE(NavigationError, "fail to erase path", QueryInfo(path.ToText()));
    selection.parent->Erase(*selection.child);
}

#define ORVAN_INSTANTIATE(Payload)                                                                           \
    template class MergeSource<Payload>;                                                                     \
    template bool CombineChildren(BasicTagTree<Payload>&, BasicTagTree<Payload>&, Combiner);                 \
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
