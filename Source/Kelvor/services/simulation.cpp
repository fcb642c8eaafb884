/*
 * Runs a cloth simulation in step with the editor's frames. Start lets entities write their
 * shapes, has an engine make a scene of them and waits until it has bodies; from then on BeginTick
 * sends the steps of a cycle and EndTick waits for them. The state of one run sits in a shared
 * FSimulation, while activeScene_ points to its scene as long as that may be used. Nearly every
 * broadcast can stop or restart the simulation, so methods hold the shared pointer in a local and
 * compare again afterwards. Rays are answered through signals and told apart by a token.
 */
#include "Source/Kelvor/services/simulation.hpp"

#include "Source/Kelvor/services/simulation_rendezvous.hpp"
#include "Source/Kelvor/system/statistics.hpp"
#include "engine/object/declare.hpp"
#include "engine/world/frame.hpp"
#include "engine/world/world.hpp"
#include "numeric/geometry/schema.hpp"
#include "physics/common/vector_tree.hpp"
#include "physics/engine/engine.hpp"
#include "physics/engine/grip.hpp"
#include "physics/solver/solver.hpp"
#include "runtime/bits/os/random.hpp"
#include "runtime/model/data/document.hpp"

#include <algorithm>
#include <cstdlib>

using orvan::TagTree;
using orvan::kelvor::Try;
using orvan::kelvor::TrySetup;
using orvan::rt::bits::ttree::Tag;
namespace diag = orvan::rt::diag;
namespace geo = orvan::numeric::geometry;
namespace physics = orvan::physics;

namespace
{

const FHeader kHeader = {"/Script/Kelvor", "services/simulation_280519"};

constexpr auto kSettings = Tag("Kelvor") / "Simulation";
// Has the options for three waits below it: Start for the scene, Lead for the first cycle and
// Advance for the others.
constexpr auto kRendezvous = kSettings / "Rendezvous";

/// Between the editor's axes and those of the physics.
orvan::numeric::Vector3 ToPhysics(const FVector& vector)
{
    return geo::SwapAxes(Convert<float>(vector));
}

physics::Ray ToRay(const FVector& origin, const FVector& direction)
{
    return {ToPhysics(origin), ToPhysics(direction)};
}

// Scripts pass -1 for no particular group, which becomes an empty optional.
std::optional<unsigned> ToGroup(std::int32_t group)
{
    return group == -1 ? std::nullopt : std::optional(static_cast<unsigned>(group));
}

/// From 0 to 1, as the wind's gusts are drawn.
float DrawFraction()
{
    // The mask keeps 15 bits, since the range of std::rand differs between platforms. Both 0 and 1
    // can be drawn.
    return static_cast<float>(std::rand() & 0x7fff) / 32767;
}

/// The wind of this moment, which blows in gusts of changing strength and direction. Zero for none.
FVector DrawWind(const FWind& wind)
{
    constexpr float kLeastSpeed = 1e-8f;
    // Written as a negation so that NaN ends here too; the divisions by the speed below rely on
    // it.
    if (!(wind.speed > kLeastSpeed))
        return {0, 0, 0};
    FVector direction = wind.direction;
    // The spread of the gusts relative to the speed: a speed of 10 with gusts from 0 to 20 gives
    // 2.
    const float gusts = (wind.maxGust - wind.minGust) / wind.speed;
    if (gusts > 1)
    {
        // With a spread of 2, each component is scaled by its own factor between 0.5 and 2, which
        // tilts the direction. A component of zero stays zero.
        const float least = 1 / gusts;
        for (double* const component : {&direction.z, &direction.y, &direction.x})
            *component *= least + DrawFraction() * (gusts - least);
        // Back to unit length, so that the tilting doesn't alter the speed.
        if (Dot(direction, direction) > kLeastSpeed)
            direction = direction / Length(direction);
    }
    // Comes to a fraction of speed plus strongest gust: for 10 and 20, anything from 0 to 30.
    const FVector velocity = direction * (wind.speed * DrawFraction() * (wind.maxGust / wind.speed + 1));
    // A wind too weak to matter becomes exactly zero, which Advance tests for before it sends any.
    return Dot(velocity, velocity) > kLeastSpeed ? velocity : FVector{0, 0, 0};
}

// Copies the scene's durations to the editor's counters. One that the statistics lack leaves its
// counter as it was.
void RecordDurations(const TagTree& statistics)
{
    if (!FStat::enabled)
        return;
    for (const auto& [tag, stat] :
         {std::pair("AdvanceDuration", &STAT_Kelvor_Advance),
          std::pair("SimulateDuration", &STAT_Kelvor_Simulate),
          std::pair("SolverDuration", &STAT_Kelvor_Solver), std::pair("CdDuration", &STAT_Kelvor_Cd),
          std::pair("CrDuration", &STAT_Kelvor_Cr), std::pair("OtherDuration", &STAT_Kelvor_Other)})
    {
        if (const auto* const node = statistics.FindUnique(tag))
        {
            using orvan::rt::bits::ttree::FetchDuration;
            const auto duration = FetchDuration<std::chrono::nanoseconds>(node->tree);
            const float seconds = static_cast<float>(duration.count()) * 1e-9f;
            // The counters take cycles: 2,000,000 ns are 0.002 s, and at 1e-7 s per cycle that
            // makes 20,000.
            stat->Set(static_cast<std::int64_t>(seconds / FPlatformTime::kSecondsPerCycle));
        }
    }
}

} // namespace

