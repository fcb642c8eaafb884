#pragma once

#include <cstddef>

namespace orvan::rt::bits::os
{

/// Fills memory with bytes that nobody can foresee.
void FillRandom(void* target, std::size_t size);

} // namespace orvan::rt::bits::os
