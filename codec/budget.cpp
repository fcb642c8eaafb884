#include "codec/budget.hpp"

#include "runtime/bits/error/error.hpp"

#include <algorithm>

namespace orvan::codec
{

namespace
{

constexpr std::uint64_t kMegabyte = 1 << 20;

void Take(std::uint64_t& rest, std::uint64_t size)
{
    if (size > rest)
        ORVAN_RAISE(rt::diag::IoError, "image file is malformed or not supported");
    rest -= size;
}

/// The best that compression does is a blank page: each byte may stand for 8192 pixels of 4 bytes, and a page
/// that is sent by fax for more. A file that is large itself may have what it holds.
std::uint64_t GetMemoryLimit(std::uint64_t fileSize)
{
    constexpr std::uint64_t kPerByte = 8192 * 4;
    return std::min(256 * kMegabyte + fileSize * kPerByte, 2048 * kMegabyte) + fileSize * 16;
}

} // namespace

Budget::Budget(std::uint64_t fileSize)
    : memory_(GetMemoryLimit(fileSize)), parts_(16 * (kMegabyte + fileSize))
{
}

void Budget::TakeMemory(std::uint64_t size)
{
    Take(memory_, size);
}

void Budget::TakePart(std::uint64_t size)
{
    Take(parts_, size);
}

} // namespace orvan::codec
