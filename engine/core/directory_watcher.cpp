/*
 * Turns the system's folder events into lists of file changes, one list for each watched folder. A
 * tick reads the events once and passes them to each watch, which compares them with the entries
 * it knows and gathers changes; handlers are called only afterwards, in a second pass. The watches
 * share one source of events, where a number stands for a folder, and a watch has to give back the
 * numbers it holds.
 */
#include "engine/core/directory_watcher.hpp"

#include "runtime/bits/storage/filesystem/error.hpp"
#include "runtime/bits/storage/filesystem/folder_events.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"

#include <boost/filesystem/directory.hpp>

#include <map>
#include <unordered_map>

using boost::system::error_code;
using orvan::rt::bits::fs::FolderEvent;
using orvan::rt::bits::fs::FolderEvents;
namespace errc = boost::system::errc;
namespace fs = boost::filesystem;

/// One folder that somebody watches.
///
/// It knows all entries. So it can tell a new file from a replaced one, and notices what happened in a new
/// folder before the system watched that, or while events were lost.
class FDirectoryWatcher::FWatch
{
public:
    FWatch(std::shared_ptr<FolderEvents> events, std::string directory, bool includeDirectories,
           bool includeSubtree, FHandler handler)
        : events_(std::move(events)),
          directory_(std::move(directory)),
          includeDirectories_(includeDirectories),
          includeSubtree_(includeSubtree),
          handler_(std::move(handler))
    {
    }

    FWatch(const FWatch&) = delete;

    // Runs also when Start raises, and so gives back the folders that were watched before the
    // failure.
    ~FWatch() { StopWatching(folders_); }

    void Start()
    {
        if (const error_code error = Explore(directory_))
            ORVAN_RAISE(orvan::rt::diag::IoError, "directory watching failed",
                        orvan::rt::bits::fs::PathInfo(directory_), orvan::rt::diag::ErrorCodeInfo(error));
    }

    void Handle(const FolderEvent& event)
    {
        if (event.kind == FolderEvent::Kind::Lost)
        {
            ExploreAnew();
            return;
        }
        // Each watch is given all events, so a number not found here belongs to another watch or
        // to a folder already given up.
        const auto folder = folders_.find(event.folder);
        if (folder == folders_.end())
            return;
        const std::string path = (fs::path(folder->second) / event.name).string();
        const auto entry = entries_.find(path);
        switch (event.kind)
        {
        case FolderEvent::Kind::Added:
            if (entry == entries_.end()) // else it was there when the folder was explored
                Add(path, event.isFolder);
            break;
        // A file moved onto a known one replaces it: when a.tmp is renamed to a known a.txt, that
        // counts as modified.
        case FolderEvent::Kind::MovedIn:
            if (entry != entries_.end() && !event.isFolder)
                Modify(*entry);
            else
            {
                Remove(path);
                Add(path, event.isFolder);
            }
            break;
        case FolderEvent::Kind::Modified:
            if (entry != entries_.end())
                Modify(*entry);
            break;
        case FolderEvent::Kind::Removed:
            Remove(path);
            break;
        default: // of other folders their parents tell it
            if (folder->second == directory_)
                Remove(directory_);
        }
    }

    /// Passes on what has been handled.
    void Report()
    {
        if (folders_.empty())
        {
            // It has gone, and may be back.
            Explore(directory_);
            // If exploring has failed, there is no entry to tell of, and the next tick tries
            // again.
            ReportAdded(directory_);
        }
        ++batch_;
        if (!changes_.empty())
            handler_(std::exchange(changes_, {}));
    }

private:
    struct FEntry
    {
        bool isFolder;
        int folder = -1; // its number while it is watched
        int batch = 0;   // in which it was last reported
    };

    using FEntries = std::map<std::string, FEntry>; // by path
    using FFolders = std::unordered_map<int, std::string>;

    void StopWatching(const FFolders& folders)
    {
        for (const auto& [number, path] : folders)
            events_->Remove(number);
    }

    void Change(const std::string& path, bool isFolder, EFileChange change)
    {
        if (!isFolder || includeDirectories_ || path == directory_)
            changes_.push_back({ToFString(path), change});
    }

    // Tells of the first modification in a batch only. With batch_ at 3, an entry last reported in
    // batch 1 is told and set to 3; a second write before the next report finds 3 and is silent.
    void Modify(FEntries::value_type& entry)
    {
        if (std::exchange(entry.second.batch, batch_) != batch_)
            Change(entry.first, entry.second.isFolder, EFileChange::Modified);
    }

    // Files may be made in a new folder before the system watches it. Exploring finds them, and
    // ReportAdded tells of them along with the folder; later events that they were added are then
    // ignored.
    void Add(const std::string& path, bool isFolder)
    {
        entries_.insert_or_assign(path, FEntry{isFolder});
        if (isFolder && includeSubtree_ && Explore(path) == errc::no_space_on_device)
            Change(path, true, EFileChange::Other);
        ReportAdded(path);
    }

    /// Tells of an entry and all below it.
    void ReportAdded(const std::string& path)
    {
        VisitTree(path,
                  [this](FEntries::iterator entry)
                  {
                      entry->second.batch = batch_;
                      Change(entry->first, entry->second.isFolder, EFileChange::Added);
                  });
    }

