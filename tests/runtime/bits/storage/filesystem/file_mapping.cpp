/*
 * Checks that CreateFileMapping gives a view of a file's bytes that later changes to the file do
 * not touch, and that it refuses what is not a regular file.
 */
#include "runtime/bits/storage/filesystem/file_mapping.hpp"

#include "tests/support/io_failure.hpp"
#include "tests/support/temporary_folder.hpp"

#include <gtest/gtest.h>

#include <sys/stat.h>

namespace orvan::rt::bits::fs
{

TEST(FileMapping, KeepsTheBytesOfTheFile)
{
    const testing::TemporaryFolder folder;
    // The explicit length keeps the zero byte, which would otherwise end the string.
    for (const std::string& content : {std::string("\0", 1), std::string(3'000'000, 'x') + "end"})
    {
        const auto mapping = CreateFileMapping(folder.Write("file", content));
        folder.Write("file", ""); // cut short by somebody else
        // Pages mapped straight from the shortened file would raise SIGBUS here.
        EXPECT_TRUE(mapping->GetView() == content);
    }
    EXPECT_EQ(CreateFileMapping(folder / "file")->GetView().data(), nullptr);
}

TEST(FileMapping, ReadsWhatTheSystemMakesUp)
{
    // Files in /proc report a size of 0, so the content has to be read to its end.
    EXPECT_TRUE(CreateFileMapping("/proc/self/status")->GetView().starts_with("Name:"));
}

TEST(FileMapping, OpensRegularFilesOnly)
{
    const testing::TemporaryFolder folder;
    const boost::filesystem::path pipe = folder / "pipe";
    // Opening a pipe without a writer normally blocks, so a plain open would hang this test.
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);

    const std::pair<boost::filesystem::path, int> cases[] = {
        {folder / "missing", ENOENT}, {folder.Path(), EISDIR}, {pipe, EINVAL}, {"/dev/zero", EINVAL}};
    for (const auto& [path, code] : cases)
    {
        EXPECT_EQ(testing::IoFailureOf([&] { CreateFileMapping(path); }),
                  testing::DescribeIoFailure("file creation failed", path, code));
    }
}

} // namespace orvan::rt::bits::fs
