#pragma once

#include "runtime/bits/container/string/const_string.hpp"
#include "runtime/bits/os/scoped_change.hpp"

namespace orvan::rt::bits::os
{

/// Whether the process was started from a terminal that it can still reach.
bool HasTerminal();

/// Whether what is written to the standard error stream appears on a terminal.
bool ShowsErrors();

/// Points the standard streams at the terminal, wherever they led before. Raises diag::OsError "console
/// attachment failed" when there is none.
[[nodiscard]] ScopedChange AttachTerminal();

/// Gives the terminal's window a title. Raises diag::OsError "console title retrieval failed" when there is
/// none.
[[nodiscard]] ScopedChange SetTerminalTitle(const const_string& title);

} // namespace orvan::rt::bits::os
