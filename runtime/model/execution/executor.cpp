/*
 * Runs tasks either at once on the submitting thread or on a chain of thread pools, as
 * CreateExecutor decides by the number of threads. Outside threads submit to the first pool; what
 * a worker submits goes to the next pool, or runs in place in the last one. Each worker takes
 * tasks from the TaskQueue of its pool and runs them with a context of its own. Failures are
 * logged, or under Propagation::Rethrow passed on by Submit or RethrowFailure. Closing a queue
 * cancels the tasks that still wait in it.
 */
#include "runtime/model/execution/executor.hpp"

#include "runtime/bits/os/scheduling.hpp"
#include "runtime/model/diagnostics/settings.hpp"

#include <boost/exception/enable_error_info.hpp>

#include <cassert>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <system_error>
#include <thread>
#include <vector>

namespace orvan::rt::exec
{

namespace log = diag::log;
using diag::args::Propagation;

namespace
{

// All tasks share one context and run on whichever thread submits them, so Submit returns only
// when the task has ended.
class ImmediateExecutor : public Executor
{
public:
    ImmediateExecutor(const ExecutionContextFactory& makeContext, Propagation propagation)
        : context_(makeContext(*this)), propagation_(propagation)
    {
        log::LoggingController* const logging = TryFetch<log::LoggingController>(context_->Objects());
        // Under Rethrow no logger is needed, as Submit lets the exception through.
        if (logging && propagation != Propagation::Rethrow)
            logger_ = logging->CreateLockedLoggerFor(this, "Runtime.Execution.ImmediateExecutor");
    }

    void Submit(std::unique_ptr<ExecutionTask> task) override
    {
        assert(task);
        try
        {
            task->Run(context_->Objects());
        }
        catch (...)
        {
            if (propagation_ == Propagation::Rethrow)
                throw;
            LogCurrentException(logger_);
        }
    }

    void RethrowFailure() override {}

private:
    const std::unique_ptr<ExecutionContext> context_;
    const Propagation propagation_;
    std::unique_ptr<log::Logger> logger_;
};

/// The tasks that wait for the workers of one pool, oldest first. Cancels those that no worker will take.
class TaskQueue
{
public:
    explicit TaskQueue(std::uint32_t workerCount) : workerCount_(workerCount) {}

    void Push(std::unique_ptr<ExecutionTask> task)
    {
        {
            const std::lock_guard lock(mutex_);
            if (!isClosed_)
                tasks_.push_back(std::move(task));
        }
        // The pointer is still set only if the queue was closed, since moving it into the deque
        // leaves it null. Cancel runs after the lock is released, so it can come back to this
        // queue without a deadlock.
        if (task)
            task->Cancel();
        else
            changed_.notify_one();
    }

    /// Waits for a task. Null once the queue is closed.
    std::unique_ptr<ExecutionTask> Pop()
    {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [this] { return isClosed_ || !tasks_.empty(); });
        // Checked before the tasks, so a worker ends the task it is running but takes no other.
        if (isClosed_)
            return nullptr;
        std::unique_ptr<ExecutionTask> task = std::move(tasks_.front());
        tasks_.pop_front();
        return task;
    }

    // Swaps the waiting tasks out under the lock and cancels them outside it, oldest first. A
    // second call finds nothing to cancel, so the last worker and the executor's destructor may
    // both close a queue.
    void Close()
    {
        std::deque<std::unique_ptr<ExecutionTask>> tasks;
        {
            const std::lock_guard lock(mutex_);
            isClosed_ = true;
            tasks.swap(tasks_);
        }
        changed_.notify_all();
        for (std::unique_ptr<ExecutionTask>& task : tasks)
        {
            task->Cancel();
            task.reset();
        }
    }

