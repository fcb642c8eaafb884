/*
 * Drives one frame at a time through a fixed order of steps. The time and number are set first,
 * then ticker functions and worlds run. Only afterwards do changed components send their render
 * updates and the worlds draw, so that drawing includes what the ticks changed. A static flag
 * keeps a frame from starting inside another one.
 */
#include "engine/world/frame.hpp"

#include "engine/core/statistics.hpp"
#include "engine/render/command.hpp"
#include "engine/world/mesh_component.hpp"
#include "engine/world/world.hpp"
#include "runtime/bits/error/error.hpp"

FTSTicker& FTSTicker::GetCoreTicker()
{
    static FTSTicker ticker;
    return ticker;
}

FTSTicker::FDelegateHandle FTSTicker::Add(std::function<bool(float)> function)
{
    const auto element = std::make_shared<FElement>(FElement{std::move(function)});
    elements_.Add(element);
    FDelegateHandle handle;
    handle.element_ = element;
    return handle;
}

void FTSTicker::RemoveTicker(const FDelegateHandle& handle)
{
    if (const std::shared_ptr<FElement> element = handle.element_.lock())
        element->isRegistered = false; // the next tick drops it
}

void FTSTicker::Tick(float seconds)
{
    elements_.Visit(
        [seconds](const std::shared_ptr<FElement>& element)
        {
            if (!element->isRegistered)
                return false;
            bool goesOn = true;
            Guard("A function of the core ticker", [&] { goesOn = element->function(seconds); });
            // The function may have removed its own ticker during the call, which an answer of
            // true must not undo.
            element->isRegistered = element->isRegistered && goesOn;
            return element->isRegistered;
        });
}

void RunFrame(double seconds)
{
    static bool isRunning = false;
    if (isRunning)
        ORVAN_RAISE(orvan::rt::diag::LogicError, "a frame is already running");

    // The destructor clears the flag even when a step raises, so the next frame can still run. The
    // block ends before CollectRequestedGarbage, which then finds this hold released.
    struct FScope
    {
        FCollectionHold hold;

        FScope() { isRunning = true; }

        ~FScope() { isRunning = false; }
    };

    {
        const FScope scope;
        FApp::DeltaTime = seconds;
        ++GFrameNumber;
        FTSTicker::GetCoreTicker().Tick(static_cast<float>(seconds));
        UWorld::TickWorlds(static_cast<float>(seconds));
        UPrimitiveComponent::SendRenderUpdates();
        UWorld::DrawWorlds();
    }
    FRenderThread::EndFrame();
    FStat::EndFrame();
    CollectRequestedGarbage();
}
