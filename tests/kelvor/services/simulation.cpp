/*
 * Checks the simulation service from the outside: tests call its functions by name, run frames and
 * compare the exact order of events with what they expect. A sheet entity listens to the service's
 * delegates, hands over the shapes when the service locks, finds its cloth body when the
 * simulation starts, and adds a word per event to a string that tests take and clear. It can also
 * run an action inside such an event, which is how stopping, releasing and restarting from a
 * callback are tried. Errors gather in the project's messages, and the fixtures' destructors want
 * these empty, so a test must take the ones it provokes.
 */
#include "Source/Kelvor/services/simulation.hpp"

#include "Source/Kelvor/services/messaging.hpp"
#include "Source/Kelvor/system/statistics.hpp"
#include "tests/kelvor/services/simulated_project.hpp"
#include "tests/physics/simulator/module.hpp"

#include <gmock/gmock.h>

#include <array>
#include <limits>

namespace orvan
{

namespace
{

using testing::SimulatedProject;

/// A sheet over a box. It notes what it is told, and can do anything at any of these moments.
class USheet : public UKelvorSimulationEntity
{
public:
    static const UClass& StaticClass()
    {
        using namespace declare;
        // The names given here are the ones Bind hands to the delegates and must match them letter
        // for letter, since handlers are looked up by name and not by pointer. The last argument
        // lists the parameter names, so Unlock has an empty one.
        static const UClass type = Class<USheet, UKelvorSimulationEntity>({"/Script/Test", "sheet"}, "Sheet")
                                       .Function("Lock", &USheet::Lock, "shapesGraph")
                                       .Function("Unlock", &USheet::Unlock, "")
                                       .Function("Turn", &USheet::Turn, "state")
                                       .Function("PreStep", &USheet::PreStep, "seconds")
                                       .Function("PostSteps", &USheet::PostSteps, "seconds")
                                       .Function("Picked", &USheet::Picked, "entity, particle")
                                       .Function("Gripped", &USheet::Gripped, "entity, particle");
        return type;
    }

    // Adds a handler to each delegate without removing earlier ones. A second call on the same
    // service would note events twice unless the delegates are emptied first, as
    // GoesOnWhateverAHandlerDoes does.
    void Bind(UKelvorSimulationService& simulation)
    {
        service = &simulation;
        service->OnLocked.Add(this, "Lock");
        service->OnUnlocked.Add(this, "Unlock");
        service->OnStateTransitioned.Add(this, "Turn");
        service->OnPreStep.Add(this, "PreStep");
        service->OnPostSteps.Add(this, "PostSteps");
        service->OnPick.Add(this, "Picked");
        service->OnGrip.Add(this, "Gripped");
    }

    physics::Body* GetBody() override { return body; }

    void Lock(UKelvorDocumentReference* shapesGraph)
    {
        // The service passes an empty place for the scene, and the sheet fills it during the call.
        // The reference is kept only so that a test can show that it no longer works once Start
        // has returned.
        UKelvorDocumentReference::Dereference(shapesGraph) = shapes;
        reference = shapesGraph;
        Note("locked");
    }

    void Unlock() { Note("unlocked"); }

    void Turn(EKelvorSimulationState state)
    {
        const bool isStarted = state == EKelvorSimulationState::started;
        // The body sits in the scene under the same path as in the shapes, Garments/7. With an
        // empty scene nothing is found and the body stays null, so tests without a garment must
        // not ask for its height.
        const ObjectTree* const node =
            isStarted ? Find(*service->GetScene()->GetBodies(), rt::bits::ttree::Tag("Garments") / "7")
                      : nullptr;
        // Any state but started clears the pointer, so no body of an ended scene is kept. Note
        // comes after this, so an action run at "started" already finds the body.
        body = node ? physics::GetBody(*node) : nullptr;
        Note(isStarted ? "started" : "stopped");
    }

    void PreStep(float) { Note("pre"); }

    void PostSteps(float seconds)
    {
        simulated += seconds;
        Note("post");
    }

    // The particle index is left out; the word alone tells a hit from a miss, as the entity is
    // null when the ray meets nothing.
    void Picked(UKelvorSimulationEntity* entity, std::int32_t) { Note(entity ? "picked" : "missed"); }

    void Gripped(UKelvorSimulationEntity* entity, std::int32_t) { Note(entity ? "gripped" : "no grip"); }

