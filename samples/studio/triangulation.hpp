#pragma once

#include "numeric/geometry/vector.hpp"

#include <vector>

namespace orvan::studio
{

/// Points that a line goes through.
using Path = std::vector<numeric::Vector2>;

float Measure(const Path& path);

/// A flat piece of cloth.
struct Sheet
{
    /// Those of the outline come first.
    std::vector<numeric::Vector2> points;
    /// Counter-clockwise.
    std::vector<numeric::Triangle> triangles;
};

/// Fills a closed outline with even triangles of about this side. The outline's points should be as far
/// apart, and run counter-clockwise.
Sheet Triangulate(const Path& outline, float spacing);

} // namespace orvan::studio
