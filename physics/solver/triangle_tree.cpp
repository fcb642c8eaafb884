/*
 * Finds the triangle nearest to a point with a tree of boxes, in which a node has up to four
 * children. The constructor sorts the triangles so that close ones share nodes, and Refit measures
 * the boxes from the leaves up to the root. It has to be called again when positions have changed,
 * while the order stays. The Improve methods start from a result handed in and go through Search,
 * which skips boxes that are too far away to better it and hands the remaining triangles to Try.
 * ImproveTurned needs RefitNormals before it.
 */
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
    // The sign is dropped, so both sides of the triangle count alike.
    return std::abs(Dot(point - positions[triangle.x], Normalized(ComputeNormal(triangle, positions))));
}

/// Three times the middle of a triangle.
Lanes SumCorners(const numeric::Triangle& triangle, std::span<const Lanes> positions)
{
    return positions[triangle.x] + positions[triangle.y] + positions[triangle.z];
}

int FindLongest(Lanes extent)
{
    // The comparison gives 0 or 1, which is the axis itself. Of equal extents the lower axis is
    // taken.
    const int axis = extent[1] > extent[0];
    return extent[2] > extent[axis] ? 2 : axis;
}

std::array<Lanes, 4> Transpose(Lanes first, Lanes second, Lanes third, Lanes fourth)
{
    // The macro overwrites its arguments, which are copies here.
    _MM_TRANSPOSE4_PS(first, second, third, fourth);
    return {first, second, third, fourth};
}

} // namespace

// Tells from dot products with two sides which region the point is in: a corner's, a side's or the
// inside. The tests build on each other, as each one may assume that those before it have failed.
// The triangle's number is left to the caller.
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
    // Gives the first corner a weight of exactly 0, where 1 - second - third could leave a
    // rounding error.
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
    // Not above 0 when the point is beyond the side from a to b. If that side is 4 long and the
    // point's foot is 1 from a, the products are 4 and -12, and the share is 4 / 16 = 0.25.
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
    // Each area belongs to the corner it is named after and is its weight once divided by the sum:
    // 1, 2 and 5 give 0.125, 0.25 and 0.625.
    const float scale = 1 / (areaAtA + areaAtB + areaAtC);
    return make(areaAtB * scale, areaAtC * scale);
}

void Try(int triangle, Nearest& nearest, Lanes point, const Faces& faces)
{
    const auto& [triangles, positions] = faces;
    const auto& [a, b, c] = triangles[triangle];
    Nearest candidate = FindNearest(point, positions[a], positions[b], positions[c]);
    // Negated so that a distance that is NaN is turned down as well.
    if (!(candidate.squaredDistance < nearest.squaredDistance * kTie))
        return;
    // At a shared edge or corner, both triangles are equally far away. Then the one whose plane is
    // farther from the point wins, as it faces the point more: of heights 0.9 and 0.2, the first.
    // A negative number means that there is only a distance to beat, and no triangle yet.
    if (nearest.triangle >= 0 && candidate.squaredDistance * kTie > nearest.squaredDistance &&
        MeasureHeight(point, triangles[triangle], positions) <=
            MeasureHeight(point, triangles[nearest.triangle], positions))
        return;
    candidate.triangle = triangle;
    nearest = candidate;
}

TriangleTree::TriangleTree(std::vector<int> members, const Faces& faces) : members_(std::move(members))
{
    const int count = static_cast<int>(members_.size());
    // The first leaf moves from 1 to 5 and then to 21 as levels are added. This fits the children
    // of a node n in Search, which are 4n + 1 to 4n + 4.
    int size = 4;
    for (; size < count; size *= 4)
        firstLeaf_ = 4 * firstLeaf_ + 1;
    // Only inner nodes have boxes. For 10 triangles with leaves from 5 on, these are 1 + 3 = 4:
    // the root and three nodes above the leaves.
    boxes_.resize(firstLeaf_ / 4 + (count + 3) / 4);
    Sort(members_, size, faces);
    Refit(faces);
}

