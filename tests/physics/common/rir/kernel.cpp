/*
 * Checks RirKernel against a Recorder that stands in for the simulation library and writes down
 * the calls it gets. The fixture puts its own factory into rir::createClothSimLib, creates a
 * kernel and keeps a pointer to the recorder made for it. Tests then set fields of the recorder,
 * call the kernel and compare the recorded calls, sent data or log lines. Many changes are looked
 * at only after Simulate, and calls pile up until they are taken, so the order of steps within a
 * test matters.
 */
#include "physics/common/rir/kernel.hpp"

#include "numeric/geometry/schema.hpp"
#include "tests/physics/common/rir/recorder.hpp"
#include "tests/support/failure.hpp"
#include "tests/support/log_capture.hpp"
#include "tests/support/temporary_folder.hpp"
#include "tests/support/tree.hpp"

#include <gmock/gmock.h>

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using numeric::Matrix34;
using numeric::Vector3;
using rir::Connection;
using rir::Recorder;
using ::testing::Contains;
using ::testing::ElementsAre;
using testing::FailureOf;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

namespace
{

/// The one that the last kernel has got.
Recorder* lastRecorder = nullptr;

// Gives each test a kernel of its own, with a configuration, a captured log and a recorder. The
// configuration is registered by address, so a test can assign to it after the kernel has been
// created.
class RirKernelTest : public ::testing::Test
{
protected:
    RirKernelTest()
    {
        Register(objects_, &configuration_);
        Register(objects_, &log_.Controller());
        // The factory is a plain function pointer, so the lambda can't capture the fixture and has
        // to hand the recorder over through lastRecorder.
        rir::createClothSimLib = []() -> std::unique_ptr<rir::ClothSimLibInterface>
        {
            auto recorder = std::make_unique<Recorder>();
            lastRecorder = recorder.get();
            return recorder;
        };
        Create();
    }

    // The factory is global; without this, later tests would go on using the one of this fixture.
    ~RirKernelTest() override { rir::createClothSimLib = createClothSimLib_; }

    void Create()
    {
        kernel_ = CreateRirKernel(objects_, "scene");
        // A new kernel comes with a new recorder, so the pointer has to be renewed each time.
        // Taking the log afterwards removes what creation wrote, and tests can compare whole logs.
        simulator_ = lastRecorder;
        log_.Take();
    }

    /// Lets the kernel believe in a graphics device.
    void UseDevice()
    {
        TagTree profile;
        Assign(profile, "GPU");
        kernel_->SetupHardware(profile);
        // Clears the calls and messages of the switch itself, so that the test sees only what
        // follows.
        simulator_->TakeCalls();
        log_.Take();
    }

    void SetParameters(const char* parameters)
    {
        // Earlier calls are dropped first, which lets tests compare the calls list with these
        // parameters alone. It also sets the counts of earlier calls back to zero.
        simulator_->TakeCalls();
        const TagTree tree = Tree(parameters);
        kernel_->SetParameters(&tree);
    }

    testing::LogCapture log_;
    TagTree configuration_;
    ObjectTree objects_;
    // Initialised before the constructor body replaces the factory, so it holds the one to
    // restore.
    std::unique_ptr<rir::ClothSimLibInterface> (*const createClothSimLib_)() = rir::createClothSimLib;
    std::unique_ptr<RirKernel> kernel_;
    // Not owned: the recorder was handed out in a unique_ptr, and this points into it.
    Recorder* simulator_ = nullptr;
};

} // namespace

