/*
 * Checks which events of a component reach its script handlers, and when. The fixture makes a
 * script class whose handlers append words to one shared log; tests register, edit, move, tick and
 * destroy components in an editor's world and compare the log as a whole, so a missing, extra or
 * misplaced event fails. TakeLog empties it, so a check covers what came since the one before.
 * Some tests bring handlers of their own, which throw, act on the component or count an actor's
 * ticks.
 */
#include "Source/Kelvor/system/scripted_component.hpp"

#include "engine/object/script_class.hpp"
#include "engine/world/world.hpp"

#include <gtest/gtest.h>

namespace
{

/// An actor in an editor's world, whose component's events a script notes.
class ScriptedComponent : public testing::Test
{
protected:
    // Destroying the world can still run handlers that write to the log. This body runs before the
    // members go, so log and onTick are there for them.
    ~ScriptedComponent() override
    {
        world.DestroyWorld();
        CollectGarbage();
    }

    template <typename Component>
    Component* Make()
    {
        // The inner lambda holds the fixture and the name by value, so it can outlive note. Just
        // the pointer to the name is kept, so pass a literal.
        const auto note = [this](const char* name)
        { return [this, name](UObject&) { log.append(name).append(" "); }; };
        const UClass& type = FScriptClass("/Game/Part.Part_C", Component::StaticClass())
                                 .Function("HandleOnRegister", note("register"))
                                 .Function("HandleOnUnregister", note("unregister"))
                                 .Function("HandleOnTick",
                                           [this](UObject&, float seconds)
                                           {
                                               log +=
                                                   "tick" + std::to_string(static_cast<int>(seconds)) + ' ';
                                               if (onTick)
                                                   onTick();
                                           })
                                 .Function("HandlePostEditChangeProperty", [this](UObject&, FName name)
                                           { log.append("edit:").append(ToConstString(name)).append(" "); })
                                 .Function("HandleOnUpdateTransform", note("transform"))
                                 .Function("HandlePostEditComponentMove", note("move"))
                                 .Make();
        return static_cast<Component*>(NewObject(type, actor));
    }

    std::string TakeLog() { return std::exchange(log, {}); }

