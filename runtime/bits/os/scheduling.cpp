/*
 * Sets processors and niceness for one thread or the whole process, and returns changes that put
 * the old values back. The kernel keeps these settings per thread, so a process-wide change goes
 * through the threads listed in /proc/self/task, and a static record holds what counts as the
 * process's own values. That record is read from the thread that first asks for it, so the public
 * functions fetch it before they change anything. Thread priorities are computed from it, and
 * SuspendThreadSettings returns a thread to it for a while.
 */
#include "runtime/bits/os/scheduling.hpp"

#include "runtime/bits/error/error.hpp"

#include <boost/filesystem/directory.hpp>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <optional>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

namespace orvan::rt::bits::os
{

namespace
{

constexpr int kCallingThread = 0;

[[noreturn]] void Fail(const const_string& phrase)
{
    ORVAN_RAISE(diag::OsError, phrase, diag::MakeErrorCodeInfo(errno));
}

cpu_set_t GetProcessors(const const_string& failure)
{
    cpu_set_t processors;
    if (::sched_getaffinity(kCallingThread, sizeof processors, &processors) != 0)
        Fail(failure);
    return processors;
}

bool SetProcessors(int thread, const cpu_set_t& processors)
{
    return ::sched_setaffinity(thread, sizeof processors, &processors) == 0;
}

cpu_set_t ToProcessors(std::uint64_t mask)
{
    cpu_set_t processors;
    CPU_ZERO(&processors);
    for (int index = 0; index < 64; ++index)
    {
        // The lowest bit stands for processor 0: a mask of 5 selects processors 0 and 2.
        if (mask >> index & 1)
            CPU_SET(index, &processors);
    }
    return processors;
}

/// Nothing is returned on failure, with the reason in `errno`.
std::optional<int> GetNiceness(int thread)
{
    errno = 0; // -1 is a niceness, too
    const int niceness = ::getpriority(PRIO_PROCESS, thread);
    return errno == 0 ? std::optional(niceness) : std::nullopt;
}

int GetNiceness(const const_string& failure)
{
    const std::optional<int> niceness = GetNiceness(kCallingThread);
    if (!niceness)
        Fail(failure);
    return *niceness;
}

bool SetNiceness(int thread, int niceness)
{
    return ::setpriority(PRIO_PROCESS, thread, std::clamp(niceness, -20, 19)) == 0;
}

bool IsForbidden(int code)
{
    return code == EACCES || code == EPERM;
}

/// What threads have that nothing else was set for. The system knows only single threads.
struct ProcessSettings
{
    cpu_set_t processors = GetProcessors("process affinity mask retrieval failed");
    int niceness = GetNiceness("process priority class retrieval failed");
};

ProcessSettings& GetProcessSettings()
{
    // Filled on the first call, from the calling thread's values. If that raises, the next call
    // tries again.
    static ProcessSettings settings;
    return settings;
}

/// The calling thread comes first: if the system refuses that one, nothing has changed.
template <typename Action>
bool ForEachThread(Action action)
{
    if (!action(kCallingThread))
        return false;
    boost::system::error_code ignored; // the other threads come and go
    boost::filesystem::directory_iterator entry("/proc/self/task", ignored);
    for (; entry != boost::filesystem::directory_iterator(); entry.increment(ignored))
    {
        const int thread = std::atoi(entry->path().filename().c_str());
        // The calling thread has been done already. A relative change, as ApplyNiceness makes it,
        // would hit it twice: 5 more would become 10.
        if (thread != ::gettid())
            action(thread);
    }
    return true;
}

bool ApplyProcessors(const cpu_set_t& processors)
{
    if (!ForEachThread([&](int thread) { return SetProcessors(thread, processors); }))
        return false;
    GetProcessSettings().processors = processors;
    return true;
}

bool ApplyNiceness(int niceness)
{
    // Threads are moved by the difference, not set to the value: going from 0 to 5 takes a thread
    // at 4 to 9, and the way back takes it to 4 again.
    const int change = niceness - GetProcessSettings().niceness;
    const auto apply = [change](int thread)
    {
        const std::optional<int> old = GetNiceness(thread);
        return old && SetNiceness(thread, *old + change);
    };
    if (!ForEachThread(apply))
        return false;
    GetProcessSettings().niceness = niceness;
    return true;
}

} // namespace

ScopedChange SetProcessAffinity(std::uint64_t processors)
{
    // A copy, as ApplyProcessors overwrites the record.
    const cpu_set_t old = GetProcessSettings().processors;
    if (!ApplyProcessors(ToProcessors(processors)))
        Fail("process affinity mask setting failed");
    return ScopedChange([old] { ApplyProcessors(old); });
}

ScopedChange SetProcessNiceness(int niceness)
{
    const int old = GetProcessSettings().niceness;
    if (ApplyNiceness(niceness))
        return ScopedChange([old] { ApplyNiceness(old); });
    // The error is the calling thread's, since ForEachThread stops at once when that one is
    // refused.
    if (!IsForbidden(errno))
        Fail("process priority class setting failed");
    return {};
}

ScopedChange SetThreadAffinity(std::uint64_t processors)
{
    // Makes sure that the record exists before this thread's processors change. Otherwise a later
    // first call from here would take the thread's binding for the process's.
    GetProcessSettings();
    const cpu_set_t old = GetProcessors("thread affinity mask setting failed");
    if (!SetProcessors(kCallingThread, ToProcessors(processors)))
        Fail("thread affinity mask setting failed");
    return ScopedChange([old] { SetProcessors(kCallingThread, old); });
}

ScopedChange SetThreadPriority(int priority)
{
    // A step of priority is worth two of niceness, as between the classes of processes.
    const int niceness = GetProcessSettings().niceness - 2 * priority;
    const int old = GetNiceness("thread priority retrieval failed");
    if (SetNiceness(kCallingThread, niceness))
        return ScopedChange([old] { SetNiceness(kCallingThread, old); });
    if (!IsForbidden(errno))
        Fail("thread priority setting failed");
    return {};
}

ScopedChange SuspendThreadSettings()
{
    const ProcessSettings& process = GetProcessSettings();
    // The member initializers ask about the calling thread, so this is a snapshot of its own
    // settings, taken before they are replaced below.
    const ProcessSettings thread;
    SetProcessors(kCallingThread, process.processors);
    SetNiceness(kCallingThread, process.niceness);
    return ScopedChange(
        [thread]
        {
            SetProcessors(kCallingThread, thread.processors);
            SetNiceness(kCallingThread, thread.niceness);
        });
}

} // namespace orvan::rt::bits::os
