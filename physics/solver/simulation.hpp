#pragma once

#include "physics/solver/contacts.hpp"

namespace orvan::physics::solver
{

/// Moves the vertices of all cloths.
class Simulation
{
public:
    /// The cloth's vertices follow those of the others.
    void Add(ClothState& cloth);
    void Remove(const ClothState& cloth);

    /// Goes on by a time so short that contacts are found only once.
    void Step(float seconds, const Parameters& parameters, std::span<const BodySurface* const> bodies);

    /// Looks for bodies around every vertex, however far away, as one of them may be somewhere else now.
    void LookEverywhere();
    /// Takes cloth along that is worn by a body which has jumped.
    void Follow(const BodySurface& body);

    // With an element for each vertex of all cloths.
    std::vector<Lanes> positions;
    std::vector<Lanes> velocities;
    std::vector<Contacts> contacts;
    /// How strongly bodies pushed it on average in the last step, as an acceleration.
    std::vector<float> pushes;

    Timings timings;

private:
    /// Vertices that are worked on by one thread.
    struct Block
    {
        const ClothState* cloth;
        int first;
        int last;
    };

    struct ClothTask
    {
        const ClothState* cloth;
        Fabric::Task task;
    };

    struct Substep;

    void Arrange();
    void Follow(const BodySurface& body, const ClothState& cloth);
    /// Calls function(cloth, vertex) for all vertices, on all threads.
    template <typename Function>
    void ForVertices(const Function& function);

    void ComputeNormals();
    void Predict(const Substep& substep, const ClothState& cloth, int vertex);
    void Pull(const Substep& substep, bool withTargets);
    void SolveFabric(const Substep& substep);
    void Collide(const Substep& substep, const ClothState& cloth, int vertex);
    void Calm();

    std::vector<ClothState*> cloths_;
    std::vector<Block> blocks_;
    std::vector<std::vector<ClothTask>> phases_;

    std::vector<Lanes> previous_;
    std::vector<Lanes> normals_;
    /// All positions before this and the last sub-step's contacts.
    std::vector<Lanes> copies_;
    std::vector<Lanes> previousCopies_;
    PointGrid grid_;
};

} // namespace orvan::physics::solver
