// Takes over the properties of a whole garment, against plain passes over its connections.

#include "numeric/geometry/schema.hpp"
#include "physics/common/rir/kernel.hpp"
#include "physics/engine/engine.hpp"
#include "runtime/model/diagnostics/logging.hpp"

#include <benchmark/benchmark.h>

#include <numeric>

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using numeric::Triangle;

namespace
{

// Gives 100'489 vertices and 2 * 316 * 316 = 199'712 triangles. Seams take one row of vertices
// each, so there can be no more of them than kSide.
constexpr int kSide = 317;
constexpr int kVertices = kSide * kSide;
constexpr int kComponents = 50;
constexpr int kSeams = 200;

// Copies the elements to an array of the same element type at the path, so the caller's container
// can go away afterwards.
template <typename Elements>
void Store(TagTree& mesh, const rt::bits::ttree::Path& path, const Elements& elements)
{
    MergeAssign(mesh, path, Array<typename Elements::value_type>(elements.begin(), elements.end()));
}

/// A sheet whose components are strips of it.
TagTree MakeGarment()
{
    TagTree garment;
    Assign(garment, "Cloth");
    std::vector<Vector3> positions(kVertices);
    std::vector<Triangle> triangles;
    for (int vertex = 0; vertex < kVertices; ++vertex)
    {
        const int column = vertex % kSide;
        positions[vertex] = {static_cast<float>(column), 10, static_cast<float>(vertex / kSide)};
        // The last column and the last row start no square. Vertex 316 ends the first row, and a
        // square from it would reach over to the first vertex of the next one.
        if (column + 1 == kSide || vertex + kSide >= kVertices)
            continue;
        // Both triangles wind so that their normals point along positive y, away from the body
        // that Simulation puts ten below.
        triangles.push_back({vertex, vertex + kSide, vertex + 1});
        triangles.push_back({vertex + 1, vertex + kSide, vertex + kSide + 1});
    }
    Store(garment, geometry::kPositions, positions);
    Store(garment, geometry::kTriangles, triangles);

    TagTree& components = Merge(garment, geometry::kComponents);
    for (int component = 0; component < kComponents; ++component)
    {
        std::vector<int> vertices(kVertices / kComponents);
        // Multiplying before dividing spreads the strips over the whole sheet. Component 1 starts
        // at 2009, component 2 at 4019 and component 49 at 98'479, each with 2009 vertices. Starts
        // lie at least that far apart, so strips do not overlap, and the last one ends at 100'487,
        // within the sheet.
        std::iota(vertices.begin(), vertices.end(), component * kVertices / kComponents);
        TagTree& node = components.Append(std::to_string(component)).tree;
        Store(node, geometry::kOrderedIndices, vertices);
        TagTree& properties = Merge(node, geometry::kPhysicalProperties);
        // Runs from 0 for the first component to 0.98 for the last, so the properties differ from
        // strip to strip; component 25 gets 0.5.
        const float share = static_cast<float>(component) / kComponents;
        for (const char* const key :
             {"StretchConnection.Stiffness", "BendingConnection.Stiffness", "Thickness", "Damping",
              "FrictionDynamic", "FrictionStatic", "Snapping.Distance", "Snapping.Coefficient"})
            MergeAssign(properties, Dotted(key), share);
    }
    TagTree& seams = Merge(garment, geometry::kSeams);
    for (int seam = 0; seam < kSeams; ++seam)
    {
        std::vector<int> vertices(kSide);
        // Seam 0 is the first row of the sheet and seam 199 the row from 63'083 to 63'399.
        std::iota(vertices.begin(), vertices.end(), seam * kSide);
        TagTree& node = seams.Append(std::to_string(seam)).tree;
        Store(node, "Indices", vertices);
        // Joins neighbouring components by the names given above. The remainder closes the ring:
        // seam 49 names 49 and 0, and not a component 50.
        DocComposer{node}(Tag("Paths") / "0" / "Pattern", seam % kComponents)(Tag("Paths") / "1" / "Pattern",
                                                                              (seam + 1) % kComponents);
    }
    return garment;
}

// The order of the members matters. They are destroyed from last to first, so the scene goes
// before the engine, and both before the objects, the logging and the configuration they were
// built on. The garment and the logging have their values before the body of the constructor uses
// them.
struct Simulation
{
    Simulation()
    {
        Register(objects, &configuration);
        Register(objects, logging.get());
        TagTree shapes;
        // The garment itself is kept, because UpdateProperties passes it on later, while the
        // shapes are moved into the scene.
        Merge(shapes, "Garment", garment);
        TagTree& body = MergeAssign(shapes, "Body", "Rigid");
        Store(body, geometry::kPositions, std::vector<Vector3>{{0, 0, 0}, {0, 0, 1}, {1, 0, 0}});
        Store(body, geometry::kTriangles, std::vector<Triangle>{{0, 1, 2}});
        engine = CreateEngine(objects, {});
        scene = engine->CreateScene(std::move(shapes));
        cloth = dynamic_cast<ClothBody*>(GetBody(Resolve(*scene->GetBodies(), "Garment")));
    }

    TagTree configuration;
    ObjectTree objects;
    std::unique_ptr<rt::diag::log::LoggingController> logging = rt::diag::log::CreateLoggingController();
    TagTree garment = MakeGarment();
    std::unique_ptr<Engine> engine;
    std::unique_ptr<Scene> scene;
    // Borrowed from the scene and not to be deleted here.
    ClothBody* cloth;
};

void PassOverConnections(benchmark::State& state)
{
    const Simulation simulation;
    // Reaches through the scene to its simulator for the real number and kinds of connections. The
    // cast throws if the native object is of another type.
    auto& simulator = std::any_cast<RirKernel*>(simulation.scene->GetNative())->GetSimulator();
    std::vector<rir::Connection> connections(simulator.GetConnectionsNum());
    simulator.QV_GetConnectionsTotal(connections);
    for (auto _ : state)
    {
        // One look at the kind and one stiffness for each connection, as a measure for an update
        // that has to visit them all. The loop changes just this vector, not the simulator.
        for (rir::Connection& connection : connections)
            connection.stiffness = connection.kind == rir::Connection::kStretch ? 0.5f : connection.stiffness;
        benchmark::DoNotOptimize(connections.data());
        benchmark::ClobberMemory();
    }
}

// Building the scene stays out of the time. Each iteration hands over the same unchanged garment,
// so this is the cost of taking over properties that are already in place.
void UpdateProperties(benchmark::State& state)
{
    const Simulation simulation;
    for (auto _ : state)
        simulation.cloth->UpdateProperties(simulation.garment, {}, {}, {}, true);
}

BENCHMARK(PassOverConnections)->Unit(benchmark::kMicrosecond);
BENCHMARK(UpdateProperties)->Unit(benchmark::kMicrosecond);

} // namespace

} // namespace orvan::physics
