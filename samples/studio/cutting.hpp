#pragma once

#include "samples/studio/garment.hpp"

namespace orvan::studio
{

// Lines to cut patterns along, in centimetres.

/// From the start towards the first handle, and to the end from the second one.
Path Curve(const Vector2& start, const Vector2& firstHandle, const Vector2& secondHandle, const Vector2& end);

/// Two lines, the second of which begins where the first one ends, as one.
Path Join(Path first, const Path& second);

/// The same line on the other side of x = 0, from its end to its start, so that it goes on round the piece.
Path Mirror(const Path& path);

/// A point of a piece that is worn around the upper body, like half of a tube that closes towards the
/// shoulders. The piece is drawn at the height where it is worn, with its middle at x = 0 and this half width
/// at the height of the point. A narrower piece needs the half width of one that goes from side to side.
Vector3 PlaceAroundTorso(const Vector2& point, float halfWidth, bool isBack);

} // namespace orvan::studio
