#include "physics/common/garment_cloth.hpp"

#include "numeric/geometry/schema.hpp"

#include <numeric>

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using geometry::IsInside;

namespace
{

std::span<const int> FetchWeldings(const TagTree& garment)
{
    const auto* const weldings = TryFetch(garment, geometry::kWeldingMapping);
    return weldings ? std::span<const int>(*weldings) : std::span<const int>();
}

/// The solver refuses numbers that no cloth has, and documents may hold any.
float Bound(float value)
{
    return std::clamp(value, 0.0f, 1e6f);
}

} // namespace

SewnVertices::SewnVertices(std::size_t verticesNum, std::span<const int> weldings) : numbers_(verticesNum)
{
    std::iota(numbers_.begin(), numbers_.end(), 0);
    for (std::size_t vertex = 0; vertex < std::min(weldings.size(), verticesNum); ++vertex)
    {
        if (IsInside(weldings[vertex], verticesNum))
            numbers_[vertex] = weldings[vertex];
    }
    sources_ = numbers_;
    std::ranges::sort(sources_);
    sources_.erase(std::unique(sources_.begin(), sources_.end()), sources_.end());
    for (int& number : numbers_)
        number = static_cast<int>(std::ranges::lower_bound(sources_, number) - sources_.begin());
}

SewnVertices::SewnVertices(const TagTree& garment)
    : SewnVertices(Fetch(garment, geometry::kPositions).size(), FetchWeldings(garment))
{
}

void GarmentMaterials::SetupLayeredSnapping(std::span<const numeric::Vector3> barycentrics,
                                            std::span<const float> heights, std::span<const int> triangles)
{
    places.clear();
    const std::size_t count = std::min({barycentrics.size(), heights.size(), triangles.size()});
    for (int number = 0; const int vertex : vertices_.GetSources())
    {
        if (IsInside(vertex, count) && triangles[vertex] >= 0)
            places.push_back({.vertex = number,
                              .triangle = triangles[vertex],
                              .weights = barycentrics[vertex],
                              .height = heights[vertex],
                              .strength = 0,
                              .distance = 0});
        ++number;
    }
}

void GarmentMaterials::SetVerticesProperties(std::span<const int> vertices, const TagTree& properties, bool)
{
    std::vector<int> numbers(vertices.size());
    std::ranges::transform(vertices, numbers.begin(), [&](int vertex) { return vertices_(vertex); });
    ChangeMaterials(materials, numbers, properties);
}

solver::Material MakeSolverMaterial(const MaterialProperties& properties)
{
    constexpr MaterialProperties usual;
    constexpr solver::Material material;
    const auto scale = [&](float value, float MaterialProperties::*property)
    { return Bound(value * Bound(properties.*property / usual.*property)); };
    return {
        .inverseMass = scale(material.inverseMass, &MaterialProperties::inverseMass),
        .stretchStiffness = properties.stretchStiffness,
        .bendingStiffness = properties.bendingStiffness,
        .thickness = Bound(properties.thickness),
        .dynamicFriction = scale(scale(material.dynamicFriction, &MaterialProperties::frictionDynamic),
                                 &MaterialProperties::frictionDynamicAmplify),
        .staticFriction = scale(scale(material.staticFriction, &MaterialProperties::frictionStatic),
                                &MaterialProperties::frictionStaticAmplify),
        .airFriction = scale(material.airFriction, &MaterialProperties::spaceFriction),
        .damping = scale(material.damping, &MaterialProperties::damping),
    };
}

solver::Snap MakeSnap(solver::Snap place, const MaterialProperties& material)
{
    place.strength = std::clamp(material.snappingCoefficient, 0.0f, 1.0f);
    place.distance = Bound(material.snappingDistance);
    return place;
}

std::vector<solver::Pleat> ReadPleats(const TagTree& garment)
{
    std::vector<solver::Pleat> pleats;
    for (const auto& [tag, set] : FindOr(garment, geometry::kPleatSets))
    {
        const auto* const angles = TryFetch(set, geometry::kPleatsAngles);
        const auto* const shapes = TryFetch<Array<numeric::sda::Vector<4, int>>>(set, "Shapes");
        for (std::size_t hinge = 0; angles && hinge < angles->size(); ++hinge)
        {
            const bool hasShape = shapes && hinge < shapes->size();
            const auto& [start, end, firstApex, secondApex] =
                hasShape ? (*shapes)[hinge] : numeric::sda::Vector<4, int>{-1, -1, -1, -1};
            pleats.push_back({start, end, firstApex, secondApex, (*angles)[hinge]});
        }
    }
    return pleats;
}

} // namespace orvan::physics
