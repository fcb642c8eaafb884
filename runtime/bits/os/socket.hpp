#pragma once

#include <cstddef>

namespace orvan::rt::bits::os
{

/// The bytes written to a TCP socket that the other side hasn't taken yet.
std::size_t CountUntakenBytes(int socket) noexcept;

} // namespace orvan::rt::bits::os
