/*
 * Creates, ticks, draws and destroys worlds. CreateWorld roots a world and notes it in a list of
 * weak pointers, which TickWorlds and DrawWorlds go through each frame. Actors are spawned into
 * the persistent level, and DestroyWorld destroys them before it gives up the world itself.
 */
#include "engine/world/world.hpp"

#include "engine/core/log.hpp"
#include "engine/object/declare.hpp"
#include "engine/world/component.hpp"
#include "runtime/bits/container/string/format.hpp"

namespace
{

constexpr FHeader kHeader = {"/Script/Engine", "world/world"};

/// In the order of their creation.
std::vector<TWeakObjectPtr<UWorld>> worlds;

} // namespace

const UClass& ULevel::StaticClass()
{
    static const UClass type =
        declare::Class<ULevel, UObject>(kHeader, "Level").Property("Actors", &ULevel::actors);
    return type;
}

const UClass& UWorld::StaticClass()
{
    static const UClass type = declare::Class<UWorld, UObject>(kHeader, "World")
                                   .Property("PersistentLevel", &UWorld::persistentLevel);
    return type;
}

UWorld& UWorld::CreateWorld(EWorldType type)
{
    UWorld& world = *NewObject<UWorld>();
    // The list of worlds holds only weak pointers, so it can't keep the world from being
    // collected.
    world.AddToRoot();
    world.worldType = type;
    world.persistentLevel = NewObject<ULevel>(&world, "PersistentLevel");
    world.scene = std::make_shared<FScene>();
    worlds.emplace_back(&world);
    return world;
}

void UWorld::DestroyWorld()
{
    const FCollectionHold hold;
    if (persistentLevel)
    {
        // Goes over a copy, so that actors may leave the level's array while they are destroyed.
        for (AActor* const actor : TArray<AActor*>(persistentLevel->actors))
            actor->Destroy();
    }
    MarkAsGarbage();
}

void UWorld::TickWorlds(float seconds)
{
    std::erase_if(worlds, [](const TWeakObjectPtr<UWorld>& world) { return !world; });
    const std::size_t count = worlds.size(); // without those that a tick creates
    // By index, since a world created by a tick is appended and may make the vector move.
    for (std::size_t i = 0; i < count; ++i)
    {
        const UWorld* const world = worlds[i].Get();
        // Checked at each step, as the tick of an earlier world may have destroyed this one.
        if (world && IsLive(world->persistentLevel))
            world->persistentLevel->tickFunctions.Run(seconds);
    }
}

void UWorld::DrawWorlds()
{
    for (const TWeakObjectPtr<UWorld>& pointer : worlds)
    {
        const UWorld* const world = pointer.Get();
        if (world && world->scene)
            world->scene->Draw();
    }
}

AActor* UWorld::SpawnActor(const UClass& type)
{
    const FCollectionHold hold;
    AActor* const actor = IsLive(persistentLevel) ? Cast<AActor>(NewObject(type, persistentLevel)) : nullptr;
    if (!actor)
        return nullptr;
    // The actor joins the level before its components are registered, so code that runs on
    // registration finds it there.
    persistentLevel->actors.push_back(actor);
    // A copy again, in case registering one component changes the actor's set.
    for (UActorComponent* const component : TArray<UActorComponent*>(actor->GetComponents()))
        component->RegisterComponent();
    return actor;
}

UWorld* UEngine::GetWorldFromContextObject(const UObject* object, EGetWorldErrorMode errorMode)
{
    UWorld* const world = object ? object->GetWorld() : nullptr;
    if (!world && errorMode == EGetWorldErrorMode::LogAndReturnNull)
    {
        // A null object has no path to ask for, so it is logged as None.
        const FString path = object ? object->GetPathName() : FString("None");
        Log(LogEngine, ELogVerbosity::Warning,
            orvan::rt::bits::str::CoerceFmt("No world was found for {}.", path));
    }
    return world;
}
