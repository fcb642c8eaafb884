#pragma once

#include "runtime/model/data/object.hpp"
#include "runtime/model/execution/poll.hpp"

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

namespace boost::asio
{

class io_context;

} // namespace boost::asio

namespace orvan::rt::exec
{

/// The loop on which all sockets and timers of a process complete.
///
/// It has no thread: completions and scheduled handlers run inside Poll, on the thread that calls it. Only
/// one thread at a time may.
class Proactor
{
public:
    virtual ~Proactor() = default;

    /// Runs what has completed already and stops the loop. What is still pending is given up with the
    /// proactor, without a call to its handler.
    virtual void Close() = 0;

    /// Stops the loop for good. Any thread may call it: a blocking poll then returns.
    virtual void Stop() = 0;

    /// For sockets and timers. Include <boost/asio/io_context.hpp> to use it.
    virtual boost::asio::io_context& GetContext() = 0;

    /// Runs at most `limit` handlers: those that are ready, or in blocking mode those that get ready until
    /// the budget is spent.
    ///
    /// A loop that has nothing left to wait for is stopped for good, as if by Stop, and a poll of it returns
    /// PollStatus::Stopped. Without a limit, a non-blocking poll goes on past its budget until nothing is
    /// ready. What a handler throws leaves Poll, which may be called again. A handler may destroy the
    /// proactor.
    virtual PollStatus Poll(PollMode mode, std::optional<std::uint32_t> limit = std::nullopt,
                            std::optional<std::chrono::nanoseconds> budget = std::nullopt) = 0;

    /// Calls the handler, which mustn't be empty, once after the delay. Any thread may call this.
    ///
    /// What a handler schedules never runs within the same non-blocking poll, so that a peer that refuses
    /// every attempt at once can't keep it from returning.
    virtual void Schedule(std::chrono::nanoseconds delay, std::function<void()> handler) = 0;
};

std::unique_ptr<Proactor> CreateProactor();

} // namespace orvan::rt::exec

namespace orvan::rt::bits::ttree
{

template <>
struct RegistryPath<exec::Proactor>
{
    static constexpr auto kPath = Tag("Runtime") / "Execution" / "Proactor";
};

} // namespace orvan::rt::bits::ttree
