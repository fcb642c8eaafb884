#pragma once

#include "physics/solver/lanes.hpp"

#include <array>
#include <span>
#include <vector>

namespace orvan::physics::solver
{

/// A point of a triangle next to some other point.
struct Nearest
{
    int triangle = -1;
    /// Of the triangle's corners. At a corner or on a side, the others are exactly 0.
    Lanes weights = {};
    float squaredDistance = 0;
};

/// The nearest point of a triangle by its Voronoi regions (Ericson, "Real-time collision detection", 2005).
/// Its distance may be no number if the triangle has no area.
Nearest FindNearest(Lanes point, Lanes a, Lanes b, Lanes c);

inline Lanes ComputeNormal(const numeric::Triangle& triangle, std::span<const Lanes> positions)
{
    return ComputeNormal(positions[triangle.x], positions[triangle.y], positions[triangle.z]);
}

/// Triangles, and where their corners are.
struct Faces
{
    std::span<const numeric::Triangle> triangles;
    std::span<const Lanes> positions;
};

/// Points this much farther away than the nearest one may be the same point, seen from another triangle.
inline constexpr float kTie = 1 + 1e-5f;

/// Takes the triangle's nearest point if it is nearer than the given one. Of several triangles that have it
/// in common, this is the one whose plane is farthest away: its side tells whether the point is inside.
void Try(int triangle, Nearest& nearest, Lanes point, const Faces& faces);

/// Finds triangles near a point, however large they are, while they move.
///
/// This is a bounding volume hierarchy: a tree of boxes along the axes, which is built once and then only
/// refitted (van den Bergen, "Efficient collision detection of complex deformable models using AABB trees",
/// 1997). Each node has four children, whose boxes are tried at once. Refitting takes O(n) steps, and a
/// search about O(log n).
class TriangleTree
{
public:
    /// Triangles are known by their places in the whole list, of which `members` are in the tree.
    TriangleTree(std::vector<int> members, const Faces& faces);

    /// To be called when the positions have changed.
    void Refit(const Faces& faces);

    /// To be called when the normals of the triangles have changed.
    void RefitNormals(std::span<const Lanes> normals);

    /// Tries all triangles that may be nearer.
    void Improve(Nearest& nearest, Lanes point, const Faces& faces) const;

    /// The same for those which have the point in front of them, and whose normals have a product with the
    /// direction that is below the limit.
    void ImproveTurned(Nearest& nearest, Lanes point, Lanes direction, float limit, const Faces& faces,
                       std::span<const Lanes> normals) const;

    /// The same for edges, as triangles whose last corners are the same, that the point is beside. The way
    /// from there has a product with the direction that is below the limit, as a cosine.
    void ImproveBeside(Nearest& nearest, Lanes point, Lanes direction, float limit, const Faces& faces) const;

private:
    struct Box
    {
        Lanes low;
        Lanes high;
    };

    /// Four of them, each in a lane, so that one look tells where to go on. The first three are x, y and z.
    struct Boxes
    {
        std::array<Lanes, 4> low;
        std::array<Lanes, 4> high;
    };

    static constexpr Box kNowhere = {{1e30f, 1e30f, 1e30f, 0}, {-1e30f, -1e30f, -1e30f, 0}};

    /// Puts triangles that are near each other into the same node. Nodes of this size are full, but for the
    /// last one.
    static void Sort(std::span<int> members, int nodeSize, const Faces& faces);

    static Box Enclose(const Boxes& boxes);

    /// Puts boxes around the nodes, from those that getBox(member) returns.
    template <typename GetBox>
    void FitBoxes(std::vector<Boxes>& boxes, const GetBox& getBox);

    /// Tries the triangles that accept(triangle) doesn't leave out, in those children of each node whose bits
    /// are set in select(node).
    template <typename Select, typename Accept>
    void Search(Nearest& nearest, Lanes point, const Faces& faces, const Select& select,
                const Accept& accept) const;

    /// In the order of the leaves.
    std::vector<int> members_;
    /// The first node that is a leaf, with a single member. The children of node n are four nodes from
    /// 4 n + 1, and nodes that would have nothing in them are missing at the end.
    int firstLeaf_ = 1;
    /// Around the children of each node.
    std::vector<Boxes> boxes_;
    /// Around the normals there.
    std::vector<Boxes> normalBoxes_;
};

} // namespace orvan::physics::solver
