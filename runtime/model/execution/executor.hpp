#pragma once

#include "runtime/model/data/object.hpp"
#include "runtime/model/diagnostics/logging.hpp"

#include <functional>
#include <memory>

namespace orvan::rt::exec
{

/// A unit of work. Either Run or Cancel is called, once, and then it is destroyed.
class ExecutionTask
{
public:
    virtual ~ExecutionTask() = default;

    /// Does the work, with the components of the thread that it runs on.
    virtual void Run(ObjectTree& objects) = 0;

    /// Called instead of Run for a task that will never run, on any thread.
    virtual void Cancel() noexcept {}
};

/// What the tasks of one thread find: components of their own, and shared ones that any thread may use.
class ExecutionContext
{
public:
    virtual ~ExecutionContext() = default;

    virtual ObjectTree& Objects() = 0;
};

class Executor;

using ExecutionContextFactory = std::function<std::unique_ptr<ExecutionContext>(Executor&)>;

/// Decides on which thread a task runs, and what becomes of its failure.
class Executor
{
public:
    virtual ~Executor() = default;

    /// Runs the task at once or hands it to a worker. A task may call it, too: its new task never waits for
    /// the one that submits it. Any thread may call an executor with workers. Without them all tasks share
    /// one context, so that one thread at a time may submit them.
    virtual void Submit(std::unique_ptr<ExecutionTask> task) = 0;

    /// Throws a failure that a worker has kept, if there is one, and forgets it: the oldest one of the first
    /// worker that has any.
    virtual void RethrowFailure() = 0;
};

/// Makes an executor of "Pools" times "Threads" workers, or without "Threads" one that runs each task inside
/// Submit.
///
/// A task from outside goes to the first pool, one from a worker to the pool after that worker's, and one
/// from a worker of the last pool runs at once. Each worker makes its context on its own thread. A worker
/// that can't leaves its tasks to the others of its pool; without any, they are cancelled.
///
/// With Propagation::Rethrow a failed task throws out of Submit, or its worker keeps the failure for
/// RethrowFailure; otherwise it is logged.
std::unique_ptr<Executor> CreateExecutor(ExecutionContextFactory makeContext, const TagTree& configuration,
                                         diag::args::Propagation propagation,
                                         const std::unique_ptr<diag::log::Logger>& logger = nullptr);

} // namespace orvan::rt::exec

namespace orvan::rt::bits::ttree
{

template <>
struct RegistryPath<exec::Executor>
{
    static constexpr auto kPath = Tag("Runtime") / "Execution" / "Executor";
};

} // namespace orvan::rt::bits::ttree
