#pragma once

#include "physics/solver/calming.hpp"
#include "physics/solver/elimination.hpp"
#include "physics/solver/fabric.hpp"
#include "physics/solver/tuning.hpp"

#include <optional>

namespace orvan::physics::solver
{

/// How far the middle of a cloth stays away from bodies, and from cloth under it.
constexpr float GetBodyDistance(const Material& material)
{
    return tuning::kBodyDistance + material.thickness;
}

constexpr float GetClothDistance(const Material& material)
{
    return tuning::kClothDistance + material.thickness;
}

/// In the fabric, what is pinned is just heavy, in g.
inline constexpr float kPinnedMass = 1e4f;

/// How stiff is what draws a vertex somewhere by this share of the way in a sub-step, as a mass.
inline float GetAnchor(float strength, float inverseMass)
{
    constexpr float kStrongest = 0.999f;
    const float share = std::clamp(strength, 0.0f, kStrongest);
    return inverseMass > 0 ? share / ((1 - share) * inverseMass) : 0;
}

/// A cloth as the simulation sees it.
///
/// Its vertices have numbers of their own, in which neighbours are near each other.
class ClothState
{
public:
    /// Where a vertex is drawn to, at the beginning and at the end of a step.
    struct Target
    {
        int vertex;
        Lanes start;
        Lanes end;
        float strength;
        float distance;
    };

    /// A vertex that is held on another cloth, which is drawn as much.
    struct Tie
    {
        int vertex;
        const ClothState* cloth;
        Triangle triangle;
        Lanes weights;
        float height;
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

    /// Triangles without three vertices that are there are left out, and so are second ones at the same
    /// place.
    ClothState(std::span<const Triangle> triangles, std::size_t verticesNum);

    int GetVerticesNum() const { return static_cast<int>(materials.size()); }

    /// For each vertex as it was handed in, its number here.
    std::span<const int> GetNumbers() const { return numbers_; }

    const ClothMesh& GetMesh() const { return mesh_; }

    const Fabric& GetFabric() const { return fabric_; }

    // The vertices of an edge and of a triangle, numbered through all cloths.
    Edge GetEnds(int edge) const
    {
        return Map([this](int vertex) { return first + vertex; }, mesh_.edges[edge]);
    }

    Triangle GetCorners(int triangle) const
    {
        return Map([this](int vertex) { return first + vertex; }, mesh_.triangles[triangle]);
    }

    /// Of all edges.
    float GetMeanLength() const { return meanLength_; }

    /// What is too near on the cloth to touch a vertex, in ascending order.
    std::span<const int> GetSurroundings(int vertex) const { return surroundings_[vertex]; }

    /// Takes three lengths for each triangle as it was handed in. To be called, too, when masses, stiffness,
    /// pleats or fasteners have changed.
    void SetRest(std::span<const float> lengths);

    /// Prepares the elimination for what draws vertices to places of their own, if that has changed.
    void SetAnchors(std::span<const float> anchors);

    void AddPleat(const Pleat& pleat);
    void Grip(int vertex, const GripSettings& settings, const Lanes* positions);

    /// The mean stretch of the edges at each vertex.
    std::vector<float> ComputeTensions(const Lanes* positions) const;
    float GetInverseMass(int vertex) const;
    /// For each load, a number that doesn't depend on those that vertices have here.
    std::vector<int> GetLoadPlaces() const;
    /// Over a body, with all that lies under this cloth.
    float GetLeastHeight(int vertex) const;

    /// Whether something pushed there lately.
    bool IsLoaded(int load) const { return Dot(loads[load], loads[load]) > 0; }

    bool LiesOver(const ClothState& other) const { return std::ranges::find(under, &other) != under.end(); }

    /// Turns what pulls at the vertices into ways.
    Elimination elimination;
    std::optional<Calming> calming;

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
    std::vector<Tie> ties;
    std::optional<GripState> grip;

    /// The forces on either side of each vertex, and then of each edge, where it touches cloth.
    std::vector<Lanes> loads;

private:
    std::vector<int> numbers_;
    /// The place of each triangle as it was handed in.
    std::vector<int> sources_;
    ClothMesh mesh_;
    Fabric fabric_;
    float meanLength_ = 0;
    Lists surroundings_;
    /// Vertices whose ways depend on each other.
    Lists connected_;
    std::vector<Edge> connectedFasteners_;
    std::vector<float> anchors_;
    bool isFactored_ = false;
};

} // namespace orvan::physics::solver
