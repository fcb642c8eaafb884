#pragma once

#include "Source/Kelvor/entities/garment.hpp"
#include "engine/world/frame.hpp"
#include "engine/world/mesh_asset.hpp"
#include "physics/solver/solver.hpp"

namespace orvan::physics
{

class RigidBody;

} // namespace orvan::physics

/// Declared for scripts; no function takes it.
enum class EKelvorCharacterJointSpace : std::uint8_t
{
    relative,
    absolute,
    skinnable
};

const UEnum& StaticEnum(EKelvorCharacterJointSpace);

using FKelvorCharacterChangedDelegate = TMulticastScriptDelegate<>;

/// Whoever wears garments.
class UKelvorCharacterEntity : public UKelvorSimulationEntity
{
public:
    static const UClass& StaticClass();

    virtual FString GetDirectory() const;

    /// Its body as a mesh document, or null before that was read.
    virtual UKelvorDocumentReference* GetMesh() const;

    /// The body, and a geometry for each of its parts under the given transform.
    virtual void Yield(EKelvorResult& result, UKelvorDocumentReference*& mesh,
                       TArray<UKelvorNumericGeometry*>& geometries, const FTransform& transformations) const;

    /// Notes where on the body each vertex of the garment is.
    virtual void Snap(EKelvorResult& result, UKelvorGarmentEntity* garment) const;

    /// Puts the garment back to those places, after the body has moved or changed.
    virtual void Resnap(EKelvorResult& result, UKelvorGarmentEntity* garment, bool smooth, bool uvs) const;

    /// The body has moved, or its components have gone.
    FKelvorCharacterChangedDelegate OnChanged;
};

/// A component that a character is made of.
struct FKelvorSkeletalCharacterPart
{
    static const UScriptStruct& StaticStruct();

    USkeletalMeshComponent* MeshComponent = nullptr;
    std::int32_t lodLevel = 0;
};

/// A character of the editor's own skeletal meshes, whose body follows the pose of one of them.
class UKelvorSkeletalCharacterEntity : public UKelvorCharacterEntity
{
public:
    static const UClass& StaticClass();

    void Setup(EKelvorResult& result, UKelvorTarsk* tarsk, USkeletalMeshComponent* skeletalMesh,
               std::int32_t lodLevel, bool deferAccess);

    /// Deferred, the body is read when it is first needed.
    void SetupParts(EKelvorResult& result, UKelvorTarsk* tarsk, USkeletalMeshComponent* masterPose,
                    const TArray<USkeletalMeshComponent*>& meshParts, const TArray<std::int32_t>& lodLevels,
                    bool deferAccess);

    std::int32_t GetLodLevel(std::int32_t part) const;

    USkeletalMeshComponent* GetMasterPose() const { return meshComponent_; }

    USkeletalMeshComponent* GetSkeletalMesh(std::int32_t part) const;

    FString GetDirectory() const override { return {}; }

    UKelvorDocumentReference* GetMesh() const override;
    void Yield(EKelvorResult& result, UKelvorDocumentReference*& mesh,
               TArray<UKelvorNumericGeometry*>& geometries, const FTransform& transformations) const override;
    void Snap(EKelvorResult& result, UKelvorGarmentEntity* garment) const override;
    void Resnap(EKelvorResult& result, UKelvorGarmentEntity* garment, bool smooth, bool uvs) const override;

    /// None: a character can't be picked.
    orvan::physics::Body* GetBody() override { return nullptr; }

    bool IsValid() const override;
    void Release() override;

private:
    /// What a simulated body can't change.
    struct FTopology
    {
        std::string digest;
        std::size_t verticesNum;

        friend bool operator==(const FTopology&, const FTopology&) = default;
    };

    static FTopology MeasureTopology(orvan::TagTree& body);

    void BoneTransformsFinalized();
    void SimulationLocked(UKelvorDocumentReference* shapesGraph);
    void SimulationStateTransitioned(EKelvorSimulationState state);
    bool AreComponentsLive() const;
    bool CanBeRead() const;
    TArray<TWeakObjectPtr<USkeletalMesh>> GetMeshes() const;
    USkeletalMeshComponent& FindLeader() const;
    void FollowLeader();
    bool Tick();
    orvan::TagTree& FetchBody() const;
    void Pose() const;
    void GuideBody(std::span<const orvan::numeric::Vector3> former) const;
    void PutBody() const;
    bool IsBodyBehind() const;
    void FindGarmentsLeftBehind() const;

    USkeletalMeshComponent* meshComponent_ = nullptr;    // whose pose the others take
    USkeletalMeshComponent* cachedMasterPose_ = nullptr; // which tells of each pose: that one or its leader
    mutable USkeletalMesh* cachedMeshAsset_ = nullptr;   // to whose bones the body is bound
    mutable TArray<FKelvorSkeletalCharacterPart> parts_;
    mutable TArray<UKelvorNumericGeometry*> geometries_;

    // The body as it was bound to its bones, and as it is now: one mesh for all parts, which are its
    // components. It is read anew when a part gets another mesh.
    mutable orvan::TagTree boundBody_;
    mutable std::shared_ptr<orvan::TagTree> body_;
    mutable TArray<TWeakObjectPtr<USkeletalMesh>> readMeshes_; // that it comes from
    TArray<TWeakObjectPtr<USkeletalMesh>> noticedMeshes_;      // at the last change
    TArray<FTransform> pose_;                                  // of the body
    /// While the simulation runs, if the shape in it is this character's.
    orvan::physics::RigidBody* guidedBody_ = nullptr;
    std::optional<FTopology> simulatedTopology_; // of the shape that it has written
    mutable bool isBodyGuided_ = false;          // the body still has that topology
    mutable unsigned departure_ = 0;             // the steps that were done when it last began to move
    mutable orvan::physics::solver::JumpDetector jumps_;
    FDelegateHandle notification_;
    FTSTicker::FDelegateHandle ticker_;
};
