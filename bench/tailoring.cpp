// Builds a garment for the simulation, against sorting as many numbers as its triangles have corners. Twice
// the size should take little more than twice the time.

#include "physics/tailor/tailoring.hpp"

#include "numeric/geometry/schema.hpp"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <random>
#include <vector>

namespace orvan::physics
{

using namespace numeric;
using namespace numeric::geometry;

namespace
{

constexpr int kColumns = 10;
constexpr int kRows = 5;

/// Square patterns in columns and rows, sewn together on all sides, the outermost ones with those across from
/// them. Each side has two seams.
class Patchwork
{
public:
    // The order matters: patterns write into the garment's triangles, which must have their size
    // by then, and seams read the vertex mappings of the patterns, so all patterns come before the
    // first seam. The side should be even, so that two halves cover it.
    explicit Patchwork(int side) : side_(side)
    {
        // There is no extra row or column for a border, because the outermost vertices coincide
        // with those across: side 4 gives 40 times 20 vertices.
        auto& positions = FetchResized(garment_, kPositions, kColumns * side * kRows * side);
        for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
            positions[vertex] = {static_cast<float>(vertex % (kColumns * side)),
                                 static_cast<float>(vertex / (kColumns * side)), 0};
        FetchResized(garment_, kTriangles, kColumns * kRows * 2 * side * side);
        for (int pattern = 0; pattern < kColumns * kRows; ++pattern)
            AddPattern(pattern);
        for (int pattern = 0; pattern < kColumns * kRows; ++pattern)
        {
            // Wraps around within the row: pattern 19 has pattern 10 to its right. Above it wraps
            // around the columns, so pattern 45 is followed by pattern 5.
            const int right = pattern / kColumns * kColumns + (pattern + 1) % kColumns;
            const int above = (pattern + kColumns) % (kColumns * kRows);
            // With side 4 the halves start at 0 and 2 and cover places 0 to 2 and 2 to 4, so two
            // seams meet at the middle vertex.
            for (const int half : {0, side / 2})
            {
                AddSeam(pattern, right,
                        [=, this](int place)
                        { return std::pair(VertexAt(side_, half + place), VertexAt(0, half + place)); });
                AddSeam(pattern, above,
                        [=, this](int place)
                        { return std::pair(VertexAt(half + place, side_), VertexAt(half + place, 0)); });
            }
        }
    }

    const TagTree& Garment() const { return garment_; }

private:
    // Counts within one pattern, whose rows have side_ + 1 vertices since it has its borders to
    // itself. The garment's own numbers differ and come from the mapping.
    int VertexAt(int x, int y) const { return y * (side_ + 1) + x; }

    void AddPattern(int pattern)
    {
        TagTree& component = Merge(garment_, kComponents).Append("").tree;
        auto& points = FetchResized(component, kUv0s, (side_ + 1) * (side_ + 1));
        auto& mapping = FetchResized(component, kVertexMapping, points.size());
        for (int y = 0; y <= side_; ++y)
        {
            for (int x = 0; x <= side_; ++x)
            {
                points[VertexAt(x, y)] = {static_cast<float>(x), static_cast<float>(y)};
                // The remainder joins the borders: with side 4, the right edge of pattern 9 is at
                // column 40, which becomes 0, the left edge of pattern 0. Neighbouring patterns so
                // share garment vertices along their seams.
                const int column = (pattern % kColumns * side_ + x) % (kColumns * side_);
                const int row = (pattern / kColumns * side_ + y) % (kRows * side_);
                mapping[VertexAt(x, y)] = row * kColumns * side_ + column;
            }
        }

        auto& triangles = FetchResized(component, kTriangles, 2 * side_ * side_);
        auto& faces = FetchResized(component, kFaceMapping, triangles.size());
        auto& garmentTriangles = Fetch(garment_, kTriangles);
        for (int square = 0; square < side_ * side_; ++square)
        {
            const int x = square % side_;
            const int y = square / side_;
            triangles[2 * square] = {VertexAt(x, y), VertexAt(x + 1, y), VertexAt(x + 1, y + 1)};
            triangles[2 * square + 1] = {VertexAt(x, y), VertexAt(x + 1, y + 1), VertexAt(x, y + 1)};
        }
        for (std::size_t face = 0; face < triangles.size(); ++face)
        {
            // Each pattern fills its own stretch of the garment's triangles: with side 4 it has
            // 32, so face 5 of pattern 2 is number 69.
            faces[face] = static_cast<int>(pattern * triangles.size() + face);
            garmentTriangles[faces[face]] = Map([&](int vertex) { return mapping[vertex]; }, triangles[face]);
        }
    }

