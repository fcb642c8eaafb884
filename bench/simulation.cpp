// What a frame costs the editor while a garment of 20,000 vertices is simulated, besides the simulation
// itself, which gets its time while the frame waits. One step of the solver is there to compare with.

#include "Source/Kelvor/entities/character.hpp"
#include "Source/Kelvor/system/statistics.hpp"
#include "engine/world/frame.hpp"
#include "engine/world/world.hpp"
#include "numeric/geometry/schema.hpp"
#include "runtime/model/data/serializer.hpp"
#include "runtime/model/execution/proactor.hpp"
#include "samples/physics/server.hpp"
#include "samples/studio/mannequin.hpp"
#include "samples/studio/outfit.hpp"
#include "samples/studio/wardrobe.hpp"
#include "tests/kelvor/system/project.hpp"

#include <benchmark/benchmark.h>

#include <stdexcept>

namespace
{

using namespace orvan;

constexpr std::string_view kConfiguration = R"(Runtime: {Execution: {Proactor: }, Communication: {Router: }}
Physics: {Engine: {Profile: {Backend: Remote}}}
Kelvor: {Simulation: {TimeStep: Simulator, Rendezvous: {Start: , Advance: }}}
)";

// Calls a function by its name with a result put before the arguments, and turns every result but
// "then" into an exception that carries the function's name. So a failed step ends the benchmark
// instead of giving times for work that wasn't done.
template <typename... Arguments>
void Call(UObject* object, const char* function, Arguments&&... arguments)
{
    EKelvorResult result{};
    CallFunction(object, function, result, std::forward<Arguments>(arguments)...);
    if (result != EKelvorResult::then)
        throw std::runtime_error(function);
}

// The object is rooted before its setup runs, so that no garbage collection can take it. It stays
// rooted until somebody calls RemoveFromRoot.
template <typename T, typename... Arguments>
T* Make(Arguments&&... arguments)
{
    T* const object = NewObject<T>();
    object->AddToRoot();
    Call(object, "Setup", std::forward<Arguments>(arguments)...);
    return object;
}

/// Lets the server work while the frame waits. The loop must be idle in between to see that it may go on.
void Serve(rt::exec::Proactor& proactor, rt::Peer& server)
{
    // The inner call isn't a recursion that deepens the stack: it only schedules the next round
    // and returns. Both objects are captured by reference, so they must live as long as the loop
    // may still run this.
    proactor.Schedule(std::chrono::microseconds(50),
                      [&]
                      {
                          Serve(proactor, server);
                          server.Poll();
                      });
}

void Frame(benchmark::State& state)
{
    testing::Project project(kConfiguration);
    const TagTree document = studio::MakeGarmentDocument(studio::MakeBlouse(0.67f));
    rt::SaveDocument(project.folder / "mesh0.tbn", document);
    if (project.Boot() != EKelvorResult::then)
        throw std::runtime_error("Boot");
    UKelvorTarsk* const tarsk = project.tarsk.Get();
    tarsk->GetFramework()->RegisterPeer(
        [](ObjectTree& objects)
        {
            auto server = simulator::CreateServer(objects);
            // Polls the server in the loop of the proactor that belongs to these objects. Serve
            // gets the server itself rather than the local pointer, which is gone after the
            // return.
            Serve(Fetch<rt::exec::Proactor>(objects), *server);
            return server;
        });

    UWorld& world = UWorld::CreateWorld(EWorldType::Editor);
    auto* const mesh = NewObject<USkeletalMeshComponent>(world.SpawnActor<AActor>());
    mesh->skeletalMesh = studio::MakeSkeletalMesh(studio::MakeFigure());
    mesh->SetBoneTransforms(studio::MakePose(0));
    mesh->RegisterComponent();
    // Arguments are forwarded with the exact type they have here, so the cast is what makes the
    // world arrive as a UObject pointer.
    auto* const simulation = Make<UKelvorSimulationService>(tarsk, static_cast<UObject*>(&world));
    auto* const character = Make<UKelvorSkeletalCharacterEntity>(tarsk, mesh);
    auto* const garment = Make<UKelvorGarmentEntity>(tarsk, FPaths::projectUserDir);
    // Comes after the setup of the character and the garment, so that both are there from the
    // first frame.
    Call(simulation, "Start");

    double sending = 0, yielding = 0, solving = 0;
    float time = 0;
    for (auto _ : state)
    {
        // Moves the pose on by the same 0.01 that the frame is given, so that the body and the
        // simulated time keep pace.
        mesh->SetBoneTransforms(studio::MakePose(time += 0.01f));
        const std::uint32_t start = FPlatformTime::Cycles();
        RunFrame(0.01);
        // The counter has 32 bits and may wrap around, but the unsigned difference stays right:
        // from 4,294,967,290 to 10 it is 16.
        const std::uint32_t frame = FPlatformTime::Cycles() - start;
        const std::uint32_t yieldStart = FPlatformTime::Cycles();
        UKelvorDocumentReference* reference = nullptr;
        TArray<UKelvorNumericGeometry*> geometries;
        Call(garment, "Yield", reference, geometries);
        yielding += FPlatformTime::Cycles() - yieldStart;
        // Takes the wait for the simulation out of the frame. If 3 million of 5 million cycles
        // were spent in the rendezvous, 2 million count as sending. The statistics are those of
        // the last frame, so they have to be read after RunFrame and before the next one.
        sending += static_cast<double>(frame - STAT_Kelvor_Rendezvous.GetLastFrame());
        solving += static_cast<double>(STAT_Kelvor_Solver.GetLastFrame());
    }
    const auto report = [&](const char* name, double cycles)
    {
        // The sums cover all iterations. The flag makes the library divide by their number, so
        // milliseconds per frame are reported.
        state.counters[name] = benchmark::Counter(cycles * FPlatformTime::kSecondsPerCycle * 1000,
                                                  benchmark::Counter::kAvgIterations);
    };
    report("Sending_ms", sending);
    report("Yield_ms", yielding);
    report("Solver_ms", solving);
    state.counters["Vertices"] = static_cast<double>(Fetch(document, numeric::geometry::kPositions).size());

    // The simulation was set up with this world, so it is stopped before the world is destroyed.
    Call(simulation, "Stop");
    character->RemoveFromRoot();
    world.DestroyWorld();
}

// The iterations are steps of one continuing simulation, so a fixed number makes each run cover
// the same motion: 100 frames of 0.01 are one second.
BENCHMARK(Frame)->Iterations(100)->Unit(benchmark::kMillisecond);

} // namespace
