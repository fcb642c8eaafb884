#pragma once

#include "Source/Kelvor/services/numeric_geometry.hpp"

// How a garment's patterns look: each is a sheet with two faces, as far apart as the cloth is thick, and a
// strip along its edge.
//
// A pattern is drawn unwelded: where it is cut or sewn, its vertices are its own. A garment and its
// components are documents after tailoring.

namespace orvan::kelvor
{

/// A tailored garment's thicknesses and biases are whole numbers of this length.
constexpr float kThicknessUnit = 0.01f;

/// Gives the unwelded vertices of all patterns the places and frames that the garment's present positions
/// have. Seams get smooth normals, cuts sharp ones.
void PlacePatterns(TagTree& garment);

/// Fills a geometry with a pattern's two faces: all of the outer one, then all of the inner one. Scalars are
/// the garment's tensions above 1, if they are wanted.
void FillPatternGeometry(UKelvorNumericGeometry& geometry, const TagTree& garment, const TagTree& component,
                         bool withTensions);

/// Fills a geometry with the strip along a pattern's edge, which must have a profile for it. The thickness is
/// that of the profile.
void FillBoundaryGeometry(UKelvorNumericGeometry& geometry, const TagTree& component, float thickness,
                          bool mirrorUvs);

} // namespace orvan::kelvor
