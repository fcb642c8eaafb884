#include "Source/Kelvor/services/filesystem.hpp"

#include "Source/Kelvor/services/known_folder.hpp"
#include "Source/Kelvor/system/digest.hpp"
#include "Source/Kelvor/system/encoding.hpp"
#include "engine/core/directory_watcher.hpp"
#include "engine/core/paths.hpp"
#include "engine/object/declare.hpp"
#include "runtime/bits/storage/filesystem/copy.hpp"
#include "runtime/bits/storage/filesystem/file_mapping.hpp"
#include "runtime/bits/storage/filesystem/file_writer.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"

#include <boost/filesystem/directory.hpp>
#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <filesystem>
#include <limits>

using orvan::kelvor::AsText;
using orvan::kelvor::Context;
using orvan::kelvor::FileDialog;
using orvan::kelvor::FileDialogAnswer;
using orvan::kelvor::Try;
using orvan::kelvor::TrySetup;
using orvan::rt::bits::str::CoerceFmt;
namespace bits = orvan::rt::bits;
namespace diag = orvan::rt::diag;
namespace fs = boost::filesystem;

namespace
{

const FHeader kHeader = {"/Script/Kelvor", "services/filesystem_010419"};

fs::path ToPath(const FString& text)
{
    return bits::fs::ToPath(ToConstString(text));
}

/// For what is on the disk, which is named as `List` does it.
fs::path FindPath(const FString& text)
{
    return bits::fs::FindPath(ToConstString(text));
}

FString ToText(const fs::path& path)
{
    return ToFString(path.string());
}

/// What a path is completed against.
fs::path ToBase(const FString& text)
{
    return text.IsEmpty() ? fs::current_path() : FindPath(text);
}

FDateTime GetLastWriteTime(const fs::path& path)
{
    // Boost knows the time in seconds only.
    const auto time = std::filesystem::last_write_time(path.native());
    return FDateTime(std::chrono::file_clock::to_sys(time));
}

/// Runs the body of a function that can fail, unless the service is released.
template <typename Body>
auto Run(EKelvorResult& result, const UKelvorTarskBase* service, Body body,
         const Context& context = std::source_location::current())
{
    return Try(
        result, service,
        [&]
        {
            service->GetTarsk();
            return body();
        },
        context);
}

/// Asks the user. A cancelled dialog is no error, but leaves a script's node by `failed` all the same.
FileDialogAnswer Show(EKelvorResult& result, const UKelvorTarskBase* service, const FileDialog& dialog,
                      const Context& context = std::source_location::current())
{
    FileDialogAnswer answer = Run(
        result, service, [&] { return orvan::kelvor::showFileDialog(dialog); }, context);
    if (answer.paths.empty())
        result = EKelvorResult::failed;
    return answer;
}

FString GetFirst(const TArray<FString>& paths)
{
    return paths.empty() ? FString() : paths.front();
}

} // namespace

const UScriptStruct& FKelvorFilesystemFilter::StaticStruct()
{
    using declare::Field;
    const FMetadata category = {{"Category", "Kelvor|Filesystem"}};
    static const UScriptStruct type(
        kHeader, "KelvorFilesystemFilter",
        {Field("Name", &FKelvorFilesystemFilter::Name, CPF_BlueprintVisible, category),
         Field("Pattern", &FKelvorFilesystemFilter::Pattern, CPF_BlueprintVisible, category)});
    return type;
}

const UClass& UKelvorFilesystemWatcher::StaticClass()
{
    static const UClass type =
        declare::Class<UKelvorFilesystemWatcher, UKelvorTarskBase>(kHeader, "KelvorFilesystemWatcher",
                                                                   "Kelvor|Filesystem")
            .Metadata({{"BlueprintType", "true"}})
            .Signature<FKelvorFilesystemChangedDelegate>("KelvorFilesystemChangedDelegate",
                                                         "modified, added, removed, changed")
            .Property("OnChanged", &UKelvorFilesystemWatcher::OnChanged, CPF_BlueprintAssignable);
    return type;
}

