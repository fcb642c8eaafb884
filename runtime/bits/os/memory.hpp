#pragma once

#include <cstddef>

namespace orvan::rt::bits::os
{

/// Lets the system use large pages for a block of many megabytes, as the first use of each page takes a
/// while. Does nothing for smaller ones.
void PreferLargePages(void* block, std::size_t size) noexcept;

} // namespace orvan::rt::bits::os
