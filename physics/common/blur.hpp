#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <memory>
#include <span>

namespace orvan::physics
{

/// Blurs a value over a mesh: each vertex takes the mean of itself and its neighbours, in which near ones
/// weigh more, again and again. Vertices that are welded together count as one.
///
/// The neighbours are looked up once, and again when the mesh has other numbers of vertices or triangles. It
/// all runs on the OpenCL device of the process, if there is one.
class BlurAlgorithm
{
public:
    virtual ~BlurAlgorithm() = default;

    /// Lets the lengths of the edges be read again.
    virtual void Reset() = 0;

    /// Takes over "HeatmapBlurDistance" and "HeatmapBlurIterations", each if it is there and a number.
    virtual void Configure(const TagTree& parameters) = 0;

    /// Changes the values, one for each vertex.
    virtual void Run(std::span<float> values, const TagTree& mesh) = 0;
};

/// Makes one with the settings in "Physics.Engine.Parameters" of the configuration.
std::unique_ptr<BlurAlgorithm> CreateBlurAlgorithm(const ObjectTree& objects);

} // namespace orvan::physics
