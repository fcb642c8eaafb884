#include "runtime/bits/storage/filesystem/copy.hpp"

#include "runtime/bits/os/scoped_change.hpp"
#include "runtime/bits/storage/filesystem/error.hpp"
#include "runtime/bits/storage/filesystem/file_stream.hpp"
#include "runtime/bits/storage/filesystem/file_writer.hpp"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <cerrno>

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

    bfs::create_directory(to);
    for (const bfs::directory_entry& entry : bfs::recursive_directory_iterator(source))
    {
        const bfs::path copy = to / entry.path().lexically_relative(source);
        const bfs::file_type type = entry.symlink_status().type();
        if (type == bfs::directory_file)
            bfs::create_directory(copy);
        else if (type == bfs::symlink_file)
        {
            if (bfs::is_symlink(copy))
                bfs::remove(copy);
            bfs::copy_symlink(entry.path(), copy);
        }
        else
            CopyFile(entry.path(), copy);
    }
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

} // namespace orvan::rt::bits::fs
