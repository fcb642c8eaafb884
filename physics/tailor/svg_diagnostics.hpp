#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <boost/filesystem/path.hpp>

// Drawings of flat patterns, for people to look at. They show the patterns where they are in the sketch.
//
// What a document lacks raises an error; the file then has what was drawn before. So does a file that can't
// be written.

namespace orvan::physics
{

/// Draws a sketch's patterns, their mates, and each seam in a colour of its own. Patterns that have "Points"
/// in the second document are drawn with those.
void SaveSketchDiagnostics(const TagTree& sketch, const TagTree& replacement,
                           const boost::filesystem::path& path);

/// Draws the outlines of a garment's components.
void SaveGarmentDiagnostics(const TagTree& garment, const TagTree& sketch,
                            const boost::filesystem::path& path);

} // namespace orvan::physics
