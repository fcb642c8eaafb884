#pragma once

#include <boost/asio/awaitable.hpp>

namespace orvan::rt::exec
{

class Proactor;

} // namespace orvan::rt::exec

namespace orvan::rt::comm::tcp
{

/// How often a loop whose peers may always have more for it goes on before it waits for the next poll. Else
/// they would keep the poll under way from returning.
constexpr int kTurnsPerPoll = 16;

/// Resumes when the proactor is polled again.
boost::asio::awaitable<void> WaitForNextPoll(exec::Proactor& proactor);

} // namespace orvan::rt::comm::tcp
