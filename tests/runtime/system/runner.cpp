// Starts the program in samples/runner as a process of its own.

#include "tests/support/runner.hpp"

#include "runtime/model/data/document.hpp"
#include "runtime/model/data/serializer.hpp"
#include "tests/support/log_capture.hpp"
#include "tests/support/opencl_cache.hpp"
#include "tests/support/temporary_folder.hpp"
#include "tests/support/tree.hpp"
#include "tests/support/wait.hpp"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <csignal>

namespace orvan::rt
{

using ::testing::Contains;
using ::testing::HasSubstr;
using testing::Runner;
using testing::SampleFolder;

namespace
{

/// The components that the peer has logged something of, such as "setup".
std::vector<std::string> Components(const std::vector<std::string>& lines, std::string_view event)
{
    std::vector<std::string> components;
    // With "setup" as the event, "INFO Runtime.System.Peer: Queueing Gateway setup." gives
    // "Queueing Gateway": the prefix and the ending " setup." are cut off, and blanks inside the
    // name stay.
    const std::string ending = " " + std::string(event) + ".";
    for (const std::string& line : lines)
    {
        const std::string record = testing::RecordOf(line);
        constexpr std::string_view kPeer = "INFO Runtime.System.Peer: ";
        if (record.starts_with(kPeer) && record.ends_with(ending))
            components.push_back(record.substr(kPeer.size(), record.size() - kPeer.size() - ending.size()));
    }
    return components;
}

class RunnerTest : public ::testing::Test
{
protected:
    /// The sample, with another process to take care of.
    RunnerTest()
    {
        // Reads the sample's own configuration and changes only what the tests need. The result is
        // saved to the temporary folder, so the sample stays as it is and a test may edit its copy
        // before it starts a runner.
        TagTree configuration = SeekDocument(SampleFolder() / "configuration.yaml");
        MergeAssign(configuration, Query("Runtime.Execution.Host.Peers.Peer.Exe"), "/bin/sleep");
        // The process would sleep for 1000 seconds, far longer than a test takes, so it is still
        // running when the runner has to end.
        MergeAssign(configuration, Query("Runtime.Execution.Host.Peers.Peer.Args.Time"), 1000);
        MergeAssign(configuration, Query("Runtime.System.PollingPeriod.Hours"), 1); // no signal waits for it
        // Port 0 lets the system choose a free port, so a run can't collide with another program
        // that uses the configured one.
        MergeAssign(configuration, Query("Runtime.Communication.Tcp.Gateway.Acceptor.Port"), 0);
        // The braces are filled with a number, as in "Gateway-0".
        MergeAssign(configuration, Query("Runtime.Communication.QueueingGateway"), "Gateway-{}");
        SaveDocument(folder_ / "configuration.yaml", configuration);
        boost::filesystem::copy_file(SampleFolder() / "bootstrap.yaml", folder_ / "bootstrap.yaml");
    }

    // Counts the direct entries of the folder: the two documents, and a third while a runner has
    // its lock file there.
    std::size_t CountFiles() const
    {
        return std::distance(boost::filesystem::directory_iterator(folder_.Path()), {});
    }

