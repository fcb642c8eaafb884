/*
 * Changes files in a temporary folder and checks what FDirectoryWatcher tells about them. Changes
 * are gathered until Tick, which calls the handlers; the fixture's Tick returns what they noted as
 * one line of signs and paths. The expected strings therefore also fix the order of changes and
 * the merging of several changes to one file. Watch takes two switches, one for telling about
 * folders themselves and one for including the folders below.
 */
#include "engine/core/directory_watcher.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/support/temporary_folder.hpp"

#include <boost/filesystem/operations.hpp>
#include <gtest/gtest.h>

#include <optional>

namespace fs = boost::filesystem;

namespace
{

class DirectoryWatcher : public testing::Test
{
protected:
    FDelegateHandle Watch(const std::string& name, bool directories, bool subtree)
    {
        const std::string path = (folder / name).string();
        return watcher->Watch(path.c_str(), directories, subtree,
                              [this](const TArray<FFileChange>& changes) { Note(changes); });
    }

    /// What was told since the last call: "+" for added, "*" for modified, "-" for removed and "?" for other.
    std::string Tick()
    {
        told.clear();
        watcher->Tick();
        return told;
    }

    void Note(const TArray<FFileChange>& changes)
    {
        // Skips the folder's path and the slash behind it, so that the expected strings hold only
        // relative names.
        const std::size_t start = folder.Path().size() + 1;
        for (const FFileChange& change : changes)
        {
            const std::string path(ToConstString(change.fileName));
            // The value of the enum is the index of the sign, so its order has to be added,
            // modified, removed, other.
            told += "+*-?"[static_cast<int>(change.change)] + path.substr(start) + ' ';
        }
    }

    // Members are destroyed in reverse order, so the watcher ends before the folder it watches.
    const orvan::testing::TemporaryFolder folder;
    // It is optional so that a handler can destroy it in the middle of a Tick.
    std::optional<FDirectoryWatcher> watcher{std::in_place};
    std::string told;
};

} // namespace

TEST_F(DirectoryWatcher, TellsWhatHappensToFiles)
{
    fs::create_directories(folder / "a/sub");
    folder.Write("a/old", "1");
    Watch("a", false, false);
    EXPECT_EQ(Tick(), "");

    folder.Write("a/new", "1");
    folder.Write("a/new", "2");
    folder.Write("a/old", "2");
    folder.Write("a/sub/deep", "1");
    // Creating and rewriting a file between two ticks is told once, as added. The file in a/sub is
    // left out, as this watch doesn't include subfolders.
    EXPECT_EQ(Tick(), "+a/new *a/old ");
    folder.Write("a/new", "3");
    EXPECT_EQ(Tick(), "*a/new ");

    // Files are saved by putting a new one in place of the old.
    folder.Write("a/temporary", "4");
    fs::rename(folder / "a/temporary", folder / "a/old");
    EXPECT_EQ(Tick(), "+a/temporary -a/temporary *a/old ");

    fs::rename(folder / "a/old", folder / "a/older");
    fs::remove(folder / "a/new");
    folder.Write("a/new", "5");
    // Renaming is told as a removal and an addition. A file removed and made again gives both as
    // well, and is not merged into a modification.
    EXPECT_EQ(Tick(), "-a/old +a/older -a/new +a/new ");
    EXPECT_EQ(Tick(), "");
}