    /// To be called by each worker that takes no more tasks.
    void Leave()
    {
        const bool isLast = [this]
        {
            const std::lock_guard lock(mutex_);
            // With 3 workers the count goes 2, 1, 0, and the third closes the queue. Tasks pushed
            // later are then cancelled instead of waiting for a worker that never comes.
            return --workerCount_ == 0;
        }();
        if (isLast)
            Close();
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::unique_ptr<ExecutionTask>> tasks_;
    std::uint32_t workerCount_;
    bool isClosed_ = false;
};

// A thread with its own context, logger and list of failures. It starts in the constructor and is
// joined by the destructor, so its queue must be closed first, or the join would wait for a thread
// asleep in Pop.
class Worker
{
public:
    /// `next` takes what the tasks of this worker submit; without it they run here.
    Worker(Executor& executor, const ExecutionContextFactory& makeContext, TaskQueue& queue, TaskQueue* next,
           Propagation propagation)
        : executor_(executor),
          queue_(queue),
          next_(next),
          propagation_(propagation),
          thread_([this, &makeContext] { Work(makeContext); })
    {
    }

    /// The worker of this executor that the calling thread is, or null.
    static Worker* Current(const Executor& executor)
    {
        // A worker of another executor gets null as well, so what it submits here enters at the
        // first pool.
        return current_ && &current_->executor_ == &executor ? current_ : nullptr;
    }

    void Submit(std::unique_ptr<ExecutionTask> task)
    {
        // In the last pool the new task runs inside the one that submits it, on the same context,
        // and has ended when Submit returns.
        if (next_)
            next_->Push(std::move(task));
        else
            Run(*task);
    }

    std::exception_ptr TakeFailure()
    {
        // RethrowFailure takes failures on its caller's thread while this worker may be adding
        // more.
        const std::lock_guard lock(failuresMutex_);
        if (failures_.empty())
            return nullptr;
        std::exception_ptr failure = std::move(failures_.front());
        failures_.pop_front();
        return failure;
    }

private:
    void Work(const ExecutionContextFactory& makeContext)
    {
        current_ = this;
        try
        {
            context_ = makeContext(executor_);
            if (log::LoggingController* const logging = TryFetch<log::LoggingController>(context_->Objects()))
                logger_ = logging->CreateLoggerFor(this, "Runtime.Execution.Worker");
            while (const std::unique_ptr<ExecutionTask> task = queue_.Pop())
                Run(*task);
        }
        catch (...)
        {
            // Task exceptions end in Run, so this is mostly for a context or logger that couldn't
            // be made. It is kept whatever the propagation, and stays for RethrowFailure if there
            // is no logger.
            KeepFailure();
        }
        // Reached after a failed start too, so that a pool which has lost all its workers closes
        // its queue.
        queue_.Leave();
        if (logger_)
            LogFailures();
        // The context is destroyed on the thread that made it, once the tasks are done and the
        // remaining failures are logged.
        context_.reset();
    }

    void Run(ExecutionTask& task)
    {
        try
        {
            task.Run(context_->Objects());
        }
        catch (...)
        {
            if (propagation_ == Propagation::Rethrow)
                KeepFailure();
            else
                LogCurrentException(logger_);
        }
    }

    void KeepFailure()
    {
        const std::lock_guard lock(failuresMutex_);
        // Must be called from a catch block. Elsewhere current_exception gives null, which
        // LogFailures would take for the end of the list.
        failures_.push_back(std::current_exception());
    }

    void LogFailures()
    {
        while (const std::exception_ptr failure = TakeFailure())
        {
            try
            {
                // Thrown again only because LogCurrentException writes the exception being
                // handled.
                std::rethrow_exception(failure);
            }
            catch (...)
            {
                LogCurrentException(logger_);
            }
        }
    }

    static thread_local Worker* current_;

    Executor& executor_;
    TaskQueue& queue_;
    TaskQueue* const next_;
    const Propagation propagation_;
    std::unique_ptr<ExecutionContext> context_;
    std::unique_ptr<log::Logger> logger_;
    std::mutex failuresMutex_;
    std::deque<std::exception_ptr> failures_;
    std::jthread thread_; // last, as it uses the others
};

thread_local Worker* Worker::current_ = nullptr;

class ThreadPoolExecutor : public Executor
{
public:
    ThreadPoolExecutor(ExecutionContextFactory makeContext, Propagation propagation)
        : makeContext_(std::move(makeContext)), propagation_(propagation)
    {
    }

