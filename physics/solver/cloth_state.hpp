#pragma once

#include "physics/solver/coarse_cloth.hpp"
#include "physics/solver/fabric.hpp"

#include <optional>

namespace orvan::physics::solver
{

/// Of usual cloth, in g/cm^2.
inline constexpr float kSurfaceDensity = 0.018f;

/// How far the middle of a cloth stays away from bodies, and from cloth under it.
constexpr float GetBodyDistance(const Material& material)
{
    return 0.25f + material.thickness;
}

constexpr float GetClothDistance(const Material& material)
{
    return 0.15f + material.thickness;
}

/// A cloth as the simulation sees it. Its vertices have the fabric's numbers.
struct ClothState
{
    /// Where a vertex is drawn to, at the beginning and at the end of a step.
    struct Target
    {
        int vertex;
        Lanes start;
        Lanes end;
        float strength;
        float distance;
    };

    /// A vertex that is held, relative to the one that was caught.
    struct Held
    {
        int vertex;
        Lanes offset;
        float strength;
    };

    struct GripState
    {
        std::vector<Held> held;
        Lanes target;
        /// Where the caught vertex is to be at the beginning and at the end of a step.
        Lanes start;
        Lanes end;

        void Advance(float seconds);
    };

    ClothState(std::span<const Triangle> triangles, std::size_t verticesNum)
        : fabric(triangles, verticesNum), materials(verticesNum)
    {
    }

    /// Tells the fabric and what is made from it about new lengths or materials.
    void SetRest(std::span<const float> lengths);

    void AddPleat(const Pleat& pleat);
    void Grip(int vertex, const GripSettings& settings, const Lanes* positions);

    /// The mean stretch of the edges at each vertex.
    std::vector<float> ComputeTensions(const Lanes* positions) const;
    float GetInverseMass(int vertex) const;
    /// Over a body, with all that lies under this cloth.
    float GetLeastHeight(int vertex) const;

    int GetVerticesNum() const { return static_cast<int>(fabric.GetAreas().size()); }

    bool LiesOver(const ClothState& other) const { return std::ranges::find(under, &other) != under.end(); }

    Fabric fabric;
    /// Only fine cloth needs it.
    std::optional<CoarseCloth> coarse;
    /// The number of its first vertex among those of all cloths.
    int first = 0;
    std::vector<const ClothState*> under;
    /// With bodies and other cloth.
    bool collides = true;
    bool collidesWithItself = true;
    std::vector<Material> materials;
    std::vector<Pleat> pleats;
    std::vector<Edge> fasteners;
    std::vector<Target> targets;
    std::optional<GripState> grip;

    /// Vertices keep this distance from each other, except from those that are near them on the cloth.
    float ownDistance = 0;
    /// In ascending order.
    Lists surroundings;
    int surroundingRings = -1;
};

} // namespace orvan::physics::solver
