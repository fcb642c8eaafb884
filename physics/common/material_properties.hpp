#pragma once

#include "physics/solver/solver.hpp"
#include "runtime/bits/container/ttree/core.hpp"

#include <cstdint>

namespace orvan::physics
{

/// The kinds of bodies, as bits.
struct BodyType
{
    static constexpr unsigned kWorld = 1; ///< never moves
    static constexpr unsigned kGuided = 2;
    static constexpr unsigned kRigid = 1 | 4;
    static constexpr unsigned kCloth = 8 | 16;

    static constexpr bool IsCloth(unsigned type) { return type & kCloth; }

    static constexpr bool IsGuided(unsigned type) { return !IsCloth(type) && (type & kGuided); }
};

/// What a body is made of, as documents tell it. The defaults are those of cloth, too.
struct MaterialProperties
{
    std::uint32_t bodyType = BodyType::kCloth;
    float inverseMass = 5;
    float stretchStiffness = 1;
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

static_assert(sizeof(MaterialProperties) == 64, "saved bodies hold these bytes: raise their version, too");

/// A property, for all that deals with each of them: documents, the cloth library and the solver.
struct MaterialProperty
{
    /// Where documents have it: tags, separated by dots.
    const char* path;
    float MaterialProperties::*member;
    /// What it changes in the solver: there it differs from usual cloth by the same factor as here.
    float solver::Material::*effect = nullptr;
    /// What a body has that never moves, and any other one that is no cloth. Without these, only cloth has
    /// it.
    std::optional<float> ofWorld = {};
    std::optional<float> ofOthers = {};
    /// From 0 to 1.
    bool isShare = false;
};

inline constexpr MaterialProperty kMaterialProperties[] = {
    {"InverseMass", &MaterialProperties::inverseMass, &solver::Material::inverseMass, 0.0f, 0.0f},
    {"Thickness", &MaterialProperties::thickness, &solver::Material::thickness, 0.0f, 0.1f},
    {"SpaceFriction", &MaterialProperties::spaceFriction, &solver::Material::airFriction, 0.0f, 0.0f},
    {"Damping", &MaterialProperties::damping, &solver::Material::damping, 0.0f, 0.05f},
    {"FrictionDynamic", &MaterialProperties::frictionDynamic, &solver::Material::dynamicFriction, 0.0f, 0.9f},
    {"FrictionStatic", &MaterialProperties::frictionStatic, &solver::Material::staticFriction, 0.0f, 0.003f},
    {"FrictionDynamicAmplify", &MaterialProperties::frictionDynamicAmplify,
     &solver::Material::dynamicFriction, 0.0f, 0.5f},
    {"FrictionStaticAmplify", &MaterialProperties::frictionStaticAmplify, &solver::Material::staticFriction,
     0.0f, 0.55f},
    {.path = "StretchConnection.Stiffness",
     .member = &MaterialProperties::stretchStiffness,
     .effect = &solver::Material::stretchStiffness,
     .isShare = true},
    {.path = "BendingConnection.Stiffness",
     .member = &MaterialProperties::bendingStiffness,
     .effect = &solver::Material::bendingStiffness,
     .isShare = true},
    // No cloth of the solver stays longer than it was.
    {"StretchConnection.NoReturnLength", &MaterialProperties::stretchNoReturnLength},
    {"BendingConnection.NoReturnLength", &MaterialProperties::bendingNoReturnLength},
    // These tell how a vertex is held in its place, see GarmentCloth.
    {"Snapping.Distance", &MaterialProperties::snappingDistance},
    {"Snapping.Coefficient", &MaterialProperties::snappingCoefficient},
    {"Snapping.Height", &MaterialProperties::snappingHeight},
};

/// From 0 to 1. No number is no share.
constexpr float ToShare(float value)
{
    return value > 0 ? (value < 1 ? value : 1) : 0;
}

/// What a document says about a property, unless that is no finite number.
std::optional<float> FetchProperty(const TagTree& properties, const MaterialProperty& property);

/// Replaces all properties that a body of the record's type has. What the document doesn't tell gets its
/// default.
void ReadProperties(MaterialProperties& record, const TagTree& properties);

/// Changes the properties that a document names, at the listed vertices. Those that aren't there are left
/// out.
void ChangeMaterials(std::span<MaterialProperties> materials, std::span<const int> vertices,
                     const TagTree& properties);

solver::Material MakeSolverMaterial(const MaterialProperties& properties);

} // namespace orvan::physics