TEST_F(RirKernelTest, ReportsWhatTheSimulatorHasToSay)
{
    simulator_->messages = {"C", "B", "A"};
    kernel_->Check(0, "QV_Simulate");
    EXPECT_THAT(log_.Take(), ElementsAre("ERROR Physics.RirKernel: C", "ERROR Physics.RirKernel: B",
                                         "ERROR Physics.RirKernel: A"));
    simulator_->messages = {"{}", "A"};
    const auto detailOf = [](const RirKernelError& error)
    { return std::string(*boost::get_error_info<rt::diag::DetailsInfo>(error)); };
    try
    {
        // A code other than zero throws even when Silent. Without a code, as below, Silent lets
        // the messages pass and Raise throws.
        kernel_->Validate(7, "QV_Simulate", args::Messenger::Silent);
        FAIL();
    }
    catch (const RirKernelError& error)
    {
        EXPECT_EQ(*boost::get_error_info<rt::diag::PhraseInfo>(error), "simulation kernel error in scene");
        EXPECT_EQ(*boost::get_error_info<rt::diag::FunctionInfo>(error), "QV_Simulate");
        EXPECT_EQ(*boost::get_error_info<rt::diag::ValueInfo<std::uint32_t>>(error), 7u);
        EXPECT_EQ(detailOf(error), "A");
    }
    simulator_->messages = {"last", "first"};
    kernel_->Validate(args::Messenger::Silent);
    EXPECT_THROW(kernel_->Validate(args::Messenger::Raise), RirKernelError);

    // A factory that yields nothing has to end in an error at creation. The destructor puts the
    // real factory back.
    rir::createClothSimLib = []() { return std::unique_ptr<rir::ClothSimLibInterface>(); };
    EXPECT_THROW(CreateRirKernel(objects_, "scene"), RirKernelError);
}

TEST_F(RirKernelTest, ChoosesHardware)
{
    // Returns the text of the error, or an empty string if the setup went through. Calls are
    // dropped first, so each check sees one setup only.
    const auto setup = [&](const char* platform, const char* options)
    {
        TagTree profile = Tree(options);
        Assign(profile, platform);
        simulator_->TakeCalls();
        return FailureOf<rt::diag::Error>([&] { kernel_->SetupHardware(profile); });
    };
    // Platform names are case-sensitive, and the assembler target is refused for the CPU but
    // accepted for the GPU, where it selects hardware 3 instead of 2.
    EXPECT_EQ(setup("gpu", ""), "hardware profile construal failed: gpu");
    EXPECT_EQ(setup("CPU", "Target=Assembler"), "hardware profile construal failed: CPU");
    EXPECT_EQ(setup("GPU", "Target=Assembler, Bus=1"), "");
    EXPECT_THAT(simulator_->calls, ElementsAre("QV_SetSimulationHardware 3"));

    rir::DeviceProperties device = {};
    simulator_->devices.assign(4, device);
    simulator_->devices[0].pciDomain = -1; // which isn't compatible
    simulator_->devices[1].pciDomain = 1;
    simulator_->devices[2].pciBus = 1;
    simulator_->devices[3].pciBus = 2;
    // The bus is read as 2 and matches the device at index 3; Device=x is no number and sets no
    // condition. In the same way Bus=2x below asks for no device at all, so only the hardware call
    // remains.
    EXPECT_EQ(setup("GPU", "Bus=+2, Device=x"), "");
    EXPECT_THAT(simulator_->calls, Contains("CUDA_SetDevice 3"));
    EXPECT_EQ(setup("GPU", "Bus=2x"), "");
    EXPECT_THAT(simulator_->calls, ElementsAre("QV_SetSimulationHardware 2"));
    EXPECT_EQ(setup("GPU", "Device=1"), "there are no compatible devices");
    log_.Take();
    // The same request that has just failed now only logs that the device stays as it is, because
    // Fallback is given, even as false.
    EXPECT_EQ(setup("GPU", "Device=1, Fallback=false"), "");
    EXPECT_THAT(log_.Take(), Contains(HasSubstr("(Domain=0, Bus=-1, Device=1). Device remains unchanged.")));

    simulator_->failures = {{"QV_SetSimulationHardware", 1}};
    // An empty platform counts as the CPU, as the message further down shows. With Fallback the
    // refusal is logged instead of thrown, and the type is still the 2 set for the GPU.
    EXPECT_EQ(setup("", ""), "simulation kernel error in scene");
    EXPECT_EQ(setup("", "Fallback"), "");
    EXPECT_THAT(log_.Take(), Contains(HasSubstr("Requested hardware is not suported (Platform=CPU, ")));
    EXPECT_EQ(kernel_->GetHardwareType(), 2u);
}

