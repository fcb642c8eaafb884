#pragma once

#include "Source/Kelvor/system/tarsk.hpp"

namespace orvan::physics
{

class Body;

} // namespace orvan::physics

class UKelvorSimulationService;

/// Something that is simulated: a garment, a character or a solid.
///
/// A subclass shows two functions to scripts, which the service's events call:
/// `SimulationLocked(shapesGraph)` writes its shape, `SimulationStateTransitioned(state)` takes or drops its
/// body.
class UKelvorSimulationEntity : public UKelvorTarskBase
{
public:
    static const UClass& StaticClass();

    /// The body that can be picked and dragged, while the simulation runs; null for what has none.
    virtual orvan::physics::Body* GetBody();

    /// Sets the group that a pick can be restricted to. Fails without a report when there is no body.
    void SetGroup(EKelvorResult& result, std::int32_t group);

    /// Also whether the simulation that it takes part in can be used, if there is any.
    bool IsValid() const override;

    void Release() override;

protected:
    /// Takes part in the simulation of the framework object, if there is a service for one.
    void BindSimulation();

    /// The body at a place in the running scene, or null.
    orvan::physics::Body* FindBody(const orvan::rt::bits::ttree::Path& path) const;

    /// Under which its shape and its body stand among others of their kind.
    orvan::const_string GetShapeTag() const;

    UKelvorSimulationService* simulationService_ = nullptr;

private:
    std::weak_ptr<const void> missedSimulation_; // had begun when the entity was set up
};
