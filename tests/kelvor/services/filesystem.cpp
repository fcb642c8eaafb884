#include "Source/Kelvor/services/filesystem.hpp"

#include "tests/kelvor/system/project.hpp"
#include "tests/support/full_disk.hpp"

#include <boost/algorithm/hex.hpp>
#include <gmock/gmock.h>

#include <cstdlib>

namespace orvan
{

namespace
{

namespace fs = boost::filesystem;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::StartsWith;

TArray<std::uint8_t> Bytes(std::string_view text)
{
    return {text.begin(), text.end()};
}

std::string Text(const FString& text)
{
    return std::string(ToConstString(text));
}

/// A script that uses the service.
class Filesystem : public ::testing::Test
{
protected:
    Filesystem()
    {
        EXPECT_EQ(project.Boot(), EKelvorResult::then) << project.messages;
        service->AddToRoot();
        EXPECT_EQ(Call("Setup", project.tarsk.Get()), EKelvorResult::then) << project.messages;
    }

    ~Filesystem() override
    {
        if (observedService)
            service->RemoveFromRoot();
    }

    /// A path in the project's folder.
    FString At(const std::string& name) const { return ToFString((project.folder / name).string()); }

    template <typename... Arguments>
    EKelvorResult Call(const char* function, Arguments&&... arguments)
    {
        EKelvorResult result{};
        CallFunction(service, function, result, std::forward<Arguments>(arguments)...);
        return result;
    }

    template <typename... Arguments>
    std::string Ask(const char* function, Arguments&&... arguments)
    {
        return Text(CallFunction<FString>(service, function, std::forward<Arguments>(arguments)...));
    }

