#pragma once

#include "runtime/bits/os/file_descriptor.hpp"

#include <boost/filesystem/path.hpp>
#include <boost/system/error_code.hpp>

#include <string>
#include <unordered_map>
#include <vector>

namespace orvan::rt::bits::fs
{

/// What has happened to an entry of a folder, or to the folder itself.
struct FolderEvent
{
    enum class Kind
    {
        Added,
        MovedIn, ///< which may have replaced another entry
        Modified,
        Removed, ///< or moved elsewhere
        Gone,    ///< the folder itself, without a name
        Lost,    ///< there were too many events; what happened is known to nobody
    };

    Kind kind;
    /// As FolderEvents::Add has numbered it.
    int folder;
    std::string name;
    /// Whether the entry is a folder.
    bool isFolder;
};

/// Collects what happens directly in folders, but not further below.
class FolderEvents
{
public:
    /// Raises diag::OsError "folder watching failed".
    FolderEvents();

    /// Watches a folder and returns its number, which is the same for the same folder, whatever its path. No
    /// other folder ever gets it. Fails with no_space_on_device when the system watches as many as it may.
    int Add(const boost::filesystem::path& folder, boost::system::error_code& error);

    /// Takes back one call of Add.
    void Remove(int folder);

    /// What has happened since the last call, in order. Never waits.
    std::vector<FolderEvent> Read();

private:
    os::FileDescriptor file_;
    std::unordered_map<int, int> uses_;
};

} // namespace orvan::rt::bits::fs
