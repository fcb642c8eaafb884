#pragma once

#include "physics/solver/cloth_mesh.hpp"
#include "physics/solver/lanes.hpp"
#include "physics/solver/solver.hpp"

#include <optional>

namespace orvan::physics::solver
{

/// What keeps a cloth's edges at their lengths and its surface smooth.
///
/// Edges are springs. Bends are quadratic (Bergou et al., "A quadratic bending model for inextensible
/// surfaces", 2006): a hinge with the area A of both triangles has the energy
///
///     3 k / A |sum w_i x_i|^2
///
/// with w from the cotangents of the angles at its edge. All of it comes down to links between two vertices,
/// so that what one of them gains, the other one loses.
class Fabric
{
public:
    struct Rest
    {
        /// Three for each triangle of the mesh.
        std::span<const float> lengths;
        /// One for each vertex.
        std::span<const Material> materials;
        /// The edges of pleats, which don't straighten themselves.
        std::span<const Edge> folded;
        /// Pairs of vertices that something else holds together. Only their stiffness counts here.
        std::span<const Edge> fasteners;
    };

    void SetRest(const ClothMesh& mesh, const Rest& rest);

    /// The area that each vertex has at rest.
    std::span<const float> GetAreas() const { return areas_; }

    /// Of each edge at rest.
    std::span<const float> GetLengths() const { return lengths_; }

    /// What the links do to a vertex in a sub-step of the longest time: a mass times a way.
    Lanes ComputePull(int vertex, const Lanes* positions) const;

    /// How stiff links have to seem, or a step would go too far: a mass for each pair of neighbours, in the
    /// order of the lists. It doesn't depend on positions.
    std::vector<float> GetStiffness(const Lists& neighbours) const;

private:
    /// What draws a vertex to another one.
    struct Link
    {
        int other = -1;
        float length = 0;
        /// Against a change of length, and without a length.
        float stretch = 0;
        float bend = 0;
        /// How stiff it is at the most.
        float stiffness = 0;
    };

    /// Four of them, to be computed at once.
    struct Links
    {
        int others[4];
        Lanes lengths;
        Lanes stretch;
        Lanes bend;
    };

    /// Where the links of a vertex begin, and the first ones that don't stretch.
    struct First
    {
        int stretch;
        int others;
    };

    /// A triangle at a folding edge: the cotangents of its angles at the edge's ends, and its area.
    struct Wing
    {
        float atStart;
        float atEnd;
        float area;
    };

    void MeasureRest(const ClothMesh& mesh, std::span<const float> lengths);
    void Connect(int first, int second, const Link& link);
    void Stretch(const ClothMesh& mesh, std::span<const Material> materials);
    void Bend(const ClothMesh& mesh, const Hinge& hinge, float stiffness);
    /// Nothing for a triangle without an area.
    std::optional<Wing> MeasureWing(const ClothMesh& mesh, const Hinge& hinge, int wing) const;
    void Pack();

    std::vector<float> areas_;
    std::vector<float> lengths_;
    /// The area of the triangles at each edge.
    std::vector<float> edgeAreas_;
    std::vector<std::vector<Link>> links_;
    std::vector<Links> packed_;
    std::vector<First> firsts_;
};

} // namespace orvan::physics::solver
