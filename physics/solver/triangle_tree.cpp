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
    const int count = static_cast<int>(members_.size());
    int size = 4;
    for (; size < count; size *= 4)
        firstLeaf_ = 4 * firstLeaf_ + 1;
    boxes_.resize(firstLeaf_ / 4 + (count + 3) / 4);

    const auto middleOf = [&](int member)
    {
        const auto& [a, b, c] = triangles[member];
        return positions[a] + positions[b] + positions[c];
    };
    // Nodes of this size are full, but for the last one.
    const auto split = [&](const auto& self, int first, int last, int nodeSize) -> void
    {
        while (nodeSize >= last - first)
            nodeSize /= 4;
        if (nodeSize < 4)
            return;
        const auto begin = members_.begin();
        Lanes low = middleOf(begin[first]);
        Lanes high = low;
        std::for_each(begin + first, begin + last,
                      [&](int member)
                      {
                          low = _mm_min_ps(low, middleOf(member));
                          high = _mm_max_ps(high, middleOf(member));
                      });
        const Lanes extent = high - low;
        const int axis = extent[0] >= extent[1] && extent[0] >= extent[2] ? 0
                         : extent[1] >= extent[2]                         ? 1
                                                                          : 2;
        const int nodesNum = (last - first + nodeSize - 1) / nodeSize;
        const int middle = first + (nodesNum + 1) / 2 * nodeSize;
        std::nth_element(
            begin + first, begin + middle, begin + last,
            [&](int left, int right)
            { return std::pair(middleOf(left)[axis], left) < std::pair(middleOf(right)[axis], right); });
        self(self, first, middle, nodeSize);
        self(self, middle, last, nodeSize);
    };
    split(split, 0, count, size);
    Refit(triangles, positions);
}

template <typename Get>
void TriangleTree::FitBoxes(std::vector<Boxes>& boxes, int cornersNum, const Get& get)
{
    constexpr float kFar = 1e30f; // what is there is nowhere near
    const int nodesNum = static_cast<int>(boxes_.size());
    const int firstOverLeaves = firstLeaf_ / 4;
    boxes.resize(nodesNum);
    const auto put = [&](int node, int child, Lanes low, Lanes high)
    {
        for (int axis = 0; axis < 3; ++axis)
        {
            boxes[node].low[axis][child] = low[axis];
            boxes[node].high[axis][child] = high[axis];
        }
    };
    ForBlocks(nodesNum - firstOverLeaves, 256,
              [&](int first, int last)
              {
                  for (int place = 4 * first; place < 4 * last; ++place)
                  {
                      Lanes low = Lanes{} + kFar;
                      Lanes high = Lanes{} - kFar;
                      if (place < static_cast<int>(members_.size()))
                          for (int corner = 0; corner < cornersNum; ++corner)
                          {
                              low = _mm_min_ps(low, get(members_[place], corner));
                              high = _mm_max_ps(high, get(members_[place], corner));
                          }
                      put(firstOverLeaves + place / 4, place % 4, low, high);
                  }
              });
    for (int node = firstOverLeaves - 1; node >= 0; --node)
        for (int child = 0; child < 4; ++child)
        {
            Lanes low = Lanes{} + kFar;
            Lanes high = Lanes{} - kFar;
            if (const int number = 4 * node + 1 + child; number < nodesNum)
                for (int axis = 0; axis < 3; ++axis)
                    for (int lane = 0; lane < 4; ++lane)
                    {
                        low[axis] = std::min(low[axis], boxes[number].low[axis][lane]);
                        high[axis] = std::max(high[axis], boxes[number].high[axis][lane]);
                    }
            put(node, child, low, high);
        }
}

void TriangleTree::Refit(std::span<const numeric::Triangle> triangles, std::span<const Lanes> positions)
{
    FitBoxes(boxes_, 3,
             [&](int triangle, int corner) { return positions[(&triangles[triangle].x)[corner]]; });
}

void TriangleTree::RefitNormals(std::span<const Lanes> normals)
{
    FitBoxes(normalBoxes_, 1, [&](int triangle, int) { return normals[triangle]; });
}

template <typename Select, typename Accept>
void TriangleTree::Search(Nearest& nearest, Lanes point, std::span<const numeric::Triangle> triangles,
                          std::span<const Lanes> positions, const Select& select, const Accept& accept) const
{
    struct Entry
    {
        int node;
        float squaredDistance;
    };

    const Lanes x = Lanes{} + point[0];
    const Lanes y = Lanes{} + point[1];
    const Lanes z = Lanes{} + point[2];
    Entry stack[64];
    int size = 0;
    stack[size++] = {0, 0};
    while (size > 0)
    {
        const auto [node, squaredDistance] = stack[--size];
        if (squaredDistance > nearest.squaredDistance * kTie)
            continue;
        if (node >= firstLeaf_)
        {
            const int triangle = members_[node - firstLeaf_];
            if (triangle != nearest.triangle && accept(triangle))
                Try(triangle, nearest, point, triangles, positions);
            continue;
        }
        const auto& [low, high] = boxes_[node];
        const auto measure = [&](int axis, Lanes place)
        {
            const Lanes outside = _mm_max_ps(_mm_max_ps(low[axis] - place, place - high[axis]), Lanes{});
            return outside * outside;
        };
        const Lanes squares = measure(0, x) + measure(1, y) + measure(2, z);
        const Lanes limit = Lanes{} + nearest.squaredDistance * kTie;
        const int first = size;
        for (unsigned near = select(node) & _mm_movemask_ps(_mm_cmplt_ps(squares, limit)); near != 0;
             near &= near - 1)
        {
            // The nearest one is the next.
            const int child = std::countr_zero(near);
            int place = size++;
            for (; place > first && stack[place - 1].squaredDistance < squares[child]; --place)
                stack[place] = stack[place - 1];
            stack[place] = {4 * node + 1 + child, squares[child]};
        }
    }
}

void TriangleTree::Improve(Nearest& nearest, Lanes point, std::span<const numeric::Triangle> triangles,
                           std::span<const Lanes> positions) const
{
    Search(
        nearest, point, triangles, positions, [](int) { return 15; }, [](int) { return true; });
}

void TriangleTree::ImproveTurned(Nearest& nearest, Lanes point, Lanes direction, float limit,
                                 std::span<const numeric::Triangle> triangles,
                                 std::span<const Lanes> positions, std::span<const Lanes> normals) const
{
    // On a smooth surface, most nodes have no such triangle.
    const auto findTurned = [&](int node)
    {
        const auto& [low, high] = normalBoxes_[node];
        Lanes least = {};
        for (int axis = 0; axis < 3; ++axis)
            least += _mm_min_ps(low[axis] * direction[axis], high[axis] * direction[axis]);
        return _mm_movemask_ps(_mm_cmplt_ps(least, Lanes{} + limit));
    };
    Search(nearest, point, triangles, positions, findTurned,
           [&](int triangle)
           { return Dot(point - positions[triangles[triangle].x], normals[triangle]) > 0; });
}

} // namespace orvan::physics::solver