void UKelvorFilesystemWatcher::Start(UKelvorTarsk& tarsk,
                                     const std::shared_ptr<FDirectoryWatcher>& directoryWatcher,
                                     const FString& path, bool directories, bool subtree)
{
    Setup(&tarsk);
    registration_ = directoryWatcher->Watch(
        path, directories, subtree,
        [watcher = TWeakObjectPtr<UKelvorFilesystemWatcher>(this)](const TArray<FFileChange>& changes)
        {
            if (watcher)
                watcher->BroadcastChanges(changes);
        });
    directoryWatcher_ = directoryWatcher;
}

void UKelvorFilesystemWatcher::BroadcastChanges(const TArray<FFileChange>& changes) const
{
    Try(
        this,
        [&]
        {
            TArray<FString> files[4];
            for (const FFileChange& change : changes)
                files[static_cast<int>(change.change)].push_back(change.fileName);
            const auto& [added, modified, removed, changed] = files;
            OnChanged.Broadcast(modified, added, removed, changed);
            return true;
        },
        false);
}

void UKelvorFilesystemWatcher::Release()
{
    if (const std::shared_ptr<FDirectoryWatcher> directoryWatcher = directoryWatcher_.lock())
        directoryWatcher->Stop(registration_);
    directoryWatcher_.reset();
    UKelvorTarskBase::Release();
}

