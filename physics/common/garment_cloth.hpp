#pragma once

#include "numeric/geometry/bounds.hpp"
#include "physics/common/cloth_properties.hpp"
#include "physics/common/material_properties.hpp"
#include "physics/solver/solver.hpp"

// How a garment's document becomes cloth of the solver.

namespace orvan::physics
{

/// The numbers that a garment's vertices have in the solver: those that are welded together share one.
class SewnVertices
{
public:
    /// Vertices without a welding, and those that are welded to what isn't there, stay for themselves.
    SewnVertices(std::size_t verticesNum, std::span<const int> weldings);
    explicit SewnVertices(const TagTree& garment);

    /// -1 for a vertex that isn't there.
    int operator()(int vertex) const
    {
        return numeric::geometry::IsInside(vertex, numbers_.size()) ? numbers_[vertex] : -1;
    }

    template <typename Vertices>
    Vertices operator()(const Vertices& vertices) const
    {
        return Map([this](int vertex) { return (*this)(vertex); }, vertices);
    }

    /// One vertex for each number.
    std::span<const int> GetSources() const { return sources_; }

    /// Of all vertices.
    std::span<const int> GetNumbers() const { return numbers_; }

    /// The solver's values out of those of the document.
    template <typename Value>
    std::vector<Value> Gather(std::span<const Value> values) const
    {
        numeric::geometry::CheckLength(values.size(), numbers_.size());
        std::vector<Value> gathered;
        gathered.reserve(sources_.size());
        for (const int vertex : sources_)
            gathered.push_back(values[vertex]);
        return gathered;
    }

    /// All values of the document out of the solver's.
    template <typename Value>
    void Scatter(std::span<const Value> values, std::span<Value> all) const
    {
        std::ranges::transform(numbers_, all.begin(), [&](int number) { return values[number]; });
    }

private:
    std::vector<int> numbers_;
    std::vector<int> sources_;
};

/// What a garment's document says about each of the solver's vertices.
class GarmentMaterials : public ClothPropertiesTarget
{
public:
    explicit GarmentMaterials(const SewnVertices& vertices)
        : materials(vertices.GetSources().size()), vertices_(vertices)
    {
    }

    void SetupLayeredSnapping(std::span<const numeric::Vector3> barycentrics, std::span<const float> heights,
                              std::span<const int> triangles) override;
    void SetVerticesProperties(std::span<const int> vertices, const TagTree& properties, bool) override;

    void SetConnectionsStiffness(std::span<const numeric::Edge>, std::span<const float>) override
    {
        // They are where more than two triangles meet, and the solver has no bonds there.
    }

    /// Whether the vertex of a place is near enough to its wearer to be held there.
    bool IsInRange(const solver::Snap& place) const
    {
        return std::abs(place.height) <= materials[place.vertex].snappingHeight;
    }

    std::vector<MaterialProperties> materials;
    /// Where vertices belong on who wears the garment.
    std::vector<solver::Snap> places;

private:
    const SewnVertices& vertices_;
};

/// Usual cloth in documents is usual cloth for the solver, and what differs from it does so by the same
/// factor.
solver::Material MakeSolverMaterial(const MaterialProperties& properties);

/// Whether a vertex with these snapping properties is held where it belongs.
constexpr bool IsHeld(float distance, float coefficient)
{
    return distance < 999 || coefficient > 0.01f;
}

inline bool IsHeld(const MaterialProperties& material)
{
    return IsHeld(material.snappingDistance, material.snappingCoefficient);
}

/// The place as a material of that kind holds a vertex there.
solver::Snap MakeSnap(solver::Snap place, const MaterialProperties& material);

/// The folded edges of a garment, one for each angle in its document. One without vertices folds nothing.
std::vector<solver::Pleat> ReadPleats(const TagTree& garment);

} // namespace orvan::physics
