#include "runtime/bits/container/ttree/core.hpp"

#include "runtime/bits/container/string/coerce.hpp"
#include "runtime/bits/container/ttree/error.hpp"
#include "runtime/bits/os/random.hpp"

#include <boost/container/small_vector.hpp>

#include <algorithm>
#include <cassert>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>
#include <mutex>
#include <new>
#include <ostream>
#include <unordered_map>
#include <vector>

namespace orvan::rt::bits::ttree
{

namespace
{

template <typename Word>
std::uint64_t Load(const char* text)
{
    Word word;
    std::memcpy(&word, text, sizeof(word));
    return word;
}

/// What the places of tags depend on, so that nobody can choose tags that share one. Trees take over places
/// from those that they are copied from, so there is one seed for the process.
struct HashSeed
{
    std::uint64_t head;
    std::uint64_t tail;

    static const HashSeed& Get()
    {
        static const HashSeed seed = []
        {
            HashSeed random;
            os::FillRandom(&random, sizeof(random));
            return random;
        }();
        return seed;
    }
};

/// Depends on every bit of both words.
std::uint64_t Mix(std::uint64_t left, std::uint64_t right)
{
    __extension__ using Product = unsigned __int128;
    const Product product = Product(left) * right;
    return static_cast<std::uint64_t>(product ^ (product >> 64));
}

/// A tag prepared for being compared with others: almost all are short enough to be held in two words.
class TagMatcher
{
public:
    explicit TagMatcher(std::string_view text) : text_(text), words_(text) {}

    bool operator()(std::string_view tag) const
    {
        if (tag.size() != text_.size())
            return false;
        return text_.size() <= kShort ? Words(tag) == words_
                                      : std::memcmp(tag.data(), text_.data(), text_.size()) == 0;
    }

    std::size_t Hash() const
    {
        const HashSeed& seed = HashSeed::Get();
        std::uint64_t hash = seed.head + text_.size();
        if (text_.size() <= kShort)
            return Mix(words_.head ^ hash, words_.tail ^ seed.tail);
        // The last words of a long text may overlap those before them.
        const char* const last = text_.data() + text_.size() - kShort;
        for (const char* next = text_.data(); next < last; next += kShort)
            hash = Mix(Load<std::uint64_t>(next) ^ hash, Load<std::uint64_t>(next + 8) ^ seed.tail);
        return Mix(Load<std::uint64_t>(last) ^ hash, words_.tail ^ seed.tail);
    }

private:
    static constexpr std::size_t kShort = 16;

    /// The first and the last characters, which overlap; together with the size they are the whole short
    /// text.
    struct Words
    {
        std::uint64_t head = 0;
        std::uint64_t tail = 0;

        explicit Words(std::string_view text)
        {
            const char* const begin = text.data();
            const char* const end = begin + text.size();
            if (text.size() >= 8)
            {
                head = Load<std::uint64_t>(begin);
                tail = Load<std::uint64_t>(end - 8);
            }
            else if (text.size() >= 4)
            {
                head = Load<std::uint32_t>(begin) | Load<std::uint32_t>(end - 4) << 32;
            }
            else if (!text.empty())
            {
                head = Load<std::uint8_t>(begin) | Load<std::uint8_t>(begin + text.size() / 2) << 8 |
                       Load<std::uint8_t>(end - 1) << 16;
            }
        }

        bool operator==(const Words&) const = default;
    };

    std::string_view text_;
    Words words_;
};

/// The children that somebody watches. Trees may end on any thread.
struct WatchedChildren
{
    using Ends = std::unordered_map<const void*, std::shared_ptr<std::atomic<bool>>>;

    std::mutex mutex;
    Ends ends;