    void Remove(const std::string& path)
    {
        VisitTree(path,
                  [this](FEntries::iterator entry)
                  {
                      const auto folder = folders_.find(entry->second.folder);
                      // When a is moved to b and b is handled first, Explore has put b under the
                      // same number. The entry a still holds that number, and giving it up would
                      // end the watching of b.
                      if (folder != folders_.end() && folder->second == entry->first) // it may have moved
                      {
                          events_->Remove(folder->first);
                          folders_.erase(folder);
                      }
                      Change(entry->first, entry->second.isFolder, EFileChange::Removed);
                      entries_.erase(entry);
                  });
    }

    /// Calls a function with an entry and all below it. It may erase what it is given.
    template <typename Visitor>
    void VisitTree(const std::string& path, Visitor visit)
    {
        const auto root = entries_.find(path);
        if (root != entries_.end())
            visit(root);
        // The slash keeps out neighbours such as ab and a.txt when a is visited. As a.txt sorts
        // between a and a/x, the entries below need a search of their own.
        const std::string prefix = path + '/';
        // The iterator moves on before the visit, so the visitor may erase the entry.
        for (auto entry = entries_.lower_bound(prefix);
             entry != entries_.end() && entry->first.starts_with(prefix);)
            visit(entry++);
    }

    /// Watches a folder, and all below it that is asked for, and notes what is there. Folders that can't be
    /// read are left out. Answers why this one isn't watched, or that there are too many.
    error_code Explore(const std::string& root)
    {
        std::vector<std::string> paths = {root};
        while (!paths.empty())
        {
            const std::string path = std::move(paths.back());
            paths.pop_back();
            error_code error;
            // Watching comes before listing: a file made in between is in the listing, in an
            // event, or in both, whereas the other order could miss it.
            const int number = events_->Add(path, error);
            if (error && (path == root || error == errc::no_space_on_device))
                return error;
            if (error)
                continue;
            // The number now leads to the new path, and the second Add of it is balanced at once.
            if (!folders_.insert_or_assign(number, path).second)
                events_->Remove(number); // one that has moved is already being watched
            entries_.insert_or_assign(path, FEntry{true, number});
            for (fs::directory_iterator entry(path, error), end; !error && entry != end;
                 entry.increment(error))
            {
                error_code isGone;
                // Asks for the type of the link itself, so a link to a folder counts as no folder
                // and can't lead in circles.
                const bool isFolder = entry->symlink_status(isGone).type() == fs::directory_file;
                entries_.insert_or_assign(entry->path().string(), FEntry{isFolder});
                if (isFolder && includeSubtree_)
                    paths.push_back(entry->path().string());
            }
        }
        return {};
    }

    /// Finds out what has changed while nobody told.
    void ExploreAnew()
    {
        const FEntries before = std::exchange(entries_, {});
        const FFolders folders = std::exchange(folders_, {});
        Explore(directory_);
        // Only now, so that folders still there don't go unwatched during the exploring.
        StopWatching(folders);
        // Used in both directions. With a and b before, and b and c now, a is removed and c is
        // added. A file that became a folder is told as both.
        const auto reportMissing = [this](const FEntries& entries, const FEntries& others, EFileChange change)
        {
            for (const auto& [path, entry] : entries)
            {
                const auto other = others.find(path);
                if (other == others.end() || other->second.isFolder != entry.isFolder)
                    Change(path, entry.isFolder, change);
            }
        };
        reportMissing(before, entries_, EFileChange::Removed);
        reportMissing(entries_, before, EFileChange::Added);
        Change(directory_, true, EFileChange::Other); // as any file may have been modified
    }

    // Shared, as a watch can outlive the watcher when a handler destroys that during a tick, and
    // still has folders to give back.
    const std::shared_ptr<FolderEvents> events_;
    const std::string directory_;
    const bool includeDirectories_;
    const bool includeSubtree_;
    const FHandler handler_;
    FEntries entries_;
    FFolders folders_;
    TArray<FFileChange> changes_;
    int batch_ = 1;
};

FDirectoryWatcher::FDirectoryWatcher() : events_(std::make_shared<FolderEvents>()) {}

FDirectoryWatcher::~FDirectoryWatcher() = default;

FDelegateHandle FDirectoryWatcher::Watch(const FString& directory, bool includeDirectories,
                                         bool includeSubtree, FHandler handler)
{
    std::string path = orvan::rt::bits::fs::FindPath(ToConstString(directory)).string();
    // Paths below are joined with one slash, so /data/ has to become /data for VisitTree to find
    // them by their prefix.
    while (path.size() > 1 && path.ends_with('/'))
        path.pop_back();
    const auto watch = std::make_shared<FWatch>(events_, std::move(path), includeDirectories, includeSubtree,
                                                std::move(handler));
    watch->Start();
    return watches_.Add(watch);
}

void FDirectoryWatcher::Stop(FDelegateHandle handle)
{
    watches_.Remove(handle);
}

void FDirectoryWatcher::Tick()
{
    const std::vector<FolderEvent> events = events_->Read();
    watches_.Visit(
        [&](const std::shared_ptr<FWatch>& watch)
        {
            for (const FolderEvent& event : events)
                watch->Handle(event);
            return true;
        });
    // A handler may destroy the watcher. The visit keeps the list and its watches alive until it
    // ends, but no member may be used after it.
    watches_.Visit(
        [](const std::shared_ptr<FWatch>& watch)
        {
            Guard("The handler of changed files", [&] { watch->Report(); });
            return true;
        });
}
