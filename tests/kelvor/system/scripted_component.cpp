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
    ~ScriptedComponent() override
    {
        world.DestroyWorld();
        CollectGarbage();
    }

    template <typename Component>
    Component* Make()
    {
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
    component->RegisterComponent();
    component->RegisterComponent();
    RunFrame(2);
    EXPECT_EQ(TakeLog(), "register register tick2 ");

    GetProperty<bool>(*component, "enableTick") = false;
    RunFrame(1);
    EXPECT_EQ(TakeLog(), "");
    GetProperty<bool>(*component, "enableTick") = true;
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
        component->PostEditChange();
        component->SetWorldTransform({});
        component->PostEditComponentMove(false);
        component->PostEditComponentMove(true);
        EXPECT_EQ(TakeLog(), "register edit:Color edit:None transform move move ");
    }
}

TEST_F(ScriptedComponent, FailsAlone)
{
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
    right->AttachToComponent(*wrong);
    for (UKelvorSceneComponent* const component : {wrong, right})
    {
        component->allowTick = true;
        component->RegisterComponent();
    }
    wrong->PostEditChange();
    wrong->PostEditComponentMove(true);
    wrong->SetWorldTransform({});
    RunFrame(1);
    RunFrame(1);
    EXPECT_EQ(TakeLog(), "register transform tick1 tick1 ");
    actor->Destroy();
    EXPECT_EQ(TakeLog(), "unregister ");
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
    GetProperty<bool>(*clock, "tickInEditor") = true;
    RunFrame(1);
    EXPECT_EQ(ticks, 1);
    for (const EWorldType other : {EWorldType::PIE, EWorldType::EditorPreview, EWorldType::Game})
    {
        world.worldType = other;
        EXPECT_FALSE(clock->ShouldTickIfViewportsOnly());
    }
}

} // namespace
