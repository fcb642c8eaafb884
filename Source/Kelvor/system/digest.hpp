#pragma once

#include "Source/Kelvor/system/tarsk.hpp"

#include <functional>
#include <string_view>

namespace orvan::kelvor
{

/// Passes bytes on in any number of pieces.
using ByteSource = std::function<void(const std::function<void(std::string_view)>& take)>;

/// The digest of all bytes: two or four, the lowest first, for a CRC, and twenty for SHA-1. Raises
/// ArgumentError "hash function is invalid".
TArray<std::uint8_t> MakeDigest(EKelvorHashFunction hashFunction, const ByteSource& source);

} // namespace orvan::kelvor