    void Note(const std::string& event)
    {
        events += event + ' ';
        // The action is taken out before it is called. An action that stops or starts the
        // simulation brings further events through here, perhaps the very same one, and would
        // otherwise run again within itself. An empty act afterwards tells a test that the moment
        // has come.
        if (event == moment && act)
            std::exchange(act, nullptr)();
    }

    // Hands the words over and starts afresh, so each comparison covers just what happened since
    // the last one. Every word ends with a space, the last one too, which is why the expected
    // strings do as well.
    std::string TakeEvents() { return std::exchange(events, {}); }

    /// Does something once, when an event comes.
    void On(const char* event, std::function<void()> action)
    {
        moment = event;
        act = std::move(action);
    }

    UKelvorSimulationService* service = nullptr;
    TagTree shapes = physics::SheetOverBox();
    physics::Body* body = nullptr;
    UKelvorDocumentReference* reference = nullptr;
    std::string events;
    std::string moment;
    std::function<void()> act;
    float simulated = 0;
};

class SimulationTest : public ::testing::Test
{
protected:
    SimulationTest()
    {
        // The root set keeps the sheet from being garbage collected, as the fixture's plain
        // pointer doesn't count as a reference.
        sheet->AddToRoot();
        sheet->Bind(*project.service);
    }

    ~SimulationTest() override
    {
        sheet->RemoveFromRoot();
        // Fails any test that leaves an error unread. Tests that expect errors must call
        // TakeMessages, which also empties the list.
        EXPECT_EQ(project.messages, "");
    }

    void Run(int frames)
    {
        for (int frame = 0; frame < frames; ++frame)
            RunFrame(1.0 / 30);
    }

    // Physics has y pointing up, while the engine's vectors have z up. Valid only while the
    // simulation runs, since the body is null before "started" and after "stopped".
    float Height() const { return dynamic_cast<physics::ClothBody&>(*sheet->body).GetParticlePosition(0).y; }

    SimulatedProject project;
    USheet* const sheet = NewObject<USheet>();
};

TEST_F(SimulationTest, RunsAStepInEachFrame)
{
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then);
    EXPECT_TRUE(CallFunction<bool>(project.service, "Running"));
    EXPECT_EQ(sheet->TakeEvents(), "locked started ");
    EXPECT_EQ(project.Call("Start"), EKelvorResult::failed);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: simulation is already started.|");

    const float height = Height();
    Run(2);
    // Two frames of 1/30 s make 0.0667 s, and the nearest whole number of 0.01 s steps is 7: three
    // in the first frame and four in the second, which makes up for the 0.0033 s left over.
    // PreStep comes before each step, PostSteps once a frame with their sum, hence 0.07 s in all.
    EXPECT_EQ(sheet->TakeEvents(), "pre pre pre post pre pre pre pre post ");
    EXPECT_NEAR(sheet->simulated, 0.07f, 1e-4f);
    EXPECT_LT(Height(), height);
    // Counts the steps of the last frame alone, so 4 and not 7.
    EXPECT_EQ(STAT_Kelvor_SubSteps.GetLastFrame(), 4);
    EXPECT_GT(STAT_Kelvor_Solver.GetLastFrame(), 0);

    // Statistics can still be asked for while the stop is being announced, before "unlocked".
    sheet->On("stopped",
              [&]
              {
                  UKelvorDocument* statistics = nullptr;
                  EKelvorResult result{};
                  CallFunction(project.service, "YieldSummaryStatistics", result, statistics, true, false,
                               false, false, false);
                  EXPECT_EQ(result, EKelvorResult::then) << "a last time";
              });
    EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
    EXPECT_FALSE(project.service->Locked());
    EXPECT_EQ(sheet->TakeEvents(), "stopped unlocked ");
    // A frame after the stop must bring no event at all, or the service would still be ticking.
    Run(1);
    EXPECT_EQ(sheet->TakeEvents(), "");
    EXPECT_EQ(project.Call("Stop"), EKelvorResult::failed);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: simulation is already stopped.|");

