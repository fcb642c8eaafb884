#pragma once

#include <algorithm>
#include <cassert>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <memory>
#include <span>
#include <string_view>
#include <type_traits>
#include <utility>

namespace orvan::rt::bits
{

/// The meaning of an array that has no particular one.
struct ArrayDefaultTag;

namespace detail
{

/// Storage for `count` elements, aligned to 16 bytes; null for no elements. Throws std::bad_alloc, also for
/// a size that no memory could hold.
void* AllocateAligned(std::size_t count, std::size_t elementSize);
void FreeAligned(void* storage) noexcept;

[[noreturn]] void RaiseIndexOutOfRange(std::size_t index, std::size_t size);

} // namespace detail

/// Raises diag::LookupError "index is out of range" unless the index lies below the size.
inline void CheckIndex(std::size_t index, std::size_t size)
{
    if (index >= size) [[unlikely]]
        detail::RaiseIndexOutOfRange(index, size);
}

/// An owned array of exactly its size, aligned to 16 bytes.
///
/// The tag says what the elements mean and keeps arrays of different meanings apart. All arrays of plain
/// elements share one layout, so that a document's bytes can be used in place as any of them.
template <typename T, typename Tag = ArrayDefaultTag>
class Array
{
public:
    using value_type = T;
    using iterator = T*;
    using const_iterator = const T*;

    Array() noexcept = default;

    /// Plain elements have unspecified values.
    explicit Array(std::size_t count)
        : Array(FilledBy(), count, [](T* first, T* last) { DefaultConstruct(first, last); })
    {
    }

    Array(std::size_t count, const T& value)
        : Array(FilledBy(), count, [&](T* first, T* last) { std::uninitialized_fill(first, last, value); })
    {
    }

    template <std::forward_iterator Iterator>
    Array(Iterator first, Iterator last)
        : Array(FilledBy(), static_cast<std::size_t>(std::distance(first, last)),
                [&](T* target, T*) { std::uninitialized_copy(first, last, target); })
    {
    }

    Array(std::initializer_list<T> elements) : Array(elements.begin(), elements.end()) {}

    /// The characters of a text, without a terminator.
    explicit Array(std::string_view text) requires std::is_same_v<T, char> : Array(text.begin(), text.end())
    {
    }

    Array(const Array& other) : Array(other.begin_, other.end_) {}

    Array(Array&& other) noexcept
        : begin_(std::exchange(other.begin_, nullptr)), end_(std::exchange(other.end_, nullptr))
    {
    }

    Array& operator=(Array other) noexcept
    {
        swap(other);
        return *this;
    }

    ~Array()
    {
        std::destroy(begin_, end_);
        detail::FreeAligned(begin_);
    }

    void swap(Array& other) noexcept
    {
        std::swap(begin_, other.begin_);
        std::swap(end_, other.end_);
    }

    /// Keeps the first elements; new plain ones have unspecified values. Does nothing for the current size.
    void Resize(std::size_t count)
    {
        if (count != size())
            *this = Resized(count, [](T* first, T* last) { DefaultConstruct(first, last); });
    }

    void Resize(std::size_t count, const T& value)
    {
        if (count != size())
            *this = Resized(count, [&](T* first, T* last) { std::uninitialized_fill(first, last, value); });
    }

    std::size_t size() const noexcept { return static_cast<std::size_t>(end_ - begin_); }

    bool empty() const noexcept { return begin_ == end_; }

    T* data() noexcept { return begin_; }

    const T* data() const noexcept { return begin_; }

    T* begin() noexcept { return begin_; }

    const T* begin() const noexcept { return begin_; }

    T* end() noexcept { return end_; }

    const T* end() const noexcept { return end_; }

    T& operator[](std::size_t index) noexcept
    {
        assert(index < size());
        return begin_[index];
    }

    const T& operator[](std::size_t index) const noexcept
    {
        assert(index < size());
        return begin_[index];
    }

    /// The element at a position that may lie outside: raises diag::LookupError then.
    const T& at(std::size_t index) const
    {
        CheckIndex(index, size());
        return begin_[index];
    }

    friend bool operator==(const Array& left, const Array& right)
    {
        return std::equal(left.begin_, left.end_, right.begin_, right.end_);
    }

private:
    struct FilledBy
    {
    };

    template <typename Fill>
    Array(FilledBy, std::size_t count, Fill fill)
    {
        std::unique_ptr<void, void (*)(void*)> storage(detail::AllocateAligned(count, sizeof(T)),
                                                       detail::FreeAligned);
        T* const first = static_cast<T*>(storage.get());
        fill(first, first + count);
        begin_ = static_cast<T*>(storage.release());
        end_ = begin_ + count;
    }

    template <typename Fill>
    Array Resized(std::size_t count, Fill fillRest) const
    {
        const std::size_t kept = std::min(count, size());
        return Array(FilledBy(), count,
                     [&](T* first, T* last)
                     {
                         std::uninitialized_copy(begin_, begin_ + kept, first);
                         try
                         {
                             fillRest(first + kept, last);
                         }
                         catch (...)
                         {
                             std::destroy(first, first + kept);
                             throw;
                         }
                     });
    }

    static void DefaultConstruct(T* first, T* last)
    {
        if constexpr (!std::is_trivially_copyable_v<T>)
            std::uninitialized_default_construct(first, last);
    }

    T* begin_ = nullptr;
    T* end_ = nullptr;
};

/// Elements that somebody else owns, with the same meaning as an Array's.
template <typename T, typename Tag = ArrayDefaultTag>
class ArrayView : public std::span<T>
{
public:
    using std::span<T>::span;

    ArrayView(Array<std::remove_const_t<T>, Tag>& array) : std::span<T>(array.begin(), array.end()) {}

    ArrayView(const Array<std::remove_const_t<T>, Tag>& array) requires std::is_const_v<T>
        : std::span<T>(array.begin(), array.end())
    {
    }
};

} // namespace orvan::rt::bits

namespace orvan
{

using rt::bits::Array;
using rt::bits::ArrayView;

} // namespace orvan
