#pragma once

#include "physics/tailor/common.hpp"

#include <limits>

namespace orvan::physics
{

/// How far a point is from a box, squared; 0 inside.
constexpr float SquaredDistance(const Cuboid2& box, const Vector2& point)
{
    const auto outside = [](float low, float high, float place) {
        return std::max({low - place, place - high, 0.f});
    };
    const Vector2 way = Map(outside, box.minimum, box.maximum, point);
    return Dot(way, way);
}

/// Things in the plane, known by their places in a list and found by the boxes around them, however they are
/// spread.
class PlanarTree
{
public:
    /// A thing whose box isn't finite is never found.
    explicit PlanarTree(std::span<const Cuboid2> boxes);

    /// The thing with the least measure(thing), and the first of several. One whose measure isn't finite
    /// isn't found. No measure may be less than bound(box) for a box that the thing is in.
    template <typename Bound, typename Measure>
    std::optional<int> FindLeast(const Bound& bound, const Measure& measure) const;

private:
    void Build(std::size_t node, int first, int last, std::span<const Cuboid2> boxes);

    std::vector<int> things_;
    /// Where the things of each leaf begin, and where those of the last one end.
    std::vector<int> leaves_;
    /// A node's halves are at twice its place and behind. The leaves fill the second half of the array.
    std::vector<Cuboid2> boxes_;
};

template <typename Bound, typename Measure>
std::optional<int> PlanarTree::FindLeast(const Bound& bound, const Measure& measure) const
{
    struct Entry
    {
        std::size_t node;
        float bound;
    };

    const std::size_t leavesNum = boxes_.size() / 2;
    std::optional<int> found;
    float least = std::numeric_limits<float>::max();
    Entry stack[64];
    int size = 0;
    stack[size++] = {1, bound(boxes_[1])};
    while (size > 0)
    {
        const Entry entry = stack[--size];
        if (!(entry.bound <= least))
            continue;
        if (entry.node < leavesNum)
        {
            Entry near = {2 * entry.node, bound(boxes_[2 * entry.node])};
            Entry far = {2 * entry.node + 1, bound(boxes_[2 * entry.node + 1])};
            if (far.bound < near.bound)
                std::swap(near, far);
            stack[size++] = far;
            stack[size++] = near;
            continue;
        }
        const std::size_t leaf = entry.node - leavesNum;
        for (int place = leaves_[leaf]; place < leaves_[leaf + 1]; ++place)
        {
            const int thing = things_[place];
            const float measured = measure(thing);
            if (measured < least || (measured == least && found && thing < *found))
            {
                least = measured;
                found = thing;
            }
        }
    }
    return found;
}

} // namespace orvan::physics
