/*
 * Runs the life, the ticking and the movement of actors and their components. A component enters
 * its owner's list when it is constructed and leaves it when it is destroyed or collected,
 * whichever comes first. All movement ends in UpdateComponentToWorld, which derives the place in
 * the world from the parent's, tells the listeners and then goes on to the children. Listeners may
 * move, detach or destroy components meanwhile, so lists are copied before they are walked and
 * state is set before anyone is told.
 */
#include "engine/world/component.hpp"

#include "engine/object/declare.hpp"
#include "engine/world/world.hpp"

namespace
{

constexpr FHeader kHeader = {"/Script/Engine", "world/component"};

const FName kReceiveTick = "ReceiveTick";

// An object without a world doesn't count as being edited, so it may tick.
bool IsBeingEdited(const UObject& object)
{
    const UWorld* const world = object.GetWorld();
    return world && world->worldType == EWorldType::Editor;
}

bool MayTick(const AActor& actor)
{
    return !IsBeingEdited(actor) || actor.ShouldTickIfViewportsOnly();
}

bool MayTick(const UActorComponent& component)
{
    return component.ticksInEditor || !IsBeingEdited(component);
}

/// Whether two transforms differ by rounding at most.
bool IsSamePlace(const FTransform& left, const FTransform& right)
{
    constexpr double kTolerance = 1e-8;
    // Compares squares to do without a root: a distance of 1e-9 gives 1e-18, which is below 1e-16.
    // A rotation and its negated quaternion count as different, though they turn alike.
    const auto isNear = [](const FVector& a, const FVector& b)
    { return Dot(a - b, a - b) < kTolerance * kTolerance; };
    return isNear(left.translation, right.translation) && isNear(left.scale, right.scale) &&
           isNear({left.rotation.x, left.rotation.y, left.rotation.z},
                  {right.rotation.x, right.rotation.y, right.rotation.z}) &&
           std::abs(left.rotation.w - right.rotation.w) < kTolerance;
}

} // namespace

template <typename Target>
void TObjectTickFunction<Target>::ExecuteTick(float seconds)
{
    // Asked at each tick, not when it is registered, so a change of ticksInEditor takes effect at
    // once.
    if (MayTick(target_))
        target_.Tick(seconds);
}

template <typename Target>
FString TObjectTickFunction<Target>::DiagnosticMessage()
{
    return target_.GetFullName() + "[Tick]";
}

template <typename Target>
FName TObjectTickFunction<Target>::DiagnosticContext(bool isDetailed)
{
    const FString className = target_.GetClass().GetFName().ToString();
    return FName(isDetailed ? className + "/" + target_.GetFullName() : className);
}

// The members are defined in this file, and the header declares these two instances as extern, so
// another kind of target needs a line in both.
template class TObjectTickFunction<AActor>;
template class TObjectTickFunction<UActorComponent>;

const UClass& AActor::StaticClass()
{
    static const UClass type = declare::Class<AActor, UObject>(kHeader, "Actor")
                                   .Flags(CLASS_Config)
                                   .Function("SetActorTickEnabled", &AActor::SetActorTickEnabled, "isEnabled")
                                   .Event<void(float)>("ReceiveTick", "seconds")
                                   .Property("RootComponent", &AActor::rootComponent)
                                   .Property("OwnedComponents", &AActor::components_, CPF_Private);
    return type;
}

void AActor::Destroy()
{
    const FCollectionHold hold;
    // Goes through a copy, because each component erases itself from the list.
    for (UActorComponent* const component : TArray<UActorComponent*>(components_))
        component->DestroyComponent();
    primaryActorTick.UnRegisterTickFunction();
    if (ULevel* const level = Cast<ULevel>(GetOuter()))
        std::erase(level->actors, this);
    MarkAsGarbage();
}

void AActor::Tick(float seconds)
{
    CallEvent(*this, kReceiveTick, seconds);
}

// The tick function is registered when it is first switched on; later calls only switch it.
// Switching off one that was never registered doesn't register it.
void AActor::SetActorTickEnabled(bool isEnabled)
{
    if (isEnabled && !primaryActorTick.IsTickFunctionRegistered())
    {
        primaryActorTick.canEverTick = true;
        primaryActorTick.RegisterTickFunction(Cast<ULevel>(GetOuter()));
    }
    primaryActorTick.SetTickFunctionEnable(isEnabled);
}

void AActor::BeginDestroy()
{
    ULevel* const level = Cast<ULevel>(GetOuter());
    // A level that is unreachable is being collected as well, so its list is left alone.
    if (level && !level->IsUnreachable())
        std::erase(level->actors, this);
    UObject::BeginDestroy();
}

const UClass& UActorComponent::StaticClass()
{
    static const UClass type =
        declare::Class<UActorComponent, UObject>(kHeader, "ActorComponent").Flags(CLASS_Config);
    return type;
}

// Relies on the outer being set before the constructor runs. A component whose outer isn't an
// actor is in no list.
UActorComponent::UActorComponent()
{
    if (AActor* const owner = GetOwner())
        owner->components_.push_back(this);
}

AActor* UActorComponent::GetOwner() const
{
    return Cast<AActor>(GetOuter());
}

void UActorComponent::RegisterComponent()
{
    const FCollectionHold hold;
    OnRegister();
}

