#pragma once

namespace orvan::rt::exec
{

/// Whether a poll waits for work.
enum class PollMode
{
    Blocking,
    NonBlocking,
};

/// What a poll leaves behind: of a peer, the router, the proactor or a switch.
enum class PollStatus
{
    Stopped,  ///< nothing will ever be done again
    Idle,     ///< nothing is left to do now
    MoreWork, ///< a limit was reached first
};

} // namespace orvan::rt::exec
