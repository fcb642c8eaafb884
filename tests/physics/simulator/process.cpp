// Modules and the processes that simulate for them.

#include "physics/engine/grip.hpp"
#include "samples/studio/fitting.hpp"
#include "tests/physics/simulator/module.hpp"
#include "tests/support/runner.hpp"

#include <gmock/gmock.h>

#include <numbers>

namespace orvan::physics
{

using numeric::Triangle;
using ::testing::Each;
using ::testing::Field;
using ::testing::HasSubstr;

namespace
{

/// A simulator in a process of its own. It listens on the same port whenever it is started again.
class Simulator
{
public:
    explicit Simulator(int threads = -1) : threads_(threads) { Start(); }

    ~Simulator() { Kill(); }

    void Start()
    {
        rt::SaveDocument(
            folder_ / "bootstrap.yaml",
            Tree("Runtime{Execution{Proactor, Tbb{Threads=" + std::to_string(threads_) +
                 "}}, Diagnostics{Logging{Severity{Inert=Info, Reactive=Info, Impulse=Info}, "
                 "Sinks{Console}}}, "
                 "Communication{Router, Tcp{Gateway{Acceptor{Address=127.0.0.1, Port=" +
                 std::to_string(port_) +
                 "}, Connection{Socket{NoDelay=true}, Packetizer{MaximalBuffer=1000000000}}}}}}"));
        process_.emplace(folder_, testing::SampleFolder("physics") / "simulator");
        const std::string record = process_->ReadUntil("Listening for connections").back();
        port_ = std::stoi(record.substr(record.rfind(':') + 1));
    }

    void Kill()
    {
        process_->Signal(SIGKILL);
        process_->ReadAll();
        EXPECT_EQ(process_->Wait(), -SIGKILL);
    }

    int Port() const { return port_; }

