#pragma once

#include "numeric/geometry/matrix.hpp"

#include <vector>

namespace orvan::studio
{

/// A figure that stands and walks, made by code. Lengths are in centimetres, y is up, and the figure faces
/// +z.
struct Figure
{
    /// Standing at the origin.
    std::vector<numeric::Vector3> positions;
    std::vector<numeric::Triangle> triangles;
    /// Four bones for each vertex, and the share of each.
    std::vector<numeric::Bytes4> bones;
    std::vector<numeric::Vector4> weights;
};

Figure MakeFigure();

/// Where each bone is at a time after the first step of a walk, from where it is when the figure stands.
/// Until then it stands.
std::vector<numeric::Matrix34> Walk(float seconds);

/// The figure's positions at that time.
std::vector<numeric::Vector3> Pose(const Figure& figure, float seconds);

} // namespace orvan::studio
