#pragma once

#include "Source/Kelvor/services/document.hpp"
#include "Source/Kelvor/services/simulation_entity.hpp"
#include "Source/Kelvor/services/simulation_stepping.hpp"
#include "engine/core/math.hpp"
#include "engine/world/tick_function.hpp"

#include <memory>

namespace orvan::physics
{

class Body;
class Scene;

} // namespace orvan::physics

enum class EKelvorSimulationState : std::uint8_t
{
    stopped,
    started
};

const UEnum& StaticEnum(EKelvorSimulationState);

using FKelvorSimulationLockedDelegate = TMulticastScriptDelegate<UKelvorDocumentReference*>;
using FKelvorSimulationUnlockedDelegate = TMulticastScriptDelegate<>;
using FKelvorSimulationStateTransitionedDelegate = TMulticastScriptDelegate<EKelvorSimulationState>;
using FKelvorSimulationAdvancedDelegate = TMulticastScriptDelegate<float>;
using FKelvorSimulationPickedDelegate = TMulticastScriptDelegate<UKelvorSimulationEntity*, std::int32_t>;

/// Runs a method of an object in each frame.
template <typename Target>
class TKelvorTickFunction : public FTickFunction
{
public:
    void Bind(Target& target, void (Target::*method)(float), const FString& name)
    {
        target_ = &target;
        method_ = method;
        name_ = name;
    }

    void ExecuteTick(float seconds) override { (target_->*method_)(seconds); }

    FString DiagnosticMessage() override
    {
        return (target_ ? target_->GetFullName() : FString("<NULL>")) + "[" + name_ + "]";
    }

    FName DiagnosticContext(bool isDetailed) override
    {
        const FString context = Target::StaticClass().GetFName().ToString();
        return FName(isDetailed && target_ ? context + "/" + target_->GetFullName() : context);
    }

private:
    Target* target_ = nullptr;
    void (Target::*method_)(float) = nullptr;
    FString name_;
};

/// Runs one simulation in the editor, a step for each frame.
///
/// Entities bind to its events: they write their shapes when it is locked, take their bodies when it has
/// started, and drop them when it has stopped. Their handlers may stop the simulation and release the
/// service at any time.
class UKelvorSimulationService : public UKelvorTarskBase
{
public:
    static const UClass& StaticClass();

    /// The context is any object of the world that the simulation takes place in.
    void Setup(EKelvorResult& result, UKelvorTarsk* tarsk, UObject* context);
    /// Fails also when a handler has ended the simulation before it returns.
    void Start(EKelvorResult& result);
    void Stop(EKelvorResult& result);

    /// Whether there is a scene, though it may not be ready.
    bool Locked() const { return activeScene_ != nullptr; }

    /// Whether there is a scene with bodies.
    bool Running() const;

    void SelectPhase(EKelvorResult& result, FString phase, std::int32_t steps);

    // The answers of these come as events.
    void Pick(EKelvorResult& result, UKelvorSimulationEntity*& entity, const FVector& rayOrigin,
              const FVector& rayDirection, std::int32_t group);
    void AcquireGrip(EKelvorResult& result, UKelvorSimulationEntity*& entity, const FVector& rayOrigin,
                     const FVector& rayDirection, std::int32_t group, FString profile);

    void DragGripByPointer(EKelvorResult& result, const FVector& rayOrigin, const FVector& rayDirection);
    void DragGrip(EKelvorResult& result, const FVector& rayOrigin, const FVector& rayDirection);
    void DragGripByPosition(EKelvorResult& result, const FVector& positions);
    void ReleaseGrip();
    bool Gripped() const;

    void YieldSummaryStatistics(EKelvorResult& result, UKelvorDocument*& statistics, bool position,
                                bool linearVelocity, bool particlesVelocity, bool particlesVelocityOverLimit,
                                bool stitching) const;

    void Release() override;

    // For the entities.

    /// Whether another process simulates.
    bool IsRemote() const { return isRemote_; }

    /// The scene of the present simulation, or null.
    orvan::physics::Scene* GetScene() const { return activeScene_; }

    /// The seconds that the coming steps simulate. Reports what goes wrong, and answers the frame's length.
    float GetTimeStep();

    /// Lets the coming steps simulate a frame of the usual length, however long it took.
    void RequestFixedStep() { stepping_.RequestFixedStep(); }

    /// What runs at present, which nobody can join any more, or null.
    std::shared_ptr<const void> GetSimulation() const;

    /// Puts the garment or the solid of an entity that is gone where it is in nobody's way, since no engine
    /// can take a body out of a running scene. A character's body stays, as it bears what is still worn.
    void PutAway(const orvan::const_string& tag);

    /// Whose shape stands at "Mannequin", where there is room for one.
    TWeakObjectPtr<UKelvorSimulationEntity> mannequin;

    FKelvorSimulationLockedDelegate OnLocked;
    FKelvorSimulationUnlockedDelegate OnUnlocked;
    FKelvorSimulationStateTransitionedDelegate OnStateTransitioned;
    FKelvorSimulationAdvancedDelegate OnPreStep;
    FKelvorSimulationAdvancedDelegate OnPostSteps;
    FKelvorSimulationPickedDelegate OnPick;
    FKelvorSimulationPickedDelegate OnGrip;

private:
    /// What exists between start and stop. Whoever calls out keeps a share of it, so that it outlives a
    /// handler that stops the simulation.
    struct FSimulation;

    void BeginTick(float seconds);
    void EndTick(float seconds);
    void RegisterTickFunctions();
    void UnregisterTickFunctions();

    void CreateScene(FSimulation& simulation);
    void EndSimulation();
    void PhysicsSceneReady(orvan::physics::Scene& scene);
    void PhysicsSceneError(const FSimulation& origin, const orvan::TagTree& record);
    void PhysicsSceneAdvanced();
    void PhysicsSceneCastRay(orvan::physics::Body& body, unsigned particle, unsigned token);
    void PhysicsSceneCastRayMiss(unsigned token);

    void Advance();
    void EndCycle();
    void SelectPhase(const FString& phase, std::int32_t steps);
    const orvan::TagTree& GetConfiguration() const;
    UWorld* FindWorld() const;
    UKelvorSimulationEntity* FindEntity(const orvan::physics::Body& body) const;
    void DrawGripToken();
    void BroadcastRay(UKelvorSimulationEntity* entity, std::int32_t particle, unsigned token) const;

    TWeakObjectPtr<ULevel> level_;
    std::shared_ptr<FSimulation> simulation_;
    orvan::physics::Scene* activeScene_ = nullptr;

    // Stepping. A cycle is open while the scene has done fewer steps than `targetSteps_`.
    bool isRemote_ = false;
    bool combineSubSteps_ = false;
    unsigned targetSteps_ = 0;
    orvan::kelvor::SimulationStepping stepping_;
    float cycleSeconds_ = 0; // that were sent and not told of yet
    std::uint32_t beginTickCycles_ = 0;
    TKelvorTickFunction<UKelvorSimulationService> beginTick_;
    TKelvorTickFunction<UKelvorSimulationService> endTick_;

    FString phase_ = "Idle";
    unsigned phaseStepsLimit_ = 0; // 0 for none

    // The last request for a grip, in the editor's axes.
    FVector gripRayOrigin_{};
    FVector gripRayDirection_{};
    FString gripProfile_;
    unsigned gripToken_ = 0;
};

namespace orvan::rt::bits::ttree
{

template <>
struct RegistryPath<UKelvorSimulationService>
{
    static constexpr auto kPath = Tag("Kelvor") / "Services" / "Simulation";
};

} // namespace orvan::rt::bits::ttree
