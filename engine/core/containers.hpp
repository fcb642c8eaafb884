#pragma once

#include <cstddef>
#include <initializer_list>
#include <list>
#include <unordered_map>
#include <utility>
#include <vector>

template <typename T>
using TArray = std::vector<T>;

/// A map that is walked in the order in which its keys were added. A new value for a key keeps the key's
/// place.
///
/// Elements stay at their address until they are erased.
template <typename Key, typename Value>
class TMap
{
    using Elements = std::list<std::pair<const Key, Value>>;

public:
    using value_type = typename Elements::value_type;
    using iterator = typename Elements::iterator;
    using const_iterator = typename Elements::const_iterator;

    TMap() = default;

    TMap(std::initializer_list<value_type> elements) : TMap(elements.begin(), elements.end()) {}

    TMap(const TMap& other) : TMap(other.begin(), other.end()) {}

    TMap(TMap&& other) noexcept { swap(other); }

    TMap& operator=(TMap other) noexcept
    {
        swap(other);
        return *this;
    }

    void swap(TMap& other) noexcept
    {
        elements_.swap(other.elements_);
        positions_.swap(other.positions_);
    }

    iterator begin() noexcept { return elements_.begin(); }

    iterator end() noexcept { return elements_.end(); }

    const_iterator begin() const noexcept { return elements_.begin(); }

    const_iterator end() const noexcept { return elements_.end(); }

    std::size_t size() const noexcept { return elements_.size(); }

    bool empty() const noexcept { return elements_.empty(); }

    iterator find(const Key& key)
    {
        const auto position = positions_.find(key);
        return position == positions_.end() ? end() : position->second;
    }

    const_iterator find(const Key& key) const { return const_cast<TMap*>(this)->find(key); }

    bool contains(const Key& key) const { return positions_.contains(key); }

    /// The value of a key, which is added with a value of its type's own if it is new.
    Value& operator[](const Key& key)
    {
        const auto [position, isNew] = positions_.try_emplace(key, end());
        if (isNew)
            position->second = elements_.emplace(end(), key, Value());
        return position->second->second;
    }

    std::size_t erase(const Key& key)
    {
        const auto position = positions_.find(key);
        if (position == positions_.end())
            return 0;
        const iterator element = position->second;
        positions_.erase(position);
        elements_.erase(element); // last: the key may be a reference into it
        return 1;
    }

    void clear() noexcept
    {
        positions_.clear();
        elements_.clear();
    }

private:
    template <typename Iterator>
    TMap(Iterator first, Iterator last)
    {
        for (; first != last; ++first)
            (*this)[first->first] = first->second;
    }

    Elements elements_;
    std::unordered_map<Key, iterator> positions_;
};
