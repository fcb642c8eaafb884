/*
 * Describes the mesh types to the object system and announces the poses of skeletal components.
 * SetBoneTransforms only stores a pose and marks it as new; the next Tick then calls
 * FinalizeBoneTransforms. Several poses set between two ticks are therefore announced once, with
 * the last of them in place.
 */
#include "engine/world/mesh_asset.hpp"

#include "engine/object/declare.hpp"

namespace
{

constexpr FHeader kHeader = {"/Script/Engine", "world/mesh_asset"};

} // namespace

const UClass& UStaticMesh::StaticClass()
{
    static const UClass type = declare::Class<UStaticMesh, UObject>(kHeader, "StaticMesh");
    return type;
}

const UClass& UStaticMeshComponent::StaticClass()
{
    static const UClass type =
        declare::Class<UStaticMeshComponent, UMeshComponent>(kHeader, "StaticMeshComponent")
            .Property("StaticMesh", &UStaticMeshComponent::staticMesh_, CPF_Edit | CPF_Private);
    return type;
}

const UClass& USkeletalMesh::StaticClass()
{
    static const UClass type = declare::Class<USkeletalMesh, UObject>(kHeader, "SkeletalMesh");
    return type;
}

const UClass& USkeletalMeshComponent::StaticClass()
{
    static const UClass type =
        declare::Class<USkeletalMeshComponent, UMeshComponent>(kHeader, "SkeletalMeshComponent")
            .Flags(CLASS_EditInlineNew)
            .Property("SkeletalMesh", &USkeletalMeshComponent::skeletalMesh, CPF_Edit)
            .Property("LeaderPoseComponent", &USkeletalMeshComponent::leaderPoseComponent);
    return type;
}

USkeletalMeshComponent::USkeletalMeshComponent()
{
    // New poses are announced from Tick, so it has to run, in the editor as well.
    primaryComponentTick.canEverTick = true;
    ticksInEditor = true;
}

void USkeletalMeshComponent::SetBoneTransforms(TArray<FTransform> transforms)
{
    boneTransforms_ = std::move(transforms);
    isPoseNew_ = true;
}

void USkeletalMeshComponent::FinalizeBoneTransforms()
{
    const FCollectionHold hold;
    // Cleared before the broadcast, so that a pose set by a listener counts as new and is
    // announced at the next tick.
    isPoseNew_ = false;
    boneTransformsFinalized_.Broadcast();
}

void USkeletalMeshComponent::Tick(float seconds)
{
    UMeshComponent::Tick(seconds);
    if (isPoseNew_)
        FinalizeBoneTransforms();
}
