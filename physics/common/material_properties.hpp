#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <cstdint>
#include <span>

namespace orvan::physics
{

/// What cloth is made of, as documents tell it. The defaults are those of cloth, too.
struct MaterialProperties
{
    std::uint32_t bodyType = 8 | 16;
    float inverseMass = 5;
    float stretchStiffness = 1; ///< from 0 to 1, as the next one
    float stretchNoReturnLength = 100;
    float bendingStiffness = 0.5f;
    float bendingNoReturnLength = 200;
    float thickness = 0.1f;
    float frictionDynamic = 0.7f;
    float frictionStatic = 0.003f;
    float frictionDynamicAmplify = 0.6f;
    float frictionStaticAmplify = 0.65f;
    float spaceFriction = 3e-8f;
    float damping = 0.03f;
    float snappingDistance = 1000;
    float snappingCoefficient = 0;
    /// A vertex is only held if it is this near to the body or nearer.
    float snappingHeight = 0;
};

/// From 0 to 1. No number is no share.
constexpr float ToShare(float value)
{
    return value > 0 ? (value < 1 ? value : 1) : 0;
}

/// Changes the properties that a document names with a number, at the listed vertices. Those that aren't
/// there are left out.
void ChangeMaterials(std::span<MaterialProperties> materials, std::span<const int> vertices,
                     const TagTree& properties);

} // namespace orvan::physics
