#include "runtime/model/communication/tcp/look_up.hpp"

#include "runtime/bits/os/scoped_change.hpp"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/error.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/use_awaitable.hpp>

#include <memory>
#include <mutex>
#include <system_error>
#include <thread>

namespace orvan::rt::comm::tcp
{

namespace asio = boost::asio;

namespace
{

/// What the thread that asks shares with whoever waits for its answer.
class Lookup
{
public:
    explicit Lookup(asio::steady_timer& pause) : pause_(&pause) {}

    /// The answer, if it is there. From here on nobody waits for it.
    HostAnswer Take()
    {
        const std::lock_guard lock(mutex_);
        pause_ = nullptr;
        return std::move(answer_);
    }

    void Answer(const std::shared_ptr<Lookup>& self, HostAnswer answer)
    {
        const std::lock_guard lock(mutex_);
        answer_ = std::move(answer);
        if (pause_)
            post(pause_->get_executor(), [self] { self->EndPause(); });
    }

private:
    void EndPause()
    {
        const std::lock_guard lock(mutex_);
        if (pause_)
            pause_->cancel();
    }

    std::mutex mutex_;
    asio::steady_timer* pause_; ///< null once nobody waits
    HostAnswer answer_;
};

HostAnswer Ask(const HostQuery& query)
{
    asio::io_context context;
    HostAnswer answer;
    for (const auto& entry :
         asio::ip::tcp::resolver(context).resolve(query.host, query.service, query.flags, answer.error))
        answer.endpoints.push_back(entry);
    return answer;
}

} // namespace

asio::awaitable<HostAnswer> LookUp(HostQuery query, asio::steady_timer& pause)
{
    if (query.flags & asio::ip::tcp::resolver::numeric_host)
        co_return Ask(query); // which asks nobody

    pause.expires_at(asio::steady_timer::time_point::max());
    const auto lookup = std::make_shared<Lookup>(pause);
    // The proactor may be destroyed, and this function with it, while it waits.
    const bits::os::ScopedChange loan([&] { lookup->Take(); });
    try
    {
        std::thread([lookup, query = std::move(query)] { lookup->Answer(lookup, Ask(query)); }).detach();
    }
    catch (const std::system_error&)
    {
        co_return HostAnswer{asio::error::try_again, {}}; // There are too many threads now.
    }
    co_await pause.async_wait(asio::as_tuple(asio::use_awaitable));
    co_return lookup->Take();
}

} // namespace orvan::rt::comm::tcp