    testing::Project project;
    UKelvorFilesystemService* const service = NewObject<UKelvorFilesystemService>();
    const TWeakObjectPtr<UKelvorFilesystemService> observedService = service;
};

TEST_F(Filesystem, TakesPathsApart)
{
    const struct
    {
        const char* function;
        FString path;
        std::string result;
    } cases[] = {
        {"Extension", "a/b.tar.gz", ".gz"},     {"Stem", "a/b.tar.gz", "b.tar"},
        {"Filename", "a\\b.txt", "b.txt"},      {"ParentPath", "/a/b", "/a"},
        {"MakePreferred", "a\\b/c", "a/b/c"},   {"RootDirectory", "/a", "/"},
        {"RootName", "//host/a", "//host"},     {"RootPath", "//host/a", "//host/"},
        {"RelativePath", "/a/b", "a/b"},        {"Expand", "%KELVOR_UNSET%/a", "%KELVOR_UNSET%/a"},
        {"WeaklyCanonical", "/tmp/../a", "/a"}, {"WeaklyCanonical", "100%HOME%", "100%HOME%"},
    };

    for (const auto& [function, path, result] : cases)
        EXPECT_EQ(Ask(function, path), result) << function;
    EXPECT_EQ(Ask("Append", "/a", "b\\c"), "/a/b/c");
    EXPECT_EQ(Ask("ReplaceExtension", "a/b.txt", "bin"), "a/b.bin");
    EXPECT_EQ(Ask("Relative", "/a/b/c", "/a/d"), "../b/c");
    EXPECT_EQ(Ask("Absolute", "a", "/base"), "/base/a");
    EXPECT_EQ(Ask("Absolute", "a", ""), Ask("CurrentPath") + "/a");
    EXPECT_EQ(Ask("Expand", "%ORVAN_KELVOR_PATH%/a"), Text(At("a")));
    EXPECT_THAT(Ask("UniquePath", "a-%%%%"), ::testing::MatchesRegex("a-[0-9a-f]{4}"));
    TArray<FString> parts;
    CallFunction(service, "Split", FString("/a/b"), parts);
    EXPECT_THAT(parts, ElementsAre("/", "a", "b"));
    EXPECT_EQ(Ask("Compose", parts), "/a/b");
    EXPECT_EQ(project.TakeMessages(), "");
}

TEST_F(Filesystem, ReadsAndWritesFiles)
{
    const FString file = At("file");
    TArray<std::uint8_t> bytes;
    EXPECT_EQ(Call("Write", file, Bytes("lost"), false), EKelvorResult::then);
    EXPECT_EQ(Call("Write", file, Bytes("1234"), false), EKelvorResult::then);
    EXPECT_EQ(Call("Write", file, Bytes("56789"), true), EKelvorResult::then);
    EXPECT_EQ(Call("Write", At("new"), Bytes("1"), true), EKelvorResult::then);
    EXPECT_EQ(Call("Read", bytes, file), EKelvorResult::then);
    EXPECT_EQ(bytes, Bytes("123456789"));
    EXPECT_EQ(CallFunction<std::int32_t>(service, "FileSize", file), 9);

    const std::pair<EKelvorHashFunction, std::string> digests[] = {
        {EKelvorHashFunction::crc16, "3DBB"},
        {EKelvorHashFunction::crc32, "2639F4CB"},
        {EKelvorHashFunction::sha1, "F7C3BC1D808E04732ADF679965CCC34CA7AE3441"},
    };
    for (const auto& [function, digest] : digests)
    {
        EXPECT_EQ(Call("Hash", bytes, file, function), EKelvorResult::then);
        EXPECT_EQ(boost::algorithm::hex(std::string(bytes.begin(), bytes.end())), digest);
    }
    TArray<std::uint8_t> touched;
    EXPECT_EQ(Call("Hash", bytes, file, EKelvorHashFunction::sha1, true), EKelvorResult::then);
    fs::last_write_time(project.folder / "file", 1'000'000'000);
    EXPECT_EQ(Call("Hash", touched, file, EKelvorHashFunction::sha1, true), EKelvorResult::then);
    EXPECT_NE(bytes, touched);
    // 9 September 2001, 01:46:40
    EXPECT_EQ(CallFunction<FDateTime>(service, "LastWriteTime", file), FDateTime(631'355'968'000'000'000));
    EXPECT_EQ(project.TakeMessages(), "");
}

TEST_F(Filesystem, CopiesFolders)
{
    project.folder.Write("old", "old");
    EXPECT_EQ(Call("CreateDirectories", At("from/deep/empty")), EKelvorResult::then);
    project.folder.Write("from/deep/file", "1");
    fs::permissions(project.folder / "from/deep/file", fs::owner_all);
    fs::create_symlink("deep", project.folder / "from/link");
    for (const char* const content : {"1", "2"})
    {
        project.folder.Write("from/deep/file", content);
        EXPECT_EQ(Call("Copy", At("from"), At("to")), EKelvorResult::then) << project.messages;
        EXPECT_EQ(project.folder.Read("to/link/file"), content);
    }
    EXPECT_EQ(fs::read_symlink(project.folder / "to/link"), "deep");
    EXPECT_EQ(fs::status(project.folder / "to/deep/file").permissions(), fs::owner_all);
    EXPECT_EQ(Call("Copy", At("old"), At("to")), EKelvorResult::then);

    TArray<FString> folders, files, others;
    fs::create_symlink("nowhere", project.folder / "to/dangling");
    EXPECT_EQ(Call("List", folders, files, others, At("to")), EKelvorResult::then);
    EXPECT_THAT(folders, ElementsAre(At("to/deep"), At("to/link")));
    EXPECT_THAT(files, ElementsAre(At("to/old")));
    EXPECT_THAT(others, ElementsAre(At("to/dangling")));
    EXPECT_EQ(Call("List", folders, files, others, FString()), EKelvorResult::then);
    EXPECT_THAT(folders, ElementsAre("/"));
    EXPECT_TRUE(files.empty() && others.empty());

    for (const char* const target : {"from", "from/deep/into", "to/../from/new"})
    {
        EXPECT_EQ(Call("Copy", At("from"), At(target)), EKelvorResult::failed);
        EXPECT_EQ(project.TakeMessages(), "Error occurred: folder would be copied into itself. (\"" +
                                              (project.folder / target).string() + "\")|");
    }
    EXPECT_EQ(CallFunction<std::int32_t>(service, "RemoveAll", At("from")), 5);
    EXPECT_FALSE(CallFunction<bool>(service, "Exists", At("from")));
}

TEST_F(Filesystem, KeepsFoldersClosed)
{
    fs::create_directories(project.folder / "from/inner");
    project.folder.Write("from/inner/file", "1");
    const fs::perms closed = fs::owner_read | fs::owner_exe, own = fs::owner_all;
    fs::permissions(project.folder / "from/inner", closed);
    fs::permissions(project.folder / "from", own);
    EXPECT_EQ(Call("Copy", At("from"), At("to")), EKelvorResult::then) << project.messages;
    EXPECT_EQ(fs::status(project.folder / "to").permissions(), own);
    EXPECT_EQ(fs::status(project.folder / "to/inner").permissions(), closed);
    for (const char* const name : {"from/inner", "to/inner"})
        fs::permissions(project.folder / name, own);
}

TEST_F(Filesystem, RemovesWhatIsMeant)
{
    for (const char* const name : {"a", "folder"})
        fs::create_directory(project.folder / name);
    for (const char* const name : {"a\\b", "a/b", "folder/file"})
        project.folder.Write(name, "1");
    fs::create_symlink("folder", project.folder / "link");
    TArray<FString> folders, files, others;
    EXPECT_EQ(Call("List", folders, files, others, At("")), EKelvorResult::then);
    EXPECT_THAT(files, ::testing::Contains(At("a\\b")));
    EXPECT_EQ(CallFunction<std::int32_t>(service, "RemoveAll", At("a\\b")), 1);
    EXPECT_TRUE(fs::exists(project.folder / "a/b"));
    EXPECT_FALSE(fs::exists(project.folder / "a\\b"));
    EXPECT_EQ(CallFunction<std::int32_t>(service, "RemoveAll", At("link/")), 1);
    EXPECT_TRUE(fs::exists(project.folder / "folder/file"));
    EXPECT_FALSE(fs::exists(fs::symlink_status(project.folder / "link")));
}

TEST_F(Filesystem, MovesFilesBetweenFileSystems)
{
    const fs::path elsewhere = fs::path("/dev/shm") / fs::unique_path("kelvor-test-%%%%%%%%");
    boost::system::error_code error;
    fs::copy_file(project.folder.Write("old", "old"), elsewhere, error);
    fs::rename(elsewhere, project.folder / "probe", error);
    if (error != boost::system::errc::cross_device_link)
        GTEST_SKIP() << "there is only one file system";
    fs::permissions(elsewhere, fs::owner_read | fs::owner_write);

    EXPECT_TRUE(CallFunction<bool>(service, "Rename", ToFString(elsewhere.string()), At("new")))
        << project.messages;
    EXPECT_FALSE(fs::exists(elsewhere));
    EXPECT_EQ(project.folder.Read("new"), "old");
    EXPECT_EQ(fs::status(project.folder / "new").permissions(), fs::owner_read | fs::owner_write);
}

TEST_F(Filesystem, KeepsWholeFilesOnAFullDisk)
{
    const std::string large(1 << 20, 'x');
    project.folder.Write("large", large);
    for (const char* const name : {"written", "extended", "copied"})
        project.folder.Write(name, "whole");
    {
        const testing::FullDisk disk(1 << 19);
        EXPECT_EQ(Call("Write", At("written"), Bytes(large), false), EKelvorResult::failed);
        EXPECT_EQ(Call("Write", At("extended"), Bytes(large), true), EKelvorResult::failed);
        EXPECT_EQ(Call("Copy", At("large"), At("copied")), EKelvorResult::failed);
        EXPECT_EQ(Call("Copy", At("large"), At("new")), EKelvorResult::failed);
    }
    for (const char* const name : {"written", "extended", "copied"})
        EXPECT_EQ(project.folder.Read(name), "whole") << name;
    TArray<FString> folders, files, others;
    EXPECT_EQ(Call("List", folders, files, others, At("")), EKelvorResult::then);
    for (const FString& file : files)
        EXPECT_FALSE(Text(file).ends_with("new") || Text(file).ends_with(".tmp")) << Text(file);
}

TEST_F(Filesystem, ReportsWhatFails)
{
    const FString missing = At("missing");
    const FString pipe = At("pipe");
    ASSERT_EQ(std::system(("mkfifo '" + Text(pipe) + "'").c_str()), 0);
    fs::create_directory(project.folder / "folder");
    fs::resize_file(project.folder.Write("large", ""), std::uintmax_t{1} << 31);
    TArray<std::uint8_t> bytes = Bytes("old");
    TArray<FString> list;
    UObject* const none = nullptr;
    const auto isReported = [&](const char* function, const char* message)
    {
        EXPECT_THAT(project.lastContext,
                    HasSubstr(std::string("UKelvorFilesystemService::") + function + '('));
        EXPECT_THAT(project.TakeMessages(), HasSubstr(message));
    };

    EXPECT_EQ(Call("Read", bytes, missing), EKelvorResult::failed);
    isReported("Read", "file creation failed");
    EXPECT_TRUE(bytes.empty());
    EXPECT_EQ(Call("Hash", bytes, pipe), EKelvorResult::failed);
    isReported("Hash", "file opening failed");
    EXPECT_EQ(Call("Hash", bytes, At("large"), static_cast<EKelvorHashFunction>(3)), EKelvorResult::failed);
    isReported("Hash", "hash function is invalid");
    EXPECT_EQ(Call("Copy", pipe, missing), EKelvorResult::failed);
    isReported("Copy", "file opening failed");
    for (const bool append : {false, true})
    {
        for (const FString& target : {At("folder"), pipe})
        {
            EXPECT_EQ(Call("Write", target, Bytes("1"), append), EKelvorResult::failed);
            isReported("Write", "file opening failed");
        }
    }
    EXPECT_EQ(Call("List", list, list, list, missing), EKelvorResult::failed);
    isReported("List", "No such file");
    EXPECT_EQ(CallFunction<std::int32_t>(service, "FileSize", At("large")), 0);
    isReported("FileSize", "file size is not representable");
    EXPECT_EQ(CallFunction<std::int32_t>(service, "RemoveAll", At(std::string(300, 'x'))), 0);
    isReported("RemoveAll", "too long");
    EXPECT_FALSE(CallFunction<bool>(service, "Rename", missing, At("new")));
    isReported("Rename", "No such file");
    EXPECT_EQ(Ask("Canonical", missing, ""), "");
    isReported("Canonical", "No such file");
    EXPECT_EQ(Ask("KnownDirectoryPath", "{00000000-0000-0000-0000-000000000000}"), "");
    isReported("KnownDirectoryPath", "system call failed");
    EXPECT_EQ(Ask("Stem", FString(std::u16string(u"a\0b", 3))), "");
    isReported("Stem", "path coercion failed");
    EXPECT_EQ(CallFunction<UKelvorFilesystemWatcher*>(service, "Watch", missing, true, true, none), nullptr);
    isReported("Watch", "directory watching failed");
}

TEST_F(Filesystem, KnowsTheDesktopsFolders)
{
    ::setenv("XDG_CONFIG_HOME", project.folder.Path().c_str(), 1);
    project.folder.Write("user-dirs.dirs", "# comment\nXDG_DOWNLOAD_DIR=\"$HOME/Mes fichiers\"\n"
                                           "XDG_MUSIC_DIR=\"/music\"\nXDG_VIDEOS_DIR=\"\n");
    const std::string home = std::getenv("HOME");
    EXPECT_EQ(Ask("KnownDirectoryPath", "{374de290-123f-4565-9164-39c4925e467b}"), home + "/Mes fichiers");
    EXPECT_EQ(Ask("KnownDirectoryPath", "4BD8D571-6D19-48D3-BE97-422220080E43"), "/music");
    EXPECT_EQ(Ask("KnownDirectoryPath", "{18989B1D-99B5-455B-841C-AB7C74E4DDFC}"), home + "/Videos");
    ::unsetenv("XDG_CONFIG_HOME");
}

TEST_F(Filesystem, ShowsDialogs)
{
    FString selected = "old";
    TArray<FString> all;
    std::int32_t filterIndex = 0;
    const TArray<FKelvorFilesystemFilter> filters = {{"All", "*.*"}, {"Meshes", "*.obj"}};
    const auto flags = CallFunction<std::int32_t>(service, "MakeFileDialogFlags", true, false, false, false,
                                                  false, false, false, false, false, false, false, false);
    EXPECT_EQ(flags, 0x200);
    EXPECT_EQ(CallFunction<std::int32_t>(service, "MakeFileDialogFlags", true, true, true, true, true, true,
                                         true, true, true, true, true, true),
              0x521163C4);
    EXPECT_EQ(Call("ShowFileOpenDialog", selected, all, "Open", "/start", filters, flags),
              EKelvorResult::failed);
    EXPECT_EQ(Text(selected), "");
    EXPECT_EQ(project.TakeMessages(), "") << "to cancel is no error";

    std::string shown;
    const auto silent = std::exchange(kelvor::showFileDialog,
                                      [&](const kelvor::FileDialog& dialog)
                                      {
                                          shown = Text(dialog.title + dialog.path + dialog.name) +
                                                  std::to_string(dialog.filters.size());
                                          return kelvor::FileDialogAnswer{{"/a", "/b"}, 1};
                                      });
    EXPECT_EQ(Call("ShowFileOpenDialog", selected, all, "Open", "/start", filters, flags),
              EKelvorResult::then);
    EXPECT_EQ(Text(selected) + shown, "/aOpen/start2");
    EXPECT_THAT(all, ElementsAre("/a", "/b"));
    EXPECT_EQ(Call("ShowFileSaveDialog", selected, filterIndex, "Save", "/start", "/name", filters, 0),
              EKelvorResult::then);
    EXPECT_EQ(shown + std::to_string(filterIndex), "Save/start/name21");
    EXPECT_EQ(Call("ShowFolderOpenDialog", selected, all, "Choose", "/start", 0), EKelvorResult::then);
    EXPECT_EQ(shown, "Choose/start0");
    kelvor::showFileDialog = silent;
}

/// A script that watches a folder.
class FolderWatching : public Filesystem
{
protected:
    FolderWatching()
    {
        const UClass& type =
            FScriptClass("/Game/FolderListener.FolderListener_C", UObject::StaticClass())
                .Function("Note",
                          [this](UObject&, const TArray<FString>& modified, const TArray<FString>& added,
                                 const TArray<FString>& removed, const TArray<FString>& changed)
                          {
                              for (const auto* const files : {&modified, &added, &removed, &changed})
                              {
                                  for (const FString& file : *files)
                                      told += fs::path(Text(file)).filename().string() + ' ';
                                  told += "| ";
                              }
                              if (onChange)
                                  onChange();
                          })
                .Make();
        listener = NewObject(type);
        listener->AddToRoot();
    }

    ~FolderWatching() override { listener->RemoveFromRoot(); }

    UKelvorFilesystemWatcher* Watch(UObject* outer = nullptr)
    {
        auto* const watcher =
            CallFunction<UKelvorFilesystemWatcher*>(service, "Watch", At("watched"), true, true, outer);
        GetProperty<FKelvorFilesystemChangedDelegate>(*watcher, "OnChanged").Add(listener, "Note");
        return watcher;
    }

    std::string RunFrame()
    {
        told.clear();
        ::RunFrame(0.01);
        return told;
    }

    const fs::path watched = (fs::create_directory(project.folder / "watched"), project.folder / "watched");
    UObject* listener;
    std::string told;
    std::function<void()> onChange;
};

TEST_F(FolderWatching, TellsScripts)
{
    project.folder.Write("watched/old", "1");
    UKelvorFilesystemWatcher* const watcher = Watch();
    EXPECT_EQ(watcher->GetOuter(), service);
    EXPECT_THAT(project.folder.Read("log.txt"),
                HasSubstr("Filesystem Watcher created (Path=" + watched.string() +
                          ", Directories=true, Subtree=true)."));
    EXPECT_EQ(RunFrame(), "");
    fs::create_directory(watched / "made");
    project.folder.Write("watched/made/new", "1");
    project.folder.Write("watched/old", "2");
    EXPECT_EQ(RunFrame(), "old | made new | | | ");

    // An outer doesn't keep what is in it alive.
    watcher->AddToRoot();
    UKelvorFilesystemWatcher* const other = Watch(listener);
    EXPECT_EQ(other->GetOuter(), listener);
    CollectGarbage();
    project.folder.Write("watched/made/new", "2");
    EXPECT_EQ(RunFrame(), "new | | | | ");
    CallFunction(watcher, "Release");
    project.folder.Write("watched/made/new", "3");
    EXPECT_EQ(RunFrame(), "");
    watcher->RemoveFromRoot();
}

TEST_F(FolderWatching, EndsFromInsideAHandler)
{
    Watch();
    Watch();
    project.folder.Write("watched/file", "1");
    onChange = [&] { throw 1; };
    EXPECT_EQ(RunFrame(), "| file | | | | file | | | ") << "one after the other";
    EXPECT_THAT(project.lastContext, HasSubstr("FolderListener"));

    onChange = [&] { CallFunction(service, "Release"); };
    project.folder.Write("watched/file", "2");
    EXPECT_EQ(RunFrame(), "file | | | | ");
    EXPECT_EQ(RunFrame(), "");

    EXPECT_EQ(Call("Setup", project.tarsk.Get()), EKelvorResult::then) << "again";
    Watch();
    onChange = [&] { CallFunction(project.tarsk.Get(), "Release"); };
    project.folder.Write("watched/file", "3");
    EXPECT_EQ(RunFrame(), "file | | | | ");
    project.folder.Write("watched/file", "4");
    EXPECT_EQ(RunFrame(), "");
}

TEST_F(FolderWatching, EndsWithTheFramework)
{
    UKelvorFilesystemWatcher* const watcher = Watch();
    CallFunction(project.tarsk.Get(), "Release");
    project.folder.Write("watched/file", "1");
    EXPECT_EQ(RunFrame(), "");
    EXPECT_FALSE(CallFunction<bool>(watcher, "IsValid") || CallFunction<bool>(service, "IsValid"));
    EXPECT_EQ(CallFunction<UKelvorTarsk*>(watcher, "GetTarsk"), nullptr);

    EXPECT_EQ(Call("Write", At("file"), Bytes("1"), false), EKelvorResult::failed);
    EXPECT_FALSE(fs::exists(project.folder / "file"));
    EXPECT_TRUE(CallFunction<bool>(service, "Exists", At("watched"))) << "which needs no framework";
}

TEST_F(FolderWatching, GoesWithEverythingInOneCollection)
{
    for (int count = 0; count < 10; ++count)
        Watch();
    project.tarsk->RemoveFromRoot();
    service->RemoveFromRoot();
    project.folder.Write("watched/file", "1");
    CollectGarbage();
    EXPECT_EQ(observedService.GetEvenIfDying(), nullptr);
    EXPECT_EQ(RunFrame(), "");
}

} // namespace

} // namespace orvan
