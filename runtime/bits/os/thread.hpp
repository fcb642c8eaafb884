#pragma once

#include <cstdint>

namespace orvan::rt::bits::os
{

/// The system's number for the calling thread, as debuggers and system tools show it.
std::uint32_t GetThreadId();

} // namespace orvan::rt::bits::os
