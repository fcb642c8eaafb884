#pragma once

#include "runtime/bits/container/ttree/core.hpp"
#include "samples/studio/garment.hpp"

#include <boost/filesystem/path.hpp>

namespace orvan::studio
{

/// The document of a garment as the editor keeps it: tailored, and placed around the figure. Waistbands are
/// held where they are on their wearer.
TagTree MakeGarmentDocument(const Garment& garment);

/// Draws the pieces of garments as they are cut, side by side, to an SVG file.
void SavePatterns(std::span<const TagTree> garments, const boost::filesystem::path& path);

} // namespace orvan::studio