TEST_F(DirectoryWatcher, FollowsFoldersThatAreMadeMovedAndRemoved)
{
    fs::create_directories(folder / "a/old/deep");
    // The slash at the end must not show up twice in the paths told.
    Watch("a/", true, true);
    fs::create_directories(folder / "a/new/deep");
    folder.Write("a/new/deep/file", "1");
    folder.Write("a/old/deep/file", "1");
    EXPECT_EQ(Tick(), "+a/new +a/new/deep +a/new/deep/file +a/old/deep/file ");
    folder.Write("a/new/deep/file", "2");
    EXPECT_EQ(Tick(), "*a/new/deep/file ");

    // Into a folder that isn't watched yet.
    fs::create_directory(folder / "a/made");
    fs::rename(folder / "a/new/deep", folder / "a/made/deep");
    EXPECT_EQ(Tick(), "+a/made +a/made/deep +a/made/deep/file -a/new/deep -a/new/deep/file ");
    folder.Write("a/made/deep/file", "3");
    EXPECT_EQ(Tick(), "*a/made/deep/file ");

    fs::rename(folder / "a/made", folder / "made");
    folder.Write("made/deep/file", "4");
    // What moves out of the watched tree is told as removed with all its contents, and the later
    // write to it is not told.
    EXPECT_EQ(Tick(), "-a/made -a/made/deep -a/made/deep/file ");
    fs::remove_all(folder / "a");
    EXPECT_EQ(Tick(), "-a/new -a/old/deep/file -a/old/deep -a/old -a ");
    EXPECT_EQ(Tick(), "");

    folder.Write("made/new", "1");
    fs::rename(folder / "made", folder / "a");
    // The watch outlives its folder: when one appears again under the same path, it is told with
    // everything in it.
    EXPECT_EQ(Tick(), "+a +a/deep +a/deep/file +a/new ");
    fs::rename(folder / "a", folder / "away");
    fs::create_directory(folder / "a");
    EXPECT_EQ(Tick(), "-a -a/deep -a/deep/file -a/new +a ");
    folder.Write("away/new", "2");
    folder.Write("a/new", "3");
    // Only the new folder at the path counts, although the old one still exists under another
    // name.
    EXPECT_EQ(Tick(), "+a/new ");
}

TEST_F(DirectoryWatcher, FindsOutWhatWasLost)
{
    fs::create_directories(folder / "a/sub");
    folder.Write("a/early", "1");
    Watch("a", false, true);
    std::size_t limit = 0;
    std::ifstream("/proc/sys/fs/inotify/max_queued_events") >> limit;
    const fs::path files[] = {folder.Write("a/x", ""), folder.Write("a/y", "")};
    // One event more than the queue can hold makes it overflow. The two files take turns because
    // the system merges equal events that follow each other directly.
    for (std::size_t index = 0; index <= limit; ++index)
        fs::permissions(files[index % 2], fs::owner_read | fs::owner_write);
    fs::remove(folder / "a/early");
    fs::create_directory(folder / "a/late");
    folder.Write("a/late/file", "1");
    // The changes made after the overflow left no events, so they must be found by comparing the
    // folder with what was known. The "?" tells that something was lost. The folder a/late itself
    // is missing, as this watch doesn't tell about folders.
    EXPECT_EQ(Tick(), "+a/x +a/y -a/early +a/late/file ?a ");
    folder.Write("a/late/file", "2");
    folder.Write("a/sub/file", "2");
    EXPECT_EQ(Tick(), "*a/late/file +a/sub/file ");
}

TEST_F(DirectoryWatcher, LetsHandlersStopEverything)
{
    const FDelegateHandle first = Watch(".", true, true);
    const std::string path = folder.Path().string();
    FDelegateHandle second;
    second = watcher->Watch(path.c_str(), true, true,
                            [&](const auto&)
                            {
                                // The handler ends its own watch while it is being called, so it
                                // speaks only once.
                                watcher->Stop(second);
                                told += "second ";
                            });
    folder.Write("1", "");
    EXPECT_EQ(Tick(), "+./1 second ");
    folder.Write("2", "");
    EXPECT_EQ(Tick(), "+./2 ") << "as they watch the same folder";

    // This handler runs before the one added next, which must then no longer be called. Stopping
    // the first watch keeps it from noting anything earlier, so the result is empty.
    watcher->Watch(path.c_str(), true, true, [&](const auto&) { watcher.reset(); });
    Watch("", true, true);
    watcher->Stop(first);
    folder.Write("3", "");
    EXPECT_EQ(Tick(), "");
    EXPECT_FALSE(watcher);
}

TEST_F(DirectoryWatcher, RefusesWhatIsNoFolder)
{
    folder.Write("file", "");
    // A plain file and a missing path are both refused at once, in Watch and not at the next Tick.
    for (const char* const name : {"file", "missing"})
        EXPECT_THROW(Watch(name, true, true), orvan::rt::diag::IoError) << name;
}
