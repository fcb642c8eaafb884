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

Nearest FindNearest(Lanes point, Lanes a, Lanes b, Lanes c);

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

    /// Tries all triangles that may be nearer.
    void Improve(Nearest& nearest, Lanes point, std::span<const numeric::Triangle> triangles,
                 std::span<const Lanes> positions) const;

private:
    struct Box
    {
        Lanes low;
        Lanes high;
    };

    std::vector<int> members_;
    /// A node's halves are at twice its place and behind. The leaves fill the second half of the array, and
    /// share the members evenly.
    std::vector<Box> boxes_;
};

} // namespace orvan::physics::solver