/// Members go in reverse order.
struct UKelvorSimulationService::FSimulation
{
    std::shared_ptr<orvan::rt::Framework> framework; // in whose registry the scene looks to the end
    std::shared_ptr<TagTree> shapes = std::make_shared<TagTree>(); // until the scene is made of them
    std::unique_ptr<physics::Engine> engine;
    std::unique_ptr<physics::Scene> scene;
    std::unique_ptr<physics::Grip> grip;
    // Compared with other bodies but not followed, since it stays set after the grip is gone.
    const physics::Body* gripped = nullptr;    // by the last grip
    // PutAway collects the tags here, and PhysicsSceneReady works them off.
    std::vector<orvan::const_string> released; // before there were bodies
    bool isLocked = false;                     // OnLocked has been sent
    // Lets Start return failed even when a handler has already ended the simulation.
    bool isRefused = false;                    // by the simulator
    // Set once by EndSimulation. From then on, the connected handlers stay quiet and GetSimulation
    // gives nothing.
    bool isEnding = false;
};

const UEnum& StaticEnum(EKelvorSimulationState)
{
    static const UEnum type(kHeader, "EKelvorSimulationState", {{"stopped", 0}, {"started", 1}});
    return type;
}

const UClass& UKelvorSimulationService::StaticClass()
{
    using namespace declare;
    using Self = UKelvorSimulationService;
    const auto name = [](const char* text) { return Meta("DisplayName", text); };
    // The strings name the parameters in the order of each method's signature, with the defaults
    // that scripts get; a changed signature needs a changed string.
    static const UClass type =
        Class<Self, UKelvorTarskBase>(kHeader, "KelvorSimulationService", "Kelvor|Simulation")
            .Metadata({{"BlueprintType", "true"}, {"IsBlueprintBase", "true"}})
            .Signature<FKelvorSimulationLockedDelegate>("KelvorSimulationLockedDelegate", "shapesGraph")
            .Signature<FKelvorSimulationUnlockedDelegate>("KelvorSimulationUnlockedDelegate")
            .Signature<FKelvorSimulationStateTransitionedDelegate>(
                "KelvorSimulationStateTransitionedDelegate", "state")
            .Signature<FKelvorSimulationAdvancedDelegate>("KelvorSimulationAdvancedDelegate", "seconds")
            .Signature<FKelvorSimulationPickedDelegate>("KelvorSimulationPickedDelegate", "entity, particle")
            .Property("OnLocked", &Self::OnLocked, CPF_BlueprintAssignable)
            .Property("OnUnlocked", &Self::OnUnlocked, CPF_BlueprintAssignable)
            .Property("OnStateTransitioned", &Self::OnStateTransitioned, CPF_BlueprintAssignable)
            .Property("OnPreStep", &Self::OnPreStep, CPF_BlueprintAssignable)
            .Property("OnPostSteps", &Self::OnPostSteps, CPF_BlueprintAssignable)
            .Property("OnPick", &Self::OnPick, CPF_BlueprintAssignable)
            .Property("OnGrip", &Self::OnGrip, CPF_BlueprintAssignable)
            .Function("Setup", &Self::Setup, "result, tarsk, context")
            .Function("Start", &Self::Start, "result")
            .Function("Stop", &Self::Stop, "result")
            .Function("Locked", &Self::Locked, "", Pure)
            .Function("Running", &Self::Running, "", Pure)
            .Function("SelectPhase",
                      static_cast<void (Self::*)(EKelvorResult&, FString, std::int32_t)>(&Self::SelectPhase),
                      "result, phase=Idle, steps=-1", Advanced("steps"))
            .Function("Pick", &Self::Pick, "result, entity, rayOrigin, rayDirection, group=-1",
                      Advanced("group"))
            .Function("AcquireGrip", &Self::AcquireGrip,
                      "result, entity, rayOrigin, rayDirection, group=-1, profile=Soft",
                      Advanced("group, profile"))
            .Function("DragGripByPointer", &Self::DragGripByPointer, "result, rayOrigin, rayDirection",
                      name("DragGrip (Pointer)"))
            .Function("DragGrip", &Self::DragGrip, "result, rayOrigin, rayDirection",
                      Meta("DeprecatedFunction"))
            .Function("DragGripByPosition", &Self::DragGripByPosition, "result, positions",
                      name("DragGrip (Position)"))
            .Function("ReleaseGrip", &Self::ReleaseGrip, "")
            .Function("Gripped", &Self::Gripped, "", Pure)
            .Function("YieldSummaryStatistics", &Self::YieldSummaryStatistics,
                      "result, statistics, position, linearVelocity, particlesVelocity, "
                      "particlesVelocityOverLimit, stitching",
                      Advanced("particlesVelocityOverLimit, stitching"));
    return type;
}