    // Adds a seam between two patterns. Its paths use the vertex numbers of each pattern, while
    // the line uses those of the garment. verticesAt gives the pair of vertices that meet at a
    // place.
    template <typename Vertices>
    void AddSeam(int first, int second, Vertices verticesAt)
    {
        TagTree& seam = Merge(garment_, kSeams).Append("").tree;
        TagTree paths[2];
        // Half a side has one vertex more than it has edges: 3 with side 4.
        const std::size_t size = side_ / 2 + 1;
        auto& line = FetchResized<Array<int>>(seam, "Indices", size);
        auto& left = FetchResized<Array<int>>(paths[0], "Indices", size);
        auto& right = FetchResized<Array<int>>(paths[1], "Indices", size);
        const auto& mapping = Fetch(Resolve(garment_, kComponents / Nth(first)), kVertexMapping);
        for (std::size_t place = 0; place < size; ++place)
        {
            std::tie(left[place], right[place]) = verticesAt(static_cast<int>(place));
            // Mapping the left vertex is enough, because the right one lies on the same garment
            // vertex.
            line[place] = mapping[left[place]];
        }
        MergeAssign(paths[0], "Pattern", first);
        MergeAssign(paths[1], "Pattern", second);
        for (TagTree& path : paths)
            Merge(seam, "Paths").Append("", std::move(path));
        MergeAssign(seam, "Precedence", 0);
    }

    const int side_;
    TagTree garment_;
};

void Tailoring(benchmark::State& state)
{
    using Clock = std::chrono::steady_clock;
    // Rounds up to an even side, as the two seams per side need. For 100,000 vertices, 2,000 per
    // pattern have a root of about 44.7; half of that rounds up to 23, so the side is 46 and the
    // garment has 105,800 vertices.
    const Patchwork patchwork(
        2 * static_cast<int>(std::ceil(std::sqrt(state.range(0) / (kColumns * kRows)) / 2)));
    std::vector<int> numbers(Fetch(patchwork.Garment(), kIndices).size());
    // The default seed gives the same numbers in every run, so the yardstick doesn't change.
    std::mt19937 random;
    std::ranges::generate(numbers, random);

    auto shortestSort = Clock::duration::max();
    auto shortestBuild = Clock::duration::max();
    for (auto _ : state)
    {
        // Both operations change what they are given, so each iteration needs fresh copies;
        // otherwise the second one would sort sorted numbers. They are made before the clock
        // starts.
        TagTree garment = patchwork.Garment();
        std::vector<int> sorted = numbers;
        const auto start = Clock::now();
        std::ranges::sort(sorted);
        // Keeps the compiler from dropping the sorting, whose result nobody reads.
        benchmark::ClobberMemory();
        const auto middle = Clock::now();
        TailorGarment(garment);
        const auto end = Clock::now();
        shortestSort = std::min(shortestSort, middle - start);
        shortestBuild = std::min(shortestBuild, end - middle);
        state.SetIterationTime(std::chrono::duration<double>(end - middle).count());
    }
    // How many sorts the shortest build takes: 30 ms against 10 ms make 3.
    state.counters["sorts"] = std::chrono::duration<double>(shortestBuild) / shortestSort;
    state.counters["vertices"] = static_cast<double>(Fetch(patchwork.Garment(), kPositions).size());
}

// Each size is twice the one before, so that the growth of the time can be read off.
BENCHMARK(Tailoring)->Arg(100'000)->Arg(200'000)->Arg(400'000)->UseManualTime()->Unit(
    benchmark::kMillisecond);

} // namespace

} // namespace orvan::physics
