#pragma once

#include "engine/core/containers.hpp"
#include "engine/core/delegate.hpp"
#include "engine/core/text.hpp"

#include <functional>
#include <memory>

namespace orvan::rt::bits::fs
{

class FolderEvents;

} // namespace orvan::rt::bits::fs

enum class EFileChange
{
    Added,
    Modified,
    Removed,
    /// Something that can't be told: whoever needs to know has to look.
    Other,
};

struct FFileChange
{
    /// The path of the watched folder, as it was given, and the file's own below it.
    FString fileName;
    EFileChange change;
};

/// Tells what happens in folders.
class FDirectoryWatcher
{
    class FWatch;

public:
    /// Is given what has happened since the last tick, in order. What is added or modified isn't told again
    /// for further modifications. May do anything: watch, stop, and destroy the watcher.
    using FHandler = std::function<void(const TArray<FFileChange>&)>;

    /// Raises OsError when the system refuses.
    FDirectoryWatcher();
    FDirectoryWatcher(const FDirectoryWatcher&) = delete;
    ~FDirectoryWatcher();

    /// Watches the files of a folder: also its folders, if asked for, and also all below it, folders included
    /// that are made later. A file that moves counts as removed there and added here. Links are not followed
    /// but for the folder itself, which may be removed and made again. Raises IoError "directory watching
    /// failed".
    FDelegateHandle Watch(const FString& directory, bool includeDirectories, bool includeSubtree,
                          FHandler handler);

    /// Does nothing once it is stopped.
    void Stop(FDelegateHandle handle);

    /// Calls the handlers of those folders where something has happened.
    void Tick();

private:
    const std::shared_ptr<orvan::rt::bits::fs::FolderEvents> events_;
    TBindingList<std::shared_ptr<FWatch>> watches_;
};