// Binds the tick functions without registering them; that waits until a scene is ready.
void UKelvorSimulationService::Setup(EKelvorResult& result, UKelvorTarsk* tarsk, UObject* context)
{
    TrySetup(result, this, tarsk,
             [&]
             {
                 const UWorld* const world =
                     UEngine::GetWorldFromContextObject(context, EGetWorldErrorMode::ReturnNull);
                 // The lookup returns null rather than raising, so a missing world is reported
                 // from here.
                 if (!world || !IsLive(world->persistentLevel))
                     ORVAN_RAISE(diag::RuntimeError, "world context is invalid");
                 level_ = world->persistentLevel;
                 // Replaces the initial value by one that isn't 0, the token that picks carry.
                 DrawGripToken();

                 beginTick_.Bind(*this, &UKelvorSimulationService::BeginTick, "BeginTick");
                 // Begins and ends in the same group, so the steps are sent before that group is
                 // over.
                 beginTick_.tickGroup = beginTick_.endTickGroup = TG_PostUpdateWork;
                 beginTick_.hasHighPriority = true;
                 endTick_.Bind(*this, &UKelvorSimulationService::EndTick, "EndTick");
                 endTick_.tickGroup = TG_PostUpdateWork;
                 // May finish as late as the last group, which leaves the simulator time while the
                 // rest of the frame goes on.
                 endTick_.endTickGroup = TG_LastDemotable;
                 beginTick_.canEverTick = endTick_.canEverTick = true;

                 // Makes the service known to whoever looks in the object tree; Release takes it
                 // out again.
                 Register(GetObjectTree(), this);
                 Log("Simulation Service setup.");
             });
}

void UKelvorSimulationService::Start(EKelvorResult& result)
{
    // Lives outside the body because the refusal is looked at after Try has returned.
    std::shared_ptr<FSimulation> simulation;
    Try(result, this,
        [&]
        {
            if (simulation_)
                ORVAN_RAISE(diag::LogicError, "simulation is already started");
            LogDebug("Starting Simulation.");
            if (!FindWorld())
                ORVAN_RAISE(diag::RuntimeError, "world context is invalid");
            // Two owners: a handler that ends the simulation clears the member, and the local
            // keeps the state alive until this method is done.
            simulation = simulation_ = std::make_shared<FSimulation>();
            try
            {
                simulation->framework = GetTarsk().GetFramework();
                CreateScene(*simulation);
                // Also true when another simulation, or none, has taken the place of this one;
                // otherwise the wait would go on for a scene that is gone.
                const auto isReady = [&]
                { return simulation_ != simulation || (activeScene_ && activeScene_->GetBodies()); };
                orvan::kelvor::Rendezvous(*this, Find(GetConfiguration(), kRendezvous / "Start"), isReady);
                // Not raised as an error here: a refusal or an ended simulation is turned into a
                // failed result below.
                if (simulation_ != simulation || !Running())
                    return;
                TagTree selection;
                selection.Append("Persist", geo::SimulationDurations());
                activeScene_->Statistics(selection);
                // The -1 leaves the number of steps to the StepsLimit setting of the phase, if it
                // has one.
                SelectPhase("Fitting", -1);
            }
            catch (...)
            {
                // A handler may have started another simulation by now, which this failure must
                // not end.
                if (simulation_ == simulation)
                    EndSimulation();
                throw;
            }
        });
    // A refusal has been reported. A handler that has ended the simulation meanwhile knows.
    if (simulation && (simulation->isRefused || !simulation_))
        result = EKelvorResult::failed;
}

