#pragma once

#include "physics/solver/lanes.hpp"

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

/// Its distance may be no number if the triangle has no area.
Nearest FindNearest(Lanes point, Lanes a, Lanes b, Lanes c);

inline Lanes ComputeNormal(const numeric::Triangle& triangle, std::span<const Lanes> positions)
{
    const Lanes first = positions[triangle.x];
    return Cross(positions[triangle.y] - first, positions[triangle.z] - first);
}

inline Lanes Minimum(Lanes left, Lanes right)
{
    return left < right ? left : right;
}

inline Lanes Maximum(Lanes left, Lanes right)
{
    return left > right ? left : right;
}

/// Points this much farther away than the nearest one may be the same point, seen from another triangle.
inline constexpr float kTie = 1 + 1e-5f;

/// Takes the triangle's nearest point if it is nearer than the given one. Of several triangles that have it
/// in common, this is the one whose plane is farthest away: its side tells whether the point is inside.
void Try(int triangle, Nearest& nearest, Lanes point, std::span<const numeric::Triangle> triangles,
         std::span<const Lanes> positions);

/// Finds triangles near a point, however large they are, while they move.
class TriangleTree
{
public:
    /// Triangles are known by their places in the whole list, of which `members` are in the tree.
    TriangleTree(std::vector<int> members, std::span<const numeric::Triangle> triangles,
                 std::span<const Lanes> positions);

    /// To be called when the positions have changed.
    void Refit(std::span<const numeric::Triangle> triangles, std::span<const Lanes> positions);

    /// To be called when the normals of the triangles have changed.
    void RefitNormals(std::span<const Lanes> normals);

    /// Tries all triangles that may be nearer.
    void Improve(Nearest& nearest, Lanes point, std::span<const numeric::Triangle> triangles,
                 std::span<const Lanes> positions) const;

    /// The same for those whose normals have a product with the direction that is below the limit, and that
    /// accept(triangle) doesn't leave out.
    template <typename Accept>
    void ImproveTurned(Nearest& nearest, Lanes point, Lanes direction, float limit,
                       std::span<const numeric::Triangle> triangles, std::span<const Lanes> positions,
                       std::span<const Lanes> normals, const Accept& accept) const;

private:
    struct Box
    {
        Lanes low;
        Lanes high;
    };

    static constexpr Box kNothing = {Lanes{1e30f, 1e30f, 1e30f, 0}, Lanes{-1e30f, -1e30f, -1e30f, 0}};

    /// Calls enclose(box, member) for the members of each leaf, and puts the nodes around them.
    template <typename Enclose>
    void FitBoxes(std::vector<Box>& boxes, const Enclose& enclose);

    /// Tries the triangles in those nodes for which enter(node) holds.
    template <typename Enter, typename Accept>
    void Search(Nearest& nearest, Lanes point, std::span<const numeric::Triangle> triangles,
                std::span<const Lanes> positions, const Enter& enter, const Accept& accept) const;

    std::vector<int> members_;
    /// Where the members of each leaf begin, and where those of the last one end.
    std::vector<int> leaves_;
    /// A node's halves are at twice its place and behind. The leaves fill the second half of the array, and
    /// share the members evenly.
    std::vector<Box> boxes_;
    /// Around the normals.
    std::vector<Box> normalBoxes_;
};

template <typename Accept>
void TriangleTree::ImproveTurned(Nearest& nearest, Lanes point, Lanes direction, float limit,
                                 std::span<const numeric::Triangle> triangles,
                                 std::span<const Lanes> positions, std::span<const Lanes> normals,
                                 const Accept& accept) const
{
    // On a smooth surface, most nodes have no such triangle.
    const auto hasAny = [&](std::size_t node)
    {
        const Lanes least = Minimum(normalBoxes_[node].low * direction, normalBoxes_[node].high * direction);
        return least[0] + least[1] + least[2] < limit;
    };
    Search(nearest, point, triangles, positions, hasAny,
           [&](int triangle) { return Dot(normals[triangle], direction) < limit && accept(triangle); });
}

template <typename Enter, typename Accept>
void TriangleTree::Search(Nearest& nearest, Lanes point, std::span<const numeric::Triangle> triangles,
                          std::span<const Lanes> positions, const Enter& enter, const Accept& accept) const
{
    const std::size_t leavesNum = boxes_.size() / 2;
    const auto measure = [&](std::size_t node)
    {
        const Lanes outside = Maximum(Maximum(boxes_[node].low - point, point - boxes_[node].high), Lanes{});
        return Dot(outside, outside);
    };

    struct Entry
    {
        std::size_t node;
        float squaredDistance;
    };

    Entry stack[64];
    int size = 0;
    stack[size++] = {1, measure(1)};
    while (size > 0)
    {
        const auto [node, squaredDistance] = stack[--size];
        if (squaredDistance > nearest.squaredDistance * kTie || !enter(node))
            continue;
        if (node >= leavesNum)
        {
            const std::size_t leaf = node - leavesNum;
            for (int member = leaves_[leaf]; member < leaves_[leaf + 1]; ++member)
                if (members_[member] != nearest.triangle && accept(members_[member]))
                    Try(members_[member], nearest, point, triangles, positions);
            continue;
        }
        Entry near = {2 * node, measure(2 * node)};
        Entry far = {2 * node + 1, measure(2 * node + 1)};
        if (far.squaredDistance < near.squaredDistance)
            std::swap(near, far);
        stack[size++] = far;
        stack[size++] = near;
    }
}

} // namespace orvan::physics::solver
