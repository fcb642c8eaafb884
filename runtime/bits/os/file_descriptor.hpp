#pragma once

#include <utility>

namespace orvan::rt::bits::os
{

/// Owns an open file, socket or the like of the system, or nothing (-1).
class FileDescriptor
{
public:
    explicit FileDescriptor(int value = -1) noexcept : value_(value) {}

    FileDescriptor(FileDescriptor&& other) noexcept : value_(std::exchange(other.value_, -1)) {}

    FileDescriptor& operator=(FileDescriptor&& other) noexcept
    {
        std::swap(value_, other.value_);
        return *this;
    }

    ~FileDescriptor() { Close(); }

    int Get() const noexcept { return value_; }

    explicit operator bool() const noexcept { return value_ != -1; }

    /// Whether a path leads to this very file, which somebody may have removed or replaced.
    bool IsAt(const char* path) const noexcept;

    /// Whether the system had nothing to report; else `errno` tells what. Nothing is owned afterwards.
    bool Close() noexcept;

private:
    int value_;
};

/// Opens a file for writing, with further flags of the system, or leaves the reason in `errno`. A pipe
/// without a reader is refused, as one could be waited for without end.
FileDescriptor OpenToWrite(const char* path, int flags = 0) noexcept;

} // namespace orvan::rt::bits::os
