/*
 * Checks that FileWriter, a stream buffer, changes its target only at Commit, so a failed or
 * dropped writer leaves the old content. Normally a new file takes the target's place and inherits
 * its mode and owner. Where the directory forbids that, or the target is a pipe or device, the
 * bytes go into the target itself. Several tests switch the effective user for a while, because
 * permissions do not stop root.
 */
#include "runtime/bits/storage/filesystem/file_writer.hpp"

#include "tests/support/full_disk.hpp"
#include "tests/support/io_failure.hpp"
#include "tests/support/temporary_folder.hpp"

#include <gtest/gtest.h>

#include <csignal>
#include <fcntl.h>
#include <grp.h>
#include <ostream>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

namespace orvan::rt::bits::fs
{

namespace
{

// Counts entries of any kind, so a forgotten temporary file shows up.
std::ptrdiff_t CountFiles(const testing::TemporaryFolder& folder)
{
    return std::distance(boost::filesystem::directory_iterator(folder.Path()), {});
}

void Save(const boost::filesystem::path& path, std::string_view bytes)
{
    FileWriter writer(path);
    writer.Write(bytes);
    writer.Commit();
}

} // namespace

TEST(FileWriter, ReplacesTheTargetAtCommit)
{
    const testing::TemporaryFolder folder;
    const boost::filesystem::path path = folder.Write("file", "old");
    {
        FileWriter dropped(path);
        dropped.Write("new");
        // Its target does not exist, and dropping the writer must not create it.
        FileWriter droppedToo(folder / "another");
    }
    EXPECT_EQ(CountFiles(folder), 1);

    FileWriter writer(path);
    std::ostream stream(&writer);
    stream << "new " << 1 << std::flush;
    // A flush hands the bytes to the writer, but the target has to wait for Commit.
    EXPECT_EQ(folder.Read("file"), "old");
    writer.Commit();
    EXPECT_EQ(folder.Read("file"), "new 1");
    EXPECT_EQ(CountFiles(folder), 1);

    // Commit ends the writer's work: later bytes set badbit, a second Commit raises, and the file
    // keeps what was committed.
    stream << "too late" << std::flush;
    EXPECT_TRUE(stream.bad());
    EXPECT_THROW(writer.Commit(), diag::IoError);
    EXPECT_EQ(folder.Read("file"), "new 1");
}

TEST(FileWriter, KeepsTheOrderOfSmallAndLargeWrites)
{
    const testing::TemporaryFolder folder;
    for (const std::int64_t bufferSize : {-1, 0, 1, 16, 4096})
    {
        FileWriter writer(folder / "file", bufferSize);
        std::string expected;
        // The sizes lie just below, at and above the buffer sizes 16 and 4096, where writes may
        // take different ways.
        for (const int size : {1, 15, 1, 16, 3, 17, 0, 5000, 4095, 2, 4096})
        {
            // The letter depends on the length so far, so runs that change places are noticed: the
            // first is 'a', the next begins at 2 and is 'c'.
            const std::string bytes(size, static_cast<char>('a' + expected.size() % 26));
            writer.Write(bytes);
            // This byte may still be in the buffer when the next large write comes, which must not
            // overtake it.
            writer.sputc('.');
            expected += bytes + '.';
        }
        writer.Commit();
        EXPECT_TRUE(folder.Read("file") == expected) << bufferSize;
    }
}

TEST(FileWriter, LeavesTheOldFileWhenTheDiskIsFull)
{
    const testing::TemporaryFolder folder;
    const boost::filesystem::path path = folder.Write("file", "old");
    const std::string failure = testing::DescribeIoFailure("file write failed", path, EFBIG);
    {
        // The limit shows up as EFBIG, the error for a file that grows too large.
        const testing::FullDisk disk(1000);
        // Save covers Write and Commit together, as buffering decides in which of them the failure
        // appears.
        EXPECT_EQ(testing::IoFailureOf([&] { Save(path, std::string(5000, 'x')); }), failure);
        EXPECT_EQ(testing::IoFailureOf([&] { Save(path, std::string(2000, 'x')); }), failure);

        // Nobody looks at the stream's state, and what follows the lost part would fit.
        EXPECT_EQ(testing::IoFailureOf(
                      [&]
                      {
                          FileWriter writer(path);
                          std::ostream stream(&writer);
                          stream << std::string(5000, 'x');
                          // With the stream's state wiped, only the writer still knows of the lost
                          // bytes. It has to remember the failure until Commit, or a file with a
                          // gap would replace the old one.
                          stream.clear();
                          stream << "x";
                          writer.Commit();
                      }),
                  failure);
    }
    EXPECT_EQ(folder.Read("file"), "old");
    EXPECT_EQ(CountFiles(folder), 1);
}

TEST(FileWriter, KeepsModeAndOwner)
{
    const testing::TemporaryFolder folder;
    const boost::filesystem::path path = folder.Write("file", "old");
    [[maybe_unused]] const int givenAway = ::chown(path.c_str(), 65534, 65534); // works for root only
    // An unusual mode that creation would hardly give by itself: a umask of 022 would turn 0626
    // into 0604.
    ASSERT_EQ(::chmod(path.c_str(), 0626), 0);
    struct stat before, after;
    ASSERT_EQ(::stat(path.c_str(), &before), 0);

    Save(path, "new");

    ASSERT_EQ(::stat(path.c_str(), &after), 0);
    // Another inode proves that the file was replaced, so its mode and owner must have been
    // carried over.
    EXPECT_NE(before.st_ino, after.st_ino);
    EXPECT_EQ(before.st_mode, after.st_mode);
    EXPECT_EQ(before.st_uid, after.st_uid);
    EXPECT_EQ(before.st_gid, after.st_gid);
}

TEST(FileWriter, LeavesAFileOfSomebodyElseWithTheGroupThatSharesIt)
{
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root can turn into a member of another group";
    constexpr gid_t kGroup = 12345;
    const testing::TemporaryFolder folder;
    const boost::filesystem::path path = folder.Write("file", "old");
    // The other user needs to create and rename files here.
    boost::filesystem::permissions(folder.Path(), boost::filesystem::all_all);
    // The writer will be neither root nor the owner and may write only through the group. It
    // cannot give a new file to the old owner, but it can give it to a group it belongs to, so
    // only the group is compared below.
    ASSERT_EQ(::chown(path.c_str(), 12345, kGroup), 0);
    ASSERT_EQ(::chmod(path.c_str(), 0660), 0);
    std::vector<gid_t> groups(::getgroups(0, nullptr));
    ASSERT_GE(::getgroups(static_cast<int>(groups.size()), groups.data()), 0);

    // Changing groups takes root's rights, so it comes before the switch of user, and after the
    // switch back.
    ASSERT_EQ(::setgroups(1, &kGroup), 0);
    ASSERT_EQ(::seteuid(65534), 0);
    // A failure must not leave the test here, or the process would keep the other user's identity.
    EXPECT_NO_THROW(Save(path, "new"));
    ASSERT_EQ(::seteuid(0), 0);
    ASSERT_EQ(::setgroups(groups.size(), groups.data()), 0);

    struct stat status;
    ASSERT_EQ(::stat(path.c_str(), &status), 0);
    EXPECT_EQ(status.st_gid, kGroup);
    EXPECT_EQ(folder.Read("file"), "new");
}

TEST(FileWriter, OverwritesWhatItCannotReplace)
{
    const testing::TemporaryFolder folder;
    const uid_t user = ::geteuid();
    // For a user other than the owner, the first directory takes no new files, and the second does
    // not let root's file be replaced.
    for (const auto& [name, mode] : {std::pair("closed", 0755), {"sticky", 01777}})
    {
        boost::filesystem::create_directory(folder / name);
        ASSERT_EQ(::chmod((folder / name).c_str(), mode), 0);
        const std::string file = std::string(name) + "/file";
        const boost::filesystem::path path = folder.Write(file, "old");
        // The file itself is open to everybody, so overwriting it remains possible.
        ASSERT_EQ(::chmod(path.c_str(), 0666), 0);

        ASSERT_EQ(::seteuid(user == 0 ? 65534 : user), 0);
        {
            // Writing in place must wait for Commit as well, so "half" may not reach the file.
            FileWriter dropped(path);
            dropped.Write("half");
        }
        EXPECT_EQ(folder.Read(file), "old");
        // The shorter text comes second to show that the rest is cut off; otherwise "newger" would
        // remain.
        for (const std::string_view bytes : {"longer", "new"})
        {
            EXPECT_NO_THROW(Save(path, bytes));
            EXPECT_EQ(folder.Read(file), bytes);
        }
        ASSERT_EQ(::seteuid(user), 0);
        EXPECT_EQ(std::distance(boost::filesystem::directory_iterator(folder / name), {}), 1);
    }
}

TEST(FileWriter, LeavesNothingBehindWhenItIsKilled)
{
    const testing::TemporaryFolder folder;
    // Such a file vanishes with its last descriptor, even when the process is killed. Without this
    // support a temporary name could be left behind, so the test is skipped.
    if (!os::FileDescriptor(::open(folder.Path().c_str(), O_RDWR | O_TMPFILE, 0600)))
        GTEST_SKIP() << "this file system has no files without a name";
    const pid_t killed = ::fork();
    if (killed == 0)
    {
        FileWriter writer(folder / "file");
        writer.Write("new");
        ::raise(SIGKILL);
    }
    ::waitpid(killed, nullptr, 0);
    EXPECT_EQ(CountFiles(folder), 0);
}

TEST(FileWriter, FollowsLinks)
{
    const testing::TemporaryFolder folder;
    boost::filesystem::create_directory(folder / "data");
    folder.Write("data/file", "old");
    boost::filesystem::create_symlink("data/link", folder / "link");
    // A relative link counts from its own directory, so this one leads to data/file and not to a
    // file beside the first link.
    boost::filesystem::create_symlink("file", folder / "data/link");
    boost::filesystem::create_symlink(folder / "data/missing", folder / "dangling");

    Save(folder / "link", "new");
    Save(folder / "dangling", "made");

    // Renaming a new file onto the given path would have replaced the link instead of the file at
    // its end.
    EXPECT_TRUE(boost::filesystem::is_symlink(folder / "link"));
    EXPECT_TRUE(boost::filesystem::is_symlink(folder / "data/link"));
    EXPECT_EQ(folder.Read("data/file"), "new");
    EXPECT_TRUE(boost::filesystem::is_symlink(folder / "dangling"));
    EXPECT_EQ(folder.Read("data/missing"), "made");
}

TEST(FileWriter, WritesPipesAndDevicesInPlace)
{
    const testing::TemporaryFolder folder;
    const boost::filesystem::path pipe = folder / "pipe";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    // Opened first and without blocking, since opening a pipe for writing needs a reader at the
    // other end.
    const os::FileDescriptor reader(::open(pipe.c_str(), O_RDONLY | O_NONBLOCK));

    Save(pipe, "through");

    char bytes[10] = {};
    EXPECT_EQ(::read(reader.Get(), bytes, sizeof bytes), 7);
    EXPECT_STREQ(bytes, "through");
    // The pipe is still the only entry, so no file was made beside it.
    EXPECT_EQ(CountFiles(folder), 1);

    EXPECT_EQ(testing::IoFailureOf([] { Save("/dev/full", "x"); }),
              testing::DescribeIoFailure("file write failed", "/dev/full", ENOSPC));
}

TEST(FileWriter, RefusesTargetsThatCannotBeWritten)
{
    const testing::TemporaryFolder folder;
    const boost::filesystem::path locked = folder.Write("locked", "old");
    // The folder would allow replacing this file, but a target that may not be written must be
    // refused all the same.
    boost::filesystem::permissions(locked, boost::filesystem::owner_read);
    boost::filesystem::permissions(folder.Path(), boost::filesystem::all_all);

    // Root may write everything, so it turns into somebody else for a moment.
    const uid_t user = ::geteuid();
    ASSERT_EQ(::seteuid(user == 0 ? 65534 : user), 0);
    const std::pair<boost::filesystem::path, int> cases[] = {
        {"", ENOENT}, {folder / "missing/file", ENOENT}, {folder.Path(), EISDIR}, {locked, EACCES}};
    for (const auto& [path, code] : cases)
    {
        // The constructor already fails, before any bytes are produced for nothing.
        EXPECT_EQ(testing::IoFailureOf([&] { FileWriter writer(path); }),
                  testing::DescribeIoFailure("file opening failed", path, code));
    }
    // Back to the first user, who owns the folder and has to clean it up.
    ASSERT_EQ(::seteuid(user), 0);
    EXPECT_EQ(CountFiles(folder), 1);
}

} // namespace orvan::rt::bits::fs