/// Lets the entities write their shapes, and makes engine and scene of them.
void UKelvorSimulationService::CreateScene(FSimulation& simulation)
{
    // Taken out of the simulation, so the tree is freed when this method returns unless somebody
    // else holds it.
    const std::shared_ptr<TagTree> shapes = std::exchange(simulation.shapes, nullptr);
    // Set before the broadcast: if a handler ends the simulation or something raises,
    // EndSimulation still sends OnUnlocked to those who were locked.
    simulation.isLocked = true;
    mannequin = nullptr;
    // Handlers write into this same tree, which goes to the engine below; the broadcast has to be
    // over by then.
    OnLocked.Broadcast(orvan::kelvor::MakeDocumentReference(GetTarsk(), shapes, *shapes));

    // A handler may have released the service: then there is no framework, and this fails.
    const TagTree profile = FindOr(GetConfiguration(), Tag("Physics") / "Engine" / "Profile");
    // Decides who sends OnPostSteps: PhysicsSceneAdvanced for a remote simulator, EndCycle for a
    // local one.
    isRemote_ = FetchOr<std::string>(profile, "Backend", "RIR") == "Remote";
    simulation.engine = physics::CreateEngine(GetObjectTree(), profile);
    // One that has ended goes on telling while somebody still works with it, even when the next one has
    // begun.
    const auto handle = [&](auto method)
    {
        // The simulation is captured by reference. Its address tells whether the sender still
        // belongs to the current run.
        return [this, &simulation, method](auto&&... arguments)
        {
            if (simulation_.get() == &simulation && !simulation.isEnding)
                (this->*method)(arguments...);
        };
    };
    using Self = UKelvorSimulationService;
    // Connected before the scene is created, since a local engine sends this from within
    // CreateScene.
    simulation.engine->SceneReady.Connect(handle(&Self::PhysicsSceneReady));
    // Bypasses the filter above, so errors of a simulation that has ended are still reported.
    simulation.engine->Error.Connect([this, &simulation](const TagTree& record)
                                     { PhysicsSceneError(simulation, record); });
    // A local engine has the scene ready before it returns.
    simulation.scene = simulation.engine->CreateScene(*shapes);
    // A handler of the signals above may have ended it. Going on would set activeScene_ to a scene
    // that is about to go.
    if (simulation.isEnding)
        return;
    physics::Scene& scene = *simulation.scene;
    scene.Advanced.Connect(handle(&Self::PhysicsSceneAdvanced));
    scene.RayHit.Connect(handle(&Self::PhysicsSceneCastRay));
    scene.RayMissed.Connect(handle(&Self::PhysicsSceneCastRayMiss));
    // For a local engine this is already set; for a remote one it makes the scene known before its
    // bodies arrive.
    activeScene_ = &scene;
    Log("Scene created.");
}

void UKelvorSimulationService::Stop(EKelvorResult& result)
{
    Try(result, this,
        [&]
        {
            // The second test relies on a rule: while activeScene_ is set, simulation_ is too. The
            // scene is also missing early in a start, so stopping then is refused.
            if (!activeScene_ || simulation_->isEnding)
                ORVAN_RAISE(diag::LogicError, "simulation is already stopped");
            LogDebug("Stopping Simulation.");
            EndSimulation();
            Log("Simulation stopped.");
        });
}

/// Tells everybody, who may still ask the scene for what it has to say, and drops it as soon as nobody works
/// with it any more.
void UKelvorSimulationService::EndSimulation()
{
    // Keeps grip, scene and engine alive until the last handler below has returned, although the
    // member is cleared before.
    const auto simulation = simulation_;
    // A handler that stops the simulation once more comes back here and leaves at once, so each
    // event is sent a single time.
    if (!simulation || std::exchange(simulation->isEnding, true))
        return;
    simulation->grip = nullptr; // lets go by a message, for which a handler may leave no router
    UnregisterTickFunctions();
    // Sent before OnUnlocked and while activeScene_ is still set, so that handlers can read the
    // scene's final state.
    if (simulation->scene || activeScene_) // a local engine's is active before it is handed over
        OnStateTransitioned.Broadcast(EKelvorSimulationState::stopped);
    if (simulation->isLocked)
        OnUnlocked.Broadcast();
    // The next simulation must not inherit a phase or a limit, which counts steps of this scene.
    phase_ = "Idle";
    phaseStepsLimit_ = 0;
    // Cleared before simulation_, which keeps the rule that an active scene has a simulation.
    activeScene_ = nullptr;
    simulation_ = nullptr;
}

void UKelvorSimulationService::Release()
{
    // Comes first, as ending it still needs the object tree and the handlers.
    EndSimulation();
    // Also when it is collected alone: entities that are set up later would find what is left of it.
    if (IsValid() && TryFetch<UKelvorSimulationService>(GetObjectTree()) == this)
        orvan::rt::bits::ttree::Unregister<UKelvorSimulationService>(GetObjectTree());
    UKelvorTarskBase::Release();
}

// Needs at least one body: a scene that is still being made, or an empty one, doesn't count as
// running.
bool UKelvorSimulationService::Running() const
{
    const auto* const bodies = activeScene_ ? activeScene_->GetBodies() : nullptr;
    return bodies && bodies->Size() > 0;
}

// Looked up at each call and not kept, so changed settings take effect with the next cycle.
const TagTree& UKelvorSimulationService::GetConfiguration() const
{
    return Fetch<TagTree>(GetObjectTree());
}

/// The world that the simulation takes place in, as long as there is one.
UWorld* UKelvorSimulationService::FindWorld() const
{
    UWorld* const world = level_ ? level_->GetWorld() : nullptr;
    return IsLive(world) ? world : nullptr;
}

void UKelvorSimulationService::RegisterTickFunctions()
{
    beginTick_.RegisterTickFunction(level_.Get());
    endTick_.RegisterTickFunction(level_.Get());
    // Makes EndTick wait for BeginTick. Without it, the two could swap, and the wait would be for
    // the steps of the cycle before.
    endTick_.AddPrerequisite(beginTick_);
}

void UKelvorSimulationService::UnregisterTickFunctions()
{
    endTick_.RemovePrerequisite(beginTick_);
    beginTick_.UnRegisterTickFunction();
    endTick_.UnRegisterTickFunction();
}

