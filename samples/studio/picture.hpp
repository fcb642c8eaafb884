#pragma once

#include "numeric/geometry/vector.hpp"

#include <filesystem>
#include <functional>
#include <span>
#include <vector>

namespace orvan::studio
{

using numeric::Vector2;
using numeric::Vector3;

/// A mesh to draw. Streams have an element for each vertex, or are empty.
struct Model
{
    std::span<const Vector3> positions;
    std::span<const numeric::Triangle> triangles;
    /// Computed from the triangles when there are none.
    std::span<const Vector3> normals = {};
    std::span<const Vector2> uvs = {};
    /// The colour at texture coordinates, with parts from 0 to 1. They are (0, 0) for a mesh without any.
    std::function<Vector3(const Vector2&)> texture;
    /// Multiplies the texture.
    std::span<const Vector3> colors = {};
};

struct Camera
{
    Vector3 position;
    Vector3 target;
    /// From the lower to the upper border, in radians.
    float angle = 0.4f;
};

/// The part of a picture that something is drawn into, in pixels from the upper left corner.
struct Frame
{
    int x, y, width, height;
};

/// Draws meshes on a floor that light falls on from above, with shadows. Lengths are in centimetres, y is up.
class Picture
{
public:
    Picture(int width, int height);

    /// Shadows are drawn around the camera's target.
    void Draw(const Frame& frame, const Camera& camera, std::span<const Model> models, float floorHeight = 0);

    /// Writes a PNG file.
    void Save(const std::filesystem::path& path) const;

private:
    int width_;
    int height_;
    /// Red, green and blue of each pixel, row by row.
    std::vector<unsigned char> pixels_;
};

} // namespace orvan::studio
