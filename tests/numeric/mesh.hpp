/*
 * Builds a mesh tree from literal positions and triangles, so that a test only has to write out
 * these two arrays.
 */
#pragma once

#include "numeric/geometry/schema.hpp"

#include <limits>

namespace orvan::numeric::geometry
{

inline const float kNan = std::numeric_limits<float>::quiet_NaN();

inline TagTree MakeMesh(std::initializer_list<Vector3> positions, std::initializer_list<Triangle> triangles)
{
    TagTree mesh;
    MergeAssign(mesh, kPositions, positions);
    MergeAssign(mesh, kTriangles, triangles);
    return mesh;
}

} // namespace orvan::numeric::geometry
