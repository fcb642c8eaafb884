#include "runtime/model/execution/host.hpp"

#include "tests/support/failure.hpp"
#include "tests/support/temporary_folder.hpp"
#include "tests/support/tree.hpp"

#include <gtest/gtest.h>

#include <csignal>
#include <fstream>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace orvan::rt::exec
{

namespace
{

/// Children talk to the test through named pipes. A pipe ends when the last process that has it open ends,
/// which is how a test knows.
class HostTest : public ::testing::Test
{
protected:
    HostTest()
    {
        ::mkfifo((folder_ / "out").c_str(), 0600);
        ::mkfifo((folder_ / "in").c_str(), 0600);
    }

    /// One peer that runs a script, with "$1" and "$2" as the pipes it writes to and reads from.
    TagTree Peer(std::string_view script, std::string_view settings = "") const
    {
        const std::string path = folder_.Write("script", script).string();
        return Tree("Peers{''{Exe='/bin/sh', Args{''='" + path + "', ''='" + (folder_ / "out").string() +
                    "', ''='" + (folder_ / "in").string() + "'}" + std::string(settings) + "}}");
    }

    static bool HasChildren() { return ::waitpid(-1, nullptr, WNOHANG) != -1; }

    const testing::TemporaryFolder folder_;
};

std::string ReadLine(std::istream& stream)
{
    std::string line;
    std::getline(stream, line);
    return line;
}

} // namespace

TEST_F(HostTest, PeersEndWithTheController)
{
    const TagTree configuration = Peer(R"(
exec 9>"$1"
echo "$PWD" >&9
sleep 1000 &
cat "$2" >&9
wait)",
                                       ", Cwd='/usr/../usr', Hidden=false");
    std::unique_ptr<HostController> controller;
    std::thread([&] { controller = CreateHostController(configuration); }).join();
    std::ifstream output((folder_ / "out").c_str());
    EXPECT_EQ(ReadLine(output), "/usr");

    // It lives on although the thread that asked for it has ended.
    std::ofstream((folder_ / "in").c_str()) << "are you there?\n";
    EXPECT_EQ(ReadLine(output), "are you there?");

    controller.reset();
    EXPECT_EQ(ReadLine(output), "");
    EXPECT_TRUE(output.eof()) << "what the child had started has ended, too";
    EXPECT_FALSE(HasChildren());
}

TEST_F(HostTest, APeerThatLeavesTheGroupEndsAllTheSame)
{
    const std::string output = (folder_ / "out").string();
    const std::string script = folder_.Write("script", "echo up >\"$1\"\n exec sleep 1000").string();
    std::unique_ptr<HostController> controller =
        CreateHostController(Tree("Peers{''{Exe='/bin/true'}, ''{Exe='/usr/bin/setsid', Args{''=sh, ''='" +
                                  script + "', ''='" + output + "'}}}"));
    std::ifstream stream(output);
    EXPECT_EQ(ReadLine(stream), "up");
    controller.reset();
    EXPECT_FALSE(HasChildren());
}

TEST_F(HostTest, PeersEndWhenThisProcessIsKilled)
{
    const TagTree configuration = Peer(R"(
exec 9>"$1"
trap '' TERM
kill 0 # and with it whoever guards the group
sleep 1000 &
exec setsid sh -c 'echo up >&9; exec sleep 1000')");
    const pid_t host = ::fork();
    if (host == 0)
    {
        const auto controller = CreateHostController(configuration);
        for (;;)
            ::pause();
    }
    std::ifstream output((folder_ / "out").c_str());
    EXPECT_EQ(ReadLine(output), "up");
    ::kill(host, SIGKILL);
    ::waitpid(host, nullptr, 0);
    EXPECT_EQ(ReadLine(output), "");
    EXPECT_TRUE(output.eof());
}

TEST_F(HostTest, PeersRunWhereTheirProgramIs)
{
    const boost::filesystem::path program = folder_.Write("program", "#!/bin/sh\npwd >out");
    boost::filesystem::permissions(program, boost::filesystem::owner_all);
    const auto controller = CreateHostController(Tree("Peers{''{Exe='" + program.string() + "'}}"));
    std::ifstream output((folder_ / "out").c_str());
    EXPECT_EQ(ReadLine(output), folder_.Path().string());
}

TEST_F(HostTest, AFailedStartEndsThePeersBefore)
{
    const struct
    {
        const char* peer;
        const char* failure;
    } cases[] = {
        {"Args", "path resolution failed: Exe"},
        {"Exe='/no/program'", "process creation failed: /no/program: No such file or directory"},
        {"Exe='/bin/true', Cwd='/no/folder'",
         "process creation failed: /no/folder: No such file or directory"},
        {"Exe='/bin/true', Args{''='\xff'}", "argument coercion failed: \xff"},
    };

    for (const auto& [peer, failure] : cases)
    {
        const TagTree configuration =
            Tree("Peers{''{Exe='/bin/sleep', Args{''=1000}}, ''{" + std::string(peer) + "}}");
        EXPECT_EQ(testing::FailureOf<diag::Error>([&] { CreateHostController(configuration); }), failure);
        EXPECT_FALSE(HasChildren());
    }
}

TEST_F(HostTest, PeersMayEndBeforeOthersStart)
{
    // The first one ends at once, and leads the group that the others join.
    std::string peers = "''{Exe='/bin/true'}";
    for (int count = 0; count < 20; ++count)
        peers += ", ''{Exe='/bin/true'}";
    CreateHostController(Tree("Peers{" + peers + "}"));
    EXPECT_FALSE(HasChildren());
    CreateHostController(Tree(""));
}

} // namespace orvan::rt::exec
