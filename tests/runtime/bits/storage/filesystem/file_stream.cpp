/*
 * Checks file buffers and streams that work like the standard ones but report failures as
 * exceptions with the path and the system's error code. The buffer raises by itself whenever
 * opening, reading or writing fails. The streams leave that to their exception mask, which is
 * passed along with the path.
 */
#include "runtime/bits/storage/filesystem/file_stream.hpp"

#include "tests/support/io_failure.hpp"
#include "tests/support/temporary_folder.hpp"

#include <gtest/gtest.h>

namespace orvan::rt::bits::fs
{

namespace
{

constexpr auto kIn = std::ios_base::in;
constexpr auto kOut = std::ios_base::out;
constexpr auto kFail = std::ios_base::failbit;

} // namespace

TEST(FileBuffer, RaisesWhatTheStandardOneReturns)
{
    const testing::TemporaryFolder folder;
    const boost::filesystem::path file = folder.Write("file", std::string(60, 'x'));

    // Linux lets a directory be opened for reading, so EISDIR needs a check beyond the open call.
    for (const auto& [path, code] : {std::pair(folder / "missing", ENOENT), {folder.Path(), EISDIR}})
    {
        EXPECT_EQ(testing::IoFailureOf([&] { filebuf(path, kIn); }),
                  testing::DescribeIoFailure("file opening failed", path, code));
    }

    filebuf buffer(file, kIn);
    // Opening a buffer twice is refused, and the first file stays open for the read below.
    EXPECT_EQ(testing::IoFailureOf([&] { buffer.open(file, kIn, 100); }),
              testing::DescribeIoFailure("file opening failed", file, EINVAL));

    char bytes[100] = {};
    try
    {
        // Only 60 of the 100 bytes exist. The read raises, yet what there was has been delivered,
        // and the error names the size that was asked for.
        buffer.read(bytes, 100);
        FAIL();
    }
    catch (const diag::IoError& error)
    {
        EXPECT_EQ(*boost::get_error_info<diag::PhraseInfo>(error), "file read failed");
        EXPECT_EQ(*boost::get_error_info<diag::SizeInfo>(error), 100u);
        EXPECT_EQ(std::string(bytes), std::string(60, 'x'));
    }

    // A read that the system refuses: there is nothing at address 0.
    EXPECT_THROW(filebuf("/proc/self/mem", kIn).read(bytes, 1), diag::IoError);

    // Every write to /dev/full fails with ENOSPC. The buffer hides that until the flush, while a
    // buffer of size 0 fails in the write itself.
    filebuf full("/dev/full", kOut);
    full.write("x");
    EXPECT_THROW(full.flush(), diag::IoError);
    EXPECT_THROW(filebuf("/dev/full", kOut, 0).write("x"), diag::IoError);
}

TEST(FileBuffer, HasTheSizeItIsGiven)
{
    const testing::TemporaryFolder folder;
    filebuf buffer;
    for (const std::int64_t size : {100, 0, 100'000, 1})
    {
        buffer.open(folder / "file", kOut, size);
        buffer.write("1234");
        // With a size of 0 or 1 the bytes reach the file at once, otherwise not before close. Each
        // open empties the file, so nothing is left from the turn before.
        EXPECT_EQ(folder.Read("file"), size > 1 ? "" : "1234") << size;
        buffer.close();
        EXPECT_EQ(folder.Read("file"), "1234") << size;
    }
}

TEST(FileStream, FailsAsItsMaskSays)
{
    const testing::TemporaryFolder folder;
    const boost::filesystem::path path = folder / "missing/file";

    // A failed open sets failbit, which this mask does not cover, so nothing is raised.
    EXPECT_TRUE(ofstream(path, std::ios_base::badbit, kOut).fail());
    EXPECT_TRUE(ifstream(folder.Path(), std::ios_base::badbit, kIn).fail());

    // The wording depends on the standard library, so it is asked for rather than written down.
    const std::string standardText = std::ios_base::failure("basic_ios::clear").what();
    EXPECT_EQ(testing::IoFailureOf([&] { ofstream(path, kFail, kOut); }),
              testing::DescribeIoFailure(standardText, path, ENOENT));

    // The mask itself can hit the state that an earlier failure left.
    ofstream stream(path, {}, kOut);
    EXPECT_THROW(stream.open(path, kFail, kOut), std::ios_base::failure);
}

TEST(FileStream, AddsItsOwnDirectionToTheMode)
{
    const testing::TemporaryFolder folder;
    const boost::filesystem::path path = folder.Write("file", "abcd");
    {
        // Reading and writing together do not empty the file, unlike writing alone.
        ifstream stream(path, kFail, kOut);
        EXPECT_EQ(stream.get(), 'a');
        // A file buffer needs a seek between reading and writing.
        stream.rdbuf()->pubseekpos(0);
        stream.rdbuf()->sputc('x');
    }
    // Opened for both directions, the file keeps its old bytes: "xy" covers the first two and "cd"
    // remains.
    ofstream(path, kFail, kIn, 100) << "xy";
    EXPECT_EQ(folder.Read("file"), "xycd");
}

} // namespace orvan::rt::bits::fs