    static WatchedChildren& Get()
    {
        // Never destroyed, as trees of static lifetime may end after any other static.
        static WatchedChildren& watched = *new WatchedChildren();
        return watched;
    }
};

std::shared_ptr<const std::atomic<bool>> Watch(const void* child)
{
    WatchedChildren& watched = WatchedChildren::Get();
    const std::lock_guard lock(watched.mutex);
    auto& isGone = watched.ends[child];
    if (!isGone)
        isGone = std::make_shared<std::atomic<bool>>(false);
    return isGone;
}

void AnnounceEnd(const void* child) noexcept
{
    WatchedChildren& watched = WatchedChildren::Get();
    const std::lock_guard lock(watched.mutex);
    const auto end = watched.ends.find(child);
    *end->second = true;
    watched.ends.erase(end);
}

} // namespace

/// A child, linked into the chain of its bucket. The newest stands first in each chain, and so do the newest
/// of equal tags.
template <typename Payload>
struct BasicTagTree<Payload>::Record : Tagged
{
    Record* next;
    Record* previous;
    std::size_t place : 63; ///< in the order, whose first places may be free
    std::size_t isWatched : 1 = false;

    ~Record()
    {
        if (isWatched)
            AnnounceEnd(this);
    }
};

/// The children in order and by tag, in one block that grows with them. Up to a few children share one chain;
/// more are spread over buckets.
///
/// No library's container does all of this at once: it keeps an order and finds by tag, equal tags newest
/// first, while children stay where they are; it costs a leaf nothing and a small node one allocation; a copy
/// takes over the places of its original without hashing; and it can be destroyed without recursion or
/// memory, whatever the depth.
template <typename Payload>
struct BasicTagTree<Payload>::Children
{
    static constexpr std::size_t kFirstCapacity = 4;
    static constexpr std::size_t kMaxUnhashed = 8;
    static constexpr std::size_t kMaxLoad = 2;

    std::size_t size = 0;
    std::size_t capacity = kFirstCapacity;
    /// The place of the first child. Those before it became free when others were erased.
    std::size_t first = 0;
    std::size_t bucketCount = 1;
    Record** buckets = nullptr;
    Record* onlyBucket = nullptr;
    /// Links the blocks that wait for their destruction, so that it needs neither recursion nor memory.
    Children* nextDoomed = nullptr;
    /// The records that came with a copy, in one block, which spares an allocation for each. The block begins
    /// with them, and this stands behind them until it grows.
    Record* copied = nullptr;
    Record* copiedEnd = nullptr;
    Tagged* order[1];

    Record& At(std::size_t position) { return static_cast<Record&>(*order[first + position]); }

    void Put(Tagged* child, std::size_t place)
    {
        order[place] = child;
        static_cast<Record*>(child)->place = place;
    }

    static std::size_t BlockSize(std::size_t capacity)
    {
        return offsetof(Children, order) + capacity * sizeof(Record*);
    }

    static void* Allocate(std::size_t size)
    {
        if (void* const block = std::malloc(size))
            return block;
        throw std::bad_alloc();
    }

    static Children* Make() { return new (Allocate(BlockSize(kFirstCapacity))) Children; }

    /// With room for copies of as many records.
    static Children* MakeForCopies(std::size_t count)
    {
        Record* const copied = static_cast<Record*>(Allocate(count * sizeof(Record) + BlockSize(count)));
        Children* const children = new (copied + count) Children;
        children->capacity = count;
        children->copied = copied;
        children->copiedEnd = copied + count;
        return children;
    }

    bool IsBehindCopies() const { return static_cast<const void*>(this) == copiedEnd; }

    Children* Grow()
    {
        const std::size_t size = BlockSize(2 * capacity);
        Children* grown;
        if (IsBehindCopies())
            grown = static_cast<Children*>(std::memcpy(Allocate(size), this, BlockSize(capacity)));
        else if (!(grown = static_cast<Children*>(std::realloc(static_cast<void*>(this), size))))
            throw std::bad_alloc();
        grown->capacity *= 2;
        return grown;
    }

    void Destroy(Record* record)
    {
        if (std::less_equal<>()(copied, record) && std::less<>()(record, copiedEnd))
            std::destroy_at(record);
        else
            delete record;
    }

