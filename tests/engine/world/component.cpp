/*
 * Tests registration, ticking and transforms of components and actors. UTestComponent appends a
 * word to a global string when it is registered, unregistered, moved or ticked; Run plays one
 * frame of 0.5 seconds and takes the string, so a test compares the whole sequence of words at
 * once. The fixture gives each test a game world with one actor, then destroys the world and
 * collects garbage. Several tests pull objects away while they are in use: a component, or its
 * whole world, ends inside its own tick.
 */
#include "engine/world/component.hpp"

#include "engine/core/log.hpp"
#include "engine/object/declare.hpp"
#include "engine/object/script_class.hpp"
#include "engine/world/frame.hpp"
#include "engine/world/world.hpp"

#include <gtest/gtest.h>

#include <functional>
#include <string>

namespace
{

constexpr FHeader kHeader = {"/Script/Test", "component"};

std::string events;
// A global, because the test that sets it knows its actor only as an AActor made from a script
// class.
bool isTickingInEditor = false;

/// Writes down what happens to it.
class UTestComponent : public USceneComponent
{
public:
    static const UClass& StaticClass()
    {
        static const UClass type = declare::Class<UTestComponent, USceneComponent>(kHeader, "TestComponent");
        return type;
    }

    UTestComponent() { primaryComponentTick.canEverTick = true; }

    void OnRegister() override
    {
        USceneComponent::OnRegister();
        events += "register ";
    }

    void OnUnregister() override
    {
        // Tells apart the two ways to end: the garbage collector has found the component
        // unreachable, or code has unregistered it before.
        events += IsUnreachable() ? "collected " : "unregister ";
        USceneComponent::OnUnregister();
    }

    void OnUpdateTransform(EUpdateTransformFlags flags, ETeleportType) override
    {
        events += flags == EUpdateTransformFlags::None ? "moved " : "moved along ";
    }

    void Tick(float) override
    {
        events += "tick ";
        if (onTick)
            onTick(*this);
    }

    std::function<void(UTestComponent&)> onTick;
};

class AEditorActor : public AActor
{
public:
    static const UClass& StaticClass()
    {
        static const UClass type = declare::Class<AEditorActor, AActor>(kHeader, "EditorActor");
        return type;
    }

    bool ShouldTickIfViewportsOnly() const override { return isTickingInEditor; }
};

class Component : public testing::Test
{
protected:
    Component() { events.clear(); }

    ~Component() override
    {
        world.DestroyWorld();
        CollectGarbage();
    }

    // Leaves the string empty, so each comparison covers only what has happened since the last
    // call.
    std::string TakeEvents() { return std::exchange(events, {}); }

    std::string Run()
    {
        RunFrame(0.5);
        return TakeEvents();
    }

    UWorld& world = UWorld::CreateWorld(EWorldType::Game);
    AActor* const actor = world.SpawnActor<AActor>();
};

FTransform At(double x, double y, double z)
{
    return {.translation = {x, y, z}};
}

} // namespace

TEST_F(Component, MayDestroyItselfInItsTick)
{
    auto* const component = NewObject<UTestComponent>(actor);
    const TWeakObjectPtr<UTestComponent> weak(component);
    component->RegisterComponent();
    component->onTick = [](UTestComponent& self)
    {
        self.primaryComponentTick.UnRegisterTickFunction();
        self.DestroyComponent();
        // The component's Tick is still on the stack here, so the collection may not free it yet.
        // The weak pointer is checked once the frame is over.
        CollectGarbage();
        EXPECT_TRUE(self.IsGarbage()) << "and yet it is still there";
    };
    EXPECT_EQ(Run(), "register tick unregister ");
    EXPECT_FALSE(weak);
    EXPECT_TRUE(actor->GetComponents().empty());
    EXPECT_EQ(Run(), "");
}

TEST_F(Component, MayEndItsWorldInItsTick)
{
    UWorld& ending = UWorld::CreateWorld(EWorldType::Game);
    const TWeakObjectPtr<UWorld> weak(&ending);
    for (int i = 0; i < 2; ++i)
    {
        auto* const component = NewObject<UTestComponent>(ending.SpawnActor<AActor>());
        component->RegisterComponent();
        component->onTick = [&](UTestComponent&)
        {
            ending.DestroyWorld();
            CollectGarbage();
        };
    }
    // Both components would end the world, but there is one tick: after the first has done so, the
    // second isn't ticked any more. Both are still unregistered.
    EXPECT_EQ(Run(), "register register tick unregister unregister ");
    EXPECT_FALSE(weak);
    EXPECT_EQ(Run(), "");
}

TEST_F(Component, NeedsALevel)
{
    world.persistentLevel->MarkAsGarbage();
    // An actor needs a living level. Spawning gives null while the level is merely marked as
    // garbage, and also after it has been collected.
    EXPECT_EQ(world.SpawnActor<AActor>(), nullptr);
    CollectGarbage();
    EXPECT_EQ(world.SpawnActor<AActor>(), nullptr);
    EXPECT_EQ(Run(), "");
}

