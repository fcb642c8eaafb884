#include "runtime/bits/storage/filesystem/copy.hpp"

#include "runtime/bits/os/file_descriptor.hpp"
#include "runtime/bits/os/scoped_change.hpp"
#include "runtime/bits/storage/filesystem/error.hpp"
#include "runtime/bits/storage/filesystem/file_stream.hpp"
#include "runtime/bits/storage/filesystem/file_writer.hpp"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace orvan::rt::bits::fs
{

namespace
{

namespace bfs = boost::filesystem;

/// A pipe could be waited for without end.
void RequireRegularFile(const bfs::path& path)
{
    const bfs::file_type type = bfs::status(path).type();
    if (type != bfs::regular_file)
        ORVAN_RAISE(diag::IoError, "file opening failed", PathInfo(path),
                    diag::MakeErrorCodeInfo(type == bfs::file_not_found   ? ENOENT
                                            : type == bfs::directory_file ? EISDIR
                                                                          : EINVAL));
}

/// Shows the copy under its name once it is complete.
void CopyAtOnce(const bfs::path& from, const bfs::path& to, bfs::copy_options options)
{
    const bfs::path temporary = to.parent_path() / bfs::unique_path(".%%%%%%%%%%%%%%%%.tmp");
    const os::ScopedChange cleanup(
        [&]
        {
            boost::system::error_code ignored;
            bfs::remove(temporary, ignored);
        });
    bfs::copy_file(from, temporary, options);
    bfs::rename(temporary, to);
}

void CopyFile(const bfs::path& from, const bfs::path& to)
{
    RequireRegularFile(from);
    if (bfs::exists(to))
    {
        FileWriter writer(to);
        ReadBlocks(from, [&](std::string_view block) { writer.Write(block); });
        writer.Commit();
        return;
    }
    // Not by the writer: for the many new files of a folder it isn't worth waiting for the disk.
    CopyAtOnce(from, to, bfs::copy_options::none);
}

void CopyFolder(const bfs::path& from, const bfs::path& to)
{
    const bfs::path source = bfs::canonical(from);
    const bfs::path target = bfs::weakly_canonical(bfs::absolute(to));
    if (std::mismatch(source.begin(), source.end(), target.begin(), target.end()).first == source.end())
        ORVAN_RAISE(diag::ArgumentError, "folder would be copied into itself", PathInfo(to));

    std::vector<std::pair<bfs::path, bfs::perms>> newFolders;
    const auto makeFolder = [&](const bfs::path& original, const bfs::path& copy)
    {
        if (!bfs::create_directory(copy, original))
            return;
        newFolders.emplace_back(copy, bfs::status(copy).permissions());
        bfs::permissions(copy, bfs::add_perms | bfs::owner_all); // as it is yet to be filled
    };
    makeFolder(source, to);
    for (const bfs::directory_entry& entry : bfs::recursive_directory_iterator(source))
    {
        const bfs::path copy = to / entry.path().lexically_relative(source);
        const bfs::file_type type = entry.symlink_status().type();
        if (type == bfs::directory_file)
            makeFolder(entry.path(), copy);
        else if (type == bfs::symlink_file)
        {
            if (bfs::is_symlink(copy))
                bfs::remove(copy);
            bfs::copy_symlink(entry.path(), copy);
        }
        else
            CopyFile(entry.path(), copy);
    }
    // The inner ones first, as an outer one may not be entered afterwards.
    for (auto folder = newFolders.rbegin(); folder != newFolders.rend(); ++folder)
        bfs::permissions(folder->first, folder->second);
}

} // namespace

void ReadBlocks(const bfs::path& path, const std::function<void(std::string_view)>& take)
{
    RequireRegularFile(path);
    filebuf file(path, std::ios_base::in | std::ios_base::binary);
    std::string block(1 << 18, '\0');
    while (const std::streamsize size = file.sgetn(block.data(), static_cast<std::streamsize>(block.size())))
        take({block.data(), static_cast<std::size_t>(size)});
}

void Copy(const bfs::path& from, const bfs::path& to)
{
    if (bfs::is_directory(from))
        CopyFolder(from, to);
    else
        CopyFile(from, bfs::is_directory(to) ? to / from.filename() : to);
}

void Move(const bfs::path& from, const bfs::path& to)
{
    try
    {
        bfs::rename(from, to);
    }
    catch (const bfs::filesystem_error& error)
    {
        const bool isElsewhere = error.code() == boost::system::errc::cross_device_link;
        if (!isElsewhere || bfs::symlink_status(from).type() != bfs::regular_file)
            throw;
        CopyAtOnce(from, to, bfs::copy_options::synchronize); // before the only other copy goes
        bfs::remove(from);
    }
}

void Append(const bfs::path& path, std::string_view bytes)
{
    const os::FileDescriptor file = os::OpenToWrite(path.c_str(), O_APPEND | O_CREAT);
    if (!file)
        ORVAN_RAISE(diag::IoError, "file opening failed", PathInfo(path), diag::MakeErrorCodeInfo(errno));
    off_t begin = 0, end = 0; // of what was written without a gap
    while (!bytes.empty())
    {
        const ssize_t count = ::write(file.Get(), bytes.data(), bytes.size());
        if (count >= 0)
        {
            const off_t position = ::lseek(file.Get(), 0, SEEK_CUR);
            if (position - count != end)
                begin = position - count;
            end = position;
            bytes.remove_prefix(count);
        }
        else if (errno != EINTR)
        {
            const int code = errno;
            struct stat status;
            const bool isLast = ::fstat(file.Get(), &status) == 0 && status.st_size == end;
            [[maybe_unused]] const bool isCut = isLast && ::ftruncate(file.Get(), begin) == 0;
            ORVAN_RAISE(diag::IoError, "file write failed", PathInfo(path), diag::MakeErrorCodeInfo(code));
        }
    }
}

std::uintmax_t RemoveAll(bfs::path path)
{
    // With a slash behind it, a link would be the folder that it leads to.
    while (path.filename_is_dot() && path.has_parent_path())
        path = path.parent_path();
    return bfs::remove_all(path);
}

} // namespace orvan::rt::bits::fs
