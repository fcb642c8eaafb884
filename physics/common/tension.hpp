#pragma once

#include "numeric/geometry/vector.hpp"
#include "runtime/bits/container/ttree/core.hpp"

#include <memory>
#include <span>

namespace orvan::physics
{

/// Tells how much a garment is stretched at each vertex: 1 is at rest.
///
/// What depends on the garment at rest is computed once, and again when the mesh has other numbers of
/// vertices, triangles or components.
class TensionAlgorithm
{
public:
    virtual ~TensionAlgorithm() = default;

    /// Sets how much the two axes of a component's cloth weigh. Components behind it are as the others.
    virtual void SetAnisotropy(unsigned component, const numeric::Vector2& anisotropy) = 0;
    /// The same for all components. At first, both weigh half.
    virtual void SetAnisotropy(const numeric::Vector2& anisotropy) = 0;

    /// Writes the tensions, one for each vertex.
    virtual void Run(std::span<float> tensions, const TagTree& mesh) = 0;

    /// Forgets the garment and what was set for single components.
    virtual void Reset() = 0;
};

std::unique_ptr<TensionAlgorithm> CreateTensionAlgorithm();

} // namespace orvan::physics
