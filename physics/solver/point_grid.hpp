#pragma once

#include "physics/solver/lanes.hpp"

#include <array>
#include <bit>
#include <numeric>
#include <span>
#include <vector>

namespace orvan::physics::solver
{

/// Finds points near another one: a uniform grid, whose points are sorted by cells.
///
/// The grid repeats itself, so that memory is limited however far points are apart. This is spatial hashing
/// (Teschner et al., "Optimized spatial hashing for collision detection of deformable objects", 2003) with a
/// hash that keeps cells side by side together. Building it takes O(n) steps.
class PointGrid
{
public:
    /// Sorts the points into cells of this size.
    void Build(std::span<const Lanes> points, float cellSize)
    {
        scale_ = 1 / cellSize;
        ChooseWidths(points);
        cells_.resize(points.size());
        ForBlocks(static_cast<int>(points.size()), 4096,
                  [&](int first, int last)
                  {
                      for (int point = first; point < last; ++point)
                      {
                          const Lanes place = points[point] * scale_;
                          cells_[point] = GetCell(ToCell(place[0]), ToCell(place[1]), ToCell(place[2]));
                      }
                  });
        // Where a cell begins is counted down to while it is filled, from its end.
        starts_.assign((std::size_t(1) << (widths_[0] + widths_[1] + widths_[2])) + 1, 0);
        for (const int cell : cells_)
            ++starts_[cell];
        std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
        for (std::vector<float>& each : places_)
            each.resize(points.size() + 3); // as four are read at once
        numbers_.resize(points.size());
        for (int point = static_cast<int>(points.size()) - 1; point >= 0; --point)
        {
            const int entry = --starts_[cells_[point]];
            for (int axis = 0; axis < 3; ++axis)
                places_[axis][entry] = points[point][axis];
            numbers_[entry] = point;
        }
    }

    /// Calls visit(number, squaredDistance) for all points that are nearer than the limit, which visits may
    /// lower, and less than a cell away.
    template <typename Visit>
    void VisitNear(Lanes point, const float& squaredLimit, const Visit& visit) const
    {
        Range ranges[27];
        const int rangesNum = FindRanges(point, ranges);
        const Lanes x = Lanes{} + point[0];
        const Lanes y = Lanes{} + point[1];
        const Lanes z = Lanes{} + point[2];
        for (const auto& [first, last] : std::span(ranges, rangesNum))
            for (int entry = first; entry < last; entry += 4)
            {
                const Lanes wayX = _mm_loadu_ps(&places_[0][entry]) - x;
                const Lanes wayY = _mm_loadu_ps(&places_[1][entry]) - y;
                const Lanes wayZ = _mm_loadu_ps(&places_[2][entry]) - z;
                const Lanes squares = wayX * wayX + wayY * wayY + wayZ * wayZ;
                unsigned near = _mm_movemask_ps(_mm_cmplt_ps(squares, Lanes{} + squaredLimit));
                for (near &= 15 >> std::max(entry + 4 - last, 0); near != 0; near &= near - 1)
                {
                    const int lane = std::countr_zero(near);
                    visit(numbers_[entry + lane], squares[lane]);
                }
            }
    }

private:
    /// Points in the same cell, or in cells side by side.
    struct Range
    {
        int first;
        int last;
    };

    /// Fills in where the points around a place are, and returns how many ranges that are.
    int FindRanges(Lanes point, Range* ranges) const
    {
        int rangesNum = 0;
        const auto add = [&](int firstCell, int lastCell)
        {
            ranges[rangesNum] = {starts_[firstCell], starts_[lastCell]};
            rangesNum += ranges[rangesNum].first < ranges[rangesNum].last;
        };
        const Lanes place = point * scale_;
        const int x = ToCell(place[0]) - 1;
        const int y = ToCell(place[1]);
        const int z = ToCell(place[2]);
        const int mask = (1 << widths_[0]) - 1;
        const bool isRow = (x & mask) + 2 <= mask;
        for (int cellZ = z - 1; cellZ <= z + 1; ++cellZ)
            for (int cellY = y - 1; cellY <= y + 1; ++cellY)
            {
                if (const int cell = GetCell(x, cellY, cellZ); isRow)
                    add(cell, cell + 3);
                else
                    for (const int cellX : {x, x + 1, x + 2})
                        add(GetCell(cellX, cellY, cellZ), GetCell(cellX, cellY, cellZ) + 1);
            }
        return rangesNum;
    }

    static int ToCell(float place)
    {
        const int truncated = static_cast<int>(place);
        return truncated - (place < static_cast<float>(truncated));
    }

    int GetCell(int x, int y, int z) const
    {
        const auto wrap = [&](int cell, int axis) { return cell & ((1 << widths_[axis]) - 1); };
        return (wrap(z, 2) << widths_[1] | wrap(y, 1)) << widths_[0] | wrap(x, 0);
    }

    /// Makes the grid as large as the points need, if it can be.
    void ChooseWidths(std::span<const Lanes> points)
    {
        constexpr int kMost = 16;
        Lanes low = {};
        Lanes high = {};
        if (!points.empty())
            low = high = points.front();
        for (const Lanes point : points)
        {
            low = _mm_min_ps(low, point);
            high = _mm_max_ps(high, point);
        }
        const Lanes size = (high - low) * scale_;
        for (int axis = 0; axis < 3; ++axis)
            widths_[axis] = std::bit_width(static_cast<unsigned>(std::min(size[axis], 1e6f)) + 3);
        while (widths_[0] + widths_[1] + widths_[2] > kMost)
            --*std::ranges::max_element(widths_);
    }

    float scale_ = 1;
    /// How many cells there are along each axis, as powers of two.
    std::array<int, 3> widths_ = {};
    std::vector<int> cells_;
    std::vector<int> starts_;
    /// The points by cells: their parts and their numbers.
    std::array<std::vector<float>, 3> places_;
    std::vector<int> numbers_;
};

} // namespace orvan::physics::solver