    void Free()
    {
        std::free(buckets);
        Record* const block = copied;
        if (!IsBehindCopies())
            std::free(this);
        std::free(block);
    }

    Record** Buckets() { return buckets ? buckets : &onlyBucket; }

    Record*& BucketOf(const TagMatcher& tag)
    {
        return buckets ? buckets[tag.Hash() & (bucketCount - 1)] : onlyBucket;
    }

    static Record* NextMatch(Record* record, const TagMatcher& tag)
    {
        while (record && !tag(record->tag))
            record = record->next;
        return record;
    }

    void Link(Record* record)
    {
        Record*& bucket = BucketOf(TagMatcher(record->tag));
        record->previous = nullptr;
        record->next = bucket;
        if (bucket)
            bucket->previous = record;
        bucket = record;
    }

    void Unlink(Record* record)
    {
        (record->previous ? record->previous->next : BucketOf(TagMatcher(record->tag))) = record->next;
        if (record->next)
            record->next->previous = record->previous;
    }

    /// Spreads the children over new buckets; in each chain they keep their order.
    void Rehash(std::size_t count)
    {
        Record** const fresh = static_cast<Record**>(std::calloc(count, sizeof(Record*)));
        if (!fresh)
            return; // longer chains are no failure
        Record** const old = buckets;
        const std::size_t oldCount = bucketCount;
        Record* single = onlyBucket;
        buckets = fresh;
        bucketCount = count;
        for (std::size_t index = 0; index < oldCount; ++index)
        {
            Record* reversed = nullptr;
            for (Record* record = old ? old[index] : single; record;)
            {
                Record* const next = record->next;
                record->next = reversed;
                reversed = record;
                record = next;
            }
            while (reversed)
            {
                Record* const next = reversed->next;
                Link(reversed);
                reversed = next;
            }
        }
        std::free(old);
    }

