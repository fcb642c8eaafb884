#pragma once

#include "codec/image.hpp"
#include "numeric/geometry/vector.hpp"

#include <functional>
#include <span>
#include <vector>

namespace orvan::studio
{

using numeric::Vector2;
using numeric::Vector3;

/// A mesh to draw.
struct Model
{
    std::vector<Vector3> positions;
    std::vector<Vector3> normals;
    /// Empty for a mesh without a texture, which has the colour at (0, 0).
    std::vector<Vector2> uvs;
    std::vector<numeric::Triangle> triangles;
    /// The colour at texture coordinates, with parts from 0 to 1.
    std::function<Vector3(const Vector2&)> texture;
};

struct Camera
{
    Vector3 position;
    Vector3 target;
    /// From the lower to the upper border, in radians.
    float angle;
};

/// Draws meshes on a floor that light falls on from above, with shadows around the camera's target. Lengths
/// are in centimetres, y is up.
codec::Image DrawPicture(int width, int height, const Camera& camera, std::span<const Model> models);

} // namespace orvan::studio
