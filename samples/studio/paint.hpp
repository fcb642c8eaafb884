#pragma once

#include "samples/studio/garment.hpp"

namespace orvan::studio
{

/// The colour at a point of a piece, with parts from 0 to 1.
using Paint = std::function<Vector3(const Vector2&)>;

/// Shows a piece of a garment as its maker sees it: with seams, hems and buttons.
Paint MakePaint(const Garment& garment, int piece);

} // namespace orvan::studio
