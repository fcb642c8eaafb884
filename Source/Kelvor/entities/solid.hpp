#pragma once

#include "Source/Kelvor/services/simulation.hpp"
#include "engine/world/mesh_asset.hpp"

namespace orvan::physics
{

class RigidBody;

} // namespace orvan::physics

/// A static mesh that garments collide with, and that follows its component and the frame's.
class UKelvorSolidEntity : public UKelvorSimulationEntity
{
public:
    static const UClass& StaticClass();

    /// The frame's component says where the simulation's own space is.
    void Setup(EKelvorResult& result, UKelvorTarsk* tarsk, USceneComponent* frame, UStaticMeshComponent* mesh,
               std::int32_t lodLevel);

    /// None: a solid can't be picked.
    orvan::physics::Body* GetBody() override { return nullptr; }

    bool IsValid() const override;
    void Release() override;

private:
    void SimulationLocked(UKelvorDocumentReference* shapesGraph);
    void SimulationStateTransitioned(EKelvorSimulationState state);
    void TransformUpdated();
    const FStaticMeshLOD& FetchLod() const;

    USceneComponent* frameComponent_ = nullptr;
    UStaticMeshComponent* meshComponent_ = nullptr;
    std::int32_t lodLevel_ = 0;
    std::vector<orvan::numeric::Vector3>
        positions_; // of the shape that it has written, before its transformation
    orvan::physics::RigidBody* rigidBody_ = nullptr; // while the simulation runs
};
