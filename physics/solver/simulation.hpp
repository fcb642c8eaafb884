#pragma once

#include "physics/solver/body_contacts.hpp"
#include "physics/solver/cloth_contacts.hpp"
#include "physics/solver/settling.hpp"

// How cloth is simulated
//
// Time is integrated implicitly, as usual for cloth (Baraff and Witkin, "Large steps in cloth simulation",
// 1998), but with a matrix that doesn't depend on positions and is factored beforehand (Liu et al., "Fast
// simulation of mass-spring systems", 2013). From y, where vertices would fly to without the fabric, they
// come to
//
//     x = y + (M + A + h^2 K)^-1 (h^2 f(y) + p)
//
// with the masses M, the sub-step h, the fabric's forces f and its greatest stiffness K, the pulls p of all
// else, and the stiffness A of what draws vertices to places of their own. The matrix is that of the longest
// sub-step for shorter ones, too. One such step is enough, as sub-steps are short (Macklin et al., "Small
// steps in physics simulation", 2019).
//
// So all vertices of a cloth learn of all forces at once, and it makes no difference how fine a mesh is or
// how irregular: cloth hangs by its stiffness, and not by how often it is worked on.
//
// A call of `Solver::Step` is split into steps of up to `kStep`, in which bodies move and are sought, and a
// step into sub-steps of up to `kSubstep`:
//
//   1. Each vertex flies on with its speed, its weight and the air.
//   2. Where cloth comes too near to cloth, both are stopped, and slip less. What is left of their motion and
//      of an overlap grows to a force that lasts, and cloth that has crossed is taken apart. This comes
//      before the fabric, which spreads it over the cloth: an edge is much stiffer than a vertex is heavy,
//      and would shoot back what is stored in it.
//   3. The fabric is solved, with these forces and those of snaps, grips and fasteners.
//   4. Bodies and the floor push each vertex out entirely, as they don't give way.
//   5. Speeds are told from the ways.
//
// Contacts of cloth are sought at the beginning of a step, and again when they have slid by `kSlide`, but not
// where nothing is folded. After a step, neighbouring vertices exchange momentum. What only stirs for a while
// is slowed down until it stops, and isn't computed any more until something changes.

namespace orvan::physics::solver
{

/// Moves the vertices of all cloths.
class Simulation
{
public:
    /// The cloth's vertices follow those of the others.
    void Add(ClothState& cloth);

    /// Goes on by a step. The limit counts against the world, in place of that of the parameters.
    void Step(float seconds, const Parameters& parameters, float velocityLimit,
              std::span<const BodySurface* const> bodies);

    /// Looks for bodies around every vertex, however far away, as one of them may be somewhere else now.
    void LookEverywhere();
    /// Takes cloth along that is worn by a body which has jumped.
    void Follow(const BodySurface& body);

    /// To be called before a cloth's loads change.
    void KeepLoads()
    {
        clothContacts_.Clear();
        settling_.Wake();
    }

    /// To be called when anything but the parameters has changed, as cloth at rest isn't computed.
    void Wake() { settling_.Wake(); }

    // With an element for each vertex of all cloths.
    std::vector<Lanes> positions;
    std::vector<Lanes> velocities;
    std::vector<BodyContacts> contacts;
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

    struct Substep;

    /// Calls function(cloth, vertex) for all vertices, on all threads.
    template <typename Function>
    void ForVertices(const Function& function);

    void FindBodies(float seconds, std::span<const BodySurface* const> bodies);
    /// Looks for contacts of cloth with cloth, where there may be any.
    void FindCloth(std::span<const Lanes> places, bool isNewStep);
    /// After how many sub-steps to look for them again.
    int CountUntilSlid(float substepSeconds) const;
    void ComputeNormals();
    /// Prepares the fabric of all cloths for what holds their vertices.
    void PrepareFabric(bool withSnaps);
    void Predict(const Substep& substep, const ClothState& cloth, int vertex);
    /// Begins the pulls with those of contacts.
    void MeetCloth(const Substep& substep);
    /// Adds what draws vertices besides the fabric, and folds pleats.
    void Pull(const Substep& substep);
    void PullSnaps(const Substep& substep, const ClothState& cloth);
    void PullGrip(const Substep& substep, const ClothState& cloth);
    void PullFasteners(const Substep& substep, const ClothState& cloth);
    /// Draws a vertex to a place, and returns how strongly. What is too far away is put at the end of its
    /// distance.
    Lanes Draw(const Substep& substep, int vertex, Lanes place, float strength, float distance);
    void SolveFabric(const Substep& substep);
    void Arrive(const Substep& substep, const ClothState& cloth, int vertex);
    void MeetBodies(const Substep& substep, const ClothState& cloth, int vertex);
    void Finish(float seconds, int substepsNum);

    std::vector<ClothState*> cloths_;
    std::vector<Block> blocks_;

    std::vector<Lanes> previous_;
    std::vector<Lanes> normals_;
    /// Whether there are any contacts with bodies. To look at these for each vertex takes much more memory.
    std::vector<char> isNearBodies_;
    /// How the nearest one turns in the step.
    std::vector<Lanes> turns_;
    /// What draws each vertex besides the fabric, as a mass times a way.
    std::vector<Lanes> pulls_;
    ClothContacts clothContacts_;
    Settling settling_;
    /// Of the last step.
    Parameters parameters_;
};

} // namespace orvan::physics::solver
