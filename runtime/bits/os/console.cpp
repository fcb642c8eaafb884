/*
 * Reaches the controlling terminal through /dev/tty, even when the standard streams lead
 * elsewhere, and makes changes that can be taken back. AttachTerminal keeps copies of the three
 * streams for Restore, which the returned change calls. SetTerminalTitle leaves the old title with
 * the terminal, so its undo needs no state.
 */
#include "runtime/bits/os/console.hpp"

#include "runtime/bits/error/error.hpp"
#include "runtime/bits/os/file_descriptor.hpp"

#include <array>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <memory>
#include <unistd.h>

namespace orvan::rt::bits::os
{

namespace
{

using Streams = std::array<FileDescriptor, 3>;

/// Nothing is owned on failure, with the reason in `errno`.
FileDescriptor OpenTerminal()
{
    return FileDescriptor(::open("/dev/tty", O_RDWR | O_CLOEXEC));
}

bool Write(const FileDescriptor& terminal, std::string_view text)
{
    return ::write(terminal.Get(), text.data(), text.size()) == static_cast<ssize_t>(text.size());
}

void Restore(const Streams& streams)
{
    // What is still buffered was written for the terminal, so it goes out before the numbers lead
    // elsewhere.
    std::fflush(nullptr);
    for (int number = 0; number < 3; ++number)
    {
        // A stream that was closed before is closed again.
        if (!streams[number])
            ::close(number);
        else
            ::dup2(streams[number].Get(), number);
    }
}

} // namespace

bool HasTerminal()
{
    return static_cast<bool>(OpenTerminal());
}

bool ShowsErrors()
{
    return ::isatty(STDERR_FILENO) == 1;
}

ScopedChange AttachTerminal()
{
    const FileDescriptor terminal = OpenTerminal();
    if (!terminal)
        ORVAN_RAISE(diag::OsError, "console attachment failed", diag::MakeErrorCodeInfo(errno));

    const auto old = std::make_shared<Streams>();
    // The copies get numbers from 3 up, so none takes the place of a closed standard stream. For
    // such a stream the copy fails and stays empty, which tells Restore to close it.
    for (int number = 0; number < 3; ++number)
        (*old)[number] = FileDescriptor(::fcntl(number, F_DUPFD_CLOEXEC, 3));
    // Made before the first stream is redirected, so that an exception below puts back those
    // already done.
    ScopedChange change([old] { Restore(*old); });
    std::fflush(nullptr);
    for (int number = 0; number < 3; ++number)
    {
        if (::dup2(terminal.Get(), number) == -1)
            ORVAN_RAISE(diag::RuntimeError, "standard streams reopening failed");
    }
    return change;
}

ScopedChange SetTerminalTitle(const const_string& title)
{
    // The terminal itself keeps the old title: the first sequence puts it aside, the last one gets it back.
    const FileDescriptor terminal = OpenTerminal();
    if (!terminal || !Write(terminal, "\033[22;0t"))
        ORVAN_RAISE(diag::OsError, "console title retrieval failed", diag::MakeErrorCodeInfo(errno));
    // Exists before the title is set, so that a failure below gets the old one back, too.
    ScopedChange change([] { Write(OpenTerminal(), "\033[23;0t"); });
    if (!Write(terminal, "\033]0;" + std::string(title) + "\a"))
        ORVAN_RAISE(diag::OsError, "console title setting failed", diag::MakeErrorCodeInfo(errno));
    return change;
}

} // namespace orvan::rt::bits::os