    // A stopped service can be used again, and its first frame has three steps as before: the time
    // left over from the earlier run isn't carried along.
    EXPECT_EQ(project.Call("Start"), EKelvorResult::then) << "again";
    Run(1);
    EXPECT_EQ(sheet->TakeEvents(), "locked started pre pre pre post ");
}

TEST_F(SimulationTest, PicksAndDrags)
{
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then);
    EKelvorResult result{};
    UKelvorSimulationEntity* entity = nullptr;
    const FVector above{0, 0, 50}, down{0, 0, -1}, aside{500, 0, 50};
    // A ray from 50 above the middle hits the sheet, and one moved 500 aside passes it. Neither is
    // answered at once: the answers come within the next frame, in the order of the questions,
    // after its steps and before "post".
    CallFunction(project.service, "Pick", result, entity, above, down);
    CallFunction(project.service, "Pick", result, entity, aside, down);
    sheet->TakeEvents();
    Run(1);
    EXPECT_EQ(sheet->TakeEvents(), "pre pre pre picked missed post ");

    CallFunction(project.service, "AcquireGrip", result, entity, above, down);
    // The grip is released before a frame could bring the answer. The late answer must not leave
    // the service gripping something nobody holds any more.
    CallFunction(project.service, "ReleaseGrip");
    Run(1);
    EXPECT_FALSE(CallFunction<bool>(project.service, "Gripped")) << "let go before the answer";
    CallFunction(project.service, "AcquireGrip", result, entity, above, down);
    Run(1);
    ASSERT_TRUE(CallFunction<bool>(project.service, "Gripped"));
    // Moves the grip up by engine z, so the cloth has to rise along physics y. Sixty frames, about
    // two seconds, give it time to follow; 30 rather than 40 leaves room for lag and stretch.
    CallFunction(project.service, "DragGripByPosition", result, FVector{0, 0, 40});
    EXPECT_EQ(result, EKelvorResult::then);
    Run(60);
    const auto& cloth = dynamic_cast<physics::ClothBody&>(*sheet->body);
    EXPECT_GT(const_cast<physics::ClothBody&>(cloth).GetParticlePosition(144).y, 30) << "its middle";
}

TEST_F(SimulationTest, StopsAtAnyMoment)
{
    for (const char* const moment : {"started", "pre", "post", "stopped", "unlocked"})
    {
        SCOPED_TRACE(moment);
        // Stop is called from inside the event, even from within another Stop for "stopped" and
        // "unlocked". Whatever the nesting, the run must end with one last "stopped unlocked".
        sheet->On(moment, [this] { project.Call("Stop"); });
        const EKelvorResult result = project.Call("Start");
        // Stopped at "started", the service is unlocked before Start returns, and Start must not
        // report success then. At the later moments it is still locked here and has succeeded.
        EXPECT_EQ(result == EKelvorResult::then, project.service->Locked());
        Run(1);
        // An action still waiting means that its moment comes only with a stop, so the test stops
        // the simulation itself. For the other moments it has ended already.
        if (sheet->act)
            project.Call("Stop");
        EXPECT_FALSE(project.service->Locked());
        const std::string events = sheet->TakeEvents();
        EXPECT_TRUE(events.ends_with("stopped unlocked ")) << events;
        // A stop within a stop may report an error. Those messages are dropped, as only the order
        // of events matters here.
        project.TakeMessages();
    }
    // The service already counts as started while it gathers shapes, so a second Start is refused
    // and the outer one goes on undisturbed.
    sheet->On("locked", [this] { EXPECT_EQ(project.Call("Start"), EKelvorResult::failed); });
    EXPECT_EQ(project.Call("Start"), EKelvorResult::then);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: simulation is already started.|");
    // The reference handed out by OnLocked holds only during that event; used later it throws
    // instead of reaching into the scene.
    EXPECT_THROW(UKelvorDocumentReference::Dereference(sheet->reference), rt::diag::RuntimeError);
}

class ReleasedSimulationTest : public SimulationTest, public ::testing::WithParamInterface<const char*>
{
};

