// Making render geometry of a garment beside copying its arrays, and tracing a line beside reading all
// corners. "ratio" is how many times as long as that it takes.

#include "Source/Kelvor/services/numeric.hpp"
#include "numeric/geometry/schema.hpp"
#include "tests/kelvor/system/project.hpp"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>
#include <tuple>

namespace orvan
{

namespace
{

namespace geo = numeric::geometry;

/// A wavy square with about as many vertices.
TagTree MakeSheet(int verticesNum)
{
    // The root is cut to a whole number, so the sheet has at most as many vertices as asked for:
    // 100,000 gives a side of 316 and 99,856 vertices.
    const int side = static_cast<int>(std::sqrt(verticesNum));
    TagTree mesh;
    const auto count = static_cast<std::size_t>(side * side);
    auto& positions = FetchResized(mesh, geo::kPositions, count);
    auto& uvs = FetchResized(mesh, geo::kUv0s, count);
    for (std::size_t vertex = 0; vertex < count; ++vertex)
    {
        // Vertices lie row by row, one unit apart, so vertex 317 of a sheet with side 316 is at u
        // = 1, v = 1.
        const auto u = static_cast<float>(vertex % side), v = static_cast<float>(vertex / side);
        uvs[vertex] = {u / side, v / side};
        positions[vertex] = {u, v, std::sin(u) * std::cos(v)};
    }
    std::ranges::fill(FetchResized(mesh, geo::kNormals, count), numeric::Vector3{0, 0, 1});
    std::ranges::fill(FetchResized(mesh, geo::kTangents, count), numeric::Vector3{1, 0, 0});
    std::ranges::fill(FetchResized(mesh, geo::kBitangents, count), numeric::Vector3{0, 1, 0});
    auto& triangles = FetchResized(mesh, geo::kTriangles, 2 * (side - 1) * (side - 1));
    for (std::size_t square = 0; square < triangles.size() / 2; ++square)
    {
        // A row has one square fewer than it has vertices, so the last vertex of a row starts no
        // square. With side 316, square 314 starts at corner 314 and square 315 at corner 316,
        // which begins the next row.
        const int corner =
            static_cast<int>(square) / (side - 1) * side + static_cast<int>(square) % (side - 1);
        // Both triangles share the diagonal from corner + 1 to corner + side and turn the same way
        // round, so the whole sheet faces one side.
        triangles[2 * square] = {corner, corner + 1, corner + side};
        triangles[2 * square + 1] = {corner + 1, corner + side + 1, corner + side};
    }
    return mesh;
}

/// Runs both in turn, and compares their shortest times, which are the least disturbed ones.
template <typename Reference, typename Operation>
void Compare(benchmark::State& state, Reference reference, Operation operation)
{
    using Clock = std::chrono::steady_clock;
    // Starting at the maximum lets the first iteration replace both.
    auto shortestReference = Clock::duration::max(), shortestOperation = Clock::duration::max();
    for (auto _ : state)
    {
        const auto start = Clock::now();
        [[maybe_unused]] const auto kept = reference(); // freeing it takes time, too
        const auto middle = Clock::now();
        operation();
        const auto end = Clock::now();
        shortestReference = std::min(shortestReference, middle - start);
        shortestOperation = std::min(shortestOperation, end - middle);
        // Only the operation is reported as the iteration's time. The reference shows up in the
        // ratio alone.
        state.SetIterationTime(std::chrono::duration<double>(end - middle).count());
        // Runs after the last clock reading, so it counts for neither side. It destroys objects
        // that nothing refers to, which is why callers must root what they need in the next
        // iteration.
        CollectGarbage();
    }
    // Dividing one duration by another gives a plain number: 3 ms for the operation and 2 ms for
    // the reference make 1.5.
    state.counters["ratio"] = std::chrono::duration<double>(shortestOperation) / shortestReference;
}

void Yield(benchmark::State& state)
{
    testing::Project project;
    project.Boot();
    auto* const service = NewObject<UKelvorNumericService>();
    service->AddToRoot();
    auto* const mesh = kelvor::MakeDocument(*project.tarsk, MakeSheet(100'000));
    mesh->AddToRoot();
    EKelvorResult result{};
    service->Setup(result, project.tarsk.Get());
    TArray<UKelvorNumericGeometry*> geometries;
    service->Yield(result, geometries, mesh);
    // This refers to the object, not to the array's slot, so it doesn't depend on what later calls
    // put into the array. Rooting the object keeps it alive through the garbage collections in
    // Compare.
    const UKelvorNumericGeometry& geometry = *geometries.at(0);
    geometries[0]->AddToRoot();

    Compare(
        state,
        [&]
        {
            // The tuple holds values, not references, so making it copies all five arrays.
            return std::tuple(geometry.vertices, geometry.normals, geometry.tangents, geometry.uv0s,
                              geometry.triangles);
        },
        [&] { service->Yield(result, geometries, mesh); });
    if (result != EKelvorResult::then)
        state.SkipWithError("nothing was made");
    for (UObject* const object :
         std::initializer_list<UObject*>{service, mesh, const_cast<UKelvorNumericGeometry*>(&geometry)})
        object->RemoveFromRoot();
}

void LineTrace(benchmark::State& state)
{
    TArray<UKelvorNumericGeometry*> geometries;
    kelvor::YieldGeometries(MakeSheet(500'000), geometries, nullptr);
    // Compare collects garbage in each iteration, while the view and the trace still need this
    // object.
    geometries[0]->AddToRoot();
    const kelvor::GeometryView view(*geometries[0]);
    std::int32_t geometry = 0, primitive = 0;
    FVector point{}, normal{};
    float distance = 0;
    Compare(
        state,
        [&]
        {
            FVector3f sum = {0, 0, 0};
            for (const auto& [a, b, c] : view.triangles)
                sum += view.vertices[a] + view.vertices[b] + view.vertices[c];
            // Without a visible use of the sum, the compiler could drop the whole loop.
            benchmark::DoNotOptimize(sum);
            return sum;
        },
        [&]
        {
            UKelvorNumericService::LineTrace(geometry, primitive, point, normal, distance, geometries,
                                             {300.2, 100, 300.4}, {310, -100, 320});
        });
    if (geometry != 0)
        state.SkipWithError("nothing was hit");
    geometries[0]->RemoveFromRoot();
}

// With manual time the library takes what SetIterationTime was given, so that neither the
// reference nor the garbage collection counts.
BENCHMARK(Yield)->UseManualTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(LineTrace)->UseManualTime()->Unit(benchmark::kMicrosecond);

} // namespace

} // namespace orvan
