#pragma once

#include "engine/core/statistics.hpp"

#include <cstdint>
#include <functional>

class FRHICommandList;

inline constexpr FStatGroup STATGROUP_RenderThreadCommands = {"Render Thread Commands", "STATCAT_Advanced"};

/// A kind of work for the render thread, which measures it under its name. Lives as long as the program:
///
///     FRenderCommand updateWind("UpdateWind");
///     updateWind.Enqueue([=](FRHICommandList&) { ... });
class FRenderCommand
{
public:
    using FBody = std::function<void(FRHICommandList&)>;

    explicit FRenderCommand(const char* name)
        : statistic_(STATGROUP_RenderThreadCommands, name, EStatKind::Cycles)
    {
    }

    /// Runs at once on the render thread itself and where there is none, else after all that was queued
    /// before.
    void Enqueue(FBody body);

    const FStat& GetStatistic() const { return statistic_; }

private:
    friend class FRenderQueue;

    void Run(const FBody& body);

    FStat statistic_;
};

/// The thread that owns everything that is drawn. It starts with the first command. The functions are for the
/// game thread.
struct FRenderThread
{
    /// Whether commands run on a thread of their own, or at once on the one that queues them.
    static void SetThreaded(bool isThreaded);

    /// Stops between two commands, until `Resume`. What is queued meanwhile waits.
    static void Pause();
    static void Resume();

    /// Returns when all that was queued before has run, paused or not.
    static void Flush();

    /// Returns when all that was queued before the last call of it has run, so that drawing is never more
    /// than a frame behind. Doesn't wait for a paused thread.
    static void EndFrame();

    /// The frame in which the command that runs now was queued. For the render thread only.
    static inline std::uint32_t frameNumber = 0;

    /// Is told of each command, after it has run and on its thread. Set it while nothing is queued.
    static inline std::function<void(const char* name)> onCommand;
};
