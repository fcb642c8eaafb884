#pragma once

#include "runtime/bits/container/array/array.hpp"

namespace orvan::physics::rir
{

/// Signs a message with ECDSA over secp384r1 and SHA-384. The key is its private exponent, as a big-endian
/// number. Returns the 48 bytes of r and those of s. Raises diag::ValueError for a number that is no key.
Array<char> Sign(std::span<const char> message, std::span<const char> key);

} // namespace orvan::physics::rir