// An opaque handle: whoever holds it keeps the scene and its bodies alive without seeing their
// type. Null while the simulation is ending.
std::shared_ptr<const void> UKelvorSimulationService::GetSimulation() const
{
    return simulation_ && !simulation_->isEnding ? simulation_ : nullptr;
}

// Takes a body out of the scene's sight without removing it: it is made immovable and shifted far
// away. Unknown tags and bodies of other kinds are passed over silently.
void UKelvorSimulationService::PutAway(const orvan::const_string& tag)
{
    // Twice the limit, so that even a vertex at -kFarthest arrives at +kFarthest.
    constexpr orvan::numeric::Vector3 kFarAway = {2 * physics::solver::kFarthest, 0, 0};
    Try(this,
        [&]
        {
            if (!GetSimulation())
                return;
            const auto* const bodies = activeScene_ ? activeScene_->GetBodies() : nullptr;
            if (!bodies)
            {
                // There is nothing to move yet, so the tag is kept for PhysicsSceneReady.
                simulation_->released.push_back(tag);
                return;
            }
            // Garments are searched before solids, so a garment wins if both have the tag.
            const auto* node = Find(*bodies, Tag("Garments") / tag);
            if (!node)
                node = Find(*bodies, Tag("Solids") / tag);
            auto* const body =
                node ? dynamic_cast<physics::PolyhedralBody*>(physics::GetBody(*node)) : nullptr;
            if (!body)
                return;
            // Lets go first; a grip would go on pulling at a body that is being moved.
            if (simulation_->gripped == body)
                simulation_->grip = nullptr;
            // Without other properties, nothing holds it on the body, and without this one nothing moves it.
            TagTree properties;
            MergeAssign(properties, "InverseMass", 0);
            body->SetProperties(properties);
            // The same mask serves for reading and writing, so nothing but positions is replaced.
            const TagTree request = geo::MakeMask({geo::kPositions});
            TagTree mesh;
            body->YieldMesh(mesh, request);
            // Who was set up anew may be released again.
            for (orvan::numeric::Vector3& position : Fetch(mesh, geo::kPositions))
            {
                // Vertices that are already out there stay, so repeated calls don't push them
                // further and further.
                if (!physics::solver::HasLeft(position))
                    position += kFarAway;
            }
            body->UpdateMesh(mesh, request);
        });
}

void UKelvorSimulationService::PhysicsSceneReady(physics::Scene& scene)
{
    const auto simulation = simulation_; // which a handler may stop
    // Set here too, since a local engine sends this before CreateScene has returned the scene.
    activeScene_ = &scene;
    // Without bodies, no started event is sent and no tick is registered; Start then finds that
    // nothing is running.
    if (!scene.GetBodies())
    {
        LogWarning("Simulation failed.");
        return;
    }
    // Whose handlers may already ask for the time step.
    combineSubSteps_ = Find(GetConfiguration(), kSettings / "SubSteps" / "Combine") != nullptr;
    // Equal to the steps already done, so the first BeginTick sends a cycle right away.
    targetSteps_ = scene.GetSteps();
    cycleSeconds_ = 0;
    stepping_ = {};
    OnStateTransitioned.Broadcast(EKelvorSimulationState::started);
    // A handler has stopped or replaced the simulation; its ticks must not be registered for a
    // scene that is gone.
    if (activeScene_ != &scene)
        return;
    RegisterTickFunctions();
    Log("Simulation started.");
    // The list can't grow during the loop, because PutAway finds bodies now and no longer appends.
    for (const orvan::const_string& tag : simulation->released)
        PutAway(tag);
}

/// An error of a scene that has no bodies yet means that it will never have any.
void UKelvorSimulationService::PhysicsSceneError(const FSimulation& origin, const TagTree& record)
{
    const auto simulation = simulation_; // which a handler may stop
    // Requires that the error comes from the current simulation. Later errors, or those of an
    // earlier simulation, are reported and end nothing.
    const bool isRefused = simulation.get() == &origin && !(activeScene_ && activeScene_->GetBodies());
    // Before the broadcast, whose handlers may stop the simulation and so take away the chance to
    // mark it.
    if (isRefused)
        simulation->isRefused = true;
    // Has a Try of its own, so a failing report doesn't keep the simulation from being ended.
    Try(this, [&] { GetTarsk().BroadcastException(record, "physics scene error handler"); });
    if (!isRefused || simulation_ != simulation)
        return;
    LogWarning("Simulation failed.");
    EndSimulation();
}

// For a remote simulator, closes the cycle when the answer arrives. With a target of 12 steps, an
// answer at step 10 sends nothing.
void UKelvorSimulationService::PhysicsSceneAdvanced()
{
    // Reads the sum of seconds and resets it in one go, so that no time is reported twice.
    if (isRemote_ && activeScene_ && activeScene_->GetSteps() == targetSteps_)
        OnPostSteps.Broadcast(std::exchange(cycleSeconds_, 0.f));
}

void UKelvorSimulationService::BeginTick(float)
{
    beginTickCycles_ = FPlatformTime::Cycles();
    Try(
        this,
        [&]
        {
            // While a simulator lags behind the target, no new steps are sent, and so they don't
            // pile up.
            if (Running() && activeScene_->GetSteps() >= targetSteps_)
                Advance();
        },
        "void __cdecl UKelvorSimulationService::BeginTick(float)");
}