TEST_F(RirKernelTest, PrefersConfiguredParameters)
{
    SetParameters("");
    EXPECT_THAT(simulator_->calls, IsEmpty());
    // The value 9 of Gravity fills the parts that aren't given, so only y differs, and the wind is
    // sent with its sign turned. VelocityLimit sets the limit of the buttons too, so their own
    // limit has to be sent after it: 2.0, then 3.0. Scheduler=never raises nothing here, whereas a
    // wrong name does once a device is in use.
    SetParameters(
        "SolverIterations=-7, VelocityLimit=2, ButtonsVelocityLimit=3, Wind{Velocity{x=1}, Drag=2}, "
        "Gravity=9{y=-9.5}, Floor, SelfCollision=true, Scheduler=never, TimeStep=soon");
    EXPECT_THAT(
        simulator_->calls,
        ElementsAre("QV_SetGlobalSolverFreeIterations -1", "QV_SetGlobalSolverConstrainedIterations -4",
                    "QV_SetGlobalSolverConstrainedFrictionIterations -1", "QV_SetVelocityLimit 2.0",
                    "QV_SetButtonVelocityLimit 2.0", "QV_SetButtonVelocityLimit 3.0",
                    "QV_SetGravityVector /9.0/-9.5/9.0", "QV_SetWind /-1.0/0.0/0.0 2.0 0.0",
                    "QV_SetSimpleFloor /0.0/0.0/0.0 /0.0/1.0/0.0", "QV_EnableSelfCollisionDetection false"));

    configuration_ = Tree("Physics{Rir{Engine{Parameters{TimeStep=0.5}}}}");
    // The configured 0.5 wins over this 0.25, and "yes" is no boolean, so the flag reads as false.
    SetParameters("TimeStep=0.25, SnappingBlurDirectional=yes");
    EXPECT_EQ(kernel_->GetParameters(Tree("TimeStep, Gravity, SnappingBlurDirectional")),
              Tree("TimeStep=0.5, SnappingBlurDirectional=false"));
    // A name asked for twice gives an empty tree instead of a single or doubled entry.
    EXPECT_EQ(kernel_->GetParameters(Tree("TimeStep, TimeStep")), TagTree());

    UseDevice();
    SetParameters("Scheduler=block");
    EXPECT_THAT(simulator_->calls, Contains("CUDA_SetDeviceFlags 4"));
    const TagTree wrong = Tree("Scheduler=Block");
    EXPECT_EQ(FailureOf<rt::diag::CastError>([&] { kernel_->SetParameters(&wrong); }),
              "scheduler coercion failed: Block");
}

TEST_F(RirKernelTest, MakesPropertiesOfEachKindOfBody)
{
    const TagTree properties = Tree("StretchConnection{Stiffness=1.5}, BendingConnection{Stiffness=-2}");
    MaterialProperties record;
    // The stiffnesses are held between 0 and 1: 1.5 becomes 1 and -2 becomes 0. The number before
    // the tree selects the starting values, such as an inverse mass of 5 for 24, a thickness of 0
    // for 1 and a damping of 0.05 for 5.
    kernel_->ComposeMaterialProperties(record, 24, properties);
    EXPECT_EQ(record.stretchStiffness, 1);
    EXPECT_EQ(record.bendingStiffness, 0);
    EXPECT_EQ(record.inverseMass, 5);
    kernel_->ComposeMaterialProperties(record, 1, properties);
    EXPECT_EQ(record.thickness, 0);
    kernel_->ComposeMaterialProperties(record, 5, properties);
    EXPECT_EQ(record.damping, 0.05f);
}

TEST_F(RirKernelTest, RelatesAndTurnsLayers)
{
    simulator_->vertices = {{0, 2}, {2, 1}, {3, 1}};
    simulator_->layersNum = 3;
    kernel_->SetupCollisions();
    // Every ordered pair of the three layers is set. The last number is 1 where the first layer is
    // above the second, as in 2 1, and 0 otherwise; bidirectional repulsion turns the 1 into 3.
    EXPECT_THAT(simulator_->TakeCalls(),
                ElementsAre("QV_SetCollisionGlobal 0 0 0", "QV_SetCollisionGlobal 0 1 0",
                            "QV_SetCollisionGlobal 0 2 0", "QV_SetCollisionGlobal 1 0 1",
                            "QV_SetCollisionGlobal 1 1 0", "QV_SetCollisionGlobal 1 2 0",
                            "QV_SetCollisionGlobal 2 0 1", "QV_SetCollisionGlobal 2 1 1",
                            "QV_SetCollisionGlobal 2 2 0", "QV_EnableCollisionFromCollisionState"));
    configuration_ = Tree("Physics{Rir{Engine{Collision{BidirectionalRepulsion}}}}");
    kernel_->SetupCollisions();
    EXPECT_THAT(simulator_->TakeCalls(), Contains("QV_SetCollisionGlobal 2 1 3"));

    simulator_->collision = {0, 1, 2, 0};
    // Only the first number of the state changes, from 0 to 2; the other three have to be written
    // back as they were read.
    kernel_->SetupLayers(1, Tree("'0'{InvertedRepulsion}, '1'{InvertedRepulsion}"));
    // Of three layers, the answer is always what was set last: 0, 1, 2.
    EXPECT_EQ(simulator_->collision, (rir::CollisionState{2, 1, 2, 0}));
}

