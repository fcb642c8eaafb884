#pragma once

#include "runtime/bits/container/ttree/core.hpp"
#include "samples/studio/garment.hpp"

namespace orvan::studio
{

/// The document of a garment as the editor keeps it: tailored, and placed around the figure. Waistbands are
/// held where they are on their wearer.
TagTree MakeGarmentDocument(const Garment& garment);

/// The garments' documents as one mesh for other programs. Each piece is a component of it, with texture
/// coordinates in metres of cloth.
TagTree CombineGarments(std::span<const TagTree* const> garments);

} // namespace orvan::studio