/// Sends the steps of a new cycle.
void UKelvorSimulationService::Advance()
{
    // Also keeps the scene alive, to which a plain reference is held below.
    const auto simulation = simulation_; // which a handler may stop
    physics::Scene& scene = *activeScene_;
    const auto [subSteps, timeStep, isDivided] = stepping_.GetSteps(scene, GetConfiguration());
    // Counts from what has really been done, in case the scene isn't exactly at the former target.
    targetSteps_ = scene.GetSteps();

    TagTree parameters;
    // Sent along when the time step was divided; otherwise the scene isn't told any.
    if (isDivided)
        MergeAssign(parameters, "TimeStep", timeStep);
    const UWorld* const world = FindWorld();
    if (world && world->scene && Find(GetConfiguration(), kSettings / "Wind"))
    {
        const FVector velocity = DrawWind(world->scene->wind);
        if (velocity != FVector{0, 0, 0})
            Merge(parameters, Tag("Wind") / "Velocity", physics::MakeVectorTree(ToPhysics(velocity)));
    }

    // With four substeps, combining gives one batch of four steps; otherwise there are four
    // batches of one step, each with its own OnPreStep.
    const unsigned batches = combineSubSteps_ ? 1 : subSteps;
    const unsigned steps = subSteps / batches;
    for (unsigned batch = 0; batch < batches; ++batch)
    {
        // Four steps of 0.005 s make 0.02 s for a combined batch, against 0.005 s for each single
        // one.
        const float seconds = static_cast<float>(steps) * timeStep;
        OnPreStep.Broadcast(seconds);
        // A handler of OnPreStep may have stopped the simulation; the rest of the batches is
        // dropped then.
        if (activeScene_ != &scene)
            return;
        scene.Advance(steps, parameters.Size() > 0 ? &parameters : nullptr);
        // Checked again, since advancing can raise an error or an event whose handler stops the
        // simulation.
        if (activeScene_ != &scene)
            return;
        targetSteps_ += steps; // not before, or nothing would follow steps that have failed
        cycleSeconds_ += seconds;
    }
    STAT_Kelvor_SubSteps.Set(subSteps);
}

void UKelvorSimulationService::EndTick(float)
{
    {
        // The braces end this counter with the wait, so the roundtrip below is measured
        // separately.
        const FScopeCycleCounter counter(STAT_Kelvor_Rendezvous);
        Try(
            this,
            [&]
            {
                try
                {
                    EndCycle();
                }
                catch (...)
                {
                    EKelvorResult ignored;
                    // A cycle that fails once would probably fail in each frame, so the simulation
                    // stops. Stop reports through a result of its own, and the original error is
                    // passed on afterwards.
                    Stop(ignored);
                    throw;
                }
            },
            "void __cdecl UKelvorSimulationService::EndTick(float)");
    }
    // Covers everything since BeginTick, including what the editor did between the two ticks.
    STAT_Kelvor_Roundtrip.Set(FPlatformTime::Cycles() - beginTickCycles_);
}

/// Waits for the steps that were sent, and closes the cycle.
void UKelvorSimulationService::EndCycle()
{
    const auto simulation = simulation_;
    const TagTree& configuration = GetConfiguration();
    const TagTree* options = nullptr;
    // The first cycle may have its own patience; without Lead, the options of the other cycles
    // apply.
    if (activeScene_ && activeScene_->GetSteps() == 0)
        options = Find(configuration, kRendezvous / "Lead");
    if (!options)
        options = Find(configuration, kRendezvous / "Advance");
    // Ends as well when the scene or its bodies are gone. If it gives up before the target is
    // reached, BeginTick holds back new steps until the scene has caught up.
    orvan::kelvor::Rendezvous(*this, options,
                              [this] {
                                  return !activeScene_ || !activeScene_->GetBodies() ||
                                         activeScene_->GetSteps() >= targetSteps_;
                              });
    // The wait lets handlers run, so the simulation may be another one by now.
    if (!activeScene_ || simulation_ != simulation)
        return;
    RecordDurations(activeScene_->Statistics(geo::SimulationDurations()));
    // A remote simulator's cycle is closed in PhysicsSceneAdvanced instead; sending it here too
    // would announce it twice.
    if (!isRemote_)
        OnPostSteps.Broadcast(std::exchange(cycleSeconds_, 0.f));
    if (!activeScene_ || simulation_ != simulation)
        return;
    // A limit of 0 means none. With a limit of 110, the phase gives way to Idle in the first cycle
    // whose target is beyond 110.
    if (phaseStepsLimit_ != 0 && targetSteps_ > phaseStepsLimit_)
        SelectPhase("Idle", -1);
    stepping_.EndFrame();
}