    const testing::OpenClCache cache_;
    const testing::TemporaryFolder folder_;
};

} // namespace

TEST_F(RunnerTest, BuildsTheSampleAndTakesItDownInReverse)
{
    for (const int signal : {SIGTERM, SIGINT})
    {
        // The second runner starts in the folder that the first has left, so it also shows that an
        // orderly end leaves nothing in the way.
        Runner runner(folder_);
        // Reading stops at this record, and ReadAll later gives what follows. That splits the log
        // into the setup and the takedown.
        const std::vector<std::string> begin = runner.ReadUntil("System Lifecycle begin.");
        EXPECT_EQ(CountFiles(), 3u) << "the documents and a lock file";
        EXPECT_THAT(begin, ::testing::Not(Contains(HasSubstr("Setting is"))));
        runner.Signal(signal);
        const std::vector<std::string> end = runner.ReadAll();
        EXPECT_EQ(runner.Wait(), 0);
        // The lock file is gone after an orderly end, and only the two documents are left.
        EXPECT_EQ(CountFiles(), 2u);

        std::vector<std::string> components = Components(begin, "setup");
        // Without this, a change in the wording of the records could leave two empty lists, which
        // would be equal.
        EXPECT_GT(components.size(), 10u);
        // They are logged when set up but not when taken down, so they have no counterpart in the
        // other list.
        std::erase(components, "Assets Directories");
        std::ranges::reverse(components);
        EXPECT_EQ(Components(end, "destruction"), components);
        EXPECT_THAT(end.back(), HasSubstr("Shutdown."));
    }
}

TEST_F(RunnerTest, DoesWithoutWhatIsDeletedFromTheSample)
{
    TagTree configuration = SeekDocument(folder_ / "configuration.yaml");
    // A component whose entry is missing just isn't built. Both gateways go, the rest of the
    // sample stays.
    Erase(configuration, Query("Runtime.Communication.QueueingGateway"));
    Erase(configuration, Query("Runtime.Communication.Tcp"));
    SaveDocument(folder_ / "configuration.yaml", configuration);

    Runner runner(folder_);
    // The last line has to be the awaited one, which tells a complete start from output that has
    // ended early.
    EXPECT_THAT(runner.ReadUntil("System Lifecycle begin.").back(), HasSubstr("System Lifecycle begin."));
    runner.Signal(SIGTERM);
    EXPECT_EQ(runner.Wait(), 0);
}

TEST_F(RunnerTest, LeavesNothingThatHoldsWhenItIsKilled)
{
    // The second run is the actual test: it starts after the first was killed, and has to get the
    // number 0 again.
    for (int run = 0; run < 2; ++run)
    {
        Runner runner(folder_);
        // The number of the process, which the lock file stands for, is free again.
        EXPECT_THAT(runner.ReadUntil("System Lifecycle begin."), Contains(HasSubstr("(Endpoint=Gateway-0)")));
        // SIGKILL can't be caught, so the runner has no chance to tidy up.
        runner.Signal(SIGKILL);
        runner.ReadAll();
        // An end by a signal is given as the negative number of that signal, and a normal end as
        // the exit code.
        EXPECT_EQ(runner.Wait(), -SIGKILL);
    }
}

TEST_F(RunnerTest, OutlivesTheReaderOfItsLog)
{
    Runner runner(folder_);
    // This is an early record, so the runner still has much to log when nobody reads it any more.
    runner.ReadUntil("Bootstraping System.");
    // Writing to a pipe whose reader is gone raises SIGPIPE, which ends a process by default. The
    // runner has to go on regardless.
    runner.StopReading();
    // The output can't tell how far the start has come, so the third file in the folder is the
    // sign.
    EXPECT_TRUE(testing::WaitUntil([&] { return CountFiles() == 3; })) << "no lock file, later in the start";
    runner.Signal(SIGTERM);
    EXPECT_EQ(runner.Wait(), 0);
}

TEST_F(RunnerTest, SaysInOneLineWhyItCannotStart)
{
    // Sends the log to a file, so that the output holds nothing but the reason. Any log line there
    // would break the comparisons below, which expect exactly one line.
    folder_.Write("bootstrap.yaml",
                  "Runtime: {Bootstrap: {Configuration: configuration.yaml, Logging: boot.log}}");

    // Errors in the text name the file, some with line and column, while errors in the settings
    // name a path in the tree. The acceptor's address is from a range reserved for documentation,
    // so binding to it fails; its port isn't set, and the message shows the default. The last text
    // is valid but has no router, which is then missed.
    const struct
    {
        const char* configuration;
        const char* reason;
    } cases[] = {
        {"Runtime: {}\nRuntime: {}", "configuration.yaml: fail to combine trees"},
        {"Runtime:\n  A: [", "configuration.yaml:3:1: did not find expected node content"},
        {"Runtime:\n  Execution.Proactor:", "configuration.yaml:2: invalid tag character: ."},
        {"# A comment\nRuntime:", "configuration.yaml: invalid document serialization format: #"},
        {"Runtime: {Diagnostics: {Logging: {Sinks: {Radio: }}}}",
         "Runtime.Diagnostics.Logging: invalid sink type name: Radio"},
        {"Runtime: {Execution: {Process: {PriorityClass: low}}}",
         "Runtime.Execution.Process: priority class coercion failed: PriorityClass: low"},
        {"Runtime: {Execution: {Proactor: }, Communication: {Router: , Tcp: {Gateway: {Acceptor: "
         "{Address: 192.0.2.1}}}}}",
         "Runtime.Communication.Tcp.Gateway: Acceptor (Address=192.0.2.1,Port=12530): Cannot assign "
         "requested address"},
        {"Runtime: {Execution: {Proactor: }}", "path resolution failed: Runtime.Communication.Router"},
    };

    for (const auto& [configuration, reason] : cases)
    {
        folder_.Write("configuration.yaml", configuration);
        Runner runner(folder_);
        EXPECT_THAT(runner.ReadAll(), ::testing::ElementsAre("runner: " + std::string(reason)));
        EXPECT_EQ(runner.Wait(), 1);
    }

    // The bootstrap document still names the file. The boot log is open by then, so the reason
    // stands there as well as in the output.
    boost::filesystem::remove(folder_ / "configuration.yaml");
    Runner runner(folder_);
    EXPECT_THAT(runner.ReadAll(),
                ::testing::ElementsAre(HasSubstr("configuration.yaml: file creation failed: No such file")));
    EXPECT_THAT(folder_.Read("boot.log"), HasSubstr("configuration.yaml"));
    EXPECT_EQ(runner.Wait(), 1);

    // Index 1 is beyond what the pattern is filled with, so the name of the log file can't be
    // made. There is no log yet, and the output is the only place for the reason.
    folder_.Write("bootstrap.yaml", "Runtime: {Bootstrap: {Logging: 'boot-{1}.log'}}");
    Runner withoutLog(folder_);
    EXPECT_THAT(withoutLog.ReadAll(),
                ::testing::ElementsAre("runner: Runtime.Bootstrap.Logging: field index is out of range"));
    EXPECT_EQ(withoutLog.Wait(), 1);
}

} // namespace orvan::rt
