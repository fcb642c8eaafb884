/*
 * Checks that LockFile::TryHold gives a path to one holder at a time and that the file goes away
 * with the lock. Forked children kill themselves while they hold it, which leaves a file behind
 * that the next caller must be able to take over. Whatever else lies at the path must be refused
 * and left alone.
 */
#include "runtime/bits/os/lock_file.hpp"

#include "tests/support/temporary_folder.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <csignal>
#include <sys/stat.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace orvan::rt::bits::os
{

TEST(LockFile, IsHeldOnceAndThenGone)
{
    const testing::TemporaryFolder folder;
    const boost::filesystem::path path = folder / "lock";
    const pid_t crashing = ::fork();
    if (crashing == 0)
    {
        // SIGKILL runs no destructors, so the file stays, and the child never gets back into the
        // test runner.
        const auto lock = LockFile::TryHold(path);
        ::raise(SIGKILL);
    }
    ::waitpid(crashing, nullptr, 0);
    EXPECT_TRUE(boost::filesystem::exists(path));

    auto lock = LockFile::TryHold(path);
    EXPECT_TRUE(lock);
    // The lock belongs to the object, so even the same process cannot take it twice.
    EXPECT_FALSE(LockFile::TryHold(path));
    lock.reset();
    EXPECT_FALSE(boost::filesystem::exists(path));
    EXPECT_TRUE(LockFile::TryHold(path));
}

TEST(LockFile, IsTakenOverFromAnotherUser)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root can turn into somebody else";
    const testing::TemporaryFolder folder;
    // Everybody may create files here, but the sticky bit keeps others from removing root's.
    ASSERT_EQ(::chmod(folder.Path().c_str(), 01777), 0);
    const pid_t crashing = ::fork();
    if (crashing == 0)
    {
        ::umask(077);
        const auto lock = LockFile::TryHold(folder / "lock");
        ::raise(SIGKILL);
    }
    ::waitpid(crashing, nullptr, 0);

    ASSERT_EQ(::seteuid(65534), 0);
    // The second attempt shows that releasing the taken over lock leaves the path usable.
    for (int attempt = 0; attempt < 2; ++attempt)
        EXPECT_TRUE(LockFile::TryHold(folder / "lock"));
    ASSERT_EQ(::seteuid(0), 0);
}

TEST(LockFile, LeavesOtherFilesAlone)
{
    const testing::TemporaryFolder folder;
    EXPECT_FALSE(LockFile::TryHold(folder.Write("document", "text")));
    EXPECT_EQ(folder.Read("document"), "text");
    boost::filesystem::create_symlink(folder.Write("target", ""), folder / "link");
    EXPECT_FALSE(LockFile::TryHold(folder / "link"));
    EXPECT_FALSE(LockFile::TryHold(folder.Path()));
    EXPECT_FALSE(LockFile::TryHold(folder / "missing/lock"));
}

TEST(LockFile, HasOneHolderHoweverManyTry)
{
    const testing::TemporaryFolder folder;
    std::atomic<int> holders = 0;
    std::atomic<int> held = 0;
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back(
            [&]
            {
                for (int attempt = 0; attempt < 2000; ++attempt)
                {
                    const auto lock = LockFile::TryHold(folder / "lock");
                    if (!lock)
                        continue;
                    // Counted up after the lock is taken and down before it is released, so a
                    // value of 2 would prove two holders.
                    EXPECT_EQ(++holders, 1);
                    ++held;
                    --holders;
                }
            });
    // Joins the threads before the count is read.
    threads.clear();
    EXPECT_GT(held, 0);
}

} // namespace orvan::rt::bits::os