TEST_P(ReleasedSimulationTest, EndsInOrder)
{
    // Releasing the whole project ends the simulation from within its own callback. It must still
    // say "stopped unlocked", and the service must be invalid afterwards.
    sheet->On(GetParam(), [this] { CallFunction(project.tarsk.Get(), "Release"); });
    EKelvorResult result = project.Call("Start");
    // Only a release at "started" happens inside Start, which then has to fail; at the other
    // moments the service is still valid when Start returns.
    EXPECT_EQ(result == EKelvorResult::then, project.service->IsValid());
    UKelvorSimulationEntity* entity = nullptr;
    // Needed for the "gripped" moment: the ray hits the sheet, and the answer arrives in one of
    // the two frames.
    CallFunction(project.service, "AcquireGrip", result, entity, FVector{0, 0, 50}, FVector{0, 0, -1});
    Run(2);
    // Brings about "stopped" and "unlocked" where no release has ended the run yet. For the other
    // moments it is called on a released service, and the message it may leave is taken below.
    project.Call("Stop");
    project.TakeMessages();
    const std::string events = sheet->TakeEvents();
    EXPECT_TRUE(events.ends_with("stopped unlocked ")) << events;
    EXPECT_FALSE(project.service->IsValid());
}

INSTANTIATE_TEST_SUITE_P(Moments, ReleasedSimulationTest,
                         ::testing::Values("started", "pre", "gripped", "post", "stopped", "unlocked"));

TEST_F(SimulationTest, FailsWhenTheSceneIsRefused)
{
    sheet->shapes = Tree("Garments{'7'=Paper}");
    EXPECT_EQ(project.Call("Start"), EKelvorResult::failed);
    // The shapes are refused after they were gathered, so "started" never comes, yet listeners
    // still hear "stopped" and "unlocked" and can let go of what they prepared at "locked".
    EXPECT_EQ(sheet->TakeEvents(), "locked stopped unlocked ");
    EXPECT_EQ(project.TakeMessages(), "Error occurred: invalid body type. (Paper)|");

    // An empty scene isn't an error. The sheet finds no body then, so Height mustn't be called.
    sheet->shapes = {};
    EXPECT_EQ(project.Call("Start"), EKelvorResult::then) << "with nothing to simulate";
    EXPECT_EQ(sheet->TakeEvents(), "locked started ");
    Run(1);
    EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);

    project.world.DestroyWorld();
    EXPECT_EQ(project.Call("Start"), EKelvorResult::failed);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: world context is invalid.|");
}