TEST_F(RirKernelTest, ComesToRestWhenNothingHappens)
{
    SetParameters("TimeStep=0.25, SuspensionTimeLimit=0.5");
    const auto countSteps = [&]
    {
        // Simulate may return without a step, so the steps that reach the simulator are counted
        // rather than the calls. With a step of 0.25 and a limit of 0.5, the third step brings the
        // time to 0.75 and the rest is skipped.
        const unsigned before = simulator_->stepsNum;
        for (int step = 0; step < 10; ++step)
            kernel_->Simulate();
        return simulator_->stepsNum - before;
    };
    EXPECT_EQ(countSteps(), 3u); // the time is over when more than the limit has passed
    // Wind counts as something happening, so it wakes the simulation and keeps it going through
    // all ten calls.
    simulator_->wind = {1, 0, 0};
    EXPECT_EQ(countSteps(), 10u);
    simulator_->wind = {};
    // This limit is shorter than one step of 0.25, and then the simulation doesn't come to rest at
    // all.
    SetParameters("SuspensionTimeLimit=0.125");
    EXPECT_EQ(countSteps(), 10u);
}

TEST_F(RirKernelTest, MorphsWithinWholeSteps)
{
    SetParameters("TimeStep=0.25");
    const std::vector<Vector3> targets(3, {1, 0, 0}); // one is missing
    const auto countMoving = [&](std::optional<float> seconds)
    {
        kernel_->Morph(0, targets, seconds);
        // The vertex without a target must not move.
        EXPECT_EQ(simulator_->sentVelocities[3], Vector3{});
        const float speed = simulator_->sentVelocities[0].x;
        int steps = 0;
        // Counts the steps that still have a velocity; the call that sets it back to zero is left
        // out.
        for (kernel_->Simulate(); simulator_->sentVelocities[0] != Vector3{}; kernel_->Simulate())
            ++steps;
        // Whatever the rounding, speed times time has to cover the distance of 1. For 0.625
        // seconds, 2.5 steps become 3 and the speed is 4/3, not 1.6.
        EXPECT_FLOAT_EQ(speed * 0.25f * static_cast<float>(steps), 1);
        return steps;
    };
    // Zero, negative, tiny and NaN times all end up as one step, at a speed of 4.
    for (const float seconds : {0.0f, -1.0f, 0.01f, std::numeric_limits<float>::quiet_NaN()})
        EXPECT_EQ(countMoving(seconds), 1) << seconds;
    EXPECT_EQ(countMoving({}), 1);
    EXPECT_EQ(countMoving(1.0f), 4);
    EXPECT_EQ(countMoving(0.625f), 3); // half a step counts as one
}

