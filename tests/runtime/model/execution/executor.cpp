/*
 * Checks where tasks run, how their failures come back and what happens to them when an executor
 * ends or lacks workers. Create makes an executor from a configuration text, with a Context for
 * its tasks. Submit wraps a function in a task and returns a future, whereas a FailingTask has no
 * future and leaves its failure to the executor. Many tests wait on such a future, which also
 * orders the access to variables that tasks and the test share.
 */
#include "runtime/model/execution/executor.hpp"

#include "runtime/model/execution/callable_task.hpp"
#include "runtime/model/execution/error.hpp"
#include "tests/support/log_capture.hpp"
#include "tests/support/tree.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <set>
#include <stdexcept>
#include <thread>

namespace orvan::rt::exec
{

using diag::args::Propagation;
using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;

namespace
{

class Context : public ExecutionContext
{
public:
    // Without a logging controller the object tree stays empty.
    explicit Context(diag::log::LoggingController* logging)
    {
        if (logging)
            Register(objects_, logging);
    }

    ObjectTree& Objects() override { return objects_; }

private:
    ObjectTree objects_;
};

std::unique_ptr<Executor> Create(std::string_view configuration,
                                 Propagation propagation = Propagation::Rethrow,
                                 diag::log::LoggingController* logging = nullptr)
{
    return CreateExecutor([logging](Executor&) { return std::make_unique<Context>(logging); },
                          Tree(configuration), propagation);
}

std::future<void> Submit(Executor& executor, std::function<void(ObjectTree&)> call)
{
    // The future has to be taken before the task is moved into the executor.
    auto task = std::make_unique<CallableExecutionTask>(std::move(call));
    std::future<void> outcome = task->GetFuture();
    executor.Submit(std::move(task));
    return outcome;
}

/// The thread that a task runs on.
std::thread::id ThreadOf(Executor& executor)
{
    std::thread::id thread;
    // Waiting with get() makes it right to read the variable afterwards. With a single worker it
    // also means that all tasks submitted earlier are through, which other tests rely on.
    Submit(executor, [&](ObjectTree&) { thread = std::this_thread::get_id(); }).get();
    return thread;
}

/// Fails with a text, and lets the failure out.
class FailingTask : public ExecutionTask
{
public:
    explicit FailingTask(const char* text) : text_(text) {}