TEST(UnawaitedSimulation, EndsWhenItsSceneIsRefused)
{
    SimulatedProject project("Runtime: {Execution: {Proactor: }, Communication: {Router: }}\n"
                             "Physics: {Engine: {Profile: {Backend: Remote}}}\n");
    auto* const messaging = NewObject<UKelvorMessagingService>();
    messaging->AddToRoot();
    EKelvorResult result{};
    CallFunction(messaging, "Setup", result, project.tarsk.Get());
    USheet* const sheet = NewObject<USheet>();
    sheet->AddToRoot();
    sheet->Bind(*project.service);
    sheet->shapes = Tree("Garments{'7'=Paper}");
    // Start succeeds here before the scene has been looked at, unlike in
    // FailsWhenTheSceneIsRefused. The refusal arrives in a later frame and ends the run with the
    // same events and the same message.
    EXPECT_EQ(project.Call("Start"), EKelvorResult::then) << "as nobody waits for the answer";
    // The number of frames until the answer isn't fixed, so the loop runs until the service is
    // unlocked. The limit keeps a lost answer from hanging the test.
    for (int frame = 0; frame < 10'000 && project.service->Locked(); ++frame)
        RunFrame(1.0 / 30);
    EXPECT_EQ(sheet->TakeEvents(), "locked stopped unlocked ");
    EXPECT_EQ(project.TakeMessages(), "Error occurred: invalid body type. (Paper)|");
    sheet->RemoveFromRoot();
    messaging->RemoveFromRoot();
}

/// The old scene is still there when the new one is made, since the first call waits for it.
TEST_F(SimulationTest, IsStartedAnewWhileItWaits)
{
    auto& proactor = Fetch<rt::exec::Proactor>(project.tarsk->GetFramework()->Objects());
    // While nothing is served the first Start has to wait, and what is scheduled on the proactor
    // runs during that wait. The action then serves again, stops the waiting start and makes a new
    // one, all inside the first call.
    project.isServed = false;
    proactor.Schedule(std::chrono::nanoseconds(0),
                      [this]
                      {
                          project.isServed = true;
                          EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
                          EXPECT_EQ(project.Call("Start"), EKelvorResult::then);
                      });
    project.Call("Start");
    // "started" is heard once, for the inner start. The outer one, stopped meanwhile, mustn't
    // announce anything when it returns.
    EXPECT_EQ(sheet->TakeEvents(), "locked stopped unlocked locked started ");
}

/// One that is bound before the others fails at each of these moments.
TEST_F(SimulationTest, GoesOnWhateverAHandlerDoes)
{
    const UClass& wrongClass = FScriptClass("/Game/Wrong.Wrong_C", UObject::StaticClass())
                                   .Function("Lock", [](UObject&, UKelvorDocumentReference*) { throw 1; })
                                   .Function("Unlock", [](UObject&) { throw 1; })
                                   .Function("Turn", [](UObject&, EKelvorSimulationState) { throw 1; })
                                   .Function("Step", [](UObject&, float) { throw 1; })
                                   .Make();
    UObject* const wrong = NewObject(wrongClass);
    UKelvorSimulationService& service = *project.service;
    // The fixture has bound the sheet already. The delegates are emptied so that the failing
    // object comes first and the sheet after it; in the other order the sheet would be told before
    // anything is thrown and the test would prove nothing.
    service.OnLocked = {};
    service.OnUnlocked = {};
    service.OnStateTransitioned = {};
    service.OnPreStep = {};
    service.OnPostSteps = {};
    service.OnLocked.Add(wrong, "Lock");
    service.OnUnlocked.Add(wrong, "Unlock");
    service.OnStateTransitioned.Add(wrong, "Turn");
    service.OnPreStep.Add(wrong, "Step");
    service.OnPostSteps.Add(wrong, "Step");
    sheet->Bind(service);

    // The second round shows that the exceptions leave nothing behind that would keep the service
    // from starting again.
    for (int time = 0; time < 2; ++time)
    {
        EXPECT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
        Run(2);
        EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
        EXPECT_EQ(sheet->TakeEvents(),
                  "locked started pre pre pre post pre pre pre pre post stopped unlocked ");
    }
    EXPECT_NE(project.TakeMessages(), "");
}

TEST_F(SimulationTest, LeavesNoTraceWhenItIsCollected)
{
    auto* const unready = NewObject<UKelvorSimulationService>();
    EKelvorResult result{};
    // Without a world context the setup fails. The failed service must not take the place of the
    // working one among the framework's objects, nor remove it when released.
    CallFunction(unready, "Setup", result, project.tarsk.Get(), static_cast<UObject*>(nullptr));
    EXPECT_EQ(project.TakeMessages(), "Error occurred: world context is invalid.|");
    auto& objects = project.tarsk->GetFramework()->Objects();
    EXPECT_EQ(TryFetch<UKelvorSimulationService>(objects), project.service);
    CallFunction(unready, "Release");

    // Lets go of every pointer the test holds to the service, so that the collector may take it
    // and no one reaches for it later. The framework's entry must vanish with it.
    std::exchange(project.service, nullptr)->RemoveFromRoot();
    sheet->service = nullptr;
    CollectGarbage();
    EXPECT_EQ(TryFetch<UKelvorSimulationService>(objects), nullptr);
}

TEST_F(SimulationTest, EndsAPhaseAfterItsSteps)
{
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then);
    const auto gravity = [&]
    {
        // Asks the running scene itself. A missing value would read as 0, so -500 shows that the
        // parameter is really there.
        return FetchOr(project.service->GetScene()->GetParameters(Tree("Gravity")),
                       rt::bits::ttree::Tag("Gravity") / "y", 0.f);
    };
    EXPECT_EQ(gravity(), -500);
    EKelvorResult result{};
    CallFunction(project.service, "SelectPhase", result, "Fitting", 6);
    Run(11);
    CallFunction(project.service, "SelectPhase", result, "Unknown");
    EXPECT_EQ(result, EKelvorResult::then);
}

class LocalSimulationTest : public ::testing::Test
{
public:
    // Puts the settings between the braces of the simulation's section, so "Wind: " gives
    // "Simulation: {Wind: }" and an empty text gives an empty section. It is public because
    // SimulationSteps uses it without deriving from the fixture.
    static std::string Configure(std::string_view settings)
    {
        return "Runtime: {Execution: {Proactor: }, Communication: {Router: }}\n"
               "Physics: {Engine: {Profile: {Backend: RIR}}}\n"
               "Kelvor: {Simulation: {" +
               std::string(settings) + "}}\n";
    }

protected:
    explicit LocalSimulationTest(std::string_view settings = "") : project(Configure(settings))
    {
        sheet->AddToRoot();
        sheet->Bind(*project.service);
    }

