#pragma once

#include "samples/studio/garment.hpp"

#include <boost/filesystem/path.hpp>

namespace orvan::studio
{

/// Draws the pieces of garments as they are cut to an SVG file, with their names, buttons, and the numbers of
/// their edges. Each garment has a row.
void SavePatterns(std::span<const Garment> garments, const boost::filesystem::path& path);

/// Writes a library of materials for mesh files, in which each garment has the mean colour of its cloth.
void SaveColors(std::span<const Garment> garments, const boost::filesystem::path& path);

} // namespace orvan::studio
