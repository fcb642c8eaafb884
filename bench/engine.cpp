// What each frame of the engine costs.

#include "engine/core/delegate.hpp"
#include "engine/object/declare.hpp"
#include "engine/world/component.hpp"
#include "engine/world/frame.hpp"
#include "engine/world/world.hpp"

#include <benchmark/benchmark.h>

namespace
{

class UCountingComponent : public UActorComponent
{
public:
    static const UClass& StaticClass()
    {
        static const UClass type = declare::Class<UCountingComponent, UActorComponent>(
            {"/Script/Bench", "engine"}, "CountingComponent");
        return type;
    }

    // Ticking is something a component opts in to, and TickComponents fails with an error if the
    // ticks don't arrive.
    UCountingComponent() { primaryComponentTick.canEverTick = true; }

    void Tick(float) override { ++ticks; }

    // Shared by all instances and never reset, so only the difference between two readings means
    // anything.
    static inline std::int64_t ticks = 0;
};

void BroadcastToTenHandlers(benchmark::State& state)
{
    int calls = 0;
    TMulticastDelegate<int> event;
    const TWeakObjectPtr<UObject> owner(NewObject<UObject>());
    // Each handler adds the number that is broadcast, here 1, so ten handlers must bring the sum
    // to ten times the iterations. The check after the loop proves that the calls really took
    // place.
    for (int i = 0; i < 10; ++i)
        event.Add(owner, [&](int number) { calls += number; });
    for (auto _ : state)
        event.Broadcast(1);
    if (calls != 10 * state.iterations())
        state.SkipWithError("a handler wasn't called");
}

void TickComponents(benchmark::State& state)
{
    UWorld& world = UWorld::CreateWorld(EWorldType::Editor);
    world.worldType = EWorldType::Game;
    // Every component gets an actor of its own. With the argument 0 the loop measures an empty
    // frame, which can be subtracted from the result for 1000 components.
    for (int i = 0; i < state.range(0); ++i)
        NewObject<UCountingComponent>(world.SpawnActor<AActor>())->RegisterComponent();
    const std::int64_t before = UCountingComponent::ticks;
    for (auto _ : state)
        RunFrame(0.01);
    // Demands exactly one tick per component and frame: 1000 components over 50 frames must add
    // 50,000. Both too few and too many are reported.
    if (UCountingComponent::ticks - before != state.range(0) * state.iterations())
        state.SkipWithError("a component didn't tick");
    // The benchmark may be run several times, and components left over from one run would go on
    // ticking in the next.
    world.DestroyWorld();
    CollectGarbage();
}

class UCalledObject : public UObject
{
public:
    static const UClass& StaticClass()
    {
        // The method is registered under the name that CallByName uses, and the parameter names
        // are listed in the order of its signature.
        static const UClass type =
            declare::Class<UCalledObject, UObject>({"/Script/Bench", "engine"}, "CalledObject")
                .Function("Add", &UCalledObject::Add, "number, share, text");
        return type;
    }

    std::int32_t Add(std::int32_t number, float share, const FString& text)
    {
        // Uses each argument, so all three have to arrive: 1, 2.f and "abc" give 1 + 2 + 3 = 6.
        return number + static_cast<std::int32_t>(share) + text.Len();
    }
};

void CallByName(benchmark::State& state)
{
    UObject* const object = NewObject<UCalledObject>();
    const FString text = "abc";
    for (auto _ : state)
        benchmark::DoNotOptimize(CallFunction<std::int32_t>(object, "Add", 1, 2.f, text));
}

/// As scripts do when they list a document's children.
void MakeAndCollect(benchmark::State& state)
{
    for (auto _ : state)
    {
        // Nothing holds on to the new objects, so the collection that follows can free them all.
        // Its time is part of the result.
        for (int i = 0; i < state.range(0); ++i)
            NewObject<UCalledObject>();
        CollectGarbage();
    }
}

BENCHMARK(CallByName);
BENCHMARK(MakeAndCollect)->Arg(100'000)->Unit(benchmark::kMillisecond);
BENCHMARK(BroadcastToTenHandlers);
BENCHMARK(TickComponents)->Arg(0)->Arg(1000)->Unit(benchmark::kMicrosecond);

} // namespace
