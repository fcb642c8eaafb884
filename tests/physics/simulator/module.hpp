#pragma once

#include "numeric/geometry/schema.hpp"
#include "physics/engine/engine.hpp"
#include "samples/physics/server.hpp"
#include "tests/physics/meshes.hpp"
#include "tests/support/gateway.hpp"

#include <gtest/gtest.h>

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using geometry::kPositions;

/// Makes elements the array at a path.
template <typename Elements>
void Store(TagTree& mesh, const rt::bits::ttree::Path& path, const Elements& elements)
{
    MergeAssign(mesh, path,
                Array<std::ranges::range_value_t<Elements>>(std::ranges::begin(elements),
                                                            std::ranges::end(elements)));
}

/// Adds a body to a shapes document, with edges that are as long as they should be.
inline TagTree& AddShape(TagTree& shapes, const char* path, const char* kind, const Mesh& mesh)
{
    TagTree& shape = MergeAssign(shapes, Dotted(path), kind);
    Store(shape, kPositions, mesh.positions);
    Store(shape, geometry::kTriangles, mesh.triangles);
    std::vector<float> lengths;
    for (const auto& [a, b, c] : mesh.triangles)
    {
        for (const auto& [start, end] : {std::pair(a, b), {b, c}, {c, a}})
            lengths.push_back(Length(mesh.positions[end] - mesh.positions[start]));
    }
    Store(shape, geometry::kEdgesLengths, lengths);
    return shape;
}

/// What a module has.
class Module
{
public:
    explicit Module(testing::LogCapture& log) : process(log), log_(log)
    {
        Register(process.objects, &configuration_);
        Register(process.objects, process.router.get());
    }

    /// Lets another process simulate, which listens on the port.
    void Connect(int port)
    {
        process.Start(
            Tree("Peers{{Resolver{Address=127.0.0.1, Port=" + std::to_string(port) +
                 "}, Reconnector{Delay{Milliseconds=20}}, Connection=Physics{Authority=localhost, "
                 "ResourceName='/', Socket{NoDelay=true}, Packetizer{MaximalBuffer=1000000000}}}}"));
        Register(process.objects, process.gateway.get());
        process.gateway->PeerConnected().connect([this](const const_string&) { isConnected_ = true; });
        WaitUntilConnected();
        CreateEngine("Backend=Remote, Connection=Physics");
    }

    /// Simulates in this process.
    void Host()
    {
        server = simulator::CreateServer(process.objects);
        CreateEngine("Backend=Remote");
    }

    /// Simulates in this process, without messages.
    void Simulate() { CreateEngine("Backend=RIR"); }

    template <typename Condition>
    bool RunUntil(const Condition& condition)
    {
        const auto isMet = [&]
        {
            if (server)
                server->Poll();
            return condition();
        };
        return testing::RunUntil(isMet, {&process});
    }

    void WaitUntilConnected()
    {
        ASSERT_TRUE(RunUntil([this] { return std::exchange(isConnected_, false); }));
    }

    void Start(const TagTree& shapes)
    {
        scene = engine->CreateScene(shapes);
        ASSERT_TRUE(RunUntil([this] { return scene->GetBodies(); }));
    }

    void Advance(unsigned steps, const TagTree* parameters = nullptr)
    {
        const unsigned target = scene->GetSteps() + steps;
        scene->Advance(steps, parameters);
        ASSERT_TRUE(RunUntil([&] { return scene->GetSteps() >= target; }))
            << ::testing::PrintToString(log_.Take());
    }

    template <typename Kind>
    Kind& Get(const char* path) const
    {
        return dynamic_cast<Kind&>(*GetBody(Resolve(*scene->GetBodies(), Dotted(path))));
    }

    testing::GatewayProcess process;
    std::unique_ptr<rt::Peer> server;
    std::unique_ptr<Engine> engine;
    std::unique_ptr<Scene> scene;
    /// What the simulation has refused.
    std::vector<std::string> errors;

private:
    void CreateEngine(const char* profile)
    {
        engine = physics::CreateEngine(process.objects, Tree(profile));
        engine->Error.Connect([this](const TagTree& exception)
                              { errors.emplace_back(Text(Resolve(exception, "Message"))); });
    }

    testing::LogCapture& log_;
    TagTree configuration_;
    bool isConnected_ = false;
};

inline std::vector<Vector3> PositionsOf(PolyhedralBody& body)
{
    TagTree mesh;
    body.YieldMesh(mesh, geometry::MakeMask({kPositions}));
    const auto& positions = Fetch(mesh, kPositions);
    return {positions.begin(), positions.end()};
}

/// A sheet over a box.
inline TagTree SheetOverBox()
{
    TagTree shapes;
    AddShape(shapes, "Garments.7", "Cloth", MakeSheet(16, 16, 8));
    AddShape(shapes, "Solids.8", "Rigid", MakeBox({10, 5, 10}));
    return shapes;
}

} // namespace orvan::physics
