#include "runtime/bits/os/child_group.hpp"

#include "runtime/bits/error/error.hpp"

#include <cerrno>
#include <csignal>
#include <sys/socket.h>
#include <sys/wait.h>

namespace orvan::rt::bits::os
{

namespace
{

/// Reads the numbers of the children until this process is gone, and kills them and the process group. They
/// may signal the group themselves.
constexpr const char* kGuard = "while read -r child; do children=\"$children $child\"; done; "
                               "kill -KILL $children 0 2>/dev/null";

} // namespace

ChildGroup::~ChildGroup()
{
    if (children_.empty())
        return;
    ::kill(-children_.front(), SIGKILL);
    for (const int child : children_)
    {
        ::kill(child, SIGKILL); // It may have left the process group.
        ::waitpid(child, nullptr, 0);
    }
}

void ChildGroup::Start(Command command)
{
    if (children_.empty())
        StartGuard();
    children_.reserve(children_.size() + 1); // nothing may fail once the child runs
    command.group = children_.front();
    command.endsWithThread = false;
    // The guard hears of it from the child itself: this process may be killed at any moment.
    command.announcement = guardLine_.Get();
    children_.push_back(StartChild(command));
}

void ChildGroup::StartGuard()
{
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        ORVAN_RAISE(diag::OsError, "process creation failed", diag::MakeErrorCodeInfo(errno));
    guardLine_ = FileDescriptor(ends[0]);
    const FileDescriptor input(ends[1]);
    children_.reserve(1);
    children_.push_back(StartChild({.program = "sh",
                                    .arguments = {"-c", kGuard},
                                    .group = 0,
                                    .input = input.Get(),
                                    .ignoresEndings = true,
                                    .endsWithThread = false}));
}

} // namespace orvan::rt::bits::os
