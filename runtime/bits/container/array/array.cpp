/*
 * Provides the raw storage behind Array, taken from malloc and given back through free, and raises
 * the error for a bad index.
 */
#include "runtime/bits/container/array/array.hpp"

#include "runtime/bits/error/error.hpp"
#include "runtime/bits/os/memory.hpp"

#include <cstdlib>
#include <new>

namespace orvan::rt::bits::detail
{

namespace
{

constexpr std::size_t kAlignment = 16;

} // namespace

void* AllocateAligned(std::size_t count, std::size_t elementSize)
{
    // Array's destructor passes this null on to free, which ignores it.
    if (count == 0)
        return nullptr;
    std::size_t size;
    // The product must not wrap around to a small size, and pointer differences within the storage
    // must fit into ptrdiff_t.
    if (__builtin_mul_overflow(count, elementSize, &size) || size > PTRDIFF_MAX)
        throw std::bad_alloc();
    // malloc aligns to 16 bytes on this platform and is faster than asking for it.
    static_assert(alignof(std::max_align_t) >= kAlignment);
    void* const storage = std::malloc(size);
    if (!storage)
        throw std::bad_alloc();
    os::PreferLargePages(storage, size);
    return storage;
}

void FreeAligned(void* storage) noexcept
{
    std::free(storage);
}

void RaiseIndexOutOfRange(std::size_t index, std::size_t size)
{
    ORVAN_RAISE(diag::LookupError, "index is out of range",
                diag::OrdinalInfo(static_cast<std::int64_t>(index)), diag::SizeInfo(size));
}

} // namespace orvan::rt::bits::detail
