#include "runtime/bits/storage/filesystem/folder_events.hpp"

#include "runtime/bits/error/error.hpp"

#include <cerrno>
#include <cstring>
#include <optional>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace orvan::rt::bits::fs
{

namespace
{

using Kind = FolderEvent::Kind;

/// Nothing for what the system says besides.
std::optional<Kind> KindOf(const inotify_event& event)
{
    constexpr struct
    {
        std::uint32_t mask;
        Kind kind;
    } kKinds[] = {
        {IN_Q_OVERFLOW, Kind::Lost},
        {IN_DELETE_SELF | IN_MOVE_SELF | IN_UNMOUNT, Kind::Gone},
        {IN_CREATE, Kind::Added},
        {IN_MOVED_TO, Kind::MovedIn},
        {IN_DELETE | IN_MOVED_FROM, Kind::Removed},
    };

    for (const auto& [mask, kind] : kKinds)
    {
        if (event.mask & mask)
            return kind;
    }
    // Without a name it is about the folder itself, whose parent tells the same.
    if ((event.mask & (IN_MODIFY | IN_ATTRIB)) && event.len > 0)
        return Kind::Modified;
    return std::nullopt;
}

} // namespace

FolderEvents::FolderEvents() : file_(::inotify_init1(IN_NONBLOCK | IN_CLOEXEC))
{
    if (!file_)
        ORVAN_RAISE(diag::OsError, "folder watching failed", diag::MakeErrorCodeInfo(errno));
}

int FolderEvents::Add(const boost::filesystem::path& folder, boost::system::error_code& error)
{
    const int number = ::inotify_add_watch(file_.Get(), folder.c_str(),
                                           IN_ONLYDIR | IN_CREATE | IN_DELETE | IN_MOVE | IN_MODIFY |
                                               IN_ATTRIB | IN_DELETE_SELF | IN_MOVE_SELF);
    error.assign(number < 0 ? errno : 0, boost::system::system_category());
    if (!error)
        ++uses_[number];
    return number;
}

void FolderEvents::Remove(int folder)
{
    const auto uses = uses_.find(folder);
    if (uses == uses_.end() || --uses->second > 0)
        return;
    uses_.erase(uses);
    ::inotify_rm_watch(file_.Get(), folder); // which fails for a deleted one
}

std::vector<FolderEvent> FolderEvents::Read()
{
    // No more than is there now: others may go on for ever.
    int size = 0;
    if (::ioctl(file_.Get(), FIONREAD, &size) != 0 || size == 0)
        return {};
    std::vector<char> bytes(size);
    const ssize_t count = ::read(file_.Get(), bytes.data(), bytes.size());

    std::vector<FolderEvent> events;
    for (ssize_t position = 0; position < count;)
    {
        inotify_event event;
        std::memcpy(&event, &bytes[position], sizeof event);
        position += sizeof event;
        // The name is filled up with NULs.
        if (const std::optional<Kind> kind = KindOf(event))
            events.push_back(
                {*kind, event.wd, event.len > 0 ? &bytes[position] : "", (event.mask & IN_ISDIR) != 0});
        position += event.len;
    }
    return events;
}

} // namespace orvan::rt::bits::fs