const UClass& UKelvorFilesystemService::StaticClass()
{
    using namespace declare;
    using Self = UKelvorFilesystemService;
    const auto titled = [](const char* title) { return Pure + Meta("CompactNodeTitle", title); };
    static const UClass type =
        Class<Self, UKelvorTarskBase>(kHeader, "KelvorFilesystemService", "Kelvor|Filesystem")
            .Metadata({{"BlueprintType", "true"}, {"IsBlueprintBase", "true"}})
            .Function("Absolute", &Self::Absolute, "path, base", Pure)
            .Function("Append", &Self::Append, "parent, child",
                      titled("\\") + Meta("Keywords", "Combine Add"))
            .Function("Canonical", &Self::Canonical, "path, base", Pure)
            .Function("Compose", &Self::Compose, "parts", titled("+") + Meta("Keywords", "Combine Join"))
            .Function("Copy", &Self::Copy, "result, from, to")
            .Function("CreateDirectories", &Self::CreateDirectories, "result, path")
            .Function("CurrentPath", &Self::CurrentPath, "", titled("CWD"))
            .Function("Equivalent", &Self::Equivalent, "first, second", titled("=="))
            .Function("Exists", &Self::Exists, "path", titled("EXISTS"))
            .Function("Expand", &Self::Expand, "path", Pure)
            .Function("Extension", &Self::Extension, "path", titled("EXTENSION"))
            .Function("Filename", &Self::Filename, "path", titled("FILENAME"))
            .Function("FileSize", &Self::FileSize, "path", titled("SIZE"))
            .Function("Hash", &Self::Hash, "result, digest, path, hashFunction=sha1, attributes=false")
            .Function("IsAbsolute", &Self::IsAbsolute, "path", Pure)
            .Function("IsDirectory", &Self::IsDirectory, "path", Pure)
            .Function("IsEmpty", &Self::IsEmpty, "path", Pure)
            .Function("IsRegularFile", &Self::IsRegularFile, "path", Pure)
            .Function("KnownDirectoryPath", &Self::KnownDirectoryPath, "folderId", Pure)
            .Function("LastWriteTime", &Self::LastWriteTime, "path", Pure)
            .Function("List", &Self::List, "result, directories, files, others, path", Advanced("others"))
            .Function("MakeFileDialogFlags", &Self::MakeFileDialogFlags,
                      "allowMultiselect, strictFileTypes, forceFilesystem, allNonstorageItems, noValidate, "
                      "createPrompt, shareAware, noTestFileCreate, noDereferenceLinks, dontAddToRecent, "
                      "forceShowHidden, forcePreviewPane",
                      Pure + Advanced("1"))
            .Function("MakePreferred", &Self::MakePreferred, "path", titled("PREFERRED"))
            .Function("ParentPath", &Self::ParentPath, "path", titled("PARENT"))
            .Function("PreferredSeparator", &Self::PreferredSeparator, "", titled("SEPARATOR"))
            .Function("ProjectDirectoryPath", &Self::ProjectDirectoryPath, "", Pure)
            .Function("Read", &Self::Read, "result, target, path")
            .Function("Relative", &Self::Relative, "path, base", Pure)
            .Function("RelativePath", &Self::RelativePath, "path", Pure)
            .Function("RemoveAll", &Self::RemoveAll, "path")
            .Function("Rename", &Self::Rename, "from, to")
            .Function("ReplaceExtension", &Self::ReplaceExtension, "path, extension", Pure)
            .Function("RootDirectory", &Self::RootDirectory, "path", Pure)
            .Function("RootName", &Self::RootName, "path", titled("ROOT"))
            .Function("RootPath", &Self::RootPath, "path", Pure)
            .Function("SavedDirectoryPath", &Self::SavedDirectoryPath, "", Pure)
            .Function("Setup", &Self::Setup, "result, tarsk")
            .Function("ShowFileOpenDialog", &Self::ShowFileOpenDialog,
                      "result, selected, multiSelected, title, path, filters, flags",
                      Advanced("path, flags, multiSelected"))
            .Function("ShowFileSaveDialog", &Self::ShowFileSaveDialog,
                      "result, selected, filterIndex, title, path, name, filters, flags",
                      Advanced("filterIndex, path, flags"))
            .Function("ShowFolderOpenDialog", &Self::ShowFolderOpenDialog,
                      "result, selected, multiSelected, title, path, flags",
                      Advanced("path, flags, multiSelected"))
            .Function("Split", &Self::Split, "path, parts", titled("/"))
            .Function("Stem", &Self::Stem, "path", titled("STEM"))
            .Function("TempDirectoryPath", &Self::TempDirectoryPath, "", Pure)
            .Function("UniquePath", &Self::UniquePath, "model", Pure)
            .Function("Watch", &Self::Watch, "path, directories, subtree, outer=None", Advanced("outer"))
            .Function("WeaklyCanonical", &Self::WeaklyCanonical, "path", Pure)
            .Function("Write", &Self::Write, "result, path, source, append", Advanced("append"));
    return type;
}

FString UKelvorFilesystemService::Absolute(const FString& path, FString base) const
{
    return Try(this, [&] { return ToText(fs::absolute(FindPath(path), ToBase(base))); }, {});
}

FString UKelvorFilesystemService::Append(const FString& parent, const FString& child)
{
    return Try([&] { return ToText(ToPath(parent) / ToPath(child)); });
}

FString UKelvorFilesystemService::Canonical(const FString& path, FString base) const
{
    return Try(this, [&] { return ToText(fs::canonical(FindPath(path), ToBase(base))); }, {});
}

FString UKelvorFilesystemService::Compose(const TArray<FString>& parts)
{
    return Try(
        [&]
        {
            fs::path path;
            for (const FString& part : parts)
                path /= ToPath(part);
            return ToText(path);
        });
}

void UKelvorFilesystemService::Copy(EKelvorResult& result, const FString& from, const FString& to) const
{
    Run(result, this, [&] { bits::fs::Copy(FindPath(from), FindPath(to)); });
}

void UKelvorFilesystemService::CreateDirectories(EKelvorResult& result, const FString& path) const
{
    Run(result, this, [&] { fs::create_directories(FindPath(path)); });
}

FString UKelvorFilesystemService::CurrentPath() const
{
    return Try(this, [] { return ToText(fs::current_path()); }, {});
}

