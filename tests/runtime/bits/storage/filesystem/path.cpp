#include "runtime/bits/storage/filesystem/path.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/support/scoped_variable.hpp"
#include "tests/support/temporary_folder.hpp"

#include <gtest/gtest.h>

namespace orvan::rt::bits::fs
{

using testing::ScopedVariable;

TEST(Path, ExpandsReferencesToTheEnvironment)
{
    const std::string longValue(1000, 'x');
    const ScopedVariable folder("KELVOR_FOLDER", "/data/a\\b");
    const ScopedVariable large("KELVOR_LONG", longValue.c_str());
    const ScopedVariable unset("KELVOR_UNSET", nullptr);

    const std::pair<std::string, std::string> cases[] = {
        {"", ""},
        {"models/größe.json", "models/größe.json"},
        {"%KELVOR_FOLDER%/x.json", "/data/a\\b/x.json"},
        {"..\\models\\x.json", "../models/x.json"},
        {"%KELVOR_LONG%%KELVOR_LONG%", longValue + longValue},
        {"%KELVOR_UNSET%/x", "%KELVOR_UNSET%/x"},
        {"100%/%KELVOR_FOLDER%", "100%//data/a\\b"},
        {"%%KELVOR_FOLDER%", "%/data/a\\b"},
        {"50%", "50%"},
    };
    for (const auto& [text, path] : cases)
        EXPECT_EQ(CoercePath(text).string(), path);
}

TEST(Path, KnowsTheTemporaryFolder)
{
    const ScopedVariable tmp("TMP", nullptr);
    const ScopedVariable temp("TEMP", "/mine");
    {
        const ScopedVariable systemFolder("TMPDIR", nullptr);
        EXPECT_EQ(CoercePath("%TMP%/a").string(), "/tmp/a");
        EXPECT_EQ(CoercePath("%TEMP%/a").string(), "/mine/a");
    }
    const ScopedVariable systemFolder("TMPDIR", "/var/tmp");
    EXPECT_EQ(CoercePath("%TMP%/a").string(), "/var/tmp/a");
}

TEST(Path, RefusesTextThatIsNoName)
{
    using namespace std::string_view_literals;
    for (const std::string_view text : {"a\xff"sv, "a\xc3"sv, "a\0b"sv})
        EXPECT_THROW(CoercePath(text), diag::CastError);
}

TEST(Path, TakesWhatExistsAsItIsWritten)
{
    const testing::TemporaryFolder folder;
    boost::filesystem::create_directories(folder / "a\\b");
    folder.Write("a\\b/c\\d", "");
    const std::string base = folder.Path().string();
    for (const std::string path : {"/a\\b", "/a\\b/c\\d", "/a\\b/new"})
        EXPECT_EQ(CoercePath(base + path).string(), base + path);
    EXPECT_EQ(CoercePath(base + "\\a\\b").string(), base + "/a/b");
    EXPECT_EQ(CoercePath(base + "/a\\b/new\\file").string(), base + "/a\\b/new/file");
}

TEST(Path, JoinsOnlyWhatExists)
{
    const testing::TemporaryFolder folder;
    folder.Write("here", "");
    EXPECT_EQ(JoinExisting(folder.Path(), "here"), folder / "here");
    EXPECT_EQ(JoinExisting(folder.Path(), "missing"), folder.Path());
}

} // namespace orvan::rt::bits::fs
