#include "runtime/model/execution/process.hpp"

#include "runtime/model/execution/executor.hpp"
#include "runtime/model/execution/thread.hpp"
#include "tests/support/failure.hpp"
#include "tests/support/log_capture.hpp"
#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

#include <future>
#include <pty.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utmp.h>

namespace orvan::rt::exec
{

namespace
{

using testing::FailureOf;

cpu_set_t GetProcessors(pid_t thread = 0)
{
    cpu_set_t processors;
    ::sched_getaffinity(thread, sizeof processors, &processors);
    return processors;
}

/// A processor that this process may use.
int AnyProcessor()
{
    const cpu_set_t processors = GetProcessors();
    int index = 0;
    while (!CPU_ISSET(index, &processors))
        ++index;
    return index;
}

bool IsBoundTo(int processor, pid_t thread = 0)
{
    const cpu_set_t processors = GetProcessors(thread);
    return CPU_COUNT(&processors) == 1 && CPU_ISSET(processor, &processors);
}

bool IsSame(const cpu_set_t& left, const cpu_set_t& right)
{
    return CPU_EQUAL(&left, &right);
}

int GetNiceness(pid_t thread = 0)
{
    return ::getpriority(PRIO_PROCESS, thread);
}

std::string BindingTo(int processor)
{
    return "ProcessorAffinity{''=" + std::to_string(processor) + "}";
}

/// A thread that does nothing.
class Bystander
{
public:
    pid_t Id() { return id_; }