void TriangleTree::Sort(std::span<int> members, int nodeSize, const Faces& faces)
{
    const int count = static_cast<int>(members.size());
    // Goes down to the size of the children: 10 members in a node for 16 are split into nodes of
    // 4.
    while (nodeSize >= count)
        nodeSize /= 4;
    if (nodeSize < 4)
        return;
    const auto getMiddle = [&](int member) { return SumCorners(faces.triangles[member], faces.positions); };
    Lanes low = getMiddle(members.front());
    Lanes high = low;
    for (const int member : members)
    {
        low = _mm_min_ps(low, getMiddle(member));
        high = _mm_max_ps(high, getMiddle(member));
    }
    const int axis = FindLongest(high - low);
    const int nodesNum = (count + nodeSize - 1) / nodeSize;
    // A multiple of the node size, so that all nodes but the last are full and places can be
    // computed. 10 members in nodes of 4 make 3 nodes, and the first 8 members go to the left.
    const int middle = (nodesNum + 1) / 2 * nodeSize;
    // The number decides between equal middles, so the halves don't depend on the order before.
    std::ranges::nth_element(members, members.begin() + middle, {},
                             [&](int member) { return std::pair(getMiddle(member)[axis], member); });
    Sort(members.first(middle), nodeSize, faces);
    Sort(members.subspan(middle), nodeSize, faces);
}

TriangleTree::Box TriangleTree::Enclose(const Boxes& boxes)
{
    const auto& [low, high] = boxes;
    // Turns four boxes sorted by axis into a corner for each box. The third axis is there twice
    // just to fill the fourth lane.
    const auto lows = Transpose(low[0], low[1], low[2], low[2]);
    const auto highs = Transpose(high[0], high[1], high[2], high[2]);
    return {_mm_min_ps(_mm_min_ps(lows[0], lows[1]), _mm_min_ps(lows[2], lows[3])),
            _mm_max_ps(_mm_max_ps(highs[0], highs[1]), _mm_max_ps(highs[2], highs[3]))};
}

// Goes up level by level, since a node's box is made from its children's finished ones. Nodes of
// one level don't depend on each other and are shared out in blocks. With 10 leaves from 5 on,
// nodes 1 to 3 come first, then the root.
template <typename GetBox>
void TriangleTree::FitBoxes(std::vector<Boxes>& boxes, const GetBox& getBox)
{
    boxes.resize(boxes_.size());
    int firstChild = firstLeaf_;
    int childrenNum = static_cast<int>(members_.size());
    while (firstChild > 0)
    {
        const auto getChild = [&](int place)
        {
            // Search doesn't check how many children there are, so these boxes have to fail its
            // distance test.
            if (place >= childrenNum)
                return kNowhere;
            return firstChild == firstLeaf_ ? getBox(members_[place]) : Enclose(boxes[firstChild + place]);
        };
        const int firstNode = firstChild / 4;
        const int nodesNum = (childrenNum + 3) / 4;
        ForBlocks(nodesNum, 512,
                  [&](int first, int last)
                  {
                      for (int node = first; node < last; ++node)
                      {
                          const Box a = getChild(4 * node);
                          const Box b = getChild(4 * node + 1);
                          const Box c = getChild(4 * node + 2);
                          const Box d = getChild(4 * node + 3);
                          boxes[firstNode + node] = {Transpose(a.low, b.low, c.low, d.low),
                                                     Transpose(a.high, b.high, c.high, d.high)};
                      }
                  });
        firstChild = firstNode;
        childrenNum = nodesNum;
    }
}

void TriangleTree::Refit(const Faces& faces)
{
    FitBoxes(boxes_,
             [&](int triangle)
             {
                 const auto& [x, y, z] = faces.triangles[triangle];
                 const Lanes a = faces.positions[x];
                 const Lanes b = faces.positions[y];
                 const Lanes c = faces.positions[z];
                 return Box{_mm_min_ps(a, _mm_min_ps(b, c)), _mm_max_ps(a, _mm_max_ps(b, c))};
             });
}

// Treats each normal as a point, so a node's box holds the range of normals below it. To be called
// again when normals change.
void TriangleTree::RefitNormals(std::span<const Lanes> normals)
{
    FitBoxes(normalBoxes_, [&](int triangle) { return Box{normals[triangle], normals[triangle]}; });
}

