/*
 * Turns what documents say about materials into records of plain numbers, and these into materials
 * of the solver. The rows of kMaterialProperties drive all of it: their paths say where to look,
 * their members where to store, and their effects what to scale in the solver. A new row is thus
 * read, changed and converted without changes here.
 */
#include "physics/common/material_properties.hpp"

#include "numeric/geometry/bounds.hpp"
#include "runtime/model/data/document.hpp"

namespace orvan::physics
{

std::optional<float> FetchProperty(const TagTree& properties, const MaterialProperty& property)
{
    const auto value = FetchOptional<float>(properties, Dotted(property.path));
    // A share is clamped before the check below, so one that is no number becomes 0 instead of
    // counting as absent.
    if (value && property.isShare)
        return ToShare(*value);
    return value && std::isfinite(*value) ? value : std::nullopt;
}

void ReadProperties(MaterialProperties& record, const TagTree& properties)
{
    constexpr MaterialProperties cloth;
    const bool isWorld = record.bodyType == BodyType::kWorld;
    for (const MaterialProperty& property : kMaterialProperties)
    {
        const std::optional<float> usual = BodyType::IsCloth(record.bodyType) ? cloth.*property.member
                                           : isWorld                          ? property.ofWorld
                                                                              : property.ofOthers;
        // Without a default for this type of body, the member keeps what it had.
        if (usual)
            record.*property.member = FetchProperty(properties, property).value_or(*usual);
    }
}

void ChangeMaterials(std::span<MaterialProperties> materials, std::span<const int> vertices,
                     const TagTree& properties)
{
    for (const MaterialProperty& property : kMaterialProperties)
    {
        const std::optional<float> value = FetchProperty(properties, property);
        if (!value)
            continue;
        for (const int vertex : vertices)
        {
            if (numeric::geometry::IsInside(vertex, materials.size()))
                materials[vertex].*property.member = *value;
        }
    }
}

solver::Material MakeSolverMaterial(const MaterialProperties& properties)
{
    // The solver refuses numbers that no cloth has, or can't divide by them, and documents may hold any.
    const auto bound = [](float value) { return value > 1e-6f ? std::min(value, 1e6f) : 0; };
    constexpr MaterialProperties usual;
    solver::Material material;
    for (const MaterialProperty& property : kMaterialProperties)
    {
        if (!property.effect)
            continue;
        // An inverse mass of 10 instead of the usual 5 gives a factor of 2.
        const float factor = bound(properties.*property.member / usual.*property.member);
        // Two rows may scale the same effect, and their factors multiply: a dynamic friction of
        // 0.35 instead of 0.7, amplified by 0.3 instead of 0.6, leaves a quarter.
        material.*property.effect = bound(material.*property.effect * factor);
    }
    return material;
}

} // namespace orvan::physics
