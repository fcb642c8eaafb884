#pragma once

#include "engine/world/mesh_component.hpp"

#include <memory>
#include <optional>

/// A buffer that the graphics card has, and perhaps the processor, too.
template <typename Element>
struct TMeshBuffer
{
    bool isInitialized = false;
    std::optional<TArray<Element>> data;
};

/// A mesh at one level of detail.
struct FStaticMeshLOD
{
    TMeshBuffer<std::uint32_t> indices;
    TMeshBuffer<FVector3f> positions;
};

struct FStaticMeshRenderData
{
    /// The most detailed one first.
    TArray<FStaticMeshLOD> lods;
};

class UStaticMesh : public UObject
{
public:
    static const UClass& StaticClass();

    /// None while the mesh is being built.
    std::unique_ptr<FStaticMeshRenderData> renderData;
};

class UStaticMeshComponent : public UMeshComponent
{
public:
    static const UClass& StaticClass();

    UStaticMesh* GetStaticMesh() const { return staticMesh_; }

    void SetStaticMesh(UStaticMesh* mesh) { staticMesh_ = mesh; }

private:
    UStaticMesh* staticMesh_ = nullptr;
};

struct FBone
{
    FName name;
    /// Stands before it; -1 for the root.
    std::int32_t parent = -1;
    /// From the bone to the mesh, where the vertices were bound to it.
    FTransform bindPose;
};

/// A mesh with bones at one level of detail: one element for each vertex, but for the triangles.
struct FSkeletalMeshLOD
{
    TArray<FVector3f> positions;
    TArray<FVector3f> normals;
    TArray<FVector2f> uvs;
    /// Of the four bones that move the vertex most.
    TArray<orvan::numeric::Bytes4> boneIndices;
    TArray<orvan::numeric::Vector4> boneWeights;
    TArray<orvan::numeric::Triangle> triangles;
};

class USkeletalMesh : public UObject
{
public:
    static const UClass& StaticClass();

    TArray<FBone> bones;
    /// The most detailed one first.
    TArray<FSkeletalMeshLOD> lods;
};

class USkeletalMeshComponent : public UMeshComponent
{
public:
    static const UClass& StaticClass();

    USkeletalMeshComponent();

    /// From each bone to the component.
    const TArray<FTransform>& GetBoneTransforms() const
    {
        return leaderPoseComponent ? leaderPoseComponent->boneTransforms_ : boneTransforms_;
    }

    /// Takes a new pose, which is final after the component's next tick.
    void SetBoneTransforms(TArray<FTransform> transforms);

    /// Tells everyone of the pose now.
    void FinalizeBoneTransforms();

    /// Calls a function after each change of the pose, while its owner, a weak pointer, lives.
    template <typename WeakPointer, typename Function>
    FDelegateHandle RegisterOnBoneTransformsFinalizedDelegate(WeakPointer owner, Function function)
    {
        return boneTransformsFinalized_.Add(std::move(owner), std::move(function));
    }

    void UnregisterOnBoneTransformsFinalizedDelegate(FDelegateHandle handle)
    {
        boneTransformsFinalized_.Remove(handle);
    }

    void Tick(float seconds) override;

    USkeletalMesh* skeletalMesh = nullptr;
    /// Whose pose it takes in place of its own.
    USkeletalMeshComponent* leaderPoseComponent = nullptr;

private:
    TArray<FTransform> boneTransforms_;
    bool isPoseNew_ = false;
    TMulticastDelegate<> boneTransformsFinalized_;
};
