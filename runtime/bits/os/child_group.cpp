#include "runtime/bits/os/child_group.hpp"

#include "runtime/bits/error/error.hpp"
#include "runtime/bits/os/scheduling.hpp"

#include <cerrno>
#include <csignal>
#include <future>
#include <sys/wait.h>

namespace orvan::rt::bits::os
{

namespace
{

/// Ended children stay in the system's tables until the group ends, which keeps their numbers from being
/// given to others.
void WaitForEnd(int child)
{
    siginfo_t info;
    while (::waitid(P_PID, child, &info, WEXITED | WNOWAIT) == -1 && errno == EINTR)
    {
    }
}

} // namespace

ChildGroup::~ChildGroup()
{
    if (children_.empty())
        return;
    ::kill(-children_.front().id, SIGKILL);
    for (Child& child : children_)
    {
        ::kill(child.id, SIGKILL); // It may have left the process group.
        child.keeper.join();
        ::waitpid(child.id, nullptr, 0);
    }
}

void ChildGroup::Start(const Command& command)
{
    const int leader = children_.empty() ? 0 : children_.front().id;
    children_.reserve(children_.size() + 1); // nothing may fail once the child runs
    std::promise<int> started;
    std::future<int> result = started.get_future();
    const ScopedChange asProcess = SuspendThreadSettings();
    std::thread keeper(
        [&command, leader, started = std::move(started)]() mutable
        {
            const int id = StartChild(command, leader);
            started.set_value(id);
            if (id > 0)
                WaitForEnd(id);
        });
    const int id = result.get();
    if (id < 0)
    {
        keeper.join();
        ORVAN_RAISE(diag::OsError, "process creation failed", diag::MakeNameInfo(command.program),
                    diag::MakeErrorCodeInfo(-id));
    }
    children_.push_back({id, std::move(keeper)});
}

} // namespace orvan::rt::bits::os
