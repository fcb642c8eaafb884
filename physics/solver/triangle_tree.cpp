#include "physics/solver/triangle_tree.hpp"

#include <bit>
#include <limits>

namespace orvan::physics::solver
{

namespace
{

/// From the point to the triangle's plane.
float MeasureHeight(Lanes point, const numeric::Triangle& triangle, std::span<const Lanes> positions)
{
    return std::abs(Dot(point - positions[triangle.x], Normalized(ComputeNormal(triangle, positions))));
}

} // namespace

Nearest FindNearest(Lanes point, Lanes a, Lanes b, Lanes c)
{
    const Lanes ab = b - a;
    const Lanes ac = c - a;
    const auto make = [&](float second, float third)
    {
        const Lanes weights = {1 - second - third, second, third, 0};
        const Lanes difference = point - Interpolate(weights, a, b, c);
        return Nearest{.weights = weights, .squaredDistance = Dot(difference, difference)};
    };
    const auto makeOnFarSide = [&](float share)
    {
        const Lanes difference = point - (b + (c - b) * share);
        return Nearest{.weights = {0, 1 - share, share, 0}, .squaredDistance = Dot(difference, difference)};
    };

    // The corners' and the sides' regions, then the triangle's own.
    const float abAtA = Dot(ab, point - a);
    const float acAtA = Dot(ac, point - a);
    if (abAtA <= 0 && acAtA <= 0)
        return make(0, 0);
    const float abAtB = Dot(ab, point - b);
    const float acAtB = Dot(ac, point - b);
    if (abAtB >= 0 && acAtB <= abAtB)
        return make(1, 0);
    const float areaAtC = abAtA * acAtB - abAtB * acAtA;
    if (areaAtC <= 0 && abAtA >= 0 && abAtB <= 0)
        return make(abAtA / (abAtA - abAtB), 0);
    const float abAtC = Dot(ab, point - c);
    const float acAtC = Dot(ac, point - c);
    if (acAtC >= 0 && abAtC <= acAtC)
        return make(0, 1);
    const float areaAtB = abAtC * acAtA - abAtA * acAtC;
    if (areaAtB <= 0 && acAtA >= 0 && acAtC <= 0)
        return make(0, acAtA / (acAtA - acAtC));
    const float areaAtA = abAtB * acAtC - abAtC * acAtB;
    const float towardsC = acAtB - abAtB;
    const float towardsB = abAtC - acAtC;
    if (areaAtA <= 0 && towardsC >= 0 && towardsB >= 0)
        return makeOnFarSide(towardsC / (towardsC + towardsB));
    const float scale = 1 / (areaAtA + areaAtB + areaAtC);
    return make(areaAtB * scale, areaAtC * scale);
}

void Try(int triangle, Nearest& nearest, Lanes point, std::span<const numeric::Triangle> triangles,
         std::span<const Lanes> positions)
{
    const auto& [a, b, c] = triangles[triangle];
    Nearest candidate = FindNearest(point, positions[a], positions[b], positions[c]);
    if (!(candidate.squaredDistance < nearest.squaredDistance * kTie))
        return;
    if (nearest.triangle >= 0 && candidate.squaredDistance * kTie > nearest.squaredDistance &&
        MeasureHeight(point, triangles[triangle], positions) <=
            MeasureHeight(point, triangles[nearest.triangle], positions))
        return;
    candidate.triangle = triangle;
    nearest = candidate;
}

TriangleTree::TriangleTree(std::vector<int> members, std::span<const numeric::Triangle> triangles,
                           std::span<const Lanes> positions)
    : members_(std::move(members))
{
    constexpr std::size_t kLeafSize = 4;
    const std::size_t leavesNum = std::bit_ceil((members_.size() + kLeafSize - 1) / kLeafSize);
    boxes_.resize(2 * leavesNum);
    for (std::size_t leaf = 0; leaf <= leavesNum; ++leaf)
        leaves_.push_back(static_cast<int>(members_.size() * leaf / leavesNum));

    const auto split = [&](const auto& self, std::size_t firstLeaf, std::size_t lastLeaf) -> void
    {
        if (lastLeaf - firstLeaf < 2)
            return;
        const std::size_t middleLeaf = (firstLeaf + lastLeaf) / 2;
        const auto at = [&](std::size_t leaf) { return members_.begin() + leaves_[leaf]; };
        const auto middleOf = [&](int member)
        {
            const auto& [a, b, c] = triangles[member];
            return positions[a] + positions[b] + positions[c];
        };
        Lanes low = {1e30f, 1e30f, 1e30f, 0};
        Lanes high = -low;
        std::for_each(at(firstLeaf), at(lastLeaf),
                      [&](int member)
                      {
                          low = Minimum(low, middleOf(member));
                          high = Maximum(high, middleOf(member));
                      });
        const Lanes size = high - low;
        const int axis = size[0] >= size[1] && size[0] >= size[2] ? 0 : size[1] >= size[2] ? 1 : 2;
        std::nth_element(
            at(firstLeaf), at(middleLeaf), at(lastLeaf),
            [&](int left, int right)
            { return std::pair(middleOf(left)[axis], left) < std::pair(middleOf(right)[axis], right); });
        self(self, firstLeaf, middleLeaf);
        self(self, middleLeaf, lastLeaf);
    };
    split(split, 0, leavesNum);
    Refit(triangles, positions);
}

template <typename Enclose>
void TriangleTree::FitBoxes(std::vector<Box>& boxes, const Enclose& enclose)
{
    const std::size_t leavesNum = boxes_.size() / 2;
    boxes.resize(boxes_.size());
    ForBlocks(static_cast<int>(leavesNum), 1024,
              [&](int first, int last)
              {
                  for (std::size_t leaf = first; leaf < static_cast<std::size_t>(last); ++leaf)
                  {
                      Box box = kNothing;
                      for (int member = leaves_[leaf]; member < leaves_[leaf + 1]; ++member)
                          enclose(box, members_[member]);
                      boxes[leavesNum + leaf] = box;
                  }
              });
    for (std::size_t node = leavesNum - 1; node > 0; --node)
        boxes[node] = {Minimum(boxes[2 * node].low, boxes[2 * node + 1].low),
                       Maximum(boxes[2 * node].high, boxes[2 * node + 1].high)};
}

void TriangleTree::Refit(std::span<const numeric::Triangle> triangles, std::span<const Lanes> positions)
{
    FitBoxes(boxes_,
             [&](Box& box, int triangle)
             {
                 const auto& [a, b, c] = triangles[triangle];
                 box.low = Minimum(box.low, Minimum(positions[a], Minimum(positions[b], positions[c])));
                 box.high = Maximum(box.high, Maximum(positions[a], Maximum(positions[b], positions[c])));
             });
}

void TriangleTree::RefitNormals(std::span<const Lanes> normals)
{
    FitBoxes(normalBoxes_,
             [&](Box& box, int triangle)
             {
                 box.low = Minimum(box.low, normals[triangle]);
                 box.high = Maximum(box.high, normals[triangle]);
             });
}

void TriangleTree::Improve(Nearest& nearest, Lanes point, std::span<const numeric::Triangle> triangles,
                           std::span<const Lanes> positions) const
{
    Search(
        nearest, point, triangles, positions, [](std::size_t) { return true; }, [](int) { return true; });
}

} // namespace orvan::physics::solver
