#pragma once

#include "physics/solver/lanes.hpp"

#include <span>
#include <vector>

namespace orvan::physics::solver
{

/// Finds points near another one.
///
/// Space is a grid that repeats itself, so that memory is limited however far points are apart. What is far
/// away may come up as well: visitors look at distances anyway.
class PointGrid
{
public:
    /// Sorts the points into cells of this size.
    void Build(std::span<const Lanes> points, float cellSize)
    {
        scale_ = 1 / cellSize;
        starts_.assign(kCellsNum + 1, 0);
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
        for (const int cell : cells_)
            ++starts_[cell + 1];
        for (int cell = 0; cell < kCellsNum; ++cell)
            starts_[cell + 1] += starts_[cell];
        next_.assign(starts_.begin(), starts_.end() - 1);
        entries_.resize(points.size());
        for (std::size_t point = 0; point < points.size(); ++point)
        {
            Lanes entry = points[point];
            entry[3] = __builtin_bit_cast(float, static_cast<int>(point));
            entries_[next_[cells_[point]]++] = entry;
        }
    }

    /// Calls visit(number, point) for all points that are less than a cell away, and for some others.
    template <typename Visit>
    void VisitNear(Lanes point, const Visit& visit) const
    {
        const Lanes place = point * scale_;
        const int x = ToCell(place[0]) - 1;
        const int y = ToCell(place[1]);
        const int z = ToCell(place[2]);
        constexpr int kLast = (1 << kWidthBits) - 3;
        const bool isRow = (x & ((1 << kWidthBits) - 1)) <= kLast;
        const auto visitCells = [&](int first, int last)
        {
            for (int entry = starts_[first]; entry < starts_[last]; ++entry)
                visit(__builtin_bit_cast(int, static_cast<float>(entries_[entry][3])), entries_[entry]);
        };
        for (int cellZ = z - 1; cellZ <= z + 1; ++cellZ)
            for (int cellY = y - 1; cellY <= y + 1; ++cellY)
            {
                const int cell = GetCell(x, cellY, cellZ);
                if (isRow)
                    visitCells(cell, cell + 3);
                else
                    for (const int cellX : {x, x + 1, x + 2})
                        visitCells(GetCell(cellX, cellY, cellZ), GetCell(cellX, cellY, cellZ) + 1);
            }
    }

private:
    static constexpr int kWidthBits = 5;
    static constexpr int kHeightBits = 6;
    static constexpr int kCellsNum = 1 << (2 * kWidthBits + kHeightBits);

    static int ToCell(float place)
    {
        const int truncated = static_cast<int>(place);
        return truncated - (place < static_cast<float>(truncated));
    }

    static int GetCell(int x, int y, int z)
    {
        constexpr int kWidthMask = (1 << kWidthBits) - 1;
        constexpr int kHeightMask = (1 << kHeightBits) - 1;
        return (((z & kWidthMask) << kHeightBits | (y & kHeightMask)) << kWidthBits) | (x & kWidthMask);
    }

    float scale_ = 1;
    std::vector<int> cells_;
    std::vector<int> starts_;
    std::vector<int> next_;
    /// The points by cells, with their numbers in the fourth lane.
    std::vector<Lanes> entries_;
};

} // namespace orvan::physics::solver
