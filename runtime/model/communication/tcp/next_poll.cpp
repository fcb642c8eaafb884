/*
 * Suspends a coroutine until the proactor's next poll, by parking it on a timer without a real
 * expiry that a scheduled handler cancels.
 */
#include "runtime/model/communication/tcp/next_poll.hpp"

#include "runtime/model/execution/proactor.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>

#include <memory>

namespace orvan::rt::comm::tcp
{

namespace asio = boost::asio;

asio::awaitable<void> WaitForNextPoll(exec::Proactor& proactor)
{
    // The handler shares the timer, since it may still run after the waiting coroutine has been
    // destroyed.
    const auto pause =
        std::make_shared<asio::steady_timer>(proactor.GetContext(), asio::steady_timer::time_point::max());
    // What a handler schedules begins with the next poll.
    proactor.Schedule(std::chrono::nanoseconds::zero(), [pause] { pause->cancel(); });
    co_await pause->async_wait(asio::as_tuple(asio::use_awaitable));
}

} // namespace orvan::rt::comm::tcp
