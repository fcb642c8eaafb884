/*
 * Tests the frame loop: the order of tick functions, changes to them during a frame, failures in
 * callbacks, and the core ticker. FRecordingTick appends its name to the fixture's string and then
 * calls an optional handler, so the string that Run returns is the order in which things ticked.
 * Handlers make the difficult cases, such as unregistering, deleting or raising errors in the
 * middle of a frame. Run clears the string first, so each result belongs to one frame.
 */
#include "engine/world/frame.hpp"

#include "engine/world/component.hpp"
#include "engine/world/world.hpp"
#include "runtime/bits/error/error.hpp"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace
{

/// Writes its name down whenever it ticks, and does what a test wants.
struct FRecordingTick : FTickFunction
{
    FRecordingTick(std::string& ticks, std::string tickName, ETickingGroup group = TG_PrePhysics)
        : ticks_(ticks), name_(std::move(tickName))
    {
        tickGroup = group;
        canEverTick = true;
    }

    void ExecuteTick(float) override
    {
        ticks_ += name_;
        if (onTick)
            onTick();
    }

    // The names end with a space, which is why a logged failure reads "wrong  has failed", with
    // two spaces.
    FString DiagnosticMessage() override { return name_.c_str(); }

    FName DiagnosticContext(bool) override { return name_.c_str(); }

    std::function<void()> onTick;

private:
    // Refers to the fixture's string, which outlives the tick functions that the tests hold as
    // locals.
    std::string& ticks_;
    std::string name_;
};

class Frame : public testing::Test
{
protected:
    ~Frame() override
    {
        world.DestroyWorld();
        CollectGarbage();
    }

    std::string Run()
    {
        ticks.clear();
        RunFrame(0.5);
        return ticks;
    }

    UWorld& world = UWorld::CreateWorld(EWorldType::Game);
    ULevel* const level = world.persistentLevel;
    std::string ticks;
};

} // namespace

TEST_F(Frame, TicksInOrder)
{
    FRecordingTick late(ticks, "late ", TG_PostUpdateWork);
    FRecordingTick waits(ticks, "waits ");
    FRecordingTick second(ticks, "second ", TG_PostUpdateWork);
    FRecordingTick urgent(ticks, "urgent ", TG_PostUpdateWork);
    FRecordingTick early(ticks, "early ");
    urgent.hasHighPriority = true;
    waits.AddPrerequisite(second);
    late.AddPrerequisite(waits);
    for (FRecordingTick* const tick : {&late, &waits, &second, &urgent, &early})
        tick->RegisterTickFunction(level);
    // The group comes first, so "early" leads. "waits" is of the same early group, but is held
    // back until "second" has ticked. "urgent" overtakes "second" by its priority, and "late"
    // follows "waits", although it was registered first.
    EXPECT_EQ(Run(), "early urgent second waits late ");

    waits.RemovePrerequisite(second);
    second.SetTickFunctionEnable(false);
    EXPECT_EQ(Run(), "waits early urgent late ");

    urgent.AddPrerequisite(late); // in a circle
    late.AddPrerequisite(urgent);
    // Functions that wait for each other still tick once each. Their order isn't promised, so only
    // the length is compared.
    EXPECT_EQ(Run().size(), std::string("waits early urgent late ").size());
}

TEST_F(Frame, TicksMayRegisterAndUnregister)
{
    FRecordingTick first(ticks, "first ");
    FRecordingTick removed(ticks, "removed ");
    FRecordingTick last(ticks, "last ");
    // On the heap, so that it can be destroyed in the middle of a frame while "last" still has it
    // as a prerequisite.
    auto dying = std::make_unique<FRecordingTick>(ticks, "dying ");
    last.AddPrerequisite(*dying);
    FRecordingTick added(ticks, "added ");
    first.onTick = [&]
    {
        first.UnRegisterTickFunction();
        first.UnRegisterTickFunction();
        removed.UnRegisterTickFunction();
        dying.reset();
        added.RegisterTickFunction(level);
    };
    for (FRecordingTick* const tick : {&first, &removed, dying.get(), &last})
        tick->RegisterTickFunction(level);
    // "removed" and "dying" were due in this very frame and are skipped, "last" no longer waits
    // for what is gone, and "added" has its first turn in the next frame.
    EXPECT_EQ(Run(), "first last ");
    EXPECT_EQ(Run(), "last added ");
}