    /// Links copies of somebody else's records exactly as their originals are.
    void LinkLike(Children& original)
    {
        if (original.buckets)
        {
            buckets = static_cast<Record**>(std::calloc(original.bucketCount, sizeof(Record*)));
            if (!buckets)
                throw std::bad_alloc();
            bucketCount = original.bucketCount;
        }
        for (std::size_t index = 0; index < bucketCount; ++index)
        {
            Record** link = Buckets() + index;
            Record* previous = nullptr;
            for (const Record* record = original.Buckets()[index]; record; record = record->next)
            {
                *link = copied + (record->place - original.first);
                (*link)->previous = previous;
                previous = *link;
                link = &previous->next;
            }
        }
    }
};

template <typename Payload>
BasicTagTree<Payload>::BasicTagTree(const BasicTagTree& other) : payload(other.payload)
{
    struct Pending
    {
        const BasicTagTree* source;
        BasicTagTree* target;
    };

    boost::container::small_vector<Pending, 16> pending;
    if (other.Size() > 0)
        pending.push_back({&other, this});
    try
    {
        while (!pending.empty())
        {
            const auto [source, target] = pending.back();
            pending.pop_back();

            Children& from = *source->children_;
            Children& to = *(target->children_ = Children::MakeForCopies(from.size));
            for (std::size_t position = 0; position < from.size; ++position)
            {
                const Tagged& child = from.At(position);
                to.order[position] = new (to.copied + position)
                    Record{{child.tag, BasicTagTree(child.tree.payload)}, nullptr, nullptr, position};
                to.size = position + 1;
                if (child.tree.Size() > 0)
                    pending.push_back({&child.tree, &to.order[position]->tree});
            }
            to.LinkLike(from);
        }
    }
    catch (...)
    {
        DestroyChildren();
        throw;
    }
}

template <typename Payload>
std::size_t BasicTagTree<Payload>::Size() const noexcept
{
    return children_ ? children_->size : 0;
}

template <typename Payload>
auto BasicTagTree<Payload>::Order() const noexcept -> Tagged* const*
{
    return children_ ? children_->order + children_->first : nullptr;
}

template <typename Payload>
auto BasicTagTree<Payload>::at(std::size_t index) const -> const Tagged&
{
    if (index >= Size())
    {
        const diag::OrdinalInfo ordinal(static_cast<std::int64_t>(index));
        if (!children_)
            ORVAN_RAISE(LookupError, "unable to index empty tree", ordinal, diag::SizeInfo(0));
        ORVAN_RAISE(LookupError, "index is out of range", ordinal, diag::SizeInfo(Size()));
    }
    return children_->At(index);
}

template <typename Payload>
auto BasicTagTree<Payload>::FindUnique(std::string_view tag) noexcept -> Tagged*
{
    if (!children_)
        return nullptr;
    const TagMatcher matcher(tag);
    Record* const found = Children::NextMatch(children_->BucketOf(matcher), matcher);
    return found && !Children::NextMatch(found->next, matcher) ? found : nullptr;
}

template <typename Payload>
auto BasicTagTree<Payload>::FindFirst(std::string_view tag) noexcept -> Tagged*
{
    if (!children_)
        return nullptr;
    const TagMatcher matcher(tag);
    return Children::NextMatch(children_->BucketOf(matcher), matcher);
}

template <typename Payload>
auto BasicTagTree<Payload>::FindNth(std::int64_t ordinal) noexcept -> Tagged*
{
    const std::size_t count = Size();
    // A negative ordinal becomes count + ordinal, which wraps to a huge position when it is out of range.
    const std::size_t position = static_cast<std::size_t>(ordinal) + (ordinal < 0 ? count : 0);
    return position < count ? &children_->At(position) : nullptr;
}

template <typename Payload>
auto BasicTagTree<Payload>::NextWithSameTag(Tagged& child) noexcept -> Tagged*
{
    return Children::NextMatch(static_cast<Record&>(child).next, TagMatcher(child.tag));
}

template <typename Payload>
std::size_t BasicTagTree<Payload>::PositionOf(const Tagged& child) const noexcept
{
    return static_cast<const Record&>(child).place - children_->first;
}

template <typename Payload>
auto BasicTagTree<Payload>::Emplace(std::size_t position, TagKey tag, BasicTagTree tree) -> Tagged&
{
    assert(position <= Size());
    if (!children_)
        children_ = Children::Make();
    if (children_->first + children_->size == children_->capacity)
        MakeRoom();
    Record* const record = new Record{{tag.ToTag(), std::move(tree)}, nullptr, nullptr, 0};

    Children& children = *children_;
    const std::size_t place = children.first + position;
    for (std::size_t later = children.first + children.size; later > place; --later)
        children.Put(children.order[later - 1], later);
    children.Put(record, place);
    ++children.size;

    if (children.size >
        (children.buckets ? Children::kMaxLoad * children.bucketCount : Children::kMaxUnhashed))
        children.Rehash(4 * std::max(children.bucketCount, Children::kMaxUnhashed));
    children.Link(record);
    return *record;
}

template <typename Payload>
void BasicTagTree<Payload>::MakeRoom()
{
    Children& children = *children_;
    if (children.first > children.size)
    {
        for (std::size_t place = 0; place < children.size; ++place)
            children.Put(children.order[children.first + place], place);
        children.first = 0;
        return;
    }
    children_ = children.Grow();
}

template <typename Payload>
auto BasicTagTree<Payload>::WatchEnd(BasicTagTree& child) -> std::shared_ptr<const std::atomic<bool>>
{
    static_assert(sizeof(Tagged) == sizeof(Tagged::tag) + sizeof(Tagged::tree));
    std::byte* const place = reinterpret_cast<std::byte*>(&child) - sizeof(Tagged::tag);
    Record& record = static_cast<Record&>(*reinterpret_cast<Tagged*>(place));
    std::shared_ptr<const std::atomic<bool>> isGone = Watch(&record);
    record.isWatched = true;
    return isGone;
}

template <typename Payload>
void BasicTagTree<Payload>::Erase(Tagged& child) noexcept
{
    Record* const record = static_cast<Record*>(&child);
    assert(FindNth(static_cast<std::int64_t>(PositionOf(child))) == record); // a child of this very node
    Children& children = *children_;
    children.Unlink(record);

    // The shorter side moves up.
    const std::size_t end = children.first + children.size;
    --children.size;
    if (record->place - children.first < end - record->place)
    {
        for (std::size_t place = record->place; place > children.first; --place)
            children.Put(children.order[place - 1], place);
        ++children.first;
    }
    else
    {
        for (std::size_t place = record->place; place + 1 < end; ++place)
            children.Put(children.order[place + 1], place);
    }
    children.Destroy(record);
}

template <typename Payload>
void BasicTagTree<Payload>::DestroyChildren() noexcept
{
    Children* doomed = std::exchange(children_, nullptr);
    while (doomed)
    {
        Children* const current = doomed;
        doomed = current->nextDoomed;
        for (std::size_t position = 0; position < current->size; ++position)
        {
            Record* const record = &current->At(position);
            if (Children* const below = std::exchange(record->tree.children_, nullptr))
            {
                below->nextDoomed = doomed;
                doomed = below;
            }
            current->Destroy(record);
        }
        current->Free();
    }
}

template <typename Payload>
bool BasicTagTree<Payload>::Equal(const BasicTagTree& left, const BasicTagTree& right)
{
    struct Pending
    {
        const BasicTagTree* left;
        const BasicTagTree* right;
    };

    std::vector<Pending> pending;
    for (Pending pair{&left, &right};;)
    {
        if (pair.left->Size() != pair.right->Size() || pair.left->payload != pair.right->payload)
            return false;
        for (std::size_t position = 0; position < pair.left->Size(); ++position)
        {
            const Tagged& leftChild = pair.left->children_->At(position);
            const Tagged& rightChild = pair.right->children_->At(position);
            if (leftChild.tag != rightChild.tag)
                return false;
            pending.push_back({&leftChild.tree, &rightChild.tree});
        }
        if (pending.empty())
            return true;
        pair = pending.back();
        pending.pop_back();
    }
}

template class BasicTagTree<Array<char>>;
template class BasicTagTree<void*>;

void PrintTo(const TagTree& tree, std::ostream* stream)
{
    *stream << '{' << ToText(tree) << '}';
}

} // namespace orvan::rt::bits::ttree

