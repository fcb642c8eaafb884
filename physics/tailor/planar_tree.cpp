/*
 * Sorts boxes into a balanced binary tree that lies in flat arrays, for FindLeast to search. The
 * constructor picks the usable things and sizes the arrays, then Build halves the list from the
 * root at 1 down to the leaves, reordering it in place, and joins the boxes on the way back up.
 */
#include "physics/tailor/planar_tree.hpp"

#include <bit>
#include <ranges>

namespace orvan::physics
{

namespace
{

constexpr float kInfinity = std::numeric_limits<float>::infinity();
// Enclosing this with a box gives that box, so it is where a leaf starts.
constexpr Cuboid2 kNothing = {{kInfinity, kInfinity}, {-kInfinity, -kInfinity}};

Cuboid2 Enclose(const Cuboid2& first, const Cuboid2& second)
{
    return {Map([](float a, float b) { return std::min(a, b); }, first.minimum, second.minimum),
            Map([](float a, float b) { return std::max(a, b); }, first.maximum, second.maximum)};
}

} // namespace

PlanarTree::PlanarTree(std::span<const Cuboid2> boxes)
{
    constexpr std::size_t kLeafSize = 4;
    for (int thing = 0; thing < static_cast<int>(boxes.size()); ++thing)
    {
        const Vector2 sum = boxes[thing].minimum + boxes[thing].maximum;
        // The sum is infinite or NaN if any bound is, which drops the thing from the tree.
        if (std::isfinite(sum.x + sum.y))
            things_.push_back(thing);
    }
    // Ten things give 10 / 4 + 1 = 3, rounded up to 4 leaves of two or three things. No things
    // still give one leaf.
    const std::size_t leavesNum = std::bit_ceil(things_.size() / kLeafSize + 1);
    leaves_.resize(leavesNum + 1, static_cast<int>(things_.size()));
    boxes_.resize(2 * leavesNum);
    Build(1, 0, static_cast<int>(things_.size()), boxes);
}

void PlanarTree::Build(std::size_t node, int first, int last, std::span<const Cuboid2> boxes)
{
    const auto begin = things_.begin();
    const std::size_t leavesNum = boxes_.size() / 2;
    if (node >= leavesNum)
    {
        leaves_[node - leavesNum] = first;
        boxes_[node] = kNothing;
        for (int place = first; place < last; ++place)
            boxes_[node] = Enclose(boxes_[node], boxes[things_[place]]);
        return;
    }

    // Halve the things across the longer side of where their middles are.
    const auto middleOf = [&](int thing) { return boxes[thing].minimum + boxes[thing].maximum; };
    const auto [minimum, maximum] =
        sda::BoundsOf<2>(std::span(things_).subspan(first, last - first) | std::views::transform(middleOf));
    const auto axis = maximum.x - minimum.x > maximum.y - minimum.y ? &Vector2::x : &Vector2::y;
    // Halving by count keeps the depth fixed, even if all middles coincide.
    const int middle = first + (last - first) / 2;
    std::nth_element(begin + first, begin + middle, begin + last,
                     [&](int left, int right) { return middleOf(left).*axis < middleOf(right).*axis; });
    Build(2 * node, first, middle, boxes);
    Build(2 * node + 1, middle, last, boxes);
    boxes_[node] = Enclose(boxes_[2 * node], boxes_[2 * node + 1]);
}

} // namespace orvan::physics