    ~LocalSimulationTest() override
    {
        EXPECT_EQ(project.messages, "");
        sheet->RemoveFromRoot();
    }

    SimulatedProject project;
    USheet* const sheet = NewObject<USheet>();
};

TEST_F(LocalSimulationTest, RunsInTheModulesOwnProcess)
{
    sheet->shapes = Tree("Garments{'7'=Paper{Streams{Vertices{Positions=x}}}}");
    EXPECT_EQ(project.Call("Start"), EKelvorResult::failed) << "refused, as in another process";
    // Refused before any change of state, so there is no "stopped" here, unlike with the refused
    // body type in the tests above.
    EXPECT_EQ(sheet->TakeEvents(), "locked unlocked ");
    EXPECT_EQ(project.TakeMessages(), "Error occurred: invalid shape type.|");
    sheet->shapes = physics::SheetOverBox();
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    EXPECT_EQ(sheet->TakeEvents(), "locked started ");
    auto& cloth = dynamic_cast<physics::ClothBody&>(*sheet->body);
    const float height = cloth.GetParticlePosition(0).y;
    RunFrame(1.0 / 30);
    EXPECT_EQ(sheet->TakeEvents(), "pre pre pre post ");
    EXPECT_LT(cloth.GetParticlePosition(0).y, height);
    sheet->On("pre", [&] { project.Call("Stop"); });
    RunFrame(1.0 / 30);
    // The stop comes at the first of the frame's steps. The remaining ones are dropped and so is
    // "post".
    EXPECT_EQ(sheet->TakeEvents(), "pre stopped unlocked ");
    sheet->On("started", [&] { EXPECT_EQ(project.Call("Stop"), EKelvorResult::then); });
    project.Call("Start");
    EXPECT_EQ(sheet->TakeEvents(), "locked started stopped unlocked ");
    EXPECT_FALSE(project.service->Locked());
}

TEST(SimulationNames, AreToldWhenNothingLeadsThere)
{
    SimulatedProject project(
        "Runtime: {Execution: {Proactor: }, Communication: {Router: , Tcp: {Gateway: }}}\n"
        "Physics: {Engine: {Profile: {Backend: Remote, Connection: Phsyics}}}\n"
        "Kelvor: {Simulation: {Rendezvous: {Start: {Timeout: {Hours: 1}}}}}\n");
    // The connection's name is misspelled on purpose. With a timeout of an hour, a service that
    // waited for the other side would hang the test; it has to see at once that the name leads
    // nowhere.
    EXPECT_EQ(project.Call("Start"), EKelvorResult::failed) << "at once";
    EXPECT_THAT(project.TakeMessages(), ::testing::HasSubstr("Phsyics"));
    EXPECT_FALSE(project.service->Locked());
}

TEST(SimulationNames, AreToldWhenTheyAreNotConfigured)
{
    SimulatedProject project(
        "Runtime: {Diagnostics: {Logging: {Severity: {Inert: Info}, Directory: '%ORVAN_KELVOR_PATH%', Sinks: "
        "{TextFile: {File: log.txt}}}}, Execution: {Proactor: }, Communication: {Router: }}\n"
        "Physics: {Rir: {Grip: }}\n");
    USheet* const sheet = NewObject<USheet>();
    sheet->AddToRoot();
    sheet->Bind(*project.service);
    EXPECT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
    EKelvorResult result{};
    // Each pair holds a known name and a misspelled one. Both are accepted, and the difference
    // shows only in the log, which is read at the end.
    for (const char* const phase : {"Idle", "Idel"})
    {
        CallFunction(project.service, "SelectPhase", result, phase);
        EXPECT_EQ(result, EKelvorResult::then);
    }
    for (const char* const profile : {"Soft", "Sfot"})
    {
        UKelvorSimulationEntity* entity = nullptr;
        CallFunction(project.service, "AcquireGrip", result, entity, FVector{0, 0, 50}, FVector{0, 0, -1}, -1,
                     profile);
        // True right after the call, with no frame in between, unlike in PicksAndDrags. The second
        // grip is taken while the first is still held.
        EXPECT_TRUE(CallFunction<bool>(project.service, "Gripped"));
    }
    EXPECT_EQ(project.Call("Stop"), EKelvorResult::then);
    // The log is read after the release, so that it also holds what was written up to then.
    CallFunction(project.tarsk.Get(), "Release");
    const std::string log = project.folder.Read("log.txt");
    EXPECT_THAT(log, ::testing::HasSubstr("Phase isn't configured (Name=Idel)."));
    EXPECT_THAT(log, ::testing::HasSubstr("Grip profile isn't configured (Name=Sfot)."));
    EXPECT_THAT(log, ::testing::Not(::testing::HasSubstr("configured (Name=Idle)")));
    EXPECT_THAT(log, ::testing::Not(::testing::HasSubstr("configured (Name=Soft)")));
    sheet->RemoveFromRoot();
}

