// A step of 0.01 s for an outfit of two layers on a walking figure, against computing the normals of the same
// clothes. "normals" is how many times that a step takes as long as.

#include "numeric/geometry/normals.hpp"
#include "samples/studio/fitting.hpp"

#include <benchmark/benchmark.h>

#include <chrono>

namespace orvan::physics::solver
{

namespace
{

/// The argument is the length of the edges in thousandths of a centimetre.
void Walk(benchmark::State& state)
{
    using Clock = std::chrono::steady_clock;
    studio::Fitting fitting(static_cast<float>(state.range(0)) / 1000);
    std::size_t verticesNum = 0;
    auto shortestStep = Clock::duration::max();
    auto shortestNormals = Clock::duration::max();
    constexpr float kStep = 0.01f;
    float time = 0;
    for (auto _ : state)
    {
        time += kStep;
        fitting.GetBody().Move(Pose(fitting.GetFigure(), time), kStep);
        const auto start = Clock::now();
        fitting.GetSolver().Step(kStep);
        const auto end = Clock::now();
        verticesNum = 0;
        auto normalsTime = Clock::duration::zero();
        for (const studio::Garment& garment : fitting.GetGarments())
        {
            std::vector<Vector3> normals(garment.positions.size());
            verticesNum += normals.size();
            const auto normalsStart = Clock::now();
            numeric::geometry::AccumulateTriangleNormals(normals, garment.triangles, garment.positions);
            normalsTime += Clock::now() - normalsStart;
        }
        state.SetIterationTime(std::chrono::duration<double>(end - start).count());
        shortestStep = std::min(shortestStep, end - start);
        shortestNormals = std::min(shortestNormals, normalsTime);
    }
    // The shortest times are the least disturbed ones.
    const std::chrono::duration<double, std::milli> step = shortestStep;
    state.counters["vertices"] = static_cast<double>(verticesNum);
    state.counters["ms/step"] = step.count();
    state.counters["normals"] = step / shortestNormals;
}

BENCHMARK(Walk)->Arg(2000)->Arg(1000)->Arg(445)->Iterations(200)->UseManualTime()->Unit(
    benchmark::kMillisecond);

} // namespace

} // namespace orvan::physics::solver
