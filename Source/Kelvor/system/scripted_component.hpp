#pragma once

#include "engine/world/frame.hpp"
#include "engine/world/mesh_asset.hpp"

/// An actor that may also tick in a world that is only being edited.
class AKelvorActor : public AActor
{
public:
    static const UClass& StaticClass();

    bool ShouldTickIfViewportsOnly() const override;

    bool tickInEditor = false;
};

/// A component whose life scripts follow by events, in the editor as in a game.
template <typename Base>
class TKelvorComponent : public Base
{
public:
    void OnRegister() override;
    void OnUnregister() override;
    void PostEditChangeProperty(const FPropertyChangedEvent& event) override;

    /// Whether it can tick at all: counts when it is registered.
    bool allowTick = false;
    /// Whether it does so now.
    bool enableTick = true;

private:
    void RemoveTicker();

    FTSTicker::FDelegateHandle tickerHandle_;
};

/// The same with a place in the world.
template <typename Base>
class TKelvorSceneComponent : public TKelvorComponent<Base>
{
public:
    void OnUpdateTransform(EUpdateTransformFlags flags, ETeleportType teleport) override;
    void PostEditComponentMove(bool isFinished) override;
};

extern template class TKelvorComponent<UActorComponent>;
extern template class TKelvorSceneComponent<USceneComponent>;
extern template class TKelvorSceneComponent<USkeletalMeshComponent>;

class UKelvorActorComponent : public TKelvorComponent<UActorComponent>
{
public:
    static const UClass& StaticClass();
};

class UKelvorSceneComponent : public TKelvorSceneComponent<USceneComponent>
{
public:
    static const UClass& StaticClass();
};

class UKelvorSkeletalMeshComponent : public TKelvorSceneComponent<USkeletalMeshComponent>
{
public:
    static const UClass& StaticClass();
};