    void Run(ObjectTree&) override { throw std::runtime_error(text_); }

private:
    // Only the pointer is kept, so the text must outlive the task, as a literal does.
    const char* const text_;
};

// An empty text means that nothing was thrown. Exceptions that aren't runtime errors pass through.
std::string FailureOf(const std::function<void()>& action)
{
    try
    {
        action();
        return "";
    }
    catch (const std::runtime_error& error)
    {
        return error.what();
    }
}

} // namespace

TEST(Executor, RunsTasksOnTheCallingThreadUnlessThreadsAreConfigured)
{
    // Anything but a positive number that fits counts as no threads: a missing value, zero, a
    // negative number, trailing letters, and 4294967296, which is one more than 32 bits can hold.
    for (const char* settings :
         {"", "Threads", "Threads=0", "Threads=-1", "Threads=2x", "Threads=4294967296"})
        EXPECT_EQ(ThreadOf(*Create(settings)), std::this_thread::get_id()) << settings;
    // An unreadable number of pools doesn't keep the threads from being used.
    for (const char* settings : {"Threads=1", "Threads=2, Pools=x"})
        EXPECT_NE(ThreadOf(*Create(settings)), std::this_thread::get_id()) << settings;

    // Zero pools are accepted at creation, and only submitting a task fails.
    const std::unique_ptr<Executor> executor = Create("Threads=1, Pools=0");
    EXPECT_THROW(ThreadOf(*executor), std::out_of_range);
}

TEST(Executor, HandsTheTasksOfAWorkerToTheNextPool)
{
    // Each pool has one thread, and each task waits for the one it submits. The tasks therefore
    // run on the workers of the first, second and third pool; in a single pool the first wait
    // would never end.
    const std::unique_ptr<Executor> executor = Create("Pools=3, Threads=1");
    const std::unique_ptr<Executor> other = Create("Threads=1");
    std::thread::id threads[4];
    std::thread::id otherThread;
    Submit(*executor,
           [&](ObjectTree&)
           {
               threads[0] = std::this_thread::get_id();
               Submit(*executor,
                      [&](ObjectTree&)
                      {
                          threads[1] = std::this_thread::get_id();
                          Submit(*executor,
                                 [&](ObjectTree&)
                                 {
                                     threads[2] = std::this_thread::get_id();
                                     // No pool follows the third, so the task runs on the
                                     // submitting worker itself, which would otherwise wait for
                                     // its own queue.
                                     threads[3] = ThreadOf(*executor);
                                     // To the other executor this worker is a stranger, so the
                                     // task goes to its first pool, just as from the main thread.
                                     otherThread = ThreadOf(*other);
                                 })
                              .get();
                      })
                   .get();
           })
        .get();

    // Four tasks on three threads, as the last two share one.
    EXPECT_EQ(std::set(std::begin(threads), std::end(threads)).size(), 3u);
    EXPECT_EQ(threads[2], threads[3]);
    EXPECT_EQ(otherThread, ThreadOf(*other));
}

TEST(Executor, HoldsNothingOfACallOnceItsOutcomeIsThere)
{
    const auto held = std::make_shared<int>();
    ObjectTree objects;
    // The plus turns both lambdas into plain function pointers of one type, which the list needs.
    for (const auto& finish : {+[](ExecutionTask&task, ObjectTree&context) { task.Run(context); },
                               +[](ExecutionTask&task, ObjectTree&) { task.Cancel(); }})
    {
        CallableExecutionTask task([held](ObjectTree&) {});
        finish(task, objects);
        // The task still exists here, so a count of 1 shows that it let go of the function and its
        // captures by itself.
        EXPECT_EQ(held.use_count(), 1);
    }
}

TEST(Executor, ThrowsEachFailureOnce)
{
    const std::unique_ptr<Executor> immediate = Create("");
    // Without threads the task runs within Submit, which lets the failure out directly.
    EXPECT_EQ(FailureOf([&] { immediate->Submit(std::make_unique<FailingTask>("a")); }), "a");

    const std::unique_ptr<Executor> pool = Create("Threads=1");
    pool->Submit(std::make_unique<FailingTask>("b"));
    pool->Submit(std::make_unique<FailingTask>("c"));
    // The only worker takes tasks in order, so both failures are stored once this one has run.
    ThreadOf(*pool);
    EXPECT_EQ(FailureOf([&] { pool->RethrowFailure(); }), "b");
    EXPECT_EQ(FailureOf([&] { pool->RethrowFailure(); }), "c");
    // Each call hands out the oldest failure and removes it; with none left it does nothing.
    EXPECT_EQ(FailureOf([&] { pool->RethrowFailure(); }), "");
}

TEST(Executor, LogsFailuresThatNobodyGets)
{
    // Declared before the executors, which write to it up to their end.
    testing::LogCapture log;

    const struct
    {
        const char* settings;
        Propagation propagation;
        // The third case stores the failure to be rethrown, but nobody asks for it, so it has to
        // be logged by the end of the executor.
        const char* category;
    } cases[] = {
        {"", Propagation::Suppress, "ERROR Runtime.Execution.ImmediateExecutor: "},
        {"Threads=1", Propagation::Suppress, "ERROR Runtime.Execution.Worker: "},
        {"Threads=1", Propagation::Rethrow, "ERROR Runtime.Execution.Worker: "},
    };

    for (const auto& [settings, propagation, category] : cases)
    {
        std::unique_ptr<Executor> executor = Create(settings, propagation, &log.Controller());
        executor->Submit(std::make_unique<FailingTask>("lost"));
        // Makes sure that the failing task has run, since the reset could otherwise cancel it.
        ThreadOf(*executor);
        executor.reset();
        EXPECT_THAT(log.Take(), ElementsAre(AllOf(StartsWith(category), HasSubstr("lost"))));
    }
}

TEST(Executor, CancelsAtItsEndWhatNoWorkerHasTaken)
{
    std::unique_ptr<Executor> executor = Create("Threads=1, Pools=2");
    std::promise<void> isReady;
    const auto nothing = [](ObjectTree&) {};

    // The capture refers to the executor itself and not to the unique_ptr, which the main thread
    // resets while this task runs.
    std::future<void> running = Submit(*executor,
                                       [&, &executor = *executor](ObjectTree&)
                                       {
                                           std::promise<void> isDone;
                                           // Keeps the only worker of the second pool busy, so
                                           // that the next task stays in the queue.
                                           Submit(executor, [&](ObjectTree&) { isDone.get_future().wait(); });
                                           std::future<void> queued = Submit(executor, nothing);
                                           isReady.set_value();
                                           // Blocks until the reset on the main thread cancels the
                                           // queue. An executor that joined its workers before
                                           // cancelling would never get past this.
                                           EXPECT_THROW(queued.get(), TaskCancelledError);
                                           // A task that comes later still must not be waited for in vain.
                                           EXPECT_THROW(Submit(executor, nothing).get(), TaskCancelledError);
                                           isDone.set_value();
                                       });
    // The first worker is now known to be busy, so the task submitted next can't be taken before
    // the reset.
    isReady.get_future().wait();
    std::future<void> queued = Submit(*executor, nothing);
    executor.reset();
    // Brings out anything that was thrown within the running task.
    running.get();
    EXPECT_THROW(queued.get(), TaskCancelledError);
}

TEST(Executor, GoesOnWithoutWorkersThatHaveNoContext)
{
    for (const int failures : {1, 2})
    {
        // Atomic, as the workers may create their contexts at the same time.
        std::atomic<int> calls = 0;
        const std::unique_ptr<Executor> executor = CreateExecutor(
            [&](Executor&)
            {
                // The first calls fail, as many as the case says. With one failure the other of
                // the two workers serves the task; with two there is none left, and the task must
                // be cancelled, or get() would wait forever.
                if (++calls <= failures)
                    throw std::runtime_error("no context");
                return std::make_unique<Context>(nullptr);
            },
            Tree("Threads=2"), Propagation::Rethrow);

        if (failures < 2)
            Submit(*executor, [](ObjectTree&) {}).get();
        else
            EXPECT_THROW(Submit(*executor, [](ObjectTree&) {}).get(), TaskCancelledError);
    }
}

} // namespace orvan::rt::exec