// In this file, so that it is in every program for a debugger to call.
namespace orvan
{

namespace
{

void AppendWord(std::string& text, std::string_view word)
{
    const bool isPlain = !word.empty() && word.find_first_of("={},' \n") == word.npos;
    text.append(isPlain ? "" : "'").append(word).append(isPlain ? "" : "'");
}

void AppendPayload(std::string& text, std::string_view payload)
{
    if (payload.empty())
        return;
    text += '=';
    if (rt::bits::str::IsSystemText(payload))
        AppendWord(text, payload);
    else
        text += "<" + std::to_string(payload.size()) + " bytes #" + std::to_string(HashText(payload)) + ">";
}

} // namespace

std::string ToText(const TagTree& tree)
{
    struct Siblings
    {
        TagTree::const_iterator next;
        TagTree::const_iterator end;
    };

    std::string text;
    std::vector<Siblings> open;
    for (const TagTree* node = &tree;;)
    {
        AppendPayload(text, Text(*node));
        if (node->Size() > 0)
        {
            text += '{';
            open.push_back({node->begin(), node->end()});
        }
        else
        {
            for (; !open.empty() && open.back().next == open.back().end; open.pop_back())
                text += '}';
            if (open.empty())
                break;
            text += ", ";
        }
        const TagTree::Tagged& child = *open.back().next++;
        AppendWord(text, child.tag);
        node = &child.tree;
    }
    // Children alone need no braces around them.
    return text.starts_with('{') ? text.substr(1, text.size() - 2) : text;
}

} // namespace orvan