bool UKelvorFilesystemService::Equivalent(const FString& first, const FString& second) const
{
    return Try(
        this, [&] { return fs::equivalent(FindPath(first), FindPath(second)); }, false);
}

bool UKelvorFilesystemService::Exists(const FString& path) const
{
    return Try(
        this, [&] { return fs::exists(FindPath(path)); }, false);
}

FString UKelvorFilesystemService::Expand(const FString& path) const
{
    return Try(this, [&] { return ToFString(bits::fs::ExpandEnvironment(ToConstString(path))); }, {});
}

FString UKelvorFilesystemService::Extension(const FString& path)
{
    return Try([&] { return ToText(ToPath(path).extension()); });
}

FString UKelvorFilesystemService::Filename(const FString& path)
{
    return Try([&] { return ToText(ToPath(path).filename()); });
}

std::int32_t UKelvorFilesystemService::FileSize(const FString& path) const
{
    return Try(
        this,
        [&]
        {
            const std::uint64_t size = fs::file_size(FindPath(path));
            if (size > std::numeric_limits<std::int32_t>::max())
                ORVAN_RAISE(diag::DomainError, "file size is not representable",
                            diag::ValueInfo<std::uint64_t>(size));
            return static_cast<std::int32_t>(size);
        },
        0);
}

void UKelvorFilesystemService::Hash(EKelvorResult& result, TArray<std::uint8_t>& digest, const FString& path,
                                    EKelvorHashFunction hashFunction, bool attributes) const
{
    digest =
        Run(result, this,
            [&]
            {
                const fs::path file = FindPath(path);
                return orvan::kelvor::MakeDigest(hashFunction,
                                                 [&](const auto& take)
                                                 {
                                                     if (attributes)
                                                         take(CoerceFmt("{}|{}", fs::canonical(file).string(),
                                                                        GetLastWriteTime(file).GetTicks()));
                                                     else
                                                         bits::fs::ReadBlocks(file, take);
                                                 });
            });
}

bool UKelvorFilesystemService::IsAbsolute(const FString& path)
{
    return Try([&] { return ToPath(path).is_absolute(); });
}

bool UKelvorFilesystemService::IsDirectory(const FString& path) const
{
    return Try(
        this, [&] { return fs::is_directory(FindPath(path)); }, false);
}

bool UKelvorFilesystemService::IsEmpty(const FString& path) const
{
    return Try(
        this, [&] { return fs::is_empty(FindPath(path)); }, false);
}

bool UKelvorFilesystemService::IsRegularFile(const FString& path) const
{
    return Try(
        this, [&] { return fs::is_regular_file(FindPath(path)); }, false);
}

FString UKelvorFilesystemService::KnownDirectoryPath(FString folderId) const
{
    return Try(this,
               [&]
               {
                   const auto path = orvan::kelvor::FindKnownFolder(ToConstString(folderId));
                   if (!path)
                       ORVAN_RAISE(diag::OsError, "system call failed",
                                   diag::NameInfo(ToConstString(folderId)));
                   return ToText(*path);
               },
               {});
}

FDateTime UKelvorFilesystemService::LastWriteTime(const FString& path) const
{
    return Try(this, [&] { return GetLastWriteTime(FindPath(path)); }, {});
}

void UKelvorFilesystemService::List(EKelvorResult& result, TArray<FString>& directories,
                                    TArray<FString>& files, TArray<FString>& others, FString path) const
{
    for (TArray<FString>* const list : {&directories, &files, &others})
        list->clear();
    Run(result, this,
        [&]
        {
            if (path.IsEmpty())
            {
                directories = {"/"}; // the only drive
                return;
            }
            std::vector<fs::directory_entry> entries(fs::directory_iterator(FindPath(path)), {});
            std::ranges::sort(entries, {}, [](const auto& entry) { return entry.path().native(); });
            for (const fs::directory_entry& entry : entries)
            {
                boost::system::error_code isGone;
                const fs::file_type type = entry.status(isGone).type();
                TArray<FString>& list = type == fs::directory_file ? directories
                                        : type == fs::regular_file ? files
                                                                   : others;
                list.push_back(ToText(entry.path()));
            }
        });
}

