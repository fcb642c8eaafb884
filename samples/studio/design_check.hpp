#pragma once

#include "samples/studio/garment.hpp"

namespace orvan::studio
{

/// Raises an ArgumentError that says what is wrong with a design, if anything is, and where.
void Check(const Design& design);

/// Raises an ArgumentError if some garments of an outfit have the same name.
void CheckNames(std::span<const Garment> outfit);

} // namespace orvan::studio
