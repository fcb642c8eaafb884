/*
 * Tests the delegate that tells of new poses on a skeletal mesh component, the pose that a
 * follower takes from its leader, and the materials that a mesh component reports.
 */
#include "engine/world/mesh_asset.hpp"

#include "engine/world/frame.hpp"
#include "engine/world/world.hpp"

#include <gtest/gtest.h>

TEST(SkeletalMeshComponent, TellsOfEachPoseOnce)
{
    UWorld& world = UWorld::CreateWorld(EWorldType::Editor);
    AActor* const actor = world.SpawnActor<AActor>();
    auto* const component = NewObject<USkeletalMeshComponent>(actor);
    component->RegisterComponent();
    int poses = 0;
    const FDelegateHandle handle =
        component->RegisterOnBoneTransformsFinalizedDelegate(TWeakObjectPtr(actor), [&] { ++poses; });

    RunFrame(0.1);
    EXPECT_EQ(poses, 0);
    component->SetBoneTransforms({{}, {.translation = {1, 2, 3}}});
    RunFrame(0.1);
    RunFrame(0.1);
    // Only the first of the two frames tells of the pose, as it hasn't changed since.
    EXPECT_EQ(poses, 1);
    component->SetBoneTransforms({{}});
    component->FinalizeBoneTransforms();
    RunFrame(0.1);
    // FinalizeBoneTransforms has told of this pose already, and the frame after it may not do so
    // again.
    EXPECT_EQ(poses, 2);

    auto* const follower = NewObject<USkeletalMeshComponent>(actor);
    follower->leaderPoseComponent = component;
    // The follower has no pose of its own and returns the single bone of its leader.
    EXPECT_EQ(follower->GetBoneTransforms().size(), 1);

    component->UnregisterOnBoneTransformsFinalizedDelegate(handle);
    component->FinalizeBoneTransforms();
    EXPECT_EQ(poses, 2);
    world.DestroyWorld();
    CollectGarbage();
}

TEST(MeshComponent, UsesTheMaterialsItHas)
{
    UWorld& world = UWorld::CreateWorld(EWorldType::Editor);
    auto* const component = NewObject<UStaticMeshComponent>(world.SpawnActor<AActor>());
    auto* const material = NewObject<UMaterial>();
    component->overrideMaterials = {nullptr, material};
    EXPECT_EQ(component->GetNumMaterials(), 2);
    EXPECT_EQ(component->GetMaterial(1), material);
    EXPECT_EQ(component->GetMaterial(2), nullptr);
    EXPECT_EQ(component->GetMaterial(-1), nullptr);
    TArray<UMaterialInterface*> used;
    component->GetUsedMaterials(used, false);
    // The empty slot 0 is left out.
    EXPECT_EQ(used, (TArray<UMaterialInterface*>{material}));
    world.DestroyWorld();
    CollectGarbage();
    // The default material must survive the collection, though nothing in this test refers to it.
    EXPECT_TRUE(IsLive(&UMaterial::GetDefaultMaterial()));
}
