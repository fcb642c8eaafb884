/*
 * Checks that Spawn runs a program from one command line, waits for it and returns its exit
 * status, or 128 plus the signal that ended it. A small script writes its arguments to a file to
 * show how the line was split. A program that cannot be started raises an exception.
 */
#include "runtime/bits/os/spawn.hpp"

#include "tests/support/failure.hpp"
#include "tests/support/temporary_folder.hpp"

#include <gtest/gtest.h>

#include <csignal>

namespace orvan::rt::bits::os
{

TEST(Spawn, SplitsTheCommandLineWithoutAShell)
{
    const testing::TemporaryFolder folder;
    const std::string script = folder.Write("script", R"(printf '[%s]' "$@" > "$0.out")").string();

    // Backslashes are ordinary characters unless a quote follows: \" is a quote and \\" a
    // backslash before a quote that counts. So "a\\\"b" gives a\"b. A missing end quote is
    // tolerated.
    const struct
    {
        std::string_view line;
        std::string_view arguments;
    } cases[] = {
        {R"(a  b	c )", "[a][b][c]"},
        {R"("a b" c"d e"f "")", "[a b][cd ef][]"},
        {R"(C:\x\\y "C:\my files\\" z)", R"([C:\x\\y][C:\my files\][z])"},
        {R"(say \"hi\" "a\\\"b")", R"([say]["hi"][a\"b])"},
        {R"("open end)", "[open end]"},
        {R"($HOME;`ls`|*>&'a b')", R"([$HOME;`ls`|*>&'a][b'])"},
    };

    for (const auto& [line, arguments] : cases)
    {
        EXPECT_EQ(Spawn("sh " + script + " " + std::string(line)), 0);
        EXPECT_EQ(folder.Read("script.out"), arguments);
    }
}

TEST(Spawn, GivesTheProgramItsSignalsBack)
{
    // Ignored signals stay ignored across exec, so without a reset the shell would survive its own
    // kill.
    const auto old = std::signal(SIGPIPE, SIG_IGN);
    EXPECT_EQ(Spawn("sh -c \"kill -PIPE $$\""), 128 + SIGPIPE);
    std::signal(SIGPIPE, old);
}

TEST(Spawn, TellsHowTheProgramEnded)
{
    EXPECT_EQ(Spawn("sh -c \"exit 3\""), 3);
    EXPECT_EQ(Spawn("sh -c \"kill -9 $$\""), 128 + 9);
    EXPECT_EQ(Spawn("sh -c \"read line\""), 1) << "there is no input to wait for";

    EXPECT_EQ(testing::FailureOf<diag::OsError>([] { Spawn("/no/program x"); }),
              "process creation failed: /no/program: No such file or directory");
    EXPECT_EQ(testing::FailureOf<diag::OsError>([] { Spawn("  "); }),
              "process creation failed: : No such file or directory");
    EXPECT_EQ(testing::FailureOf<diag::CastError>([] { Spawn("true \xff"); }),
              "argument coercion failed: true \xff");
}

} // namespace orvan::rt::bits::os
