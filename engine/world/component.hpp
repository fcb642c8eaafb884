#pragma once

#include "engine/core/containers.hpp"
#include "engine/core/delegate.hpp"
#include "engine/core/math.hpp"
#include "engine/object/object.hpp"
#include "engine/world/tick_function.hpp"

class AActor;
class UActorComponent;
class USceneComponent;

/// Calls `Tick(seconds)` of an actor or a component, where the world lets it tick.
template <typename Target>
class TObjectTickFunction : public FTickFunction
{
public:
    explicit TObjectTickFunction(Target& target) : target_(target) {}

    void ExecuteTick(float seconds) override;

    FString DiagnosticMessage() override;

    FName DiagnosticContext(bool isDetailed) override;

private:
    Target& target_;
};

extern template class TObjectTickFunction<AActor>;
extern template class TObjectTickFunction<UActorComponent>;

/// Something in a world. What it is made of are its components.
class AActor : public UObject
{
public:
    static const UClass& StaticClass();

    /// Gives the actor up, with its components.
    void Destroy();

    /// In the order in which they were made.
    const TArray<UActorComponent*>& GetComponents() const { return components_; }

    /// Whether it also ticks in a world that is only being edited.
    virtual bool ShouldTickIfViewportsOnly() const { return false; }

    /// Runs in each frame, once that is switched on: raises the event ReceiveTick of scripts.
    virtual void Tick(float seconds);

    void SetActorTickEnabled(bool isEnabled);

    void BeginDestroy() override;

    /// Where it stands in the world, if anywhere.
    USceneComponent* rootComponent = nullptr;
    TObjectTickFunction<AActor> primaryActorTick{*this};

private:
    friend UActorComponent;

    TArray<UActorComponent*> components_;
};

/// A part of the actor that is its outer.
class UActorComponent : public UObject
{
public:
    static const UClass& StaticClass();

    static constexpr bool kIsInstanced = true;

    UActorComponent();

    AActor* GetOwner() const;

    bool IsRegistered() const { return isRegistered_; }

    /// Lets the component take part in its world.
    void RegisterComponent();

    /// Does nothing unless it is registered.
    void UnregisterComponent();

    /// Unregisters the component and gives it up.
    virtual void DestroyComponent();

    /// May come twice in a row. An override begins with its base's.
    virtual void OnRegister();

    /// Comes once for a registered component, at the latest when it is being destroyed. An override ends with
    /// its base's.
    virtual void OnUnregister();

    /// Runs in each frame while it is registered, if `primaryComponentTick.canEverTick` was set before.
    virtual void Tick(float) {}

    void BeginDestroy() override;

    TObjectTickFunction<UActorComponent> primaryComponentTick{*this};
    /// Whether it also ticks in a world that is only being edited.
    bool ticksInEditor = false;

private:
    bool isRegistered_ = false;
};

enum class EUpdateTransformFlags
{
    None,
    /// The component was moved by what it is attached to.
    PropagateFromParent,
};

enum class ETeleportType
{
    None,
    /// The component has jumped: there was no movement in between.
    TeleportPhysics,
};

/// A component with a place in the world, which may depend on another one's.
class USceneComponent : public UActorComponent
{
public:
    static const UClass& StaticClass();

    /// From the component to the world.
    const FTransform& GetComponentTransform() const { return worldTransform_; }

    /// From the component to what it is attached to, or to the world.
    const FTransform& GetRelativeTransform() const { return relativeTransform_; }

    // Whoever is told of a movement may correct it by these: to be where it is already is no movement.
    void SetWorldTransform(const FTransform& transform, ETeleportType teleport = ETeleportType::None);
    void SetRelativeTransform(const FTransform& transform, ETeleportType teleport = ETeleportType::None);

    USceneComponent* GetAttachParent() const { return attachParent_; }

    /// Keeps the place in the world. False when the parent is attached to this component.
    bool AttachToComponent(USceneComponent& parent);
    void DetachFromComponent();

    void DestroyComponent() override;

    /// Bounds in the world, were the component at the transform: a point, unless a class knows better.
    virtual FBoxSphereBounds CalcBounds(const FTransform& transform) const;

    virtual void UpdateBounds() { bounds = CalcBounds(worldTransform_); }

    /// Lets what is drawn of it follow at the frame's end.
    virtual void MarkRenderTransformDirty() {}

    /// Called when its place in the world has been set, before the event.
    virtual void OnUpdateTransform(EUpdateTransformFlags, ETeleportType) {}

    /// What an editor calls while a user drags the component, and at the end.
    virtual void PostEditComponentMove(bool /*isFinished*/) {}

    void BeginDestroy() override;

    TMulticastDelegate<USceneComponent*, EUpdateTransformFlags, ETeleportType> TransformUpdated;
    FBoxSphereBounds bounds;
    /// May be put in another order.
    TArray<USceneComponent*> attachChildren;

private:
    void UpdateComponentToWorld(EUpdateTransformFlags flags, ETeleportType teleport);
    void LetGoOfOthers();

    FTransform worldTransform_;
    FTransform relativeTransform_;
    USceneComponent* attachParent_ = nullptr;
};
