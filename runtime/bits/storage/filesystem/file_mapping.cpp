#include "runtime/bits/storage/filesystem/file_mapping.hpp"

#include "runtime/bits/os/file_descriptor.hpp"
#include "runtime/bits/storage/filesystem/error.hpp"

#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace orvan::rt::bits::fs
{

namespace
{

/// Holds a copy of the file. Reading a page that the system has mapped kills the process once another one has
/// cut the file short.
class FileMappingImpl final : public FileMapping
{
public:
    explicit FileMappingImpl(const boost::filesystem::path& path)
    {
        // A pipe without a writer would block the opening.
        const os::FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
        if (!file)
            Fail("file creation failed", path, errno);
        struct stat status;
        if (::fstat(file.Get(), &status) != 0)
            Fail("file size retrieval failed", path, errno);
        if (!S_ISREG(status.st_mode))
            Fail("file creation failed", path, S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
        // The system says 0 for files whose bytes it makes up while they are read.
        const bool isSizeKnown = status.st_size != 0;
        std::size_t capacity = isSizeKnown ? status.st_size : 1 << 16;
        Reserve(capacity, path);
        for (;;)
        {
            const ssize_t count = ::read(file.Get(), bytes_.get() + size_, capacity - size_);
            if (count < 0 && errno != EINTR)
                Fail("file mapping failed", path, errno);
            if (count == 0)
                break; // Or cut short since its size was read.
            if (count > 0)
                size_ += count;
            if (size_ < capacity)
                continue;
            if (isSizeKnown)
                break;
            Reserve(capacity *= 2, path);
        }
        if (size_ == 0)
            bytes_.reset();
    }

    std::string_view GetView() const override { return {bytes_.get(), size_}; }

private:
    struct Free
    {
        void operator()(char* bytes) const { std::free(bytes); }
    };

    void Reserve(std::size_t capacity, const boost::filesystem::path& path)
    {
        auto* const bytes = static_cast<char*>(std::realloc(bytes_.get(), capacity));
        if (!bytes)
            Fail("file mapping failed", path, ENOMEM);
        (void)bytes_.release();
        bytes_.reset(bytes);
    }

    [[noreturn]] static void Fail(const const_string& phrase, const boost::filesystem::path& path, int code)
    {
        ORVAN_RAISE(diag::IoError, phrase, PathInfo(path), diag::MakeErrorCodeInfo(code));
    }

    std::unique_ptr<char[], Free> bytes_;
    std::size_t size_ = 0;
};

} // namespace

std::unique_ptr<FileMapping> CreateFileMapping(const boost::filesystem::path& path)
{
    return std::make_unique<FileMappingImpl>(path);
}

} // namespace orvan::rt::bits::fs