    // Wakes the workers of all pools before the members are destroyed. Then workers_ goes first
    // and joins the threads, while the queues they use still exist.
    ~ThreadPoolExecutor() override
    {
        for (const std::unique_ptr<TaskQueue>& queue : queues_)
            queue->Close();
    }

    /// Apart from the constructor, so that those that have started end in order when one can't.
    void StartWorkers(std::uint32_t poolCount, std::uint32_t threadCount)
    {
        // All queues come before the first worker, which needs the address of the next pool's
        // queue. With 2 pools of 3 threads there are 2 queues and 6 workers: the first 3 pass
        // tasks on to the second queue, and the others have no next.
        for (std::uint32_t pool = 0; pool < poolCount; ++pool)
            queues_.push_back(std::make_unique<TaskQueue>(threadCount));
        const bits::os::ScopedChange asProcess = bits::os::SuspendThreadSettings();
        for (std::uint32_t pool = 0; pool < poolCount; ++pool)
        {
            TaskQueue* const next = pool + 1 < poolCount ? queues_[pool + 1].get() : nullptr;
            for (std::uint32_t thread = 0; thread < threadCount; ++thread)
                workers_.push_back(StartWorker(*queues_[pool], next));
        }
    }

    void Submit(std::unique_ptr<ExecutionTask> task) override
    {
        assert(task);
        if (Worker* const worker = Worker::Current(*this))
            worker->Submit(std::move(task));
        else
            queues_.at(0)->Push(std::move(task));
    }

    // Throws at most one failure per call, the oldest of the first worker that has any. Call it
    // until it returns normally to get them all.
    void RethrowFailure() override
    {
        for (const std::unique_ptr<Worker>& worker : workers_)
        {
            if (const std::exception_ptr failure = worker->TakeFailure())
                std::rethrow_exception(failure);
        }
    }

private:
    // Only a failure to start the thread is caught here. The context is made on the new thread,
    // where the worker keeps what goes wrong.
    std::unique_ptr<Worker> StartWorker(TaskQueue& queue, TaskQueue* next)
    {
        try
        {
            return std::make_unique<Worker>(*this, makeContext_, queue, next, propagation_);
        }
        catch (const std::system_error& error)
        {
            // There may be too many. Whoever knows the setting that asks for them can add its name.
            throw boost::enable_error_info(error);
        }
    }

    // The worker threads use this by reference, so it is declared before workers_ and outlives
    // them.
    const ExecutionContextFactory makeContext_;
    const Propagation propagation_;
    std::vector<std::unique_ptr<TaskQueue>> queues_;
    std::vector<std::unique_ptr<Worker>> workers_;
};

} // namespace

std::unique_ptr<Executor> CreateExecutor(ExecutionContextFactory makeContext, const TagTree& configuration,
                                         Propagation propagation, const std::unique_ptr<log::Logger>& logger)
{
    // Both settings are read before the choice, as one that isn't read would be taken for unknown.
    // Without "Threads" the count is 0, and tasks run on the submitting thread whatever "Pools"
    // says.
    const auto threadCount = log::FetchOr<std::uint32_t>(logger, configuration, "Threads", 0);
    const auto poolCount = log::FetchOr<std::uint32_t>(logger, configuration, "Pools", 1);
    if (threadCount == 0)
        return std::make_unique<ImmediateExecutor>(makeContext, propagation);

    auto executor = std::make_unique<ThreadPoolExecutor>(std::move(makeContext), propagation);
    // If a thread can't start, the executor is already complete, so its destructor closes the
    // queues and joins those that did.
    executor->StartWorkers(poolCount, threadCount);
    return executor;
}

} // namespace orvan::rt::exec
