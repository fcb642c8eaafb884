#pragma once

#include "runtime/bits/os/file_descriptor.hpp"
#include "runtime/bits/os/program.hpp"
#include "runtime/bits/os/scoped_change.hpp"
#include "runtime/bits/os/spawn.hpp"
#include "tests/support/temporary_folder.hpp"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdio>
#include <memory>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace orvan::testing
{

/// Where a sample's program is, with its documents.
inline boost::filesystem::path SampleFolder(const char* sample = "runner")
{
    return rt::bits::os::GetProgramPath().parent_path().parent_path() / "samples" / sample;
}

/// A running process: the runner, or another program of its kind. What it and its children write to the
/// standard error stream is read as it comes.
class Runner
{
public:
    /// Runs in a folder, which it also takes for the temporary one.
    explicit Runner(const TemporaryFolder& folder,
                    const boost::filesystem::path& program = SampleFolder() / "runner")
    {
        int ends[2];
        EXPECT_EQ(::pipe(ends), 0);
        output_.reset(::fdopen(ends[0], "r"));
        const rt::bits::os::FileDescriptor writer(ends[1]);
        const rt::bits::os::FileDescriptor errors(::dup(STDERR_FILENO));
        const rt::bits::os::ScopedChange redirection([&] { ::dup2(errors.Get(), STDERR_FILENO); });
        ::dup2(writer.Get(), STDERR_FILENO);
        const std::string temporary = "TMP=" + folder.Path().string();
        id_ = rt::bits::os::StartChild(
            {"env", {temporary, program.string(), "bootstrap.yaml"}, folder.Path(), 0});
    }

    void StopReading() { output_.reset(); }

    /// The lines up to one with the text, or else to the end of the process and all its children.
    std::vector<std::string> ReadUntil(std::string_view text)
    {
        std::vector<std::string> lines;
        std::string line;
        for (int character; (character = std::fgetc(output_.get())) != EOF;)
        {
            if (character != '\n')
            {
                line += char(character);
                continue;
            }
            lines.push_back(std::exchange(line, {}));
            if (lines.back().find(text) != text.npos)
                return lines;
        }
        return lines;
    }

    std::vector<std::string> ReadAll() { return ReadUntil("\n"); } // which is in no line

    void Signal(int signal) { ::kill(id_, signal); }

    /// The exit code, or the negated signal that has killed it.
    int Wait()
    {
        int status = 0;
        ::waitpid(id_, &status, 0);
        return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
    }

private:
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> output_{nullptr, &std::fclose};
    int id_ = -1;
};

} // namespace orvan::testing
