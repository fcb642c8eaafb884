#pragma once

#include "runtime/bits/container/ttree/path.hpp"

#include <map>
#include <set>
#include <string>
#include <type_traits>

// Finding, creating, combining and removing nodes at a path. A path is a tag, a path expression or a query
// text:
//
//     Find(mesh, Tag("Streams") / "Vertices");  Find(mesh, "Details");  Find(mesh, Query("Paths.[-1]"));
//
// A tag that several children carry counts as absent. Returned nodes stay where they are until they are
// erased. A failed merge or combine leaves behind what it had done.

namespace orvan::rt::bits::ttree
{

/// What becomes of a node that is there already when a tree is put in its place. The first word is for a
/// node, or a child, that both trees have; the second tells how deep the combination goes: the node as a
/// whole, its children, or all levels below. Scripts know the numbers.
enum class Combiner
{
    TrapRoot = 0, ///< refuse
    KeepRoot,
    ReplaceRoot,
    TrapChildren,
    KeepChildren,
    ReplaceChildren,
    TrapRecursive,
    KeepRecursive,
    ReplaceRecursive,
};

/// Nothing to place: the node is only made to exist.
struct EmptySource
{
};

/// A new empty node, where none may be yet.
struct ExtendEmptySource
{
};

/// What Merge puts at the end of its path: nothing, a new node, a copied tree or a moved one. It refers to
/// the tree.
///
/// Only what goes in is copied, or taken from a moved tree, all of it before the destination changes: the
/// tree may be a part of that. A moved tree must not contain the node that it goes to.
template <typename Payload>
class MergeSource
{
public:
    using Tree = BasicTagTree<Payload>;

    enum class Kind
    {
        Nothing,
        NewNode,
        Copy,
        Move,
    };

    MergeSource(EmptySource) noexcept {}

    MergeSource(ExtendEmptySource) noexcept : kind_(Kind::NewNode) {}

    MergeSource(const Tree& tree) noexcept : kind_(Kind::Copy), tree_(const_cast<Tree*>(&tree)) {}

    MergeSource(Tree&& tree) noexcept : kind_(Kind::Move), tree_(&tree) {}

    Kind GetKind() const noexcept { return kind_; }

    /// The tree, of which only a moved one may be changed. Null when there is none.
    Tree* GetTree() const noexcept { return tree_; }

private:
    Kind kind_ = Kind::Nothing;
    Tree* tree_ = nullptr;
};

/// The node at a path, or null. Raises QueryError for a malformed query, as all of these do.
template <typename Payload>
BasicTagTree<Payload>* Find(BasicTagTree<Payload>& tree, const Path& path);

template <typename Payload>
const BasicTagTree<Payload>* Find(const BasicTagTree<Payload>& tree, const Path& path)
{
    return Find(const_cast<BasicTagTree<Payload>&>(tree), path);
}

/// The node at a path. Raises NavigationError "path resolution failed".
template <typename Payload>
BasicTagTree<Payload>& Resolve(BasicTagTree<Payload>& tree, const Path& path);

template <typename Payload>
const BasicTagTree<Payload>& Resolve(const BasicTagTree<Payload>& tree, const Path& path)
{
    return Resolve(const_cast<BasicTagTree<Payload>&>(tree), path);
}

/// An empty tree that is always there.
const TagTree& EmptyTree();

/// The node at a path, or an empty tree, so that a missing section reads as an empty one.
const TagTree& FindOr(const TagTree& tree, const Path& path);

/// Notes which children Find and what rests on it look for by their tags in documents, whether they are there
/// or not, and whose texts are read: on this thread, and while it exists. An inner record takes the place of
/// an outer one.
class LookupRecord
{
public:
    using Tags = std::set<std::string, std::less<>>;

    LookupRecord();
    LookupRecord(const LookupRecord&) = delete;
    ~LookupRecord();

    void Add(const TagTree& node, std::string_view tag) { tags_[&node].emplace(tag); }

    void AddText(const TagTree& node) { texts_.insert(&node); }

    /// What was looked for among the children of a node; null if they were only iterated over, or not at all.
    const Tags* Find(const TagTree& node) const;

    bool HasText(const TagTree& node) const { return texts_.contains(&node); }

private:
    LookupRecord* const outer_;
    std::map<const TagTree*, Tags> tags_;
    std::set<const TagTree*> texts_;
};

/// Makes a path exist and puts the source at its end; without a source it gets or creates the node there.
/// Raises NavigationError "fail to merge path" when a tag on the way is ambiguous, the combiner refuses, or
/// the path leads into the tree that is moved.
template <typename Payload>
BasicTagTree<Payload>& Merge(BasicTagTree<Payload>& tree, const Path& path,
                             std::type_identity_t<MergeSource<Payload>> source = EmptySource(),
                             Combiner combiner = Combiner::TrapRoot);

/// Combines a tree into another one. Raises CombinationError "fail to combine trees" when the combiner
/// refuses.
template <typename Payload>
BasicTagTree<Payload>& Combine(BasicTagTree<Payload>& destination,
                               std::type_identity_t<MergeSource<Payload>> source, Combiner combiner);

/// Removes the node at a path with all below it. Raises NavigationError "fail to erase path".
template <typename Payload>
void Erase(BasicTagTree<Payload>& tree, const Path& path);

} // namespace orvan::rt::bits::ttree

namespace orvan
{

using rt::bits::ttree::Combiner;
using rt::bits::ttree::ExtendEmptySource;

} // namespace orvan