    std::vector<std::string> ReadUntil(std::string_view text) { return process_->ReadUntil(text); }

private:
    const int threads_;
    const testing::TemporaryFolder folder_;
    std::optional<testing::Runner> process_;
    int port_ = 0;
};

auto HeightIsNear(float height, float tolerance)
{
    return Field("y", &Vector3::y, ::testing::FloatNear(height, tolerance));
}

class SimulatorTest : public ::testing::Test
{
protected:
    testing::LogCapture log_{rt::diag::log::Severity::Info};
    Module module_{log_};
};

} // namespace

TEST_F(SimulatorTest, DropsClothOnABoxAndLetsItBeDragged)
{
    const Simulator simulator;
    module_.Connect(simulator.Port());
    module_.Start(SheetOverBox());
    auto& cloth = module_.Get<ClothBody>("Garments.7");
    cloth.SetMesh(geometry::MakeMask({kPositions}));
    module_.Advance(60);
    EXPECT_THAT(PositionsOf(cloth), Each(HeightIsNear(5.4f, 0.3f)));

    const Ray pointer = {{3.1f, 100, 2.2f}, {0, -3, 0}};
    std::unique_ptr<Grip> grip;
    module_.scene->RayHit.Connect(
        [&](Body& body, unsigned particle, unsigned)
        {
            EXPECT_EQ(&body, &cloth);
            grip = cloth.CreateGrip(particle, "Soft");
            EXPECT_TRUE(grip->SetupPointer(pointer));
        });
    unsigned unused;
    module_.scene->CastRay(pointer, unused, {}, 1);
    ASSERT_TRUE(module_.RunUntil([&] { return grip != nullptr; }));

    // ... away from the box, which it then falls past.
    for (int step = 1; step <= 100; ++step)
    {
        grip->DragByPointer({{3.1f + 0.4f * float(step), 100, 2.2f}, {0, -1, 0}});
        module_.Advance(1);
    }
    const std::vector<Vector3> dragged = PositionsOf(cloth);
    EXPECT_GT(std::ranges::max_element(dragged, {}, &Vector3::x)->x, 30);
    grip.reset();
    module_.Advance(50);
    EXPECT_THAT(PositionsOf(cloth), Each(Field("y", &Vector3::y, ::testing::Lt(0))));
    EXPECT_THAT(module_.errors, ::testing::IsEmpty());
}

TEST_F(SimulatorTest, IsKilledAndStartsAgain)
{
    Simulator simulator;
    module_.Connect(simulator.Port());
    module_.Start(SheetOverBox());
    module_.scene->Advance(2);
    module_.scene->Advance(100000);
    ASSERT_TRUE(module_.RunUntil([this] { return module_.scene->GetSteps() == 2; }));
    simulator.Kill(); // in the middle of the others
    simulator.Start();
    module_.WaitUntilConnected();

    EXPECT_THAT(module_.errors, ::testing::ElementsAre(HasSubstr("connection to the simulator has ended")));
    EXPECT_EQ(module_.scene->GetBodies(), nullptr);
    EXPECT_THROW(module_.scene->Advance(1), EngineError);
    module_.Start(SheetOverBox());
    module_.Advance(60);
    EXPECT_THAT(PositionsOf(module_.Get<ClothBody>("Garments.7")), Each(HeightIsNear(5.4f, 0.3f)));
}

TEST_F(SimulatorTest, ForgetsTheScenesOfModulesThatAreGone)
{
    Simulator simulator;
    module_.Connect(simulator.Port());
    module_.Start(SheetOverBox());
    {
        Module other(log_);
        other.Connect(simulator.Port());
        other.Start(SheetOverBox());
        // Without its gateway it can't say goodbye.
        Unregister<rt::comm::tcp::TcpGateway>(other.process.objects);
    }
    EXPECT_THAT(simulator.ReadUntil("Scene abandoned").back(), HasSubstr("Scene abandoned"));
    module_.Advance(1);
    EXPECT_THAT(module_.errors, ::testing::IsEmpty());
}

TEST_F(SimulatorTest, LetsModulesTakeTurns)
{
    const Simulator simulator;
    module_.Connect(simulator.Port());
    module_.Start(SheetOverBox());
    constexpr unsigned kHours = 100'000'000;
    module_.scene->Advance(kHours);
    Module other(log_);
    other.Connect(simulator.Port());
    other.Start(SheetOverBox());
    other.Advance(5);
    EXPECT_EQ(module_.scene->GetSteps(), 0u);

    // The steps of a scene end with it.
    module_.scene.reset();
    module_.Start(SheetOverBox());
    module_.Advance(5);
    EXPECT_THAT(module_.errors, ::testing::IsEmpty());
}

namespace
{

/// The studio's outfit as it is worn when the walk begins.
TagTree DressedFigure(studio::Fitting& fitting)
{
    TagTree shapes;
    const studio::Figure& figure = fitting.GetFigure();
    for (std::size_t index = 0; index < fitting.GetGarments().size(); ++index)
    {
        const studio::Garment& garment = fitting.GetGarments()[index];
        std::vector<Vector3> positions(garment.positions.size());
        fitting.GetCloths()[index]->GetPositions(positions);
        TagTree& shape = AddShape(shapes, index == 0 ? "Garments.Blouse" : "Garments.Skirt", "Cloth",
                                  {positions, garment.triangles});
        Store(shape, geometry::kEdgesLengths, garment.edgeLengths);

        std::vector<int> triangles(positions.size(), -1);
        std::vector<Vector3> weights(positions.size());
        for (const solver::Snap& snap :
             studio::FindSnaps(garment, positions, figure.positions, figure.triangles))
        {
            triangles[snap.vertex] = snap.triangle;
            weights[snap.vertex] = snap.weights;
        }
        Store(shape, geometry::kSnapIndices, triangles);
        Store(shape, geometry::kSnapBarycentrics, weights);
        Store(shape, geometry::kSnapHeights, std::vector<float>(positions.size()));
        TagTree& waistband = Merge(shape, geometry::kPhysicsRegions / "Waistband");
        Merge(waistband, "PhysicalProperties", Tree("Snapping{Coefficient=0.3}"));
        Store(waistband, geometry::kSetVertices, garment.held);
    }
    AddShape(shapes, "Mannequin", "Guided", {figure.positions, figure.triangles});
    return shapes;
}

/// How often a closed surface goes round a point: 1 inside, 0 outside.
float CountTurns(const Vector3& point, std::span<const Vector3> positions,
                 std::span<const Triangle> triangles)
{
    double angle = 0;
    for (const auto& [first, second, third] : triangles)
    {
        const Vector3 a = positions[first] - point;
        const Vector3 b = positions[second] - point;
        const Vector3 c = positions[third] - point;
        angle += std::atan2(Dot(a, Cross(b, c)), Length(a) * Length(b) * Length(c) + Dot(a, b) * Length(c) +
                                                     Dot(b, c) * Length(a) + Dot(c, a) * Length(b));
    }
    return static_cast<float>(angle / (2 * std::numbers::pi));
}

} // namespace

TEST_F(SimulatorTest, LetsADressedFigureWalk)
{
    // One process has one thread, and the simulation in this one has all.
    constexpr float kSpacing = 2;
    studio::Fitting fitting(kSpacing);
    const TagTree shapes = DressedFigure(fitting);
    const Simulator simulator(1);
    module_.Connect(simulator.Port());
    module_.Start(shapes);
    Module host(log_);
    host.Host();
    host.Start(shapes);

    constexpr int kSteps = 240;
    for (int step = 1; step <= kSteps; ++step)
    {
        const std::vector<Vector3> body = Pose(fitting.GetFigure(), 0.01f * float(step));
        for (Module* const module : {&module_, &host})
        {
            module->Get<GuidedBody>("Mannequin").Morph(body, 0.01f);
            module->Advance(1);
        }
        if (step % 80 != 0)
            continue;
        for (const char* const garment : {"Garments.Blouse", "Garments.Skirt"})
        {
            const std::vector<Vector3> positions = PositionsOf(module_.Get<ClothBody>(garment));
            EXPECT_EQ(positions, PositionsOf(host.Get<ClothBody>(garment)));
            for (std::size_t vertex = step / 80; vertex < positions.size(); vertex += 20)
                EXPECT_NEAR(CountTurns(positions[vertex], body, fitting.GetFigure().triangles), 0, 0.1f);
        }
    }
    EXPECT_THAT(module_.errors, ::testing::IsEmpty());
}

} // namespace orvan::physics
