/*
 * Advises the kernel to back big blocks with huge pages. It is only a hint, so a refusal goes
 * unreported and errno is kept.
 */
#include "runtime/bits/os/memory.hpp"

#include <cerrno>
#include <cstdint>
#include <sys/mman.h>

namespace orvan::rt::bits::os
{

void PreferLargePages(void* block, std::size_t size) noexcept
{
    constexpr std::size_t kWorthwhile = std::size_t{4} << 20;
    if (size < kWorthwhile)
        return;
    constexpr std::uintptr_t kPage = 4096;
    const std::uintptr_t address = reinterpret_cast<std::uintptr_t>(block);
    // Only whole pages inside the block count, as madvise needs an aligned start: 4 MiB at address
    // 4100 give the range from 8192 to 4198400.
    const std::uintptr_t begin = (address + kPage - 1) & ~(kPage - 1);
    const std::uintptr_t end = (address + size) & ~(kPage - 1);
    const int previous = errno;
    ::madvise(reinterpret_cast<void*>(begin), end - begin, MADV_HUGEPAGE);
    errno = previous;
}

} // namespace orvan::rt::bits::os
