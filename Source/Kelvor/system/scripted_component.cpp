/*
 * Passes the life of components on to scripts as events. Registering, moving and editing run the
 * base class first and then call the event, so that a handler sees the finished state;
 * unregistering calls the event first, while everything still stands. Between the two, a ticker of
 * the core calls the tick event. The declarations below show the same events and the two tick
 * switches to scripts, once for each kind of component.
 */
#include "Source/Kelvor/system/scripted_component.hpp"

#include "Source/Kelvor/system/event_names.hpp"
#include "engine/object/declare.hpp"
#include "engine/world/world.hpp"

namespace events = orvan::kelvor::events;

namespace
{

const FHeader kHeader = {"/Script/Kelvor", "system/fundamental_260419"};
constexpr const char* kCategory = "Kelvor|System";

FMetadata MakeMetadata(const char* group, const char* hiddenCategories = nullptr)
{
    FMetadata metadata = {{"BlueprintType", "true"}, {"IsBlueprintBase", "true"}, {"ClassGroupNames", group}};
    // Without hidden categories the key is left out altogether, not set to an empty text.
    if (hiddenCategories)
        metadata.emplace("HideCategories", hiddenCategories);
    return metadata;
}

/// What all three components show to scripts.
template <typename Component, typename Base>
declare::FClassDeclaration DeclareComponent(const char* name, FMetadata metadata)
{
    metadata.emplace("BlueprintSpawnableComponent", "");
    declare::FClassDeclaration begun = declare::Class<Component, Base>(kHeader, name, kCategory);
    // The events declared here must agree with those that TKelvorComponent calls. allowTick is for
    // editing beforehand, as it counts at registration, while enableTick is open to scripts at run
    // time.
    return std::move(begun)
        .Metadata(std::move(metadata))
        .Event<void()>("HandleOnRegister")
        .Event<void(float)>("HandleOnTick", "seconds")
        .Event<void()>("HandleOnUnregister")
        .Event<void(FName)>("HandlePostEditChangeProperty", "name")
        .Property("allowTick", &Component::allowTick, CPF_Edit)
        .Property("enableTick", &Component::enableTick, CPF_BlueprintVisible);
}

// Adds the events of components that have a place in the world, which TKelvorSceneComponent calls.
template <typename Component, typename Base>
declare::FClassDeclaration DeclareSceneComponent(const char* name, FMetadata metadata)
{
    declare::FClassDeclaration begun = DeclareComponent<Component, Base>(name, std::move(metadata));
    return std::move(begun)
        .Event<void()>("HandleOnUpdateTransform")
        .Event<void()>("HandlePostEditComponentMove");
}

} // namespace

const UClass& AKelvorActor::StaticClass()
{
    static const UClass type =
        declare::Class<AKelvorActor, AActor>(kHeader, "KelvorActor", kCategory)
            .Metadata(MakeMetadata("Utility Common"))
            .Property("tickInEditor", &AKelvorActor::tickInEditor, CPF_Edit | CPF_BlueprintVisible);
    return type;
}

// Only worlds of the editor type count. With the switch off, or for an actor without a world, the
// pointer is null and the answer is no.
bool AKelvorActor::ShouldTickIfViewportsOnly() const
{
    const UWorld* const world = tickInEditor ? GetWorld() : nullptr;
    return world && world->worldType == EWorldType::Editor;
}

template <typename Base>
void TKelvorComponent<Base>::OnRegister()
{
    Base::OnRegister();
    // Registering again without an unregistering between would otherwise leave the old ticker
    // running, and each tick would come twice.
    RemoveTicker();
    if (allowTick)
        tickerHandle_ =
            FTSTicker::GetCoreTicker().AddTicker(TWeakObjectPtr<UObject>(this),
                                                 [this](float seconds)
                                                 {
                                                     // Read at each tick, so a script can pause and go on
                                                     // without registering again.
                                                     if (enableTick)
                                                         CallEvent(*this, events::HandleOnTick, seconds);
                                                     // Keeps the ticker for the next frame, also while
                                                     // ticking is switched off.
                                                     return true;
                                                 });
    CallEvent(*this, events::HandleOnRegister);
}

template <typename Base>
void TKelvorComponent<Base>::OnUnregister()
{
    // An unreachable object is already being collected, and no script should run on it. The ticker
    // is removed all the same.
    if (!this->IsUnreachable())
        CallEvent(*this, events::HandleOnUnregister);
    RemoveTicker();
    Base::OnUnregister();
}

// Works with an empty handle too, as at the first registration; the reset keeps an old handle from
// being used twice.
template <typename Base>
void TKelvorComponent<Base>::RemoveTicker()
{
    FTSTicker::RemoveTicker(tickerHandle_);
    tickerHandle_.Reset();
}

template <typename Base>
void TKelvorComponent<Base>::PostEditChangeProperty(const FPropertyChangedEvent& event)
{
    Base::PostEditChangeProperty(event);
    CallEvent(*this, events::HandlePostEditChangeProperty, event.property);
}

template <typename Base>
void TKelvorSceneComponent<Base>::OnUpdateTransform(EUpdateTransformFlags flags, ETeleportType teleport)
{
    Base::OnUpdateTransform(flags, teleport);
    CallEvent(*this, events::HandleOnUpdateTransform);
}

template <typename Base>
void TKelvorSceneComponent<Base>::PostEditComponentMove(bool isFinished)
{
    Base::PostEditComponentMove(isFinished);
    CallEvent(*this, events::HandlePostEditComponentMove);
}

// The members are defined only in this file, and the header declares these instances extern. A
// component with another base needs a line in both places.
template class TKelvorComponent<UActorComponent>;
template class TKelvorSceneComponent<USceneComponent>;
template class TKelvorSceneComponent<USkeletalMeshComponent>;

const UClass& UKelvorActorComponent::StaticClass()
{
    static const UClass type = DeclareComponent<UKelvorActorComponent, UActorComponent>(
        "KelvorActorComponent", MakeMetadata("Utility Common"));
    return type;
}

const UClass& UKelvorSceneComponent::StaticClass()
{
    static const UClass type = DeclareSceneComponent<UKelvorSceneComponent, USceneComponent>(
        "KelvorSceneComponent", MakeMetadata("Utility Common", "Trigger PhysicsVolume"));
    return type;
}

const UClass& UKelvorSkeletalMeshComponent::StaticClass()
{
    // Spaces divide the hidden categories, and a bar leads to a category within another.
    static const UClass type = DeclareSceneComponent<UKelvorSkeletalMeshComponent, USkeletalMeshComponent>(
        "KelvorSkeletalMeshComponent",
        MakeMetadata("Rendering Common", "Object Mesh|SkeletalAsset Object Mobility Trigger"));
    return type;
}
