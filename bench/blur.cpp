// Blurs a value over a mesh on the processor and on the OpenCL device, against as many plain sums over the
// same neighbours.

#include "physics/common/blur.hpp"

#include "numeric/geometry/schema.hpp"
#include "runtime/model/execution/compute.hpp"

#include <benchmark/benchmark.h>
#include <boost/compute/command_queue.hpp>

#include <algorithm>

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using numeric::Triangle;

namespace
{

// Gives 99856 vertices in 315 by 315 squares, and so 198450 triangles.
constexpr int kSide = 316;
constexpr int kVertices = kSide * kSide;
constexpr int kIterations = 12; // which is the default

TagTree MakeSheet()
{
    TagTree mesh;
    FetchResized(mesh, geometry::kPositions, kVertices);
    auto& triangles = FetchResized(mesh, geometry::kTriangles, 2 * (kSide - 1) * (kSide - 1));
    for (int square = 0; square < (kSide - 1) * (kSide - 1); ++square)
    {
        // A row has 315 squares but 316 vertices, so the index of a square is not that of its
        // corner: square 315, the first of the second row, starts at vertex 316.
        const int corner = square / (kSide - 1) * kSide + square % (kSide - 1);
        triangles[2 * square] = {corner, corner + 1, corner + kSide};
        triangles[2 * square + 1] = {corner + 1, corner + kSide + 1, corner + kSide};
    }
    // One length for each side of each triangle, so an edge that two triangles share has two
    // entries.
    std::ranges::fill(FetchResized(mesh, geometry::kEdgesLengths, 3 * triangles.size()), 1.0f);
    return mesh;
}

/// The same neighbours in the same order as those of the blur.
void SumNeighbours(benchmark::State& state)
{
    const TagTree mesh = MakeSheet();
    std::vector<std::pair<int, int>> pairs;
    // Each vertex counts as its own neighbour, which also means that none is without a pair.
    for (int vertex = 0; vertex < kVertices; ++vertex)
        pairs.emplace_back(vertex, vertex);
    // Both directions of each side are added, so an edge inside the sheet comes up twice, once
    // from each of its triangles.
    for (const auto& [a, b, c] : Fetch(mesh, geometry::kTriangles))
        pairs.insert(pairs.end(), {{a, b}, {b, a}, {b, c}, {c, b}, {c, a}, {a, c}});
    // Sorting puts equal pairs side by side, as unique needs, and gathers the neighbours of a
    // vertex in one run.
    std::ranges::sort(pairs);
    pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
    std::vector<int> ends(kVertices);
    std::vector<int> neighbours;
    for (const auto& [vertex, neighbour] : pairs)
    {
        neighbours.push_back(neighbour);
        // The last pair of a vertex leaves the final value, one past its run. Vertex 0 has the
        // neighbours 0, 1 and 316, so its end is 3; vertex 1 has five, so its end is 8.
        ends[vertex] = static_cast<int>(neighbours.size());
    }

    std::vector<float> values(kVertices, 1);
    std::vector<float> sums(kVertices);
    for (auto _ : state)
    {
        for (int iteration = 0; iteration < kIterations; ++iteration)
        {
            // Runs on from vertex to vertex, as each run starts where the one before ends, and
            // starts over with each pass.
            int next = 0;
            for (int vertex = 0; vertex < kVertices; ++vertex)
            {
                float sum = 0;
                for (; next < ends[vertex]; ++next)
                    sum += values[neighbours[next]];
                sums[vertex] = sum;
            }
            // Every pass computes the same sums, so without these two calls the compiler could
            // drop the work.
            benchmark::DoNotOptimize(sums.data());
            benchmark::ClobberMemory();
        }
    }
}

void Blur(benchmark::State& state, const ObjectTree& objects)
{
    const TagTree mesh = MakeSheet();
    const auto algorithm = CreateBlurAlgorithm(objects);
    std::vector<float> values(kVertices, 1);
    algorithm->Run(values, mesh); // looks the neighbours up
    for (auto _ : state)
        algorithm->Run(values, mesh);
}

void BlurOnHost(benchmark::State& state)
{
    TagTree configuration;
    ObjectTree objects;
    Register(objects, &configuration);
    Blur(state, objects);
}

void BlurOnDevice(benchmark::State& state)
{
    TagTree configuration;
    ObjectTree objects;
    Register(objects, &configuration);
    // The registry is given plain addresses, so the controller has to stay alive until Blur
    // returns.
    const auto controller = rt::exec::CreateComputeController({});
    Register(objects, controller.get());
    Register(objects, &controller->GetQueue());
    Blur(state, objects);
}

BENCHMARK(SumNeighbours)->Unit(benchmark::kMillisecond);
BENCHMARK(BlurOnHost)->Unit(benchmark::kMillisecond);
// By default the time is that of the calling thread's processor use, which would miss the time
// spent waiting for the device.
BENCHMARK(BlurOnDevice)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace

} // namespace orvan::physics
