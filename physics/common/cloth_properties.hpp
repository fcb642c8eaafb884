#pragma once

#include "numeric/geometry/vector.hpp"
#include "runtime/bits/container/ttree/core.hpp"

#include <optional>
#include <span>

namespace orvan::physics
{

/// Takes the properties of a simulated garment. Vertices are those of the whole garment.
class ClothPropertiesTarget
{
public:
    virtual ~ClothPropertiesTarget() = default;

    /// Tells where each vertex is on the body: the triangle, the weights of its corners and the height over
    /// it.
    virtual void SetupLayeredSnapping(std::span<const numeric::Vector3> barycentrics,
                                      std::span<const float> heights, std::span<const int> triangles) = 0;

    /// Changes the properties that the document names. Ordered vertices are ascending.
    virtual void SetVerticesProperties(std::span<const int> vertices, const TagTree& properties,
                                       bool isOrdered) = 0;

    /// Sets how stiff the bonds between pairs of vertices are that bending strains.
    virtual void SetConnectionsStiffness(std::span<const numeric::Edge> pairs,
                                         std::span<const float> stiffness) = 0;
};

/// Which parts of a garment are meant: positions in ascending order, or all without a list.
struct ClothParts
{
    using Indices = std::optional<std::span<const int>>;

    Indices components;
    Indices domains;
    Indices regions;
};

/// Hands over the physical properties of a garment's parts, those of larger parts first, since later ones
/// replace them. Overriding ones are those of its elastics, fasteners and connections.
///
/// What was handed over before an error stays.
void PassClothProperties(ClothPropertiesTarget& target, const TagTree& garment, const ClothParts& parts,
                         bool withOverriding);

} // namespace orvan::physics
