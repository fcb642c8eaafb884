#pragma once

#include "engine/core/containers.hpp"
#include "engine/core/math.hpp"
#include "engine/object/object.hpp"
#include "engine/render/scene.hpp"
#include "engine/world/tick_function.hpp"

#include <memory>

class AActor;

enum class EWorldType
{
    Game,
    /// The one that is being edited.
    Editor,
    /// A game that is played within the editor.
    PIE,
    EditorPreview,
};

/// The actors of a world, and what ticks in it.
class ULevel : public UObject
{
public:
    static const UClass& StaticClass();

    TArray<AActor*> actors;
    FTickList tickFunctions;
};

/// A place with actors. It lives, with all that is in it, until it is destroyed.
class UWorld : public UObject
{
public:
    static const UClass& StaticClass();

    /// A world with an empty level and a scene.
    static UWorld& CreateWorld(EWorldType type);

    /// Destroys its actors and gives the world up, for the next collection to take.
    void DestroyWorld();

    /// Runs what is registered with the levels of all worlds. The frame calls it.
    static void TickWorlds(float seconds);

    /// Draws the scenes of all worlds. The frame calls it.
    static void DrawWorlds();

    /// Makes an actor of a class, and registers the components that come with it. Null for an abstract class,
    /// and once the level has been given up.
    AActor* SpawnActor(const UClass& type);

    template <typename T>
    T* SpawnActor()
    {
        return static_cast<T*>(SpawnActor(T::StaticClass()));
    }

    UWorld* GetWorld() const override { return const_cast<UWorld*>(this); }

    EWorldType worldType = EWorldType::Game;
    ULevel* persistentLevel = nullptr;
    /// None where nothing is drawn.
    std::shared_ptr<FScene> scene;
};

/// The world of the game, where no editor knows better.
inline TWeakObjectPtr<UWorld> GWorld;

enum class EGetWorldErrorMode
{
    ReturnNull,
    LogAndReturnNull,
};

struct UEngine
{
    /// Frames per second, or 0 for no limit.
    static inline float maxFrameRate = 0;

    /// The world that an object belongs to, or null.
    static UWorld* GetWorldFromContextObject(const UObject* object, EGetWorldErrorMode errorMode);
};
