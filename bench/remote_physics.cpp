// What a step of a garment that another process simulates takes apart from the simulation, against a copy of
// its positions and the exchange of a small message with that process.

#include "numeric/geometry/schema.hpp"
#include "physics/engine/engine.hpp"
#include "runtime/bits/os/program.hpp"
#include "runtime/model/communication/switch.hpp"
#include "runtime/model/communication/tcp/gateway.hpp"
#include "runtime/model/execution/proactor.hpp"
#include "runtime/system/peer.hpp"

#include <benchmark/benchmark.h>
#include <boost/filesystem/path.hpp>

namespace orvan::physics
{

namespace comm = rt::comm;
namespace geometry = numeric::geometry;

namespace
{

// Gives 19'881 vertices and 2 * 140 * 140 = 39'200 triangles.
constexpr int kSide = 141;
constexpr int kVertices = kSide * kSide;

/// A process that has started a simulator and is connected to it.
class Module
{
public:
    // Returns once the gateway has reported a connected peer, so whoever gets the module can post
    // to the simulator at once.
    Module() : framework_(rt::CreateRootFramework(MakeBootstrap()))
    {
        framework_->RegisterPeer(rt::CreatePeer);
        bool isConnected = false;
        Get<comm::tcp::TcpGateway>().PeerConnected().connect([&](const const_string&)
                                                             { isConnected = true; });
        RunUntil(isConnected);
    }

    // Runs while framework_ is still alive, since members are destroyed after the body of the
    // destructor.
    ~Module() { framework_->DeconstructPeers(); }

    ObjectTree& Objects() { return framework_->Objects(); }

    template <typename T>
    T& Get()
    {
        return Fetch<T>(Objects());
    }

    // Works off messages and events in the calling thread until a handler sets the flag. The first
    // dispatch comes before the first blocking poll, because a message that is already queued may
    // set the flag, and the poll would then wait for an event that need not come. The flag is
    // cleared on return, so the next call waits for its own answer.
    void RunUntil(bool& isDone)
    {
        auto& router = Get<comm::Router>();
        auto& proactor = Get<rt::exec::Proactor>();
        for (router.Dispatch(); !isDone; router.Dispatch())
            proactor.Poll(rt::exec::PollMode::Blocking, 1);
        isDone = false;
    }

private:
    static std::string MakeBootstrap()
    {
        // Goes two levels up from the program: /a/bin/bench leads to /a/samples/physics. The
        // folder is also the working directory of the simulator, from which it finds its relative
        // bootstrap.yaml.
        const auto folder =
            rt::bits::os::GetProgramPath().parent_path().parent_path() / "samples" / "physics";
        // YAML, where the indentation within the strings carries the structure. The connection is
        // called "Physics" here, and both benchmarks below refer to it by that name, so the three
        // places have to change together.
        return "Runtime:\n"
               "  Diagnostics: {Logging: {Severity: {Inert: Warning, Reactive: Warning, Impulse: Warning}}}\n"
               "  Execution:\n"
               "    Proactor:\n"
               "    Host: {Peers: [{Exe: '" +
               (folder / "simulator").string() + "', Args: [bootstrap.yaml], Cwd: '" + folder.string() +
               "'}]}\n"
               "  Communication:\n"
               "    Router:\n"
               "    Tcp:\n"
               "      Gateway:\n"
               "        Peers:\n"
               "          - Resolver: {Address: 127.0.0.1, Port: 12540}\n"
               "            Reconnector: {Delay: {Milliseconds: 50}, Exponent: 1}\n"
               "            Connection: {$payload: Physics, Authority: localhost, ResourceName: /,\n"
               "                         Socket: {NoDelay: true}, Packetizer: {MaximalBuffer: 100000000}}\n";
    }

