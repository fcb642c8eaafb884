#pragma once

#include "runtime/bits/container/array/array.hpp"
#include "runtime/bits/container/string/const_string.hpp"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

namespace orvan::rt::bits::ttree
{

/// A text to look children up by, and to make a new child's tag from. It owns nothing.
class TagKey
{
public:
    constexpr TagKey(std::string_view text) noexcept : text_(text) {}

    constexpr TagKey(const char* text) noexcept : text_(text) {}

    TagKey(const std::string& text) noexcept : text_(text) {}

    constexpr TagKey(const const_string& text) noexcept : text_(text), string_(&text) {}

    constexpr operator std::string_view() const noexcept { return text_; }

    /// A tag that owns its characters; it shares those of a const_string that does.
    const_string ToTag() const
    {
        return string_ && string_->OwnsText() ? *string_ : const_string::Copy(text_);
    }

private:
    std::string_view text_;
    const const_string* string_ = nullptr;
};

/// A node of a tree: a payload and an ordered sequence of tagged children, which need not have unique tags.
///
/// Children are found by position and by tag. They stay where they are in memory while siblings come and
/// go, until they are erased. Copying, comparing and destroying work for trees of any depth. Nodes may be
/// read by several threads as long as none changes them. An insertion that runs out of memory throws
/// std::bad_alloc and leaves the node as it was.
template <typename Payload>
class BasicTagTree
{
public:
    struct Tagged;

    template <typename Child>
    class Iterator;

    using iterator = Iterator<Tagged>;
    using const_iterator = Iterator<const Tagged>;

    Payload payload{};

    BasicTagTree() noexcept = default;

    explicit BasicTagTree(Payload content) noexcept : payload(std::move(content)) {}

    BasicTagTree(const BasicTagTree& other);

    BasicTagTree(BasicTagTree&& other) noexcept
        : payload(std::exchange(other.payload, Payload())), children_(std::exchange(other.children_, nullptr))
    {
    }

    BasicTagTree& operator=(BasicTagTree other) noexcept
    {
        std::swap(payload, other.payload);
        std::swap(children_, other.children_);
        return *this;
    }

    ~BasicTagTree() { DestroyChildren(); }

    /// The number of children.
    std::size_t Size() const noexcept;

    /// The children in order. An insertion or removal ends an iteration.
    iterator begin() noexcept { return {Order()}; }

    iterator end() noexcept { return {Order() + Size()}; }

    const_iterator begin() const noexcept { return {Order()}; }

    const_iterator end() const noexcept { return {Order() + Size()}; }

    /// The child at a position. Raises LookupError when there is none.
    const Tagged& at(std::size_t index) const;

    /// The only child with the tag; null when there is none or several.
    Tagged* FindUnique(std::string_view tag) noexcept;
    /// The child with the tag that was inserted last, wherever it stands.
    Tagged* FindFirst(std::string_view tag) noexcept;
    /// The child at a position, which counts from the end when it is negative.
    Tagged* FindNth(std::int64_t ordinal) noexcept;

    const Tagged* FindUnique(std::string_view tag) const noexcept { return Mutable().FindUnique(tag); }

    const Tagged* FindFirst(std::string_view tag) const noexcept { return Mutable().FindFirst(tag); }

    const Tagged* FindNth(std::int64_t ordinal) const noexcept { return Mutable().FindNth(ordinal); }

    /// The child after this one in the order of FindFirst that has the same tag.
    static Tagged* NextWithSameTag(Tagged& child) noexcept;
    /// Where a child of this node stands.
    std::size_t PositionOf(const Tagged& child) const noexcept;

    /// Inserts a child behind all others. The tag may be there already.
    Tagged& Append(TagKey tag, BasicTagTree tree = {}) { return Emplace(Size(), tag, std::move(tree)); }

    /// Inserts a child that takes the given position, which is Size() at most.
    Tagged& Emplace(std::size_t position, TagKey tag, BasicTagTree tree = {});

    /// Whether a child has gone, erased or destroyed with what it was in, for those that may outlive it. New
    /// content doesn't end a node. Costs nothing on others. The tree must be a child, not a root.
    static std::shared_ptr<const std::atomic<bool>> WatchEnd(BasicTagTree& child);

    /// Removes a child of this node.
    void Erase(Tagged& child) noexcept;
    void DestroyChildren() noexcept;

    friend bool operator==(const BasicTagTree& left, const BasicTagTree& right) { return Equal(left, right); }

private:
    struct Children;
    struct Record;

    static bool Equal(const BasicTagTree& left, const BasicTagTree& right);

    Tagged* const* Order() const noexcept;
    /// Makes room for a child behind the last one.
    void MakeRoom();

    BasicTagTree& Mutable() const noexcept { return const_cast<BasicTagTree&>(*this); }

    Children* children_ = nullptr;
};

/// A child: its tag and its subtree.
template <typename Payload>
struct BasicTagTree<Payload>::Tagged
{
    const const_string tag;
    BasicTagTree tree;
};

template <typename Payload>
template <typename Child>
class BasicTagTree<Payload>::Iterator
{
public:
    using value_type = Tagged;
    using difference_type = std::ptrdiff_t;

    Iterator() = default;

    Iterator(Tagged* const* place) : place_(place) {}

    Child& operator*() const { return **place_; }

    Child* operator->() const { return *place_; }

    Iterator& operator++()
    {
        ++place_;
        return *this;
    }

    Iterator operator++(int) { return {place_++}; }

    friend bool operator==(Iterator left, Iterator right) { return left.place_ == right.place_; }

private:
    Tagged* const* place_ = nullptr;
};

extern template class BasicTagTree<Array<char>>;
extern template class BasicTagTree<void*>;

class LookupRecord;

namespace detail
{

/// The one that notes what this thread reads, if there is one.
extern constinit thread_local LookupRecord* lookupRecord;

void NoteReading(const BasicTagTree<Array<char>>& node);

} // namespace detail

/// The characters of a payload.
inline std::string_view Text(const BasicTagTree<Array<char>>& node)
{
    if (detail::lookupRecord) [[unlikely]]
        detail::NoteReading(node);
    return {node.payload.data(), node.payload.size()};
}

/// Lets a failed check of GoogleTest show a document.
void PrintTo(const BasicTagTree<Array<char>>& tree, std::ostream* stream);

} // namespace orvan::rt::bits::ttree

namespace orvan
{

/// A document: its nodes hold bytes.
using TagTree = rt::bits::ttree::BasicTagTree<rt::bits::Array<char>>;
/// A registry: its nodes point to objects that somebody else owns.
using ObjectTree = rt::bits::ttree::BasicTagTree<void*>;

/// A document for people to read, also from a debugger: `print orvan::ToText(tree)`.
///
///     a=1{b, c=2}, 'x y'='1, 2', positions=<48 bytes #1234>
///
/// The number behind the size of a binary payload is its hash. The tree's own payload stands in front.
std::string ToText(const TagTree& tree);

} // namespace orvan
