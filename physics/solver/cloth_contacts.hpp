#pragma once

#include "physics/solver/crossings.hpp"
#include "physics/solver/point_grid.hpp"

#include <array>

namespace orvan::physics::solver
{

/// Keeps cloth from going through other cloth and through itself.
///
/// Vertices meet triangles, and edges meet edges, before they touch (Bridson et al., "Robust treatment of
/// collisions, contact and friction for cloth animation", 2002). An overlap that is new is undone at once.
/// What is left of it and of the motion goes into a force that lasts: the multiplier of an augmented
/// Lagrangian with Coulomb friction (Simo and Laursen, "An augmented Lagrangian treatment of contact problems
/// involving friction", 1992). In each sub-step of the time h, the force f becomes
///
///     f h^2 = P(f h^2 + (c n - a u) / w)
///
/// with the normal n, the way u of one side against the other, c what is to be undone of an overlap or given
/// back at a gap, a the tuning's `kForceShare`, and w the inverse mass of the contact. P cuts it down to the
/// cone of friction, |f_t| <= mu f_n. Unlike there, c gets less as the force grows up to a limit.
///
/// Contacts are worked on one after the other, a Gauss-Seidel method, and by colours on all threads: those in
/// cubes of the same colour have no vertex in common.
///
/// Whatever pushes one side of a contact away pushes the other side back as much. Vertices are numbered
/// through all cloths.
class ClothContacts
{
public:
    /// All vertices where contacts are sought.
    struct Vertices
    {
        std::span<const Lanes> positions;
        std::span<const Lanes> velocities;
        std::span<const Lanes> normals;
        /// How bodies under them turn in the step, as in a `Touch`.
        std::span<const Lanes> turns;
    };

    /// Finds what may meet in the course of a short step. Forces stay where a contact is found again. What
    /// has crossed is looked for only if the step is a new one, as it takes longer to part.
    void Find(const Vertices& vertices, std::span<ClothState* const> cloths, bool withThemselves,
              bool isNewStep);

    /// All vertices in a sub-step.
    struct Motion
    {
        std::span<Lanes> positions;
        /// Where they were before.
        std::span<Lanes> previous;
        /// What draws them, as a mass times a way.
        std::span<Lanes> pulls;
        float seconds;
        /// The part of the step that this is.
        float share;
        /// Without weight, cloth is sewn or put on, and has to find its place, without friction.
        bool hasWeight;
    };

    /// Pushes apart what is too near, and adds the lasting forces to the pulls.
    void Push(const Motion& motion);

    /// Stores the forces with the cloths.
    void Keep() const;

    /// To be called before cloths or their forces change.
    void Clear();

    /// How fast sides of contacts move against each other, nearly all of them.
    float GetSpeed() const { return speed_; }

private:
    /// A vertex and a triangle, or two edges. The weighted sum of the vertices leads from the nearest point
    /// on one side to that on the other.
    struct Contact
    {
        std::array<int, 4> vertices;
        Lanes weights;
        Lanes normal;
        float distance;
        const Material* material;
        /// Where the force is kept.
        Lanes* load;
        Lanes force = {};
        /// How far one side gets ahead of the other in the step without slipping: around a body that turns,
        /// the outer one has the longer way.
        Lanes lead = {};
        /// The force up to which an overlap adds to it.
        float limit = 0;
    };

    struct Search;
    struct Approach;
    struct Hold;

    /// Vertices or edges at which one thread finds contacts.
    struct Block
    {
        void (ClothContacts::*find)(const Search& search, Block& block) const;
        ClothState* cloth;
        int first;
        int last;
        std::vector<Contact> contacts;
        /// Of speeds.
        float squares;
        /// The greatest distance between two vertices of a contact.
        float squaredExtent;
    };

    /// Contacts that one thread works on.
    struct Task
    {
        int first;
        int last;
    };

    static constexpr int kPhasesNum = 8;

    void Divide(std::span<ClothState* const> cloths);
    void FindNear(const Search& search);
    std::array<int, 2> FindNear(const Search& search, int vertex, float farthest) const;
    bool MayMeetSoon(int vertex, int other, float squaredDistance, std::span<const Lanes> velocities) const;

    void FindAtVertices(const Search& search, Block& block) const;
    void FindAtEdges(const Search& search, Block& block) const;
    // What a vertex or an edge of a cloth meets on one side: 0 is under it, 1 over it.
    std::optional<Contact> FindAtVertex(const Vertices& all, ClothState& cloth, int vertex, int side) const;
    std::optional<Contact> FindAtEdge(const Vertices& all, ClothState& cloth, int edge, int side) const;
    /// Calls visit(start, end) for the edges at the nearest vertices of an edge's ends.
    template <typename Visit>
    void VisitEdgesNear(const ClothState& cloth, int edge, int side, const Visit& visit) const;
    void Add(const Search& search, Block& block, const Contact& contact) const;
    float GetLimit(const std::array<int, 4>& vertices, std::span<const Lanes> velocities) const;

    /// Sorts contacts by cubes of space that are wider than any of them. Of cubes whose places are both even
    /// or both odd in each direction, no two have a vertex in common.
    void Arrange(std::span<const Lanes> positions);

    static void Push(Contact& contact, const Motion& motion);
    static Approach Measure(const Contact& contact, Lanes place, float missing, const Motion& motion);
    static Hold FindHold(const Contact& contact, const Approach& approach, float squaredTime, float friction);

    PointGrid grid_;
    /// Of each vertex.
    std::vector<const ClothState*> clothAt_;
    /// The nearest vertices under and over each one, or -1.
    std::vector<std::array<int, 2>> near_;
    Crossings crossings_;
    std::vector<Block> blocks_;
    std::vector<Contact> contacts_;
    /// Phases to be worked on one after the other. No two tasks of a phase have a vertex in common.
    std::array<std::vector<Task>, kPhasesNum> phases_;
    float speed_ = 0;
};

} // namespace orvan::physics::solver