std::int32_t UKelvorFilesystemService::MakeFileDialogFlags(bool allowMultiselect, bool strictFileTypes,
                                                           bool forceFilesystem, bool allNonstorageItems,
                                                           bool noValidate, bool createPrompt,
                                                           bool shareAware, bool noTestFileCreate,
                                                           bool noDereferenceLinks, bool dontAddToRecent,
                                                           bool forceShowHidden, bool forcePreviewPane)
{
    return allowMultiselect * 0x200 | strictFileTypes * 0x4 | forceFilesystem * 0x40 |
           allNonstorageItems * 0x80 | noValidate * 0x100 | createPrompt * 0x2000 | shareAware * 0x4000 |
           noTestFileCreate * 0x10000 | noDereferenceLinks * 0x100000 | dontAddToRecent * 0x2000000 |
           forceShowHidden * 0x10000000 | forcePreviewPane * 0x40000000;
}

FString UKelvorFilesystemService::MakePreferred(const FString& path)
{
    return Try([&] { return ToText(ToPath(path).make_preferred()); });
}

FString UKelvorFilesystemService::ParentPath(const FString& path)
{
    return Try([&] { return ToText(ToPath(path).parent_path()); });
}

FString UKelvorFilesystemService::PreferredSeparator()
{
    return FString(std::u16string(1, fs::path::preferred_separator));
}

FString UKelvorFilesystemService::ProjectDirectoryPath() const
{
    return Try(this, [] { return ToText(fs::canonical(FindPath(FPaths::projectDir))); }, {});
}

void UKelvorFilesystemService::Read(EKelvorResult& result, TArray<std::uint8_t>& target,
                                    const FString& path) const
{
    target = Run(result, this,
                 [&]
                 {
                     const auto file = bits::fs::CreateFileMapping(FindPath(path));
                     return orvan::kelvor::AsBytes(file->GetView());
                 });
}

FString UKelvorFilesystemService::Relative(const FString& path, const FString& base) const
{
    return Try(this, [&] { return ToText(fs::relative(FindPath(path), ToBase(base))); }, {});
}

FString UKelvorFilesystemService::RelativePath(const FString& path)
{
    return Try([&] { return ToText(ToPath(path).relative_path()); });
}

std::int32_t UKelvorFilesystemService::RemoveAll(const FString& path) const
{
    return Try(
        this,
        [&]
        {
            GetTarsk();
            return static_cast<std::int32_t>(bits::fs::RemoveAll(FindPath(path)));
        },
        0);
}

bool UKelvorFilesystemService::Rename(const FString& from, const FString& to) const
{
    return Try(
        this,
        [&]
        {
            GetTarsk();
            bits::fs::Move(FindPath(from), FindPath(to));
            return true;
        },
        false);
}

FString UKelvorFilesystemService::ReplaceExtension(const FString& path, FString extension)
{
    return Try([&] { return ToText(ToPath(path).replace_extension(ToPath(extension))); });
}

FString UKelvorFilesystemService::RootDirectory(const FString& path)
{
    return Try([&] { return ToText(ToPath(path).root_directory()); });
}

FString UKelvorFilesystemService::RootName(const FString& path)
{
    return Try([&] { return ToText(ToPath(path).root_name()); });
}

FString UKelvorFilesystemService::RootPath(const FString& path)
{
    return Try([&] { return ToText(ToPath(path).root_path()); });
}

FString UKelvorFilesystemService::SavedDirectoryPath() const
{
    return FPaths::projectSavedDir;
}

void UKelvorFilesystemService::Setup(EKelvorResult& result, UKelvorTarsk* tarsk)
{
    TrySetup(result, this, tarsk,
             [&]
             {
                 directoryWatcher_ = std::make_shared<FDirectoryWatcher>();
                 ticker_ =
                     FTSTicker::GetCoreTicker().AddTicker(TWeakObjectPtr<UKelvorFilesystemService>(this),
                                                          [this](float)
                                                          {
                                                              directoryWatcher_->Tick();
                                                              return true;
                                                          });
             });
}

