#include "runtime/model/execution/proactor.hpp"

#include "runtime/bits/time/after.hpp"

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>

#include <cassert>
#include <vector>

namespace orvan::rt::exec
{

namespace
{

using Clock = std::chrono::steady_clock;

using bits::time::After;

/// A handler, and the timer that will call it.
class Appointment
{
public:
    Appointment(boost::asio::io_context& context, Clock::time_point time, std::function<void()> handler)
        : timer_(std::make_unique<boost::asio::steady_timer>(context, time)),
          handler_(std::move(handler)),
          work_(context.get_executor())
    {
    }

    void Start() &&
    {
        boost::asio::steady_timer& timer = *timer_;
        timer.async_wait(
            [timer = std::move(timer_), handler = std::move(handler_)](const boost::system::error_code& error)
            {
                if (!error)
                    handler();
            });
    }

private:
    std::unique_ptr<boost::asio::steady_timer> timer_;
    std::function<void()> handler_;
    boost::asio::executor_work_guard<boost::asio::io_context::executor_type> work_;
};

class ProactorImpl : public Proactor
{
public:
    /// A poll that is under way ends with the handler that has destroyed the proactor.
    ~ProactorImpl() override { context_->stop(); }

    void Close() override
    {
        // A stopped loop runs nothing, so it is stopped from within.
        const auto context = context_;
        context->restart();
        boost::asio::post(*context, [&context] { context->stop(); });
        context->run();
    }

    void Stop() override { context_->stop(); }

    boost::asio::io_context& GetContext() override { return *context_; }

    PollStatus Poll(PollMode mode, std::optional<std::uint32_t> limit,
                    std::optional<std::chrono::nanoseconds> budget) override
    {
        StartAppointments();
        // Once the loop is stopped, the proactor may be gone.
        const auto context = context_;
        const auto unlessStopped = [&](PollStatus status)
        { return context->stopped() ? PollStatus::Stopped : status; };
        if (mode == PollMode::NonBlocking && !limit)
        {
            context->poll();
            return unlessStopped(PollStatus::Idle);
        }
        const Clock::time_point deadline = budget ? After(*budget) : Clock::time_point::max();
        for (std::uint32_t count = 0; count != limit && !context->stopped(); ++count)
        {
            if (count > 0 && mode == PollMode::Blocking)
                StartAppointments();
            const bool hasRun =
                mode == PollMode::NonBlocking ? context->poll_one() : context->run_one_until(deadline);
            if (!hasRun && mode == PollMode::NonBlocking)
                return unlessStopped(PollStatus::Idle);
            if (!hasRun || Clock::now() >= deadline)
                break;
        }
        return unlessStopped(PollStatus::MoreWork);
    }

    void Schedule(std::chrono::nanoseconds delay, std::function<void()> handler) override
    {
        assert(handler);
        Appointment appointment(*context_, After(delay), std::move(handler));
        if (context_->get_executor().running_in_this_thread())
            appointments_.push_back(std::move(appointment));
        else
            std::move(appointment).Start();
    }

private:
    void StartAppointments()
    {
        for (Appointment& appointment : std::exchange(appointments_, {}))
            std::move(appointment).Start();
    }

    const std::shared_ptr<boost::asio::io_context> context_ = std::make_shared<boost::asio::io_context>();
    /// What handlers have scheduled. The polling thread starts it when it gets there next.
    std::vector<Appointment> appointments_;
};

} // namespace

std::unique_ptr<Proactor> CreateProactor()
{
    return std::make_unique<ProactorImpl>();
}

} // namespace orvan::rt::exec
