/*
 * Makes or drops the one call of a task and settles its future, which can be done only once, so a
 * task gets either Run or Cancel.
 */
#include "runtime/model/execution/callable_task.hpp"

#include "runtime/model/execution/error.hpp"

namespace orvan::rt::exec
{

void CallableExecutionTask::Run(ObjectTree& objects)
{
    std::exception_ptr failure;
    try
    {
        call_(objects);
    }
    catch (...)
    {
        failure = std::current_exception();
    }
    // Frees what the call captured before the future wakes its waiter.
    call_ = nullptr;
    if (failure)
        outcome_.set_exception(std::move(failure));
    else
        outcome_.set_value();
}

void CallableExecutionTask::Cancel() noexcept
{
    call_ = nullptr;
    try
    {
        ORVAN_RAISE(TaskCancelledError, "call execution cancelled");
    }
    catch (...)
    {
        outcome_.set_exception(std::current_exception());
    }
}

} // namespace orvan::rt::exec
