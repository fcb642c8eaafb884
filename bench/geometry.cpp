// Mesh operations on a body and a garment, each against one pass that only reads and writes the same arrays.
// "passes" is how many such passes the operation takes as long as.

#include "numeric/geometry/normals.hpp"
#include "numeric/geometry/resnapping.hpp"
#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/skinning.hpp"
#include "numeric/geometry/snapping.hpp"
#include "numeric/geometry/topology.hpp"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>

namespace orvan::numeric::geometry
{

namespace
{

/// A wavy square of the given number of triangles, or a few less, at a height over the plane z = 0.
TagTree MakeSheet(std::int64_t trianglesNum, float height)
{
    // A grid of side by side squares has 2 * side * side triangles, hence the root of half the
    // number. For 1'000'000 the root is 707.1 and the side 707, which gives 999'698 triangles on
    // 708 * 708 vertices. The number has to be 2 or more, since the side is a divisor of u and v
    // below.
    const int side = static_cast<int>(std::sqrt(trianglesNum / 2));
    TagTree mesh;
    auto& positions = FetchResized(mesh, kPositions, (side + 1) * (side + 1));
    auto& uvs = FetchResized(mesh, kUv0s, positions.size());
    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        const float u = static_cast<float>(vertex % (side + 1)) / side;
        const float v = static_cast<float>(vertex / (side + 1)) / side;
        uvs[vertex] = {u, v};
        positions[vertex] = {100 * u, 100 * v, height + std::sin(20 * u) * std::cos(20 * v)};
    }
    auto& triangles = FetchResized(mesh, kTriangles, 2 * side * side);
    for (int square = 0; square < side * side; ++square)
    {
        // A row has one vertex more than it has squares, so the row counts side + 1 vertices. With
        // a side of 707, square 706 starts at vertex 706 and square 707, the first of the next
        // row, at vertex 708; vertex 707 is the right edge and starts no square.
        const int corner = square / side * (side + 1) + square % side;
        // Both triangles run counterclockwise seen from above, so their normals agree on the side
        // of positive z. They share the diagonal from corner + 1 to corner + side + 1.
        triangles[2 * square] = {corner, corner + 1, corner + side + 1};
        triangles[2 * square + 1] = {corner + 1, corner + side + 2, corner + side + 1};
    }
    return mesh;
}

using Bytes = std::span<char>;

// The bytes are borrowed from the array, so an array has to get its final size before its view is
// taken. That is why the benchmarks below resize their outputs ahead of Measure.
template <typename Element, typename Meaning>
Bytes BytesOf(Array<Element, Meaning>& array)
{
    return {reinterpret_cast<char*>(array.data()), array.size() * sizeof(Element)};
}

/// Reads all of the first arrays, then writes all of the others.
void Pass(std::initializer_list<Bytes> read, std::initializer_list<Bytes> written)
{
    std::uint64_t sum = 0;
    for (const Bytes& bytes : read)
    {
        const auto* const words = reinterpret_cast<const std::uint64_t*>(bytes.data());
        // Counts whole words of eight bytes; a rest of up to seven bytes is not read. An array of
        // 20 bytes is read as two words, and its last four bytes are left out.
        for (std::size_t word = 0; word < bytes.size() / sizeof(sum); ++word)
            sum += words[word];
    }
    // The fill value is the lowest byte of the sum, which makes what is written depend on what was
    // read.
    for (const Bytes& bytes : written)
        std::ranges::fill(bytes, static_cast<char>(sum));
    // Makes the compiler assume that the memory is read here, so that it keeps the writes above.
    benchmark::ClobberMemory();
}

// Runs the pass and the operation in turns, so that both meet the same state of the machine, and
// compares their shortest times. If the shortest pass takes 2 ms and the shortest operation 6 ms,
// "passes" is 3, and for 1'000'000 triangles "ns/triangle" is 6.
template <typename Operation>
void Measure(benchmark::State& state, std::initializer_list<Bytes> read, std::initializer_list<Bytes> written,
             Operation operation)
{
    using Clock = std::chrono::steady_clock;
    auto shortestPass = Clock::duration::max();
    auto shortestOperation = Clock::duration::max();
    for (auto _ : state)
    {
        const auto start = Clock::now();
        // Overwrites the written arrays in each iteration, so an operation does not find its
        // previous result there.
        Pass(read, written);
        const auto middle = Clock::now();
        operation();
        benchmark::ClobberMemory();
        const auto end = Clock::now();
        shortestPass = std::min(shortestPass, middle - start);
        shortestOperation = std::min(shortestOperation, end - middle);
        // Reports the operation without the pass. It takes effect through UseManualTime, which
        // AddSizes sets.
        state.SetIterationTime(std::chrono::duration<double>(end - middle).count());
    }
    // The shortest times are the least disturbed ones.
    const std::chrono::duration<double, std::nano> operationTime = shortestOperation;
    state.counters["passes"] = operationTime / shortestPass;
    // Divides by the number asked for, of which MakeSheet may make a few less.
    state.counters["ns/triangle"] = operationTime.count() / static_cast<double>(state.range(0));
}

void Normals(benchmark::State& state)
{
    TagTree garment = MakeSheet(state.range(0), 1);
    auto& triangles = Fetch(garment, kTriangles);
    auto& positions = Fetch(garment, kPositions);
    auto& normals = FetchResized(garment, kNormals, positions.size());
    Measure(state, {BytesOf(triangles), BytesOf(positions)}, {BytesOf(normals)},
            [&] { AccumulateTriangleNormals(normals, triangles, positions); });
}

void TangentFrames(benchmark::State& state)
{
    TagTree garment = MakeSheet(state.range(0), 1);
    auto& triangles = Fetch(garment, kTriangles);
    auto& positions = Fetch(garment, kPositions);
    auto& uvs = Fetch(garment, kUv0s);
    auto& normals = FetchResized(garment, kNormals, positions.size());
    auto& tangents = FetchResized(garment, kTangents, positions.size());
    auto& bitangents = FetchResized(garment, kBitangents, positions.size());
    Measure(state, {BytesOf(triangles), BytesOf(positions), BytesOf(uvs)},
            {BytesOf(normals), BytesOf(tangents), BytesOf(bitangents)},
            [&] {
                AccumulateTriangleFrames({normals, tangents, bitangents}, triangles, positions, uvs);
            });
}

void Skinning(benchmark::State& state)
{
    TagTree body = MakeSheet(state.range(0), 0);
    auto& positions = Fetch(body, kPositions);
    auto& normals = FetchResized(body, kNormals, positions.size());
    AccumulateTriangleNormals(normals, Fetch(body, kTriangles), positions);
    auto& bones = FetchResized(body, kBoneIndices, positions.size());
    for (std::size_t vertex = 0; vertex < bones.size(); ++vertex)
    {
        // The quotient runs from 0 to 59, so the highest index, three further on, is 62 and stays
        // within the 64 matrices of the palette. Vertices that follow each other mostly share
        // their four bones. The product is taken in std::size_t, and the cast to a byte comes
        // after the division.
        const auto bone = static_cast<unsigned char>(60 * vertex / bones.size());
        bones[vertex] = {bone, static_cast<unsigned char>(bone + 1), static_cast<unsigned char>(bone + 2),
                         static_cast<unsigned char>(bone + 3)};
    }
    auto& weights = FetchResized(body, kBoneWeights, positions.size());
    // The four weights add up to 1, so blending equal matrices gives that same matrix again.
    std::ranges::fill(weights, Vector4{0.4f, 0.3f, 0.2f, 0.1f});

    const Array<Matrix34> palette(64, Affine(ToMatrix(Srt{.translation = {1, 2, 3}})));
    // The result goes to a tree of its own, so that the body stays the unmoved input of each
    // iteration. The copy is taken once normals, bones and weights are there.
    TagTree target = body;
    Measure(state, {BytesOf(positions), BytesOf(normals), BytesOf(bones), BytesOf(weights)},
            {BytesOf(Fetch(target, kPositions)), BytesOf(Fetch(target, kNormals))},
            [&] { Skin(target, body, palette); });
}

// The result is a value and not an array, so the list of written arrays is empty. DoNotOptimize
// keeps the compiler from dropping a digest that nobody uses.
void Digest(benchmark::State& state)
{
    TagTree garment = MakeSheet(state.range(0), 1);
    Measure(state, {BytesOf(Fetch(garment, kTriangles))}, {},
            [&] { benchmark::DoNotOptimize(ComputeTopologyDigest(garment)); });
}

/// The garment has five times as many triangles as its body.
void Resnapping(benchmark::State& state)
{
    TagTree garment = MakeSheet(state.range(0), 1);
    TagTree body = MakeSheet(state.range(0) / 5, 0);
    // Has to come before the views, as the snap arrays fetched below are there only after it. Both
    // sheets span the same square of texture coordinates from 0 to 1, so the garment's coordinates
    // fall within those of the body, whatever the two resolutions.
    SnapByUvs(garment, body, true);
    auto& normals = FetchResized(garment, kNormals, Fetch(garment, kPositions).size());
    Measure(state,
            {BytesOf(Fetch(body, kTriangles)), BytesOf(Fetch(body, kPositions)),
             BytesOf(Fetch(garment, kSnapIndices)), BytesOf(Fetch(garment, kSnapBarycentrics)),
             BytesOf(Fetch(garment, kSnapHeights)), BytesOf(Fetch(garment, kTriangles))},
            {BytesOf(Fetch(garment, kPositions)), BytesOf(normals)},
            [&] { Resnap(garment, body, PlainResnapping()); });
}

void UvSnapping(benchmark::State& state)
{
    TagTree garment = MakeSheet(state.range(0), 1);
    TagTree body = MakeSheet(state.range(0) / 5, 0);
    // This untimed call leaves the snap coordinates that the timed one reads, and gives the
    // indices and barycentrics their size before their views are taken. The timed call differs
    // from it in the last argument.
    SnapByUvs(garment, body, true);
    Measure(
        state,
        {BytesOf(Fetch(body, kTriangles)), BytesOf(Fetch(body, kUv0s)), BytesOf(Fetch(garment, kSnapUvs))},
        {BytesOf(Fetch(garment, kSnapIndices)), BytesOf(Fetch(garment, kSnapBarycentrics))},
        [&] { SnapByUvs(garment, body, false); });
}

void AddSizes(benchmark::internal::Benchmark* benchmark, int trianglesNum)
{
    // Two sizes, ten times apart, show whether the time per triangle stays the same as the arrays
    // outgrow the caches. Without UseManualTime the reported time would include the pass.
    benchmark->Arg(trianglesNum / 10)->Arg(trianglesNum)->UseManualTime()->Unit(benchmark::kMillisecond);
}

void OnGarment(benchmark::internal::Benchmark* benchmark)
{
    AddSizes(benchmark, 1'000'000);
}

void OnBody(benchmark::internal::Benchmark* benchmark)
{
    // A fifth of the garment's size, the same ratio as between the two sheets in Resnapping.
    AddSizes(benchmark, 200'000);
}

BENCHMARK(Normals)->Apply(OnGarment);
BENCHMARK(TangentFrames)->Apply(OnGarment);
BENCHMARK(Skinning)->Apply(OnBody);
BENCHMARK(Digest)->Apply(OnGarment);
BENCHMARK(Resnapping)->Apply(OnGarment);
BENCHMARK(UvSnapping)->Apply(OnGarment);

} // namespace

} // namespace orvan::numeric::geometry
