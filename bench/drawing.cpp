// What it costs to show a mesh that changes in each frame, beside copying its arrays once.

#include "Source/Kelvor/system/mesh.hpp"
#include "engine/render/command.hpp"
#include "engine/world/frame.hpp"
#include "engine/world/world.hpp"

#include <benchmark/benchmark.h>

#include <chrono>

namespace
{

constexpr std::size_t kVertices = 100'000;

UKelvorNumericGeometry& MakeGeometry()
{
    auto& geometry = *NewObject<UKelvorNumericGeometry>();
    // A root object survives garbage collection, so whoever calls this must call RemoveFromRoot
    // when done, as CopyArrays and the destructor of StreamedMesh do.
    geometry.AddToRoot();
    geometry.vertices.resize(kVertices * 3, 0.25f);
    geometry.normals.resize(kVertices * 3, 0.5f);
    geometry.tangents.resize(kVertices * 4, -0.75f);
    geometry.triangles = {0, 1, 2};
    return geometry;
}

void CopyArrays(benchmark::State& state)
{
    UKelvorNumericGeometry& geometry = MakeGeometry();
    const TArray<float>* const sources[] = {&geometry.vertices, &geometry.normals, &geometry.tangents};
    // The targets start as copies, so they already have the right sizes. The loop then copies
    // 1,000,000 floats, or 4 MB, without allocating.
    TArray<float> targets[] = {geometry.vertices, geometry.normals, geometry.tangents};
    for (auto _ : state)
    {
        for (std::size_t i = 0; i < 3; ++i)
            std::ranges::copy(*sources[i], targets[i].begin());
        // Makes the compiler assume that the memory is read, or it could drop copies that nobody
        // looks at.
        benchmark::ClobberMemory();
    }
    geometry.RemoveFromRoot();
}

/// A geometry that is drawn, with all spare arrays in use.
class StreamedMesh
{
public:
    StreamedMesh()
    {
        component_.RegisterComponent();
        component_.CreateMeshSection(0, &geometry_, 0, -1);
        RunFrame(0.01);
        // Each update is flushed before the next is streamed, so the work of the first ones is
        // over before a benchmark starts to measure.
        for (int i = 0; i < 3; ++i)
        {
            Stream();
            FRenderThread::Flush();
        }
    }

    ~StreamedMesh()
    {
        // The geometry must stop being a root and the world must be destroyed before the
        // collection, which could not free them otherwise.
        geometry_.RemoveFromRoot();
        world_.DestroyWorld();
        CollectGarbage();
    }

    bool Stream() { return component_.StreamMeshGeometry(&geometry_, true, true, false, false, false); }

private:
    // Members are initialised in the order of their declaration, and the component needs the world
    // to spawn its actor in.
    UWorld& world_ = UWorld::CreateWorld(EWorldType::Game);
    UKelvorMeshComponent& component_ = *NewObject<UKelvorMeshComponent>(world_.SpawnActor<AActor>());
    UKelvorNumericGeometry& geometry_ = MakeGeometry();
};

/// The game thread's part.
void StreamOnGameThread(benchmark::State& state)
{
    using Clock = std::chrono::steady_clock;
    StreamedMesh mesh;
    for (auto _ : state)
    {
        // With the render thread paused, its work can't overlap the measured time. The flush comes
        // after the time is taken, so it isn't counted.
        FRenderThread::Pause();
        const Clock::time_point start = Clock::now();
        if (!mesh.Stream())
            state.SkipWithError("nothing was streamed");
        state.SetIterationTime(std::chrono::duration<double>(Clock::now() - start).count());
        FRenderThread::Flush();
    }
    FRenderThread::Resume();
}

/// The render thread's part, with the game thread's.
void StreamOnBothThreads(benchmark::State& state)
{
    StreamedMesh mesh;
    // Without a thread of its own, the rendering work falls into the measured loop. The setting is
    // global, so it is put back afterwards for the benchmarks that follow.
    FRenderThread::SetThreaded(false);
    for (auto _ : state)
    {
        if (!mesh.Stream())
            state.SkipWithError("nothing was streamed");
    }
    FRenderThread::SetThreaded(true);
}

BENCHMARK(CopyArrays)->Unit(benchmark::kMicrosecond);
BENCHMARK(StreamOnGameThread)
    ->UseManualTime()
    ->Iterations(500) // what isn't measured takes longer
    ->Unit(benchmark::kMicrosecond);
BENCHMARK(StreamOnBothThreads)->Unit(benchmark::kMicrosecond);

} // namespace