    ~Bystander() { end_.set_value(); }

private:
    std::promise<void> end_;
    std::promise<pid_t> started_;
    std::jthread thread_{[this]
                         {
                             started_.set_value(::gettid());
                             end_.get_future().wait();
                         }};
    pid_t id_ = started_.get_future().get();
};

class NoContext : public ExecutionContext
{
public:
    ObjectTree& Objects() override { return objects_; }

private:
    ObjectTree objects_;
};

/// What a new process writes to its standard output, which is a terminal. It may also be the one that the
/// process was started from.
std::string OutputOf(bool isStartedFromTerminal, const std::function<void()>& action)
{
    int terminal;
    int slave;
    ::openpty(&terminal, &slave, nullptr, nullptr, nullptr);
    std::fflush(stdout); // or the child would write it, too
    const pid_t child = ::fork();
    if (child == 0)
    {
        if (isStartedFromTerminal)
            ::login_tty(slave);
        else
        {
            ::setsid();
            ::dup2(slave, STDOUT_FILENO);
        }
        action();
        std::fflush(stdout);
        ::_exit(0);
    }
    ::close(slave);
    std::string output;
    char buffer[256];
    for (ssize_t size; (size = ::read(terminal, buffer, sizeof buffer)) > 0;)
        output.append(buffer, size);
    ::close(terminal);
    ::waitpid(child, nullptr, 0);
    return output;
}

} // namespace

TEST(ProcessController, BindsAllThreads)
{
    Bystander bystander;
    const int processor = AnyProcessor();
    const cpu_set_t before = GetProcessors();
    {
        const auto controller = CreateProcessController(Tree(BindingTo(processor)));
        EXPECT_TRUE(IsBoundTo(processor));
        EXPECT_TRUE(IsBoundTo(processor, bystander.Id()));
    }
    EXPECT_TRUE(IsSame(GetProcessors(), before));
    EXPECT_TRUE(IsSame(GetProcessors(bystander.Id()), before));
}

TEST(ProcessController, TakesEarlierSettingsBackWhenOneFails)
{
    const cpu_set_t before = GetProcessors();
    const std::string binding = BindingTo(AnyProcessor());

    const struct
    {
        std::string configuration;
        const char* failure;
    } cases[] = {
        {binding + ", PriorityClass=high", "priority class coercion failed: high: PriorityClass"},
        {binding + ", SystemTimerResolution",
         "system timer resolution setting failed: SystemTimerResolution"},
        {binding + ", SystemTimerResolution{Milliseconds=-1}",
         "system timer resolution setting failed: SystemTimerResolution"},
        {"ProcessorAffinity", "process affinity mask setting failed: ProcessorAffinity: Invalid argument"},
        {"ProcessorAffinity{''=0, ''=64}", "payload coercion failed: ProcessorAffinity"},
        {"ProcessorAffinity{''=-1}", "payload coercion failed: ProcessorAffinity"},
    };

    for (const auto& [configuration, failure] : cases)
    {
        EXPECT_EQ(FailureOf<diag::Error>([&] { CreateProcessController(Tree(configuration)); }), failure);
        EXPECT_TRUE(IsSame(GetProcessors(), before));
    }
    CreateProcessController(Tree("SystemTimerResolution{Milliseconds=1}, PriorityBoost=false, ErrorDialogs"));
}

TEST(ThreadController, SetsOnlyItsThread)
{
    Bystander bystander;
    const int processor = AnyProcessor();
    const cpu_set_t before = GetProcessors();
    {
        const auto controller = CreateThreadController(Tree(BindingTo(processor) + ", IdealProcessor=7x"));
        EXPECT_TRUE(IsBoundTo(processor));
        EXPECT_TRUE(IsSame(GetProcessors(bystander.Id()), before));

        cpu_set_t ofWorker;
        const auto makeContext = [&](Executor&)
        {
            ofWorker = GetProcessors();
            return std::make_unique<NoContext>();
        };
        CreateExecutor(makeContext, Tree("Threads=1"), diag::args::Propagation::Rethrow).reset();
        EXPECT_TRUE(IsSame(ofWorker, before)) << "workers are bound to where their creator is";
    }
    EXPECT_TRUE(IsSame(GetProcessors(), before));

    const struct
    {
        const char* configuration;
        const char* failure;
    } cases[] = {
        {"ProcessorAffinity", "thread affinity mask setting failed: ProcessorAffinity: Invalid argument"},
        {"IdealProcessor=64", "thread ideal processor setting failed: Invalid argument"},
        {"Priority=normal", "priority coercion failed: normal: Priority"},
    };

    for (const auto& [configuration, failure] : cases)
        EXPECT_EQ(FailureOf<diag::Error>([&] { CreateThreadController(Tree(configuration)); }), failure);
}

/// Only a privileged process may take a lower priority back, so this has one of its own.
TEST(ProcessController, ShiftsThePrioritiesOfAllThreads)
{
    const std::string output =
        OutputOf(false,
                 []
                 {
                     Bystander bystander;
                     const auto thread = CreateThreadController(Tree("Priority=BelowNormal"));
                     const auto process = CreateProcessController(Tree("PriorityClass=BelowNormal"));
                     std::printf("%d %d", GetNiceness(), GetNiceness(bystander.Id()));
                 });
    EXPECT_EQ(output, "6 4");
}

TEST(ProcessController, RaisesNoPriorityWithoutPermission)
{
    const std::string output =
        OutputOf(false,
                 []
                 {
                     [[maybe_unused]] const int niceness = ::nice(10);
                     [[maybe_unused]] const int user = ::setuid(65534);
                     testing::LogCapture log;
                     const auto logger = log.Controller().CreateLogger("Test", "");
                     const int before = GetNiceness();
                     const auto process = CreateProcessController(Tree("PriorityClass=High"), logger);
                     const auto thread = CreateThreadController(Tree("Priority=Highest"), logger);
                     std::printf("%d", GetNiceness() - before);
                     for (const std::string& record : log.Take())
                         std::printf(", %s", record.c_str());
                 });
    EXPECT_EQ(output,
              "0, "
              "WARN Test: Process priority is not raised, for lack of permission (PriorityClass=High)., "
              "WARN Test: Thread priority is not raised, for lack of permission (Priority=Highest).");
}

TEST(ProcessController, AttachesTheTerminal)
{
    const std::string output = OutputOf(true,
                                        []
                                        {
                                            std::freopen("/dev/null", "w", stdout);
                                            {
                                                const auto controller = CreateProcessController(Tree(
                                                    "Console{Attach=true, Allocate=true, Title=Kelvor}"));
                                                std::printf("seen");
                                            }
                                            std::printf("unseen");
                                        });
    EXPECT_EQ(output, "\033[22;0t\033]0;Kelvor\a\033[23;0tseen");
}

TEST(ProcessController, NeedsATerminalForAConsole)
{
    const struct
    {
        const char* console;
        const char* failure;
    } cases[] = {
        {"Attach=true", "console attachment failed: Console: No such device or address"},
        {"Attach=true, Allocate=true", "console allocation failed: Console: Operation not supported"},
        {"Title=Kelvor", "console title retrieval failed: Console: No such device or address"},
        {"Attach=yes", ""},
    };

    for (const auto& [console, failure] : cases)
    {
        const TagTree configuration = Tree("Console{" + std::string(console) + "}");
        const std::string output = OutputOf(false,
                                            [&]
                                            {
                                                const std::string text = FailureOf<diag::OsError>(
                                                    [&] { CreateProcessController(configuration); });
                                                std::fputs(text.c_str(), stdout);
                                            });
        EXPECT_EQ(output, failure) << console;
    }
}

} // namespace orvan::rt::exec