TEST_F(RirKernelTest, ReadsResultsOnceForEachStep)
{
    const auto count = [&](const char* call)
    {
        // Arguments follow the name in a recorded call, so only its beginning is compared.
        return std::ranges::count_if(simulator_->calls,
                                     [&](const auto& other) { return other.find(call) == 0; });
    };
    kernel_->Prepare();
    for (int step = 0; step < 2; ++step)
    {
        kernel_->Simulate();
        for (int time = 0; time < 3; ++time)
        {
            kernel_->GetVerticesTotal();
            kernel_->GetVerticesTensions(true);
        }
    }
    // Each of the two steps is followed by three reads, yet the simulator is asked twice, not six
    // times, and the blur also runs once per step.
    EXPECT_EQ(count("QV_GetVerticesTotal"), 2);
    EXPECT_EQ(count("QV_GetVerticesTensionAvg"), 2);
    EXPECT_EQ(count("QV_BlurVerticesMap"), 2);

    SetParameters("HeatmapBlurIterations=0");
    kernel_->GetVerticesTensions(true);
    EXPECT_EQ(count("QV_BlurVerticesMap"), 0);

    UseDevice();
    // On a device the results come from mapped memory, so a read needs only the synchronisation
    // and no call that copies vertices.
    simulator_->mappedVertices.assign(4, {1, 2, 3});
    EXPECT_EQ(kernel_->GetVerticesTotal()[0], (Vector3{1, 2, 3}));
    EXPECT_THAT(simulator_->TakeCalls(), ElementsAre("CUDA_StreamSynchronize"));
    simulator_->mappedBones.resize(1);
    // There is room for one bone and two are given; the second has to be left out.
    kernel_->SetSkinningBones(std::vector<Matrix34>(2, Matrix34{{{7, 0, 0}, {}, {}, {}}}));
    EXPECT_EQ(simulator_->mappedBones[0].columns[0].x, 7);
}

TEST_F(RirKernelTest, ChangesTheVerticesAndConnectionsThatAreMeant)
{
    // A body of two vertices, and a cloth of four in a row.
    simulator_->vertices = {{0, 2}, {2, 4}};
    simulator_->connections = {{2, 3, 1, 1, 1}, {3, 4, 1, 1, 1}, {4, 5, 1, 1, 1}, {5, 3, 0.5f, 2, 2}};
    const auto stiffness = [&]
    {
        // A step is run first, because the changed connections are looked at only after it.
        kernel_->Simulate();
        std::vector<float> values;
        for (const Connection& connection : simulator_->connections)
            values.push_back(connection.stiffness);
        return values;
    };
    kernel_->Prepare();
    // Body 1 starts at vertex 2, so its vertices 1, 2 and 3 are 3, 4 and 5 of the simulator; 4, -1
    // and 1000 are outside. A connection changes only if both ends are chosen, so 2-3 keeps its 1,
    // and the last connection keeps 0.5 because it isn't a stretch connection.
    kernel_->SetVerticesProperties(1, std::vector{3, 1, 2, 4, -1, 1000},
                                   Tree("StretchConnection{Stiffness=0.25}"));
    EXPECT_THAT(stiffness(), ElementsAre(1, 0.25f, 0.25f, 0.5f));
    // The stretch connection 0-1 ignores its 0.75. The pair 1-3 finds the connection stored as 5
    // and 3, and of its two values, 0.1 and 0, the later one stays. The fourth pair has no value
    // and changes nothing.
    kernel_->SetConnectionsStiffness(1, std::vector<numeric::Edge>{{0, 1}, {1, 3}, {1, 3}, {2, 3}},
                                     std::vector{0.75f, 0.1f, 0.0f});
    EXPECT_THAT(stiffness(), ElementsAre(1, 0.25f, 0.25f, 0));

    // Two triangles with a common edge, of which they say different things.
    kernel_->SetConnectionsLengths(1, std::vector<numeric::Triangle>{{0, 1, 2}, {2, 1, 3}},
                                   std::vector<float>{5, 3, 1, 4, 1, 1, 9});
    kernel_->Simulate();
    EXPECT_EQ(simulator_->connections[0].length, 5);
    EXPECT_EQ(simulator_->connections[1].length, 3.5f);
    EXPECT_EQ(simulator_->connections[3].length, -1);

    simulator_->TakeCalls();
    // NaN is no usable thickness, so no thickness call may follow, while the brace in the same
    // tree is still passed on.
    kernel_->SetVerticesProperties(1, std::vector{0}, Tree("Thickness=nan, Brace{Distance=70000}"));
    kernel_->Simulate();
    EXPECT_THAT(simulator_->calls, Contains("QV_SetBracesTotal #6 #6"));
    EXPECT_THAT(simulator_->calls, Not(Contains(HasSubstr("Thickness"))));
    EXPECT_THROW(kernel_->SetVerticesProperties(4, std::vector{0}, Tree("Damping=1")), std::out_of_range);
}