    const std::unique_ptr<rt::Framework> framework_;
};

// Built on first use and shared by both remote benchmarks, so the simulator is started and
// connected once, ahead of their timed loops.
Module& GetModule()
{
    static Module module;
    return module;
}

TagTree MakeGarment()
{
    TagTree shapes;
    TagTree& garment = MergeAssign(shapes, "Garment", "Cloth");
    auto& positions = FetchResized(garment, geometry::kPositions, kVertices);
    for (int vertex = 0; vertex < kVertices; ++vertex)
        positions[vertex] = {static_cast<float>(vertex % kSide), static_cast<float>(vertex / kSide), 0};
    auto& triangles = FetchResized(garment, geometry::kTriangles, 2 * (kSide - 1) * (kSide - 1));
    for (int square = 0; square < (kSide - 1) * (kSide - 1); ++square)
    {
        // A row has 140 squares but 141 vertices. Square 139 starts at vertex 139 and square 140,
        // the first of the second row, at vertex 141.
        const int corner = square / (kSide - 1) * kSide + square % (kSide - 1);
        triangles[2 * square] = {corner, corner + 1, corner + kSide};
        triangles[2 * square + 1] = {corner + 1, corner + kSide + 1, corner + kSide};
    }
    return shapes;
}

void CopyPositions(benchmark::State& state)
{
    std::vector<Vector3> source(kVertices);
    std::vector<Vector3> target(kVertices);
    for (auto _ : state)
    {
        std::memcpy(target.data(), source.data(), kVertices * sizeof(Vector3));
        benchmark::DoNotOptimize(target.data());
        benchmark::ClobberMemory();
    }
}

void ExchangeMessage(benchmark::State& state)
{
    Module& module = GetModule();
    // Declared before the endpoint, so that it outlives the handler that refers to it.
    bool isAnswered = false;
    const auto endpoint = comm::CreateSwitch(module.Objects(), module.Get<comm::Router>(), "Asker");
    endpoint->Bind(comm::TrapTag(), [&](const TagTree&) { isAnswered = true; });
    TagTree message;
    // The local endpoint has to bear the name of the switch above, which is where the answer is
    // expected.
    DocComposer{message}("LocalEndpoint", "Asker")("RemoteEndpoint", "System.Router")(
        Tag("RemoteEndpoint") / "Slot", "Echo")("Content", "Hello");
    // Sends the next message after the answer to the last one, so the time is that of a full round
    // trip and not of a stream of messages.
    for (auto _ : state)
    {
        module.Get<comm::tcp::TcpGateway>().Post(message, "Physics");
        module.RunUntil(isAnswered);
    }
}

/// Asks for no steps, so that the simulation does nothing, but all else is done.
void AdvanceRemoteScene(benchmark::State& state)
{
    Module& module = GetModule();
    TagTree profile;
    DocComposer{profile}("Backend", "Remote")("Connection", "Physics");
    const auto engine = CreateEngine(module.Objects(), profile);
    bool isAnswered = false;
    // Connected before the scene is created, so that its answer cannot come too early to be seen.
    engine->SceneReady.Connect([&](Scene&) { isAnswered = true; });
    engine->Error.Connect([&](const TagTree&) { state.SkipWithError("refused"); });
    const auto scene = engine->CreateScene(MakeGarment());
    scene->Advanced.Connect([&] { isAnswered = true; });
    // Waits for the scene to be ready. The flag is false again afterwards and then serves the
    // Advanced signal in the loop.
    module.RunUntil(isAnswered);
    auto& garment = dynamic_cast<PolyhedralBody&>(*GetBody(Resolve(*scene->GetBodies(), "Garment")));
    // Names the positions alone, the same data that CopyPositions copies for comparison.
    garment.SetMesh(geometry::MakeMask({geometry::kPositions}));
    for (auto _ : state)
    {
        scene->Advance(0);
        module.RunUntil(isAnswered);
    }
}

// Most of a round trip is spent waiting for the other process, which the processor time of this
// one would leave out. The copy is measured the same way to stay comparable.
BENCHMARK(CopyPositions)->UseRealTime();
BENCHMARK(ExchangeMessage)->UseRealTime();
BENCHMARK(AdvanceRemoteScene)->UseRealTime();

} // namespace

} // namespace orvan::physics
