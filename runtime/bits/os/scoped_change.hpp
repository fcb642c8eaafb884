#pragma once

#include <functional>
#include <utility>

namespace orvan::rt::bits::os
{

/// Takes back a change of the system's settings at the end of its life. An empty one does nothing.
class ScopedChange
{
public:
    ScopedChange() noexcept = default;

    explicit ScopedChange(std::function<void()> undo) noexcept : undo_(std::move(undo)) {}

    ScopedChange(ScopedChange&& other) noexcept : undo_(std::exchange(other.undo_, nullptr)) {}

    ScopedChange& operator=(ScopedChange&& other) noexcept
    {
        undo_.swap(other.undo_);
        return *this;
    }

    ~ScopedChange()
    {
        if (undo_)
            undo_();
    }

    /// Whether there is a change to take back.
    explicit operator bool() const noexcept { return static_cast<bool>(undo_); }

private:
    std::function<void()> undo_;
};

} // namespace orvan::rt::bits::os
