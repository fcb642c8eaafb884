/*
 * Carries work from the game thread to the render thread. `Enqueue` runs a body at once or pushes
 * it, with the current frame number, into a queue that the thread works off in order, one command
 * at a time. The queue counts the commands pushed and run under one mutex, and flushing, ending a
 * frame and pausing all compare these counts. Queue and thread come into being when
 * `FRenderQueue::Get` is first called.
 */
#include "engine/render/command.hpp"

#include "engine/core/log.hpp"
#include "engine/render/resource.hpp"
#include "engine/world/frame.hpp"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

namespace
{

thread_local bool isRenderThread = false;

// The game thread's.
bool isThreaded = true;
bool hasQueue = false; // programs that draw nothing need no thread

} // namespace

/// The commands that wait, and the thread that runs them in order.
class FRenderQueue
{
public:
    /// Starts the thread. Commands live longer than the queue, as they have been made before the program
    /// began.
    static FRenderQueue& Get()
    {
        static FRenderQueue queue;
        hasQueue = true;
        return queue;
    }

    ~FRenderQueue()
    {
        {
            const std::lock_guard lock(mutex_);
            // Overrides a pause, so that the thread runs what still waits before it ends and
            // `join` returns.
            isEnding_ = true;
        }
        hasWork_.notify_one();
        thread_.join();
        // What ends even later with the program does the rest by itself.
        isThreaded = false;
        hasQueue = false;
    }

    void Push(FRenderCommand& command, FRenderCommand::FBody body)
    {
        {
            const std::lock_guard lock(mutex_);
            entries_.push_back({&command, std::move(body), GFrameNumber});
            ++pushed_;
        }
        hasWork_.notify_one();
    }

    void SetPaused(bool isPaused)
    {
        {
            const std::lock_guard lock(mutex_);
            isPaused_ = isPaused;
        }
        hasWork_.notify_one();
    }

    void Flush()
    {
        std::unique_lock lock(mutex_);
        // Lets even a paused thread run up to here. With 5 commands pushed and 2 run, `MayRun`
        // holds until `run_` is 5; the thread then rests again, and later commands wait for
        // `Resume`.
        mustRun_ = pushed_;
        hasWork_.notify_one();
        hasRun_.wait(lock, [this] { return run_ >= mustRun_; });
    }

    void EndFrame()
    {
        std::unique_lock lock(mutex_);
        // Compares with the count of the previous call, not the current one. If the first call
        // finds 3 commands pushed, it returns at once and notes 3; the second, with 7 pushed,
        // waits until 3 have run.
        hasRun_.wait(lock, [this] { return isPaused_ || run_ >= lastFrame_; });
        lastFrame_ = pushed_;
    }

private:
    struct FEntry
    {
        FRenderCommand* command;
        FRenderCommand::FBody body;
        std::uint32_t frameNumber;
    };

    bool MayRun() const { return !entries_.empty() && (!isPaused_ || isEnding_ || run_ < mustRun_); }

    void Run()
    {
        isRenderThread = true;
        std::unique_lock lock(mutex_);
        while (true)
        {
            hasWork_.wait(lock, [this] { return isEnding_ || MayRun(); });
            // Only reached with nothing to run when the queue is ending, and then it is empty,
            // since `isEnding_` lets all remaining entries through.
            if (!MayRun())
                return;
            {
                const FEntry entry = std::move(entries_.front());
                entries_.pop_front();
                lock.unlock();
                FRenderThread::frameNumber = entry.frameNumber;
                entry.command->Run(entry.body);
            } // what the command held is let go before anybody may think that it has run
            lock.lock();
            ++run_;
            hasRun_.notify_all();
        }
    }

    std::mutex mutex_;
    std::condition_variable hasWork_;
    std::condition_variable hasRun_;
    std::deque<FEntry> entries_;
    // Numbers of commands.
    std::uint64_t pushed_ = 0;
    std::uint64_t run_ = 0;
    std::uint64_t mustRun_ = 0;
    std::uint64_t lastFrame_ = 0;
    bool isPaused_ = false;
    bool isEnding_ = false;
    // Stays the last member: members are initialised in order of declaration, and the thread uses
    // the others as soon as it starts.
    std::thread thread_{&FRenderQueue::Run, this};
};

void FRenderCommand::Enqueue(FBody body)
{
    if (isRenderThread)
        Run(body);
    else if (isThreaded)
        FRenderQueue::Get().Push(*this, std::move(body));
    else
    {
        FRenderThread::frameNumber = GFrameNumber;
        Run(body);
    }
}

void FRenderCommand::Run(const FBody& body)
{
    {
        const FScopeCycleCounter counter(statistic_);
        try
        {
            body(FRHICommandList::GetImmediate());
        }
        catch (...)
        {
            LogFailure(std::string("The render command ").append(statistic_.GetName()));
        }
    }
    if (FRenderThread::onCommand)
        FRenderThread::onCommand(statistic_.GetName());
}

void FRenderThread::SetThreaded(bool value)
{
    // What waits must run first, or commands that run at once from now on would overtake it.
    Flush();
    isThreaded = value;
}

void FRenderThread::Pause()
{
    FRenderQueue::Get().SetPaused(true);
}

void FRenderThread::Resume()
{
    FRenderQueue::Get().SetPaused(false);
}

void FRenderThread::Flush()
{
    if (hasQueue)
        FRenderQueue::Get().Flush();
}

void FRenderThread::EndFrame()
{
    if (hasQueue)
        FRenderQueue::Get().EndFrame();
}
