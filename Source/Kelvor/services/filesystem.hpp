/*
 * Declares what scripts use for files and paths, plus the replaceable function through which
 * native dialogs are shown. The static functions work from their arguments alone, while the others
 * are called on a service object. The service shares ownership of the directory watcher, and a
 * script's watcher object refers to it weakly, so the service's lifetime bounds the notifications.
 * A dialog is described by a `FileDialog`, handed to `showFileDialog`, and comes back as a
 * `FileDialogAnswer`.
 */
#pragma once

#include "Source/Kelvor/system/tarsk.hpp"
#include "engine/core/date_time.hpp"
#include "engine/core/delegate.hpp"
#include "engine/world/frame.hpp"

// Incomplete types are enough here, since both are only used through smart pointers and
// references.
class FDirectoryWatcher;
struct FFileChange;

/// A type of files that a dialog offers.
struct FKelvorFilesystemFilter
{
    static const UScriptStruct& StaticStruct();

    FString Name;
    FString Pattern;
};

/// The files that were modified, added and removed, and those where something else has changed.
using FKelvorFilesystemChangedDelegate =
    TMulticastScriptDelegate<const TArray<FString>&, const TArray<FString>&, const TArray<FString>&,
                             const TArray<FString>&>;

/// Tells scripts what happens in one folder, until it is released or its service is.
class UKelvorFilesystemWatcher : public UKelvorTarskBase
{
public:
    static const UClass& StaticClass();

    void Release() override;

    FKelvorFilesystemChangedDelegate OnChanged;

    // For the service.

    void Start(UKelvorTarsk& tarsk, const std::shared_ptr<FDirectoryWatcher>& directoryWatcher,
               const FString& path, bool directories, bool subtree);

private:
    void BroadcastChanges(const TArray<FFileChange>& changes) const;

    // Weak, so that a watcher a script still holds doesn't keep the service's directory watcher
    // alive. Lock it before each use; when that fails, there is nothing left to unregister from.
    std::weak_ptr<FDirectoryWatcher> directoryWatcher_;
    // Identifies the callback at `directoryWatcher_` and means nothing without it.
    FDelegateHandle registration_;
};

/// Files, folders and paths for scripts.
///
/// Paths are taken as they are: only `Expand` replaces %VARIABLE% references. Pure functions work without a
/// framework object, too.
class UKelvorFilesystemService : public UKelvorTarskBase
{
public:
    static const UClass& StaticClass();

