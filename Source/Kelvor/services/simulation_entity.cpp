#include "Source/Kelvor/services/simulation_entity.hpp"

#include "Source/Kelvor/services/simulation.hpp"
#include "engine/core/log.hpp"
#include "engine/object/declare.hpp"
#include "physics/engine/scene.hpp"

using orvan::kelvor::Try;
namespace physics = orvan::physics;

const UClass& UKelvorSimulationEntity::StaticClass()
{
    static const UClass type =
        declare::Class<UKelvorSimulationEntity, UKelvorTarskBase>(
            {"/Script/Kelvor", "services/simulation_280519"}, "KelvorSimulationEntity", "Kelvor|Simulation")
            .Flags(CLASS_Abstract)
            .Property("simulationService_", &UKelvorSimulationEntity::simulationService_,
                      CPF_Private | CPF_Transient)
            .Function("SetGroup", &UKelvorSimulationEntity::SetGroup, "result, group");
    return type;
}

void UKelvorSimulationEntity::BindSimulation()
{
    simulationService_ = TryFetch<UKelvorSimulationService>(GetObjectTree());
    if (!simulationService_)
        return;
    simulationService_->OnLocked.AddUnique(this, "SimulationLocked");
    simulationService_->OnStateTransitioned.AddUnique(this, "SimulationStateTransitioned");
    const auto simulation = simulationService_->GetSimulation();
    missedSimulation_ = simulation;
    if (simulation)
        LogWarning("Simulation runs without this entity until it is started again (Path={}).", GetPathName());
}

void UKelvorSimulationEntity::Release()
{
    if (UKelvorSimulationService* const service = std::exchange(simulationService_, nullptr))
    {
        service->OnStateTransitioned.Remove(this, "SimulationStateTransitioned");
        service->OnLocked.Remove(this, "SimulationLocked");
        if (IsLive(service))
            service->PutAway(GetShapeTag());
    }
    UKelvorTarskBase::Release();
}

bool UKelvorSimulationEntity::IsValid() const
{
    return UKelvorTarskBase::IsValid() && (!simulationService_ || simulationService_->IsValid());
}

physics::Body* UKelvorSimulationEntity::FindBody(const orvan::rt::bits::ttree::Path& path) const
{
    // In one that it has missed, the place may be that of what it was before it was set up anew.
    const auto missed = missedSimulation_.lock();
    if (!IsLive(simulationService_) || (missed && missed == simulationService_->GetSimulation()))
        return nullptr;
    physics::Scene* const scene = simulationService_->GetScene();
    const orvan::ObjectTree* const bodies = scene ? scene->GetBodies() : nullptr;
    const orvan::ObjectTree* const node = bodies ? Find(*bodies, path) : nullptr;
    return node ? physics::GetBody(*node) : nullptr;
}

orvan::const_string UKelvorSimulationEntity::GetShapeTag() const
{
    return orvan::rt::bits::str::Coerce<orvan::const_string>(GetUniqueID());
}

physics::Body* UKelvorSimulationEntity::GetBody()
{
    ReportFatalError("Pure virtual not implemented (UKelvorSimulationEntity::GetBody)");
    return nullptr;
}

void UKelvorSimulationEntity::SetGroup(EKelvorResult& result, std::int32_t group)
{
    bool hasBody = false;
    Try(result, this,
        [&]
        {
            if (physics::Body* const body = GetBody())
            {
                body->SetGroup(static_cast<unsigned>(group));
                hasBody = true;
            }
        });
    if (!hasBody)
        result = EKelvorResult::failed;
}