// Goes depth first. Select gives a bit for each child worth entering, and accept has the last word
// on a triangle. The distance handed in must be that of this very point, as its triangle isn't
// measured again.
template <typename Select, typename Accept>
void TriangleTree::Search(Nearest& nearest, Lanes point, const Faces& faces, const Select& select,
                          const Accept& accept) const
{
    struct Entry
    {
        int node;
        float squaredDistance;
    };

    // At most three children wait on each level, so there is room for 21 levels.
    Entry later[64];
    int laterNum = 0;
    const auto takeNext = [&]
    {
        // The best may have got nearer since an entry was put here, so its distance is tested
        // again.
        while (laterNum > 0)
            if (const Entry& entry = later[--laterNum];
                entry.squaredDistance <= nearest.squaredDistance * kTie)
                return entry.node;
        return -1;
    };
    const Lanes x = Lanes{} + point[0];
    const Lanes y = Lanes{} + point[1];
    const Lanes z = Lanes{} + point[2];
    for (int node = 0; node >= 0;)
    {
        if (node >= firstLeaf_)
        {
            const int triangle = members_[node - firstLeaf_];
            if (triangle != nearest.triangle && accept(triangle))
                Try(triangle, nearest, point, faces);
            node = takeNext();
            continue;
        }
        const auto& [low, high] = boxes_[node];
        const auto measure = [&](int axis, Lanes place)
        {
            // How far the point is outside along this axis. For a box from 2 to 5, a place at 1
            // gives 1, at 4 gives 0 and at 7 gives 2.
            const Lanes outside = _mm_max_ps(_mm_max_ps(low[axis] - place, place - high[axis]), Lanes{});
            return outside * outside;
        };
        const Lanes squares = measure(0, x) + measure(1, y) + measure(2, z);
        // Includes the tie factor, so that Try also sees the triangles that are about as near.
        const Lanes limit = Lanes{} + nearest.squaredDistance * kTie;
        unsigned near = select(node) & _mm_movemask_ps(_mm_cmplt_ps(squares, limit));
        if (near == 0)
        {
            node = takeNext();
            continue;
        }
        // Mostly there is only one. Otherwise the nearest comes first.
        int next = std::countr_zero(near);
        while ((near &= near - 1) != 0)
        {
            int other = std::countr_zero(near);
            if (squares[other] < squares[next])
                std::swap(next, other);
            // After the swap, this is the farther of the two.
            later[laterNum++] = {4 * node + 1 + other, squares[other]};
        }
        node = 4 * node + 1 + next;
    }
}

void TriangleTree::Improve(Nearest& nearest, Lanes point, const Faces& faces) const
{
    Search(
        nearest, point, faces, [](int) { return 15; }, [](int) { return true; });
}

// Looks for triangles whose normal has a product with the direction below the limit and which have
// the point in front of them. The result handed in isn't tested for either.
void TriangleTree::ImproveTurned(Nearest& nearest, Lanes point, Lanes direction, float limit,
                                 const Faces& faces, std::span<const Lanes> normals) const
{
    // On a smooth surface, most nodes have no such triangle.
    const auto findTurned = [&](int node)
    {
        const auto& [low, high] = normalBoxes_[node];
        // The least product that a normal in the box can have. For direction (0, 1, 0) and limit
        // 0, normals with y from 0.2 to 1 are skipped. A leaf's box is its normal itself, so the
        // test is exact there and needn't be repeated for the triangle.
        Lanes least = {};
        for (int axis = 0; axis < 3; ++axis)
            least += _mm_min_ps(low[axis] * direction[axis], high[axis] * direction[axis]);
        return _mm_movemask_ps(_mm_cmplt_ps(least, Lanes{} + limit));
    };
    Search(nearest, point, faces, findTurned,
           [&](int triangle)
           { return Dot(point - faces.positions[faces.triangles[triangle].x], normals[triangle]) > 0; });
}

void TriangleTree::ImproveBeside(Nearest& nearest, Lanes point, Lanes direction, float limit,
                                 const Faces& faces) const
{
    const std::span<const Lanes> positions = faces.positions;
    Search(
        nearest, point, faces, [](int) { return 15; },
        [&](int triangle)
        {
            const auto& [a, b, c] = faces.triangles[triangle];
            const Nearest place = FindNearest(point, positions[a], positions[b], positions[c]);
            const Lanes way =
                Normalized(point - Interpolate(place.weights, positions[a], positions[b], positions[c]));
            // Beyond the end of an edge, another one may go on, as around a round table.
            constexpr float kMostAlong = 0.1f;
            // Only the side from the first to the second corner counts. The way to the point has
            // to be within about 6 degrees of a right angle to it.
            const bool isBeside = std::abs(Dot(way, Normalized(positions[b] - positions[a]))) < kMostAlong;
            return isBeside && Dot(way, direction) < limit;
        });
}

} // namespace orvan::physics::solver