// The time of a whole cycle, not of a substep: four substeps of 0.005 s give 0.02 s. Without a
// scene, an error is reported and the editor's fixed step returned.
float UKelvorSimulationService::GetTimeStep()
{
    return Try(
        this,
        [&]
        {
            if (!activeScene_)
                ORVAN_RAISE(diag::LogicError, "simulation is not running");
            const auto& steps = stepping_.GetSteps(*activeScene_, GetConfiguration());
            return static_cast<float>(steps.number) * steps.seconds;
        },
        static_cast<float>(FApp::FixedDeltaTime));
}

void UKelvorSimulationService::SelectPhase(EKelvorResult& result, FString phase, std::int32_t steps)
{
    Try(result, this,
        [&]
        {
            // Selected before it is checked: a phase without settings still takes effect, and the
            // user gets a mere warning.
            SelectPhase(phase, steps);
            const auto name = ToConstString(phase);
            // The service selects these itself, and they need no settings.
            const bool isBuiltIn = name == "Idle" || name == "Fitting";
            if (!isBuiltIn && !FindOr(GetConfiguration(), kSettings / "Phases").FindUnique(name))
                LogWarning("Phase isn't configured (Name={}).", phase);
        });
}

// Replaces the scene's parameters by those of the phase and turns its number of steps into an
// absolute limit for EndCycle.
void UKelvorSimulationService::SelectPhase(const FString& phase, std::int32_t steps)
{
    if (!activeScene_)
        ORVAN_RAISE(diag::LogicError, "simulation is not running");
    const TagTree& phases = FindOr(GetConfiguration(), kSettings / "Phases");
    const auto* const found = phases.FindUnique(ToConstString(phase));
    // A phase that isn't configured acts like one with empty settings.
    const TagTree& settings = found ? found->tree : orvan::rt::bits::ttree::EmptyTree();
    activeScene_->SetParameters(FindOr(settings, "SimulationParameters"));
    // The caller's number goes before the configured one; if both are missing, -1 remains and
    // there is no limit.
    if (steps == -1)
        steps = FetchOr(settings, "StepsLimit", -1);

    unsigned limit = 0;
    if (steps != -1)
    {
        // Counted from the present step: 50 steps at step 200 end at 250.
        limit = static_cast<unsigned>(steps) + activeScene_->GetSteps();
        // Selecting the current phase again can prolong but not shorten it: a limit of 300
        // outlasts a new one of 250.
        if (phase == phase_)
            limit = std::max(limit, phaseStepsLimit_);
    }
    // Stored last, so a failure above leaves the former phase and limit together.
    phaseStepsLimit_ = limit;
    phase_ = phase;
}

// Just sends the ray. The answer comes through OnPick, possibly later, and the entity is merely
// cleared here.
void UKelvorSimulationService::Pick(EKelvorResult& result, UKelvorSimulationEntity*& entity,
                                    const FVector& rayOrigin, const FVector& rayDirection, std::int32_t group)
{
    entity = nullptr;
    result = EKelvorResult::failed;
    if (!Running())
        return;
    Try(result, this,
        [&]
        {
            // Holds the scene during the call, as a handler of an answer that comes at once may
            // stop the simulation.
            const auto simulation = simulation_;
            unsigned particle;
            // The token 0 marks a pick, which can't be taken for a grip.
            activeScene_->CastRay(ToRay(rayOrigin, rayDirection), particle, ToGroup(group), 0);
        });
}

void UKelvorSimulationService::AcquireGrip(EKelvorResult& result, UKelvorSimulationEntity*& entity,
                                           const FVector& rayOrigin, const FVector& rayDirection,
                                           std::int32_t group, FString profile)
{
    entity = nullptr;
    result = EKelvorResult::failed;
    // Done even if nothing is running: it drops the old grip and draws the token under which this
    // request is sent.
    ReleaseGrip();
    if (!Running())
        return;
    Try(result, this,
        [&]
        {
            const TagTree* const profiles =
                Find(GetConfiguration(), Tag("Physics") / "Rir" / "Grip"); // unless the simulator has them
            const auto name = ToConstString(profile);
            if (profiles && name != "Soft" && !profiles->FindUnique(name)) // which is the default
                LogWarning("Grip profile isn't configured (Name={}).", profile);
            // Kept for PhysicsSceneCastRay, which makes the grip when the answer arrives, by when
            // the arguments are gone. They must be set before the ray is cast, because the answer
            // may come within the call.
            gripRayOrigin_ = rayOrigin;
            gripRayDirection_ = rayDirection;
            gripProfile_ = std::move(profile);
            const auto simulation = simulation_;
            unsigned particle;
            activeScene_->CastRay(ToRay(rayOrigin, rayDirection), particle, ToGroup(group), gripToken_);
        });
}