void UKelvorFilesystemService::ShowFileOpenDialog(EKelvorResult& result, FString& selected,
                                                  TArray<FString>& multiSelected, FString title, FString path,
                                                  const TArray<FKelvorFilesystemFilter>& filters,
                                                  std::int32_t flags) const
{
    multiSelected = Show(result, this, {FileDialog::Kind::OpenFile, title, path, {}, filters, flags}).paths;
    selected = GetFirst(multiSelected);
}

void UKelvorFilesystemService::ShowFileSaveDialog(EKelvorResult& result, FString& selected,
                                                  std::int32_t& filterIndex, FString title, FString path,
                                                  FString name,
                                                  const TArray<FKelvorFilesystemFilter>& filters,
                                                  std::int32_t flags) const
{
    const FileDialogAnswer answer =
        Show(result, this, {FileDialog::Kind::SaveFile, title, path, name, filters, flags});
    selected = GetFirst(answer.paths);
    filterIndex = answer.filterIndex;
}

void UKelvorFilesystemService::ShowFolderOpenDialog(EKelvorResult& result, FString& selected,
                                                    TArray<FString>& multiSelected, FString title,
                                                    FString path, std::int32_t flags) const
{
    multiSelected = Show(result, this, {FileDialog::Kind::OpenFolder, title, path, {}, {}, flags}).paths;
    selected = GetFirst(multiSelected);
}

void UKelvorFilesystemService::Split(const FString& path, TArray<FString>& parts)
{
    parts = Try(
        [&]
        {
            TArray<FString> elements;
            for (const fs::path& element : ToPath(path))
                elements.push_back(ToText(element));
            return elements;
        });
}

FString UKelvorFilesystemService::Stem(const FString& path)
{
    return Try([&] { return ToText(ToPath(path).stem()); });
}

FString UKelvorFilesystemService::TempDirectoryPath() const
{
    return Try(this, [] { return ToFString(bits::fs::ExpandEnvironment("%TEMP%")); }, {});
}

FString UKelvorFilesystemService::UniquePath(FString model) const
{
    return Try(this, [&] { return ToText(fs::unique_path(ToPath(model))); }, {});
}

UKelvorFilesystemWatcher* UKelvorFilesystemService::Watch(const FString& path, bool directories, bool subtree,
                                                          UObject* outer) const
{
    return Try(
        this,
        [&]
        {
            UKelvorTarsk& tarsk = GetTarsk();
            UObject* const home = outer ? outer : const_cast<UKelvorFilesystemService*>(this);
            auto* const watcher = orvan::kelvor::MakeObject<UKelvorFilesystemWatcher>(home);
            watcher->Start(tarsk, directoryWatcher_, path, directories, subtree);
            Log("Filesystem Watcher created (Path={}, Directories={}, Subtree={}).", path, directories,
                subtree);
            return watcher;
        },
        nullptr);
}

FString UKelvorFilesystemService::WeaklyCanonical(const FString& path) const
{
    return Try(this, [&] { return ToText(fs::weakly_canonical(FindPath(path))); }, {});
}

void UKelvorFilesystemService::Write(EKelvorResult& result, const FString& path,
                                     const TArray<std::uint8_t>& source, bool append) const
{
    Run(result, this,
        [&]
        {
            const fs::path target = FindPath(path);
            if (append)
            {
                bits::fs::Append(target, AsText(source));
                return;
            }
            bits::fs::FileWriter writer(target);
            writer.Write(AsText(source));
            writer.Commit();
        });
}

void UKelvorFilesystemService::Release()
{
    FTSTicker::RemoveTicker(ticker_);
    directoryWatcher_ = nullptr;
    UKelvorTarskBase::Release();
}