TEST_F(RirKernelTest, HoldsOnlyVerticesThatAreInRange)
{
    kernel_->Prepare();
    const std::vector<int> faces = {0, 1, 10, 3}; // the third one isn't there
    kernel_->SetupLayeredSnapping(0, std::vector<Vector3>(4), std::vector<float>{1, 3, 1, -1}, faces);
    // With a height of 2, vertex 0 at 1 and vertex 3 at -1 are held at distance 5. Vertex 1 is too
    // high at 3, and vertex 2 names a missing face, so both get 1000.
    kernel_->SetVerticesProperties(0, std::vector{0, 1, 2, 3}, Tree("Snapping{Distance=5, Height=2}"));
    kernel_->Simulate();
    EXPECT_THAT(simulator_->sentDistances, ElementsAre(5, 1000, 1000, 5));
    EXPECT_THAT(simulator_->TakeCalls(), Contains("QV_EnableSnapping true"));

    SetParameters("SnappingBlurDistance=1, SnappingBlurIterations=1");
    kernel_->Simulate();
    // With blurring on, vertices that aren't held are sent as 100 instead of 1000.
    EXPECT_THAT(simulator_->sentDistances, ElementsAre(5, 100, 100, 5));
    // It happens once.
    simulator_->TakeCalls();
    kernel_->SetupLayeredSnapping(0, std::vector<Vector3>(4), std::vector<float>(4), faces);
    kernel_->Simulate();
    EXPECT_THAT(simulator_->calls, Not(Contains(HasSubstr("QV_SetSnappingsTotal"))));
    kernel_->SetProperties(0, {});
    kernel_->Simulate();
    EXPECT_THAT(simulator_->calls, Not(Contains(HasSubstr("QV_SetSnappingsTotal"))));
}

TEST_F(RirKernelTest, PutsStatesOfFastenersOneAfterAnother)
{
    const auto states = [](std::initializer_list<unsigned char> values)
    {
        TagTree set;
        MergeAssign(set, "States", Array<unsigned char>(values));
        return set;
    };
    TagTree zippers;
    zippers.Append("", states({0}));
    kernel_->SetButtonsStates(0, {}, zippers);
    EXPECT_THAT(simulator_->TakeCalls(),
                ElementsAre("QV_SetButtonsStatesTotal #3", "QV_UpdateConnectionsBraces"));
    // The array sent has three entries. One state fits, but together with these three it makes 1 +
    // 3 = 4, which has to fail rather than run past the end.
    zippers.Append("", states({1, 1, 1}));
    EXPECT_EQ(FailureOf<rt::diag::LogicError>([&] { kernel_->SetButtonsStates(0, {}, zippers); }),
              "invalid target length");
}

TEST_F(RirKernelTest, DumpsWhatTheFilterWants)
{
    const testing::TemporaryFolder folder;
    configuration_ = Tree("Physics{Rir{Logging{Filter{Prepare{DumpCpu=false, DumpGpu}}}}}");
    MergeAssign(configuration_, Dotted("Physics.Rir.Logging.Directory"), folder.Path().string());
    // The kernel of the fixture was created before these settings, so another one is made with
    // them in place.
    Create();
    const TagTree nothing;
    const TagTree* filter = &nothing;
    const boost::filesystem::path* directory = nullptr;
    // Dump sets the directory pointer, which was null until here, to the configured folder.
    kernel_->Dump("none", filter, directory);
    EXPECT_EQ(*directory, folder.Path());
    kernel_->Prepare();
    // The CPU file is written although its entry says false. The GPU dump is left out, as this
    // kernel uses no device.
    EXPECT_EQ(
        boost::filesystem::file_size(folder.Path() / "physics-dump-step-0-call-1-scene-prepare-cpu.bin"), 5u);
    EXPECT_THAT(simulator_->calls, Not(Contains(HasSubstr("QV_DumpGPU"))));

    // The first two connections join the same vertices in opposite directions and count as one
    // stretch relation; the third, of another kind, is the bend relation.
    simulator_->connections = {{0, 1, 0, 0, 1}, {1, 0, 0, 0, 1}, {0, 2, 0, 0, 2}};
    log_.Take();
    kernel_->EvaluateComplexity();
    EXPECT_THAT(log_.Take(), ElementsAre(HasSubstr("(VerticesRelations=2, VerticesStretchRelations=1, "
                                                   "VerticesBendRelations=1).")));
}

} // namespace orvan::physics
