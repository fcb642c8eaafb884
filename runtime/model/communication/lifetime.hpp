#pragma once

#include <memory>

namespace orvan::rt::comm
{

/// A member by which an object's functions notice that a handler they have called has destroyed it:
///
///     const Lifetime::Watch watch(lifetime_);
///     handler();
///     if (watch.IsOver())
///         return; // without touching any member
class Lifetime
{
public:
    class Watch
    {
    public:
        explicit Watch(const Lifetime& lifetime) : token_(lifetime.token_) {}

        bool IsOver() const { return token_.expired(); }

    private:
        const std::weak_ptr<const char> token_;
    };

    Lifetime() = default;
    Lifetime(const Lifetime&) = delete;

private:
    const std::shared_ptr<const char> token_ = std::make_shared<const char>();
};

} // namespace orvan::rt::comm