    FString Absolute(const FString& path, FString base) const;
    static FString Append(const FString& parent, const FString& child);
    FString Canonical(const FString& path, FString base) const;
    static FString Compose(const TArray<FString>& parts);
    // Here and below, a function with a `result` reports its outcome through that reference, so
    // look at it before using the other outputs.
    void Copy(EKelvorResult& result, const FString& from, const FString& to) const;
    void CreateDirectories(EKelvorResult& result, const FString& path) const;
    FString CurrentPath() const;
    bool Equivalent(const FString& first, const FString& second) const;
    bool Exists(const FString& path) const;
    FString Expand(const FString& path) const;
    static FString Extension(const FString& path);
    static FString Filename(const FString& path);
    // The signed 32-bit return type can express sizes up to 2,147,483,647 bytes.
    std::int32_t FileSize(const FString& path) const;
    void Hash(EKelvorResult& result, TArray<std::uint8_t>& digest, const FString& path,
              EKelvorHashFunction hashFunction, bool attributes) const;
    static bool IsAbsolute(const FString& path);
    bool IsDirectory(const FString& path) const;
    bool IsEmpty(const FString& path) const;
    bool IsRegularFile(const FString& path) const;
    FString KnownDirectoryPath(FString folderId) const;
    FDateTime LastWriteTime(const FString& path) const;
    void List(EKelvorResult& result, TArray<FString>& directories, TArray<FString>& files,
              TArray<FString>& others, FString path) const;
    // Packs twelve switches into the one number that the dialog functions take as `flags`. They
    // are all bools, so the compiler can't notice two that are swapped: keep the order here and at
    // the callers the same.
    static std::int32_t MakeFileDialogFlags(bool allowMultiselect, bool strictFileTypes, bool forceFilesystem,
                                            bool allNonstorageItems, bool noValidate, bool createPrompt,
                                            bool shareAware, bool noTestFileCreate, bool noDereferenceLinks,
                                            bool dontAddToRecent, bool forceShowHidden,
                                            bool forcePreviewPane);
    static FString MakePreferred(const FString& path);
    static FString ParentPath(const FString& path);
    static FString PreferredSeparator();
    FString ProjectDirectoryPath() const;
    void Read(EKelvorResult& result, TArray<std::uint8_t>& target, const FString& path) const;
    FString Relative(const FString& path, const FString& base) const;
    static FString RelativePath(const FString& path);
    std::int32_t RemoveAll(const FString& path) const;
    bool Rename(const FString& from, const FString& to) const;
    static FString ReplaceExtension(const FString& path, FString extension);
    static FString RootDirectory(const FString& path);
    static FString RootName(const FString& path);
    static FString RootPath(const FString& path);
    FString SavedDirectoryPath() const;
    void Setup(EKelvorResult& result, UKelvorTarsk* tarsk);
    void ShowFileOpenDialog(EKelvorResult& result, FString& selected, TArray<FString>& multiSelected,
                            FString title, FString path, const TArray<FKelvorFilesystemFilter>& filters,
                            std::int32_t flags) const;
    // `selected` and `filterIndex` are both outputs. There is no list of several files as in the
    // open dialogs, because saving has a single target.
    void ShowFileSaveDialog(EKelvorResult& result, FString& selected, std::int32_t& filterIndex,
                            FString title, FString path, FString name,
                            const TArray<FKelvorFilesystemFilter>& filters, std::int32_t flags) const;
    void ShowFolderOpenDialog(EKelvorResult& result, FString& selected, TArray<FString>& multiSelected,
                              FString title, FString path, std::int32_t flags) const;
    static void Split(const FString& path, TArray<FString>& parts);
    static FString Stem(const FString& path);
    FString TempDirectoryPath() const;
    FString UniquePath(FString model) const;
    UKelvorFilesystemWatcher* Watch(const FString& path, bool directories, bool subtree,
                                    UObject* outer) const;
    FString WeaklyCanonical(const FString& path) const;
    void Write(EKelvorResult& result, const FString& path, const TArray<std::uint8_t>& source,
               bool append) const;

    void Release() override;

private:
    // The strong reference that the weak ones in `UKelvorFilesystemWatcher` depend on. Once the
    // last strong one is reset, their locks fail.
    std::shared_ptr<FDirectoryWatcher> directoryWatcher_;
    // Needed to take the callback off the engine's ticker again, which has to happen before this
    // object goes away.
    FTSTicker::FDelegateHandle ticker_;
};

namespace orvan::kelvor
{

/// What a native file dialog shows at first.
struct FileDialog
{
    // Decides how an answer is read: the two open kinds can yield several paths, the save kind
    // yields one.
    enum class Kind
    {
        OpenFile,
        SaveFile,
        OpenFolder,
    };

    // Neither this nor `flags` has a default value, so a `FileDialog` should be initialised as a
    // whole, with its members in the order of declaration.
    Kind kind;
    FString title;
    /// The folder.
    FString path;
    /// Of the file that is proposed.
    FString name;
    // The order matters, because `FileDialogAnswer::filterIndex` is a place in this array.
    TArray<FKelvorFilesystemFilter> filters;
    /// As UKelvorFilesystemService::MakeFileDialogFlags makes them.
    std::int32_t flags;
};

// A default-constructed answer stands for a cancelled dialog. Check `paths` first: the index 0
// alone could also mean that the first filter was chosen.
struct FileDialogAnswer
{
    /// None when the dialog was cancelled.
    TArray<FString> paths;
    /// The place of the chosen type among the filters.
    std::int32_t filterIndex = 0;
};

/// Shows native dialogs. Without a desktop nobody does, and every dialog is cancelled.
inline std::function<FileDialogAnswer(const FileDialog&)> showFileDialog = [](const FileDialog&)
{ return FileDialogAnswer(); };

} // namespace orvan::kelvor