TEST_F(Component, IsUnregisteredOnceWhenItIsCollected)
{
    auto* const given = NewObject<UTestComponent>(actor);
    given->RegisterComponent();
    given->RegisterComponent();
    given->MarkAsGarbage();
    CollectGarbage();
    // A second RegisterComponent calls OnRegister again, yet the collection unregisters the
    // component only once.
    EXPECT_EQ(TakeEvents(), "register register collected ");
    EXPECT_TRUE(actor->GetComponents().empty());

    NewObject<UTestComponent>(actor)->RegisterComponent();
    // Destroying the actor unregisters its component at once, so the later collection adds no
    // word.
    actor->Destroy();
    CollectGarbage();
    EXPECT_EQ(TakeEvents(), "register unregister ");
    EXPECT_TRUE(world.persistentLevel->actors.empty());
}

TEST_F(Component, MovesWithItsParent)
{
    auto* const parent = NewObject<USceneComponent>(actor);
    auto* const child = NewObject<UTestComponent>(actor);
    auto* const grandchild = NewObject<USceneComponent>(actor);
    parent->SetWorldTransform(At(1, 0, 0));
    child->SetWorldTransform(At(1, 2, 0));
    ASSERT_TRUE(child->AttachToComponent(*parent));
    ASSERT_TRUE(grandchild->AttachToComponent(*child));
    EXPECT_FALSE(parent->AttachToComponent(*grandchild));
    // Attaching keeps the place in the world: (1, 2, 0) under a parent at (1, 0, 0) becomes (0, 2,
    // 0). The attachment before it is refused, since it would close a circle.
    EXPECT_EQ(child->GetRelativeTransform(), At(0, 2, 0));
    TakeEvents();

    grandchild->TransformUpdated.Add(
        [](USceneComponent* component, EUpdateTransformFlags flags, ETeleportType teleport)
        {
            EXPECT_EQ(flags, EUpdateTransformFlags::PropagateFromParent);
            EXPECT_EQ(teleport, ETeleportType::TeleportPhysics);
            EXPECT_EQ(component->bounds.origin, (FVector{4, 0, 0}));
            events += "told ";
            // Changes the hierarchy while the move is still passing through it. The parent has
            // moved by 4 along x, which takes the grandchild from the origin to (4, 0, 0), where
            // it stays from now on.
            component->DetachFromComponent();
        });
    parent->SetWorldTransform(At(5, 0, 0), ETeleportType::TeleportPhysics);
    EXPECT_EQ(TakeEvents(), "moved along told ");
    EXPECT_EQ(child->GetComponentTransform(), At(5, 2, 0));

    parent->DestroyComponent();
    CollectGarbage();
    EXPECT_EQ(child->GetAttachParent(), nullptr);
    // Setting the same relative transform computes the place in the world anew. It stays (5, 2, 0)
    // only if losing the parent has turned the relative transform into one of the world.
    child->SetRelativeTransform(child->GetRelativeTransform());
    EXPECT_EQ(child->GetComponentTransform(), At(5, 2, 0));
    EXPECT_EQ(grandchild->GetComponentTransform(), At(4, 0, 0));
}

TEST_F(Component, ActorsTickOnceScriptsWantIt)
{
    const UClass& ticking = FScriptClass("/Game/Ticking.Ticking_C", AEditorActor::StaticClass())
                                .Function("ReceiveTick", [](UObject&, float seconds)
                                          { events += std::to_string(seconds).substr(0, 3) + ' '; })
                                .Make();
    AActor* const scripted = world.SpawnActor(ticking);
    EXPECT_EQ(Run(), "");
    CallFunction(scripted, "SetActorTickEnabled", true);
    EXPECT_EQ(Run(), "0.5 ");
    world.worldType = EWorldType::Editor;
    // In an editor world an enabled tick isn't enough. ShouldTickIfViewportsOnly must agree too,
    // which it does from the next step on.
    EXPECT_EQ(Run(), "");
    isTickingInEditor = true;
    EXPECT_EQ(Run(), "0.5 ");
    CallFunction(scripted, "SetActorTickEnabled", false);
    EXPECT_EQ(Run(), "");
}

TEST_F(Component, TicksInTheEditorOnlyIfItWantsTo)
{
    NewObject<UTestComponent>(actor)->RegisterComponent();
    auto* const eager = NewObject<UTestComponent>(actor);
    eager->ticksInEditor = true;
    eager->RegisterComponent();
    actor->SetActorTickEnabled(true);
    TakeEvents();
    EXPECT_EQ(Run(), "tick tick ");
    world.worldType = EWorldType::Editor;
    EXPECT_EQ(Run(), "tick ");
}

TEST_F(Component, KnowsItsWorld)
{
    std::string lines;
    // The log output is global, so the former one is kept and put back at the end of the test.
    const FLogOutput output = std::exchange(
        GLogOutput, [&](const FLogCategory&, ELogVerbosity, std::string_view text) { lines = text; });
    const auto find = UEngine::GetWorldFromContextObject;
    EXPECT_EQ(find(NewObject<USceneComponent>(actor), EGetWorldErrorMode::LogAndReturnNull), &world);
    EXPECT_EQ(find(nullptr, EGetWorldErrorMode::ReturnNull), nullptr);
    // Neither finding a world nor failing with ReturnNull may write to the log.
    EXPECT_EQ(lines, "");
    EXPECT_EQ(find(nullptr, EGetWorldErrorMode::LogAndReturnNull), nullptr);
    EXPECT_EQ(lines, "No world was found for None.");
    GLogOutput = output;
}
