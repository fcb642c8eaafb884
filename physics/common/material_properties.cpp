#include "physics/common/material_properties.hpp"

#include "numeric/geometry/bounds.hpp"
#include "runtime/model/data/document.hpp"

#include <vector>

namespace orvan::physics
{

namespace
{

struct Key
{
    /// Tags, separated by dots.
    const char* path;
    float MaterialProperties::*property;
    bool isShare = false;
};

constexpr Key kKeys[] = {
    {"InverseMass", &MaterialProperties::inverseMass},
    {"StretchConnection.Stiffness", &MaterialProperties::stretchStiffness, true},
    {"StretchConnection.NoReturnLength", &MaterialProperties::stretchNoReturnLength},
    {"BendingConnection.Stiffness", &MaterialProperties::bendingStiffness, true},
    {"BendingConnection.NoReturnLength", &MaterialProperties::bendingNoReturnLength},
    {"Thickness", &MaterialProperties::thickness},
    {"FrictionDynamic", &MaterialProperties::frictionDynamic},
    {"FrictionStatic", &MaterialProperties::frictionStatic},
    {"FrictionDynamicAmplify", &MaterialProperties::frictionDynamicAmplify},
    {"FrictionStaticAmplify", &MaterialProperties::frictionStaticAmplify},
    {"SpaceFriction", &MaterialProperties::spaceFriction},
    {"Damping", &MaterialProperties::damping},
    {"Snapping.Distance", &MaterialProperties::snappingDistance},
    {"Snapping.Coefficient", &MaterialProperties::snappingCoefficient},
    {"Snapping.Height", &MaterialProperties::snappingHeight},
};

} // namespace

void ChangeMaterials(std::span<MaterialProperties> materials, std::span<const int> vertices,
                     const TagTree& properties)
{
    for (const Key& key : kKeys)
    {
        const auto value = FetchOptional<float>(properties, Dotted(key.path));
        if (!value)
            continue;
        for (const int vertex : vertices)
        {
            if (numeric::geometry::IsInside(vertex, materials.size()))
                materials[vertex].*key.property = key.isShare ? ToShare(*value) : *value;
        }
    }
}

} // namespace orvan::physics