// The flag is cleared before the call, so when a listener's DestroyComponent comes back here, it
// finds nothing to do and OnUnregister runs once.
void UActorComponent::UnregisterComponent()
{
    const FCollectionHold hold;
    if (std::exchange(isRegistered_, false)) // whoever is told may destroy the component
        OnUnregister();
}

void UActorComponent::DestroyComponent()
{
    // Comes first, so that overrides of OnUnregister still find the component in its owner's list,
    // and as its root if it was that.
    UnregisterComponent();
    if (AActor* const owner = GetOwner())
    {
        std::erase(owner->components_, this);
        if (owner->rootComponent == this)
            owner->rootComponent = nullptr;
    }
    MarkAsGarbage();
}

void UActorComponent::OnRegister()
{
    isRegistered_ = true;
    const UWorld* const world = GetWorld();
    primaryComponentTick.RegisterTickFunction(world ? world->persistentLevel : nullptr);
}

void UActorComponent::OnUnregister()
{
    isRegistered_ = false;
    primaryComponentTick.UnRegisterTickFunction();
}

void UActorComponent::BeginDestroy()
{
    // For components that are collected without having been destroyed. After DestroyComponent it
    // does nothing.
    UnregisterComponent();
    AActor* const owner = GetOwner();
    if (owner && !owner->IsUnreachable())
        std::erase(owner->components_, this);
    UObject::BeginDestroy();
}

const UClass& USceneComponent::StaticClass()
{
    static const UClass type = declare::Class<USceneComponent, UActorComponent>(kHeader, "SceneComponent")
                                   .Property("AttachParent", &USceneComponent::attachParent_, CPF_Private)
                                   .Property("AttachChildren", &USceneComponent::attachChildren);
    return type;
}

void USceneComponent::SetWorldTransform(const FTransform& transform, ETeleportType teleport)
{
    // The place in the world is worked out again from the relative one, which can change it by
    // rounding. With an exact comparison, a listener that keeps setting the same place might never
    // come to rest.
    if (IsSamePlace(transform, worldTransform_))
        return;
    SetRelativeTransform(
        attachParent_ ? transform.GetRelativeTransform(attachParent_->worldTransform_) : transform, teleport);
}

void USceneComponent::SetRelativeTransform(const FTransform& transform, ETeleportType teleport)
{
    // The new value is stored before anyone is told, so a listener that sets the same one again
    // ends here.
    if (transform == relativeTransform_)
        return;
    const FCollectionHold hold;
    relativeTransform_ = transform;
    UpdateComponentToWorld(EUpdateTransformFlags::None, teleport);
}

void USceneComponent::UpdateComponentToWorld(EUpdateTransformFlags flags, ETeleportType teleport)
{
    // The relative place stays and the world's follows: a child at 5 from a parent at 100 is at
    // 105, and at 205 once the parent is at 200. The children need this result, so they come last.
    worldTransform_ =
        attachParent_ ? attachParent_->worldTransform_ * relativeTransform_ : relativeTransform_;
    UpdateBounds();
    MarkRenderTransformDirty();
    OnUpdateTransform(flags, teleport);
    TransformUpdated.Broadcast(this, flags, teleport);
    for (USceneComponent* const child : TArray<USceneComponent*>(attachChildren)) // handlers may change it
    {
        // A listener may have detached the child since the copy was made.
        if (child->attachParent_ == this)
            child->UpdateComponentToWorld(EUpdateTransformFlags::PropagateFromParent, teleport);
    }
}

bool USceneComponent::AttachToComponent(USceneComponent& parent)
{
    // Starts with the parent itself, so a component can't be attached to itself either. A ring
    // would make UpdateComponentToWorld call itself without end.
    for (const USceneComponent* ancestor = &parent; ancestor; ancestor = ancestor->attachParent_)
    {
        if (ancestor == this)
            return false;
    }
    // Takes it out of the old parent's list, which would go on moving it otherwise.
    DetachFromComponent();
    attachParent_ = &parent;
    parent.attachChildren.push_back(this);
    // Only the relative place is new: at 105 in the world, under a parent at 100, it becomes 5.
    // Nothing has moved, so no one is told.
    relativeTransform_ = worldTransform_.GetRelativeTransform(parent.worldTransform_);
    return true;
}

void USceneComponent::DetachFromComponent()
{
    if (!attachParent_)
        return;
    std::erase(attachParent_->attachChildren, this);
    attachParent_ = nullptr;
    // Without a parent, relative means relative to the world, so both are the same.
    relativeTransform_ = worldTransform_;
}

// Cuts the links in both directions, so that no other component keeps a pointer to this one. The
// children stay where they are in the world.
void USceneComponent::LetGoOfOthers()
{
    DetachFromComponent();
    for (USceneComponent* const child : TArray<USceneComponent*>(attachChildren))
        child->DetachFromComponent();
}

void USceneComponent::DestroyComponent()
{
    // The base's part comes first, so the component is still attached while it is being
    // unregistered.
    UActorComponent::DestroyComponent();
    LetGoOfOthers();
}

FBoxSphereBounds USceneComponent::CalcBounds(const FTransform& transform) const
{
    return {.origin = transform.translation};
}

void USceneComponent::BeginDestroy()
{
    UActorComponent::BeginDestroy();
    LetGoOfOthers();
}
