#pragma once

#include "runtime/bits/container/ttree/core.hpp"
#include "samples/studio/garment.hpp"

namespace orvan::studio
{

/// The document of a garment as the editor keeps it: tailored, and placed around the figure. Waistbands are
/// held where they are on their wearer.
TagTree MakeGarmentDocument(const Garment& garment);

} // namespace orvan::studio