TEST_F(Frame, LevelsDropTheirTicks)
{
    FRecordingTick tick(ticks, "tick ");
    tick.RegisterTickFunction(level);
    level->MarkAsGarbage();
    EXPECT_EQ(Run(), "");
    CollectGarbage();
    EXPECT_FALSE(tick.IsTickFunctionRegistered());
    // The tick function outlives its level, so unregistering it must be allowed after the
    // collection has already dropped it.
    tick.UnRegisterTickFunction();
}

TEST_F(Frame, CountsAndRefusesToRunWithinItself)
{
    FRecordingTick tick(ticks, "tick ");
    const std::uint32_t number = GFrameNumber;
    tick.onTick = [&]
    {
        EXPECT_EQ(GFrameNumber, number + 1);
        EXPECT_EQ(FApp::DeltaTime, 0.5);
        EXPECT_THROW(RunFrame(0.5), orvan::rt::diag::LogicError);
    };
    tick.RegisterTickFunction(level);
    EXPECT_EQ(Run(), "tick ");
    tick.onTick = nullptr;
    // A second frame shows that the refused inner call hasn't left the loop marked as running.
    EXPECT_EQ(Run(), "tick ");
}

TEST_F(Frame, ErrorsEndWhereTheyHappen)
{
    // Takes any arguments and returns bool by its type, so the same lambda serves as a tick
    // handler, a ticker and an event handler.
    const auto fail = [](auto&&...) -> bool { ORVAN_RAISE(orvan::rt::diag::RuntimeError, "mistake"); };
    FRecordingTick wrong(ticks, "wrong ");
    FRecordingTick right(ticks, "right ");
    wrong.onTick = fail;
    wrong.RegisterTickFunction(level);
    right.RegisterTickFunction(level);
    FTSTicker& ticker = FTSTicker::GetCoreTicker();
    // The ticker is global. With the level as their owner, both callbacks end along with the
    // fixture's world.
    const TWeakObjectPtr<UObject> owner(level);
    ticker.AddTicker(owner, fail);
    ticker.AddTicker(owner, [&](float) { return ticks += "ticker ", true; });
    TMulticastDelegate<> event;
    event.Add([&] { ticks += "handler "; });
    event.Add(fail);
    right.onTick = [&] { event.Broadcast(); };

    std::string log;
    const FLogOutput output =
        std::exchange(GLogOutput, [&](const FLogCategory&, ELogVerbosity, std::string_view text)
                      { log.append(text) += '\n'; });
    int heard = 0;
    GFailureListener = [&](std::string_view)
    {
        ++heard;
        // The listener fails as well, and the frame must go on even then.
        throw 1;
    };
    EXPECT_EQ(Run(), "ticker wrong right handler ");
    EXPECT_EQ(Run(), "ticker wrong right handler ");
    GFailureListener = nullptr;
    GLogOutput = output;
    // In the first frame the ticker, the tick and the event handler fail, which makes three. The
    // second frame comes within the same second and adds none.
    EXPECT_EQ(heard, 3) << "each, but not again in the same second";
    EXPECT_NE(log.find("wrong  has failed: mistake\n"), log.npos) << log;
}

TEST_F(Frame, CoreTickerCallsUntilItIsToldNotTo)
{
    const TWeakObjectPtr<UObject> owner(NewObject<UObject>());
    std::vector<float> always;
    int once = 0;
    FTSTicker& ticker = FTSTicker::GetCoreTicker();
    const FTSTicker::FDelegateHandle handle =
        ticker.AddTicker(owner, [&](float seconds) { return always.push_back(seconds), true; });
    int frames = 0;
    ticker.AddTicker(owner, [&](float) { return ++frames, true; });
    ticker.AddTicker(owner, [&](float) { return ++once, false; });
    // The callback must know its own handle, which exists only after AddTicker has returned. The
    // shared pointer is captured first and filled afterwards.
    const auto itself = std::make_shared<FTSTicker::FDelegateHandle>();
    *itself = ticker.AddTicker(owner,
                               [&, itself](float)
                               {
                                   FTSTicker::RemoveTicker(*itself);
                                   FTSTicker::RemoveTicker(handle);
                                   return true;
                               });
    for (int i = 0; i < 3; ++i)
        Run();
    // It was called once, before the callback that was added last removed it in the first frame.
    EXPECT_EQ(always, (std::vector{0.5f}));
    EXPECT_EQ(frames, 3);
    EXPECT_EQ(once, 1);

    // A ticker whose owner is garbage isn't called any more, so the count stays at 3.
    owner->MarkAsGarbage();
    Run();
    EXPECT_EQ(frames, 3);
}