class WindySimulationTest : public LocalSimulationTest
{
protected:
    WindySimulationTest() : LocalSimulationTest("Wind: ") {}

    float Run(int frames)
    {
        for (int frame = 0; frame < frames; ++frame)
            RunFrame(1.0 / 30);
        return dynamic_cast<physics::ClothBody&>(*sheet->body).GetParticlePosition(144).y;
    }
};

TEST_F(WindySimulationTest, IsBlownAboutWhileTheWindBlows)
{
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then);
    // A reference to the world's own wind, so each assignment below is what the next frame finds.
    FWind& wind = project.world.scene->wind;
    wind = {{0, 0, 1}, 3000, 2900, 3100};
    const float high = Run(20);
    EXPECT_GT(high, 50);
    // Without wind the sheet must sink again in the following four seconds, which shows that the
    // wind is asked for anew and not kept from the start.
    wind = {};
    EXPECT_LT(Run(120), high) << "it comes down again";
}

TEST_F(WindySimulationTest, GoesOnAfterStepsThatFailed)
{
    ASSERT_EQ(project.Call("Start"), EKelvorResult::then);
    const float height = Run(1);
    project.world.scene->wind = {{1, 1, 1}, std::numeric_limits<float>::infinity(), 0, 1};
    sheet->simulated = 0;
    Run(1);
    // The infinite wind makes the steps fail, and no simulated time may be reported for them.
    EXPECT_EQ(sheet->simulated, 0);
    EXPECT_NE(project.TakeMessages(), "");
    project.world.scene->wind = {};
    // Had the failed steps left infinities or no numbers in the cloth, this comparison would fail,
    // as a NaN is less than nothing.
    EXPECT_LT(Run(1), height);
}

/// What frames of 0.016 s are made of, behind the first one, which has the usual length.
TEST(SimulationSteps, FollowTheSettings)
{
    struct Case
    {
        const char* settings;
        std::array<float, 3> simulated;
        const char* events; // of the last frame
    };

    for (const Case& one :
         {Case{"TimeStep: Renderer", {0.03f, 0.04f, 0.03f}, "pre pre pre post "},
          Case{"TimeStep: Realtime", {0.03f, 0.02f, 0.02f}, "pre pre post "},
          Case{"TimeStep: Simulator", {0.01f, 0.01f, 0.01f}, "pre post "},
          Case{"SubSteps: {Combine: false}", {0.03f, 0.04f, 0.03f}, "pre post "},
          Case{"TimeStep: Realtime, SubSteps: {Remainder: Discard}", {0.03f, 0.02f, 0.02f}, "pre pre post "},
          Case{"TimeStep: Realtime, SubSteps: {Remainder: Divide}",
               {1 / 30.f, 0.016f, 0.016f},
               "pre pre post "}})
    {
        SCOPED_TRACE(one.settings);
        SimulatedProject project(LocalSimulationTest::Configure(one.settings));
        USheet* const sheet = NewObject<USheet>();
        sheet->AddToRoot();
        sheet->Bind(*project.service);
        EXPECT_EQ(project.Call("Start"), EKelvorResult::then) << project.messages;
        for (const float simulated : one.simulated)
        {
            sheet->simulated = 0;
            // Cleared before each frame, so that the words compared after the loop are those of
            // the last one; this also drops "locked started".
            sheet->events.clear();
            RunFrame(0.016);
            EXPECT_NEAR(sheet->simulated, simulated, 1e-5f);
        }
        EXPECT_EQ(sheet->events, one.events);
        sheet->RemoveFromRoot();
    }
}

} // namespace

} // namespace orvan
