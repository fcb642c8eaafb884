#pragma once

#include "numeric/geometry/vector.hpp"

#include <optional>
#include <span>
#include <vector>

namespace orvan::studio
{

/// Points that a line goes through.
using Path = std::vector<numeric::Vector2>;

float Measure(const Path& path);

/// The distance from a closed outline, below 0 outside of it.
float MeasureDepth(const Path& outline, const numeric::Vector2& point);

/// Where a closed outline crosses or touches itself, if it does. Loops that are less than 1 cm long don't
/// count.
std::optional<numeric::Vector2> FindCrossing(const Path& outline);

/// A flat piece of cloth.
struct Sheet
{
    /// Those of the outline come first, and then those that must be there.
    std::vector<numeric::Vector2> points;
    /// Counter-clockwise.
    std::vector<numeric::Triangle> triangles;
};

/// Fills a closed outline with even triangles of about this side. The outline's points should be as far
/// apart, and run counter-clockwise. Each of the fixed points inside becomes a corner, too.
Sheet Triangulate(const Path& outline, float spacing, std::span<const numeric::Vector2> fixed);

} // namespace orvan::studio
