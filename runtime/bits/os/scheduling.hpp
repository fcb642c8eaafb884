#pragma once

#include "runtime/bits/os/scoped_change.hpp"

#include <cstdint>

// The processors that threads run on, one bit for each from 0 to 63, and how they share them. The functions
// raise diag::OsError when the system refuses.
//
// The process as a whole is set by one thread, while no other sets anything here. A change of a thread is
// taken back on that thread.

namespace orvan::rt::bits::os
{

/// Binds all threads of the process to some processors.
[[nodiscard]] ScopedChange SetProcessAffinity(std::uint64_t processors);

/// Makes the process yield to others, up to 19, or go before them, down to -20. The differences between its
/// threads stay. Changes nothing, and returns an empty change, if that would take a right to go before others
/// that the user lacks.
[[nodiscard]] ScopedChange SetProcessNiceness(int niceness);

/// Binds the calling thread to some processors.
[[nodiscard]] ScopedChange SetThreadAffinity(std::uint64_t processors);

/// Puts the calling thread before (above 0) or behind the others of the process. 15 and -15 are the limits.
/// For lack of a right it does as SetProcessNiceness.
[[nodiscard]] ScopedChange SetThreadPriority(int priority);

/// Lets the calling thread run as the process does, whatever was set for the thread.
///
/// A new thread takes over what the one that starts it has. A component holds this while it starts threads
/// that have nothing to do with the calling one.
[[nodiscard]] ScopedChange SuspendThreadSettings();

} // namespace orvan::rt::bits::os