    UWorld& world = UWorld::CreateWorld(EWorldType::Editor);
    AActor* const actor = world.SpawnActor<AActor>();
    std::string log;
    std::function<void()> onTick;
};

TEST_F(ScriptedComponent, TicksInTheEditorWhileItMay)
{
    UKelvorActorComponent* const component = Make<UKelvorActorComponent>();
    component->RegisterComponent();
    RunFrame(1);
    EXPECT_EQ(TakeLog(), "register ");

    GetProperty<bool>(*component, "allowTick") = true;
    RunFrame(1);
    EXPECT_EQ(TakeLog(), "") << "counts from the next registration on";
    // Registering twice tells the script twice but must give one tick per frame, not two.
    component->RegisterComponent();
    component->RegisterComponent();
    RunFrame(2);
    EXPECT_EQ(TakeLog(), "register register tick2 ");

    // Unlike allowTick, enableTick acts from the next frame on, without another registration.
    GetProperty<bool>(*component, "enableTick") = false;
    RunFrame(1);
    EXPECT_EQ(TakeLog(), "");
    GetProperty<bool>(*component, "enableTick") = true;
    // The component is destroyed inside its own tick, after the word was logged; the second frame
    // must bring no further tick.
    onTick = [&] { component->DestroyComponent(); };
    RunFrame(1);
    RunFrame(1);
    EXPECT_EQ(TakeLog(), "tick1 unregister ");
}

TEST_F(ScriptedComponent, StaysSilentWhileItIsBeingDestroyed)
{
    UKelvorActorComponent* const component = Make<UKelvorActorComponent>();
    component->allowTick = true;
    component->RegisterComponent();
    TakeLog();
    // The object is collected without DestroyComponent, which would log an unregister. No handler
    // may run any more, although the component was registered with ticks allowed.
    component->MarkAsGarbage();
    CollectGarbage();
    RunFrame(1);
    EXPECT_EQ(TakeLog(), "");
}

TEST_F(ScriptedComponent, TellsOfEditsAndMoves)
{
    for (USceneComponent* const component :
         {static_cast<USceneComponent*>(Make<UKelvorSceneComponent>()),
          static_cast<USceneComponent*>(Make<UKelvorSkeletalMeshComponent>())})
    {
        component->RegisterComponent();
        component->PostEditChangeProperty({"Color"});
        // An edit that names no property comes through as None. Moves are told with the flag false
        // as well as true, hence the two words.
        component->PostEditChange();
        component->SetWorldTransform({.translation = {1, 2, 3}});
        component->PostEditComponentMove(false);
        component->PostEditComponentMove(true);
        EXPECT_EQ(TakeLog(), "register edit:Color edit:None transform move move ");
    }
}

TEST_F(ScriptedComponent, FailsAlone)
{
    // What is thrown is an int, which a catch for std::exception would let through.
    const auto fail = [](UObject&) { throw 1; };
    const UClass& type = FScriptClass("/Game/Wrong.Wrong_C", UKelvorSceneComponent::StaticClass())
                             .Function("HandleOnRegister", fail)
                             .Function("HandleOnUnregister", fail)
                             .Function("HandleOnTick", [](UObject&, float) { throw 1; })
                             .Function("HandlePostEditChangeProperty", [](UObject&, FName) { throw 1; })
                             .Function("HandleOnUpdateTransform", fail)
                             .Function("HandlePostEditComponentMove", fail)
                             .Make();
    auto* const wrong = static_cast<UKelvorSceneComponent*>(NewObject(type, actor));
    auto* const right = Make<UKelvorSceneComponent>();
    // Attached to wrong, right moves with it, so wrong's new transform has to reach right's
    // handler although wrong's own throws. The handlers of wrong never write to the log, so each
    // word there comes from right.
    right->AttachToComponent(*wrong);
    for (UKelvorSceneComponent* const component : {wrong, right})
    {
        component->allowTick = true;
        component->RegisterComponent();
    }
    wrong->PostEditChange();
    wrong->PostEditComponentMove(true);
    wrong->SetWorldTransform({.translation = {1, 2, 3}});
    RunFrame(1);
    RunFrame(1);
    EXPECT_EQ(TakeLog(), "register transform tick1 tick1 ");
    actor->Destroy();
    EXPECT_EQ(TakeLog(), "unregister ");
}

TEST_F(ScriptedComponent, MayCorrectAndDestroyItselfWhenItIsTold)
{
    // Setting the transform from within its own notice may bring another notice; by then z is 0
    // already, so the correction settles.
    const auto putOnFloor = [](UObject& self)
    {
        auto& component = static_cast<USceneComponent&>(self);
        FTransform transform = component.GetComponentTransform();
        transform.translation.z = 0;
        component.SetWorldTransform(transform);
    };
    const UClass& type = FScriptClass("/Game/Rug.Rug_C", UKelvorSceneComponent::StaticClass())
                             .Function("HandleOnUpdateTransform", putOnFloor)
                             .Function("HandleOnUnregister", [](UObject& self)
                                       { static_cast<AActor*>(self.GetOuter())->Destroy(); })
                             .Make();
    auto* const floor = NewObject<USceneComponent>(actor);
    auto* const rug = static_cast<USceneComponent*>(NewObject(type, actor));
    rug->RegisterComponent();
    rug->AttachToComponent(*floor);
    floor->SetWorldTransform({.rotation = {0.1, 0.7, 0.7, 0.1}, .translation = {0.1, 0.2, 0.3}});
    rug->SetWorldTransform({.rotation = {0.5, 0.5, -0.5, 0.5}, .translation = {1, 2, 3}});
    // The rug hangs on a rotated floor, so its height in the world can carry rounding from that
    // rotation, hence the tolerance.
    EXPECT_NEAR(rug->GetComponentTransform().translation.z, 0, 1e-9);
    // The handler destroys the actor that owns the rug, and with it the rug, while the rug is
    // still being unregistered.
    rug->UnregisterComponent();
    EXPECT_TRUE(rug->IsGarbage());
    EXPECT_TRUE(actor->IsGarbage());
}

TEST_F(ScriptedComponent, ActorTicksInWorldsThatAreEdited)
{
    int ticks = 0;
    const UClass& type = FScriptClass("/Game/Clock.Clock_C", AKelvorActor::StaticClass())
                             .Function("ReceiveTick", [&](UObject&, float) { ++ticks; })
                             .Make();
    AActor* const clock = world.SpawnActor(type);
    CallFunction(clock, "SetActorTickEnabled", true);
    RunFrame(1);
    EXPECT_EQ(ticks, 0);
    // The flag acts in the next frame, with no registration in between.
    GetProperty<bool>(*clock, "tickInEditor") = true;
    RunFrame(1);
    EXPECT_EQ(ticks, 1);
    for (const EWorldType other : {EWorldType::PIE, EWorldType::EditorPreview, EWorldType::Game})
    {
        // tickInEditor is still set, so the answer is false because of the world's type alone.
        world.worldType = other;
        EXPECT_FALSE(clock->ShouldTickIfViewportsOnly());
    }
}

} // namespace
