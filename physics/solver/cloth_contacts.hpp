#pragma once

#include "physics/solver/crossings.hpp"
#include "physics/solver/point_grid.hpp"

#include <array>

namespace orvan::physics::solver
{

/// Keeps cloth from going through other cloth and through itself.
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
    };

    /// Finds what may meet in the course of a short step. Forces stay where a contact is found again.
    void Find(const Vertices& vertices, std::span<ClothState* const> cloths, bool withThemselves);

    /// Pushes apart what is too near. `previous` is where the vertices were before the sub-step. Adds what
    /// contacts carry on to `pulls`, as masses times ways. Without weight, cloth is sewn or put on, and has
    /// to find its place, without friction.
    void Push(std::span<Lanes> positions, std::span<Lanes> previous, std::span<Lanes> pulls, float seconds,
              bool hasWeight);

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
        Lanes force;
        /// Where the force is kept.
        Lanes* load;
        /// The force up to which an overlap adds to it.
        float limit;
    };

    struct Search;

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

    void Divide(std::span<ClothState* const> cloths);
    void FindNear(const Search& search);
    std::array<int, 2> FindNear(const Search& search, int vertex, float farthest) const;
    void FindAtVertices(const Search& search, Block& block) const;
    void FindAtEdges(const Search& search, Block& block) const;
    void Add(const Search& search, Block& block, const Contact& contact) const;
    float GetLimit(const std::array<int, 4>& vertices, std::span<const Lanes> velocities) const;
    void Arrange(std::span<const Lanes> positions);
    void Push(Contact& contact, std::span<Lanes> positions, std::span<Lanes> previous, std::span<Lanes> pulls,
              float seconds, bool hasWeight) const;

    PointGrid grid_;
    /// Of each vertex.
    std::vector<const ClothState*> clothAt_;
    /// The nearest vertices under and over each one, or -1.
    std::vector<std::array<int, 2>> near_;
    Crossings crossings_;
    std::vector<Block> blocks_;
    std::vector<Contact> contacts_;
    /// Phases to be worked on one after the other. No two tasks of a phase have a vertex in common.
    std::array<std::vector<Task>, 8> phases_;
    float speed_ = 0;
};

} // namespace orvan::physics::solver
