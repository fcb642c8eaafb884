#include "runtime/bits/os/spawn.hpp"

#include "runtime/bits/container/string/coerce.hpp"
#include "runtime/bits/error/error.hpp"
#include "runtime/bits/os/file_descriptor.hpp"
#include "runtime/bits/os/scheduling.hpp"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <csignal>
#include <fcntl.h>
#include <iterator>
#include <linux/close_range.h>
#include <optional>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

namespace orvan::rt::bits::os
{

namespace
{

/// Takes the next argument off a command line, if there is one.
std::optional<std::string> TakeArgument(std::string_view& line)
{
    constexpr std::string_view kBlanks = " \t";
    line.remove_prefix(std::min(line.find_first_not_of(kBlanks), line.size()));
    if (line.empty())
        return std::nullopt;

    std::string argument;
    for (bool isQuoted = false;; line.remove_prefix(1))
    {
        const std::size_t backslashes = std::min(line.find_first_not_of('\\'), line.size());
        line.remove_prefix(backslashes);
        const bool isQuote = line.starts_with('"');
        argument.append(isQuote ? backslashes / 2 : backslashes, '\\');
        if (line.empty() || (!isQuoted && kBlanks.find(line.front()) != kBlanks.npos))
            return argument;
        if (isQuote && backslashes % 2 == 0)
            isQuoted = !isQuoted;
        else
            argument += line.front();
    }
}

/// Why a child couldn't become its program.
struct Failure
{
    int code;
    bool isOfFolder = false;
};

[[noreturn]] void Fail(const Command& command, const Failure& failure)
{
    // Where the folder of a program is missing, the program is.
    const bool isOfFolder =
        failure.isOfFolder && command.folder != boost::filesystem::path(command.program).parent_path();
    ORVAN_RAISE(diag::OsError, "process creation failed",
                diag::MakeNameInfo(isOfFolder ? command.folder.string() : command.program),
                diag::MakeErrorCodeInfo(failure.code));
}

/// Whether anybody reads it is not the child's concern.
void AnnounceProcess(int socket)
{
    char line[16];
    char* const end = std::to_chars(line, std::end(line) - 1, ::getpid()).ptr;
    *end = '\n';
    ::send(socket, line, end + 1 - line, MSG_NOSIGNAL);
}

/// What the child does before it becomes the program. Other threads may have held any lock at the fork, so it
/// only makes system calls. It returns if one of them fails.
Failure Become(char* const* arguments, const Command& command, pid_t parent)
{
    const auto failure = [](bool isOfFolder = false) { return Failure{errno, isOfFolder}; };

    if (::prctl(PR_SET_PDEATHSIG, SIGKILL) != 0)
        return failure();
    if (::getppid() != parent) // which ended before it could be watched
        ::_exit(1);
    if (command.group >= 0 && ::setpgid(0, command.group) != 0)
        return failure();
    if (command.announcement != -1)
        AnnounceProcess(command.announcement);
    if (!command.endsWithThread && ::prctl(PR_SET_PDEATHSIG, 0) != 0)
        return failure();
    if (!command.folder.empty() && ::chdir(command.folder.c_str()) != 0)
        return failure(true);

    // The program starts like any other, whatever this process does with its signals.
    sigset_t none;
    ::sigemptyset(&none);
    ::sigprocmask(SIG_SETMASK, &none, nullptr);
    ::signal(SIGPIPE, SIG_DFL);
    if (command.ignoresEndings)
    {
        for (const int ending : {SIGHUP, SIGINT, SIGTERM})
            ::signal(ending, SIG_IGN);
    }

    const int input = command.input != -1 ? command.input : ::open("/dev/null", O_RDONLY | O_CLOEXEC);
    if (input == -1 || ::dup2(input, STDIN_FILENO) == -1 || ::fcntl(STDIN_FILENO, F_SETFD, 0) == -1)
        return failure();
    // Libraries open files and sockets that would otherwise stay open for as long as the child runs.
    ::close_range(3, ~0u, CLOSE_RANGE_CLOEXEC);
    ::execvp(*arguments, arguments);
    return failure();
}

/// The status that the child ended with, or nothing, with the reason in `errno`.
std::optional<int> WaitFor(pid_t child)
{
    int status;
    pid_t ended;
    do
        ended = ::waitpid(child, &status, 0);
    while (ended == -1 && errno == EINTR);
    return ended == child ? std::optional(status) : std::nullopt;
}

} // namespace

std::string CoerceArgument(std::string_view text)
{
    if (!str::IsSystemText(text))
        ORVAN_RAISE(diag::CastError, "argument coercion failed", diag::MakeSourceInfo(text));
    return std::string(text);
}

int StartChild(const Command& command)
{
    std::vector<char*> arguments{const_cast<char*>(command.program.c_str())};
    for (const std::string& argument : command.arguments)
        arguments.push_back(const_cast<char*>(argument.c_str()));
    arguments.push_back(nullptr);

    const ScopedChange asProcess = SuspendThreadSettings();
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0)
        Fail(command, {errno});
    const FileDescriptor reader(ends[0]);
    FileDescriptor writer(ends[1]);

    const pid_t parent = ::getpid();
    const pid_t child = ::fork();
    if (child == -1)
        Fail(command, {errno});
    if (child == 0)
    {
        const Failure failure = Become(arguments.data(), command, parent);
        [[maybe_unused]] const ssize_t written = ::write(writer.Get(), &failure, sizeof failure);
        ::_exit(127);
    }

    // The pipe ends without a word when the program takes over.
    writer.Close();
    Failure failure;
    ssize_t size;
    do
        size = ::read(reader.Get(), &failure, sizeof failure);
    while (size == -1 && errno == EINTR);
    if (size == sizeof failure)
    {
        WaitFor(child);
        Fail(command, failure);
    }
    return child;
}

std::int32_t Spawn(std::string_view commandLine)
{
    const std::string checked = CoerceArgument(commandLine);
    std::string_view rest = checked;
    Command command{TakeArgument(rest).value_or(""), {}};
    while (std::optional<std::string> argument = TakeArgument(rest))
        command.arguments.push_back(std::move(*argument));

    const std::optional<int> status = WaitFor(StartChild(command));
    if (!status)
        ORVAN_RAISE(diag::OsError, "process wait failed", diag::MakeErrorCodeInfo(errno));
    return WIFEXITED(*status) ? WEXITSTATUS(*status) : 128 + WTERMSIG(*status);
}

} // namespace orvan::rt::bits::os
