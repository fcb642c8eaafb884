#pragma once

#include "physics/solver/lanes.hpp"
#include "physics/solver/partition.hpp"
#include "physics/solver/sides.hpp"
#include "physics/solver/solver.hpp"

namespace orvan::physics::solver
{

/// The mesh of a cloth, and what keeps its edges at their lengths and its surface smooth.
///
/// Its vertices have an order of their own, in which neighbours are near each other.
class Fabric
{
public:
    /// Constraints that share no vertex with another task of their phase.
    struct Task
    {
        int firstBend, lastBend;
        int firstStretch, lastStretch;

        int GetSize() const { return lastBend - firstBend + lastStretch - firstStretch; }
    };

    Fabric(std::span<const Triangle> triangles, std::size_t verticesNum);

    /// For each vertex of the mesh, its number here.
    std::span<const int> GetNumbers() const { return numbers_; }

    std::span<const Triangle> GetTriangles() const { return triangles_; }

    const Lists& GetNeighbours() const { return neighbours_; }

    const Lists& GetTrianglesAtVertices() const { return trianglesAtVertices_; }

    /// Takes three lengths for each triangle of the mesh, and a material for each vertex here. The folded
    /// edges don't straighten themselves.
    void SetRest(std::span<const float> lengths, std::span<const Material> materials,
                 std::span<const Edge> folded);

    // The state of rest, with an element for each vertex or edge.
    std::span<const float> GetAreas() const { return areas_; }

    std::span<const Edge> GetEdges() const { return edges_; }

    std::span<const float> GetLengths() const { return lengths_; }

    /// Calls visit(vertices, distance) for the vertices opposite each other across an edge, if the straight
    /// way between them leads over it.
    template <typename Visit>
    void ForEachDiagonal(const Visit& visit) const
    {
        for (const Hinge& hinge : hinges_)
            if (const float diagonal = MeasureDiagonal(hinge))
                visit(Edge{hinge.vertices[2], hinge.vertices[3]}, diagonal);
    }

    /// To be worked on one after the other.
    std::span<const std::vector<Task>> GetPhases() const { return phases_; }

    /// Brings the positions nearer to the state of rest.
    void Solve(const Task& task, Lanes* positions, float inverseSquaredTime) const;

private:
    /// An edge between two triangles.
    struct Hinge
    {
        int edge;
        /// Its start and end, and the vertex opposite in each triangle.
        Group vertices;
        Side sides[2];
    };

    struct Stretch
    {
        int first, second;
        float length;
        float compliance;
    };

    /// The weighted sum of the four vertices is 0 where the cloth is flat.
    struct Bend
    {
        Group vertices;
        float weights[4];
        float compliance;
    };

    int GetApex(const Side& side) const { return (&triangles_[side.triangle].x)[(side.corner + 2) % 3]; }

    /// Two triangles at rest: the distances of their apexes from the start and the end of their edge.
    struct Wings
    {
        float length;
        float fromStart[2];
        float fromEnd[2];
    };

    Wings GetWings(const Hinge& hinge) const;
    float MeasureDiagonal(const Hinge& hinge) const;
    void FindEdges();
    void MakeTasks();
    Bend MakeBend(const Hinge& hinge, float stiffness) const;

    std::vector<int> numbers_;
    std::vector<Triangle> triangles_;
    /// The number that each triangle has in the mesh.
    std::vector<int> sources_;
    /// The edge on each side of each triangle.
    std::vector<Triangle> sides_;
    Lists neighbours_;
    Lists trianglesAtVertices_;
    std::vector<float> areas_;
    std::vector<Edge> edges_;
    std::vector<float> lengths_;
    std::vector<Hinge> hinges_;
    // In the order of the tasks, with the edge or hinge of each.
    std::vector<Stretch> stretches_;
    std::vector<int> stretchedEdges_;
    std::vector<Bend> bends_;
    std::vector<int> bentHinges_;
    std::vector<std::vector<Task>> phases_;
};

} // namespace orvan::physics::solver
