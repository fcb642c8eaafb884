#pragma once

#include "engine/core/delegate.hpp"

#include <cstdint>
#include <functional>
#include <memory>
#include <utility>

/// Seconds that frames take.
struct FApp
{
    /// Of the current frame.
    static inline double DeltaTime = 0;
    /// Of a frame that must not depend on how fast the computer is.
    static inline double FixedDeltaTime = 1.0 / 30;
};

/// Counts the frames. The render thread, which may still be at work on the last one, has a number of its own:
/// `FRenderThread::frameNumber`.
inline std::uint32_t GFrameNumber = 0;

/// Calls functions in each frame, whether or not a world ticks.
class FTSTicker
{
    struct FElement;

public:
    /// Refers to a registration without keeping it.
    class FDelegateHandle
    {
    public:
        void Reset() { element_.reset(); }

    private:
        friend FTSTicker;

        std::weak_ptr<FElement> element_;
    };

    static FTSTicker& GetCoreTicker();

    /// Calls `function(seconds)` in each frame from the next one on, until it answers false or its owner, a
    /// weak pointer, is gone.
    template <typename WeakPointer, typename Function>
    FDelegateHandle AddTicker(WeakPointer owner, Function function)
    {
        return Add([owner = std::move(owner), function = std::move(function)](float seconds) mutable
                   { return owner.Get() && function(seconds); });
    }

    /// Does nothing when the function is no longer registered.
    static void RemoveTicker(const FDelegateHandle& handle);

    /// The frame calls it.
    void Tick(float seconds);

private:
    struct FElement
    {
        std::function<bool(float)> function;
        bool isRegistered = true;
    };

    FDelegateHandle Add(std::function<bool(float)> function);

    TBindingList<std::shared_ptr<FElement>> elements_;
};

/// Runs one frame that took this long: the core ticker, then what ticks in the worlds. What has changed is
/// sent to the render thread, which draws while the next frame may already run. Statistics begin anew, and a
/// collection that was asked for meanwhile takes place.
void RunFrame(double seconds);
