#pragma once

#include "runtime/model/execution/executor.hpp"

#include <cassert>
#include <functional>
#include <future>

namespace orvan::rt::exec
{

/// A task that makes one call, and tells through a future how it ended.
class CallableExecutionTask : public ExecutionTask
{
public:
    explicit CallableExecutionTask(std::function<void(ObjectTree&)> call) : call_(std::move(call))
    {
        assert(call_);
    }

    /// Ready when the call has returned, and all that it held is gone. Throws what the call has thrown, or
    /// TaskCancelledError. To be called once, before the task is submitted.
    std::future<void> GetFuture() { return outcome_.get_future(); }

    void Run(ObjectTree& objects) override;
    void Cancel() noexcept override;

private:
    std::function<void(ObjectTree&)> call_;
    std::promise<void> outcome_;
};

} // namespace orvan::rt::exec
