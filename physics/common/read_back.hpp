#pragma once

#include "runtime/bits/container/array/array.hpp"

#include <span>

namespace orvan::physics
{

/// Results of somebody else, which are copied when they are asked for, and once until they change.
template <typename T>
class ReadBack
{
public:
    /// Calls read(values) if they are out of date. Whoever changes what they are copied from may change them
    /// in the same way.
    template <typename Read>
    std::span<T> Get(std::size_t size, const Read& read)
    {
        if (isStale_)
        {
            values_.Resize(size, T());
            read(std::span<T>(values_));
            isStale_ = false;
        }
        return values_;
    }

    void MarkStale() { isStale_ = true; }

private:
    Array<T> values_;
    bool isStale_ = true;
};

} // namespace orvan::physics
