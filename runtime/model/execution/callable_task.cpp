#include "runtime/model/execution/callable_task.hpp"

#include "runtime/model/execution/error.hpp"

namespace orvan::rt::exec
{

void CallableExecutionTask::Run(ObjectTree& objects)
{
    try
    {
        call_(objects);
    }
    catch (...)
    {
        outcome_.set_exception(std::current_exception());
        return;
    }
    outcome_.set_value();
}

void CallableExecutionTask::Cancel() noexcept
{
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