void UKelvorSimulationService::PhysicsSceneCastRay(physics::Body& body, unsigned particle, unsigned token)
{
    Try(this,
        [&]
        {
            // Other kinds of bodies can't be gripped; a hit on them is told like a miss, with no
            // entity and particle -1.
            auto* const cloth = dynamic_cast<physics::ClothBody*>(&body);
            UKelvorSimulationEntity* const entity = cloth ? FindEntity(body) : nullptr;
            // An answer to a request that was released or replaced in the meantime has an older
            // token and makes no grip.
            if (cloth && token == gripToken_)
            {
                // The old grip lets go before the new one is made, so there are never two at once.
                simulation_->grip = nullptr;
                simulation_->grip = cloth->CreateGrip(particle, ToConstString(gripProfile_));
                simulation_->gripped = cloth;
                // Starts from the ray of the request, so that later drags by pointer continue from
                // there.
                simulation_->grip->SetupPointer(ToRay(gripRayOrigin_, gripRayDirection_));
            }
            BroadcastRay(entity, entity ? static_cast<std::int32_t>(particle) : -1, token);
        });
}

void UKelvorSimulationService::PhysicsSceneCastRayMiss(unsigned token)
{
    // A miss is announced too, so that whoever asked isn't left waiting.
    Try(this, [&] { BroadcastRay(nullptr, -1, token); });
}

void UKelvorSimulationService::BroadcastRay(UKelvorSimulationEntity* entity, std::int32_t particle,
                                            unsigned token) const
{
    (token == gripToken_ ? OnGrip : OnPick).Broadcast(entity, particle);
}

/// The entity that a body belongs to: one of those whose handlers have written the shapes.
UKelvorSimulationEntity* UKelvorSimulationService::FindEntity(const physics::Body& body) const
{
    // The visit goes on after a match, so further objects are skipped and the first one stays.
    UKelvorSimulationEntity* found = nullptr;
    OnLocked.VisitObjects(
        [&](UObject& object)
        {
            auto* const entity = found ? nullptr : Cast<UKelvorSimulationEntity>(&object);
            if (entity && entity->GetBody() == &body)
                found = entity;
        });
    return found;
}

// Fails quietly while nothing is gripped, for instance because the ray's answer hasn't come yet.
void UKelvorSimulationService::DragGripByPointer(EKelvorResult& result, const FVector& rayOrigin,
                                                 const FVector& rayDirection)
{
    result = EKelvorResult::failed;
    if (!Gripped())
        return;
    Try(result, this, [&] { simulation_->grip->DragByPointer(ToRay(rayOrigin, rayDirection)); });
}

// Marked as deprecated in StaticClass; does the same as DragGripByPointer.
void UKelvorSimulationService::DragGrip(EKelvorResult& result, const FVector& rayOrigin,
                                        const FVector& rayDirection)
{
    DragGripByPointer(result, rayOrigin, rayDirection);
}

void UKelvorSimulationService::DragGripByPosition(EKelvorResult& result, const FVector& positions)
{
    result = EKelvorResult::failed;
    if (!Gripped())
        return;
    // Moves the grip to a point rather than along a ray; the point is given in the editor's axes.
    Try(result, this, [&] { simulation_->grip->Move(ToPhysics(positions)); });
}

void UKelvorSimulationService::ReleaseGrip()
{
    DrawGripToken(); // an answer that is still on its way must not grip any more
    if (simulation_)
        simulation_->grip = nullptr;
}

bool UKelvorSimulationService::Gripped() const
{
    // The scene is tested first, because it guarantees that simulation_ can be followed.
    return activeScene_ && simulation_->grip;
}

/// A token that no earlier request has, nor any pick, which all have 0.
void UKelvorSimulationService::DrawGripToken()
{
    // Excluded along with 0, so that an answer to the request just before can't match by chance.
    const unsigned former = gripToken_;
    do
        orvan::rt::bits::os::FillRandom(&gripToken_, sizeof gripToken_);
    while (gripToken_ == 0 || gripToken_ == former);
}

void UKelvorSimulationService::YieldSummaryStatistics(EKelvorResult& result, UKelvorDocument*& statistics,
                                                      bool position, bool linearVelocity,
                                                      bool particlesVelocity, bool particlesVelocityOverLimit,
                                                      bool stitching) const
{
    result = EKelvorResult::failed;
    // Needs a scene but no bodies, unlike Pick and AcquireGrip; without one, the result is failed
    // and statistics stays as it was.
    if (!activeScene_)
        return;
    Try(
        result, this,
        [&]
        {
            // Durations are part of each request, and the flags add to them.
            TagTree request = geo::SimulationDurations();
            for (const auto& [isWanted, tag] :
                 {std::pair(position, "Position"), std::pair(linearVelocity, "LinearVelocity"),
                  std::pair(particlesVelocity, "ParticlesVelocity"),
                  std::pair(particlesVelocityOverLimit, "ParticlesVelocityOverLimit"),
                  std::pair(stitching, "Stitching")})
            {
                if (isWanted)
                    request.Append(tag);
            }
            // Appends a copy of what has been gathered so far, so this has to come after the loop;
            // a tag that is added later would be missing from it.
            request.Append("Persist", TagTree(request));
            statistics = orvan::kelvor::MakeDocument(GetTarsk(), activeScene_->Statistics(request));
        },
        "void __cdecl UKelvorSimulationService::YieldSummaryStatistics(enum EKelvorResult &,class "
        "UKelvorDocument *&,bool,bool,bool,bool,bool) const");
}
