#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace orvan::physics
{

/// Refers to a handler that was connected to a signal. Either may be gone.
class SignalConnection
{
public:
    SignalConnection() = default;

    explicit SignalConnection(const std::shared_ptr<std::atomic<bool>>& isConnected)
        : isConnected_(isConnected)
    {
    }

    void Disconnect() const
    {
        if (const auto isConnected = isConnected_.lock())
            *isConnected = false;
    }

private:
    std::weak_ptr<std::atomic<bool>> isConnected_;
};

/// Calls the handlers that others have connected, in the order in which they came, on the thread that fires
/// it. All else may be done on any thread.
///
/// A handler may connect and disconnect others, and destroy the signal with its owner. One that is
/// disconnected, or whose signal is gone, isn't called any more.
template <typename... Arguments>
class Signal
{
public:
    Signal() = default;
    Signal(const Signal&) = delete;

    ~Signal()
    {
        for (const auto& slot : slots_)
            slot->isConnected = false;
    }

    SignalConnection Connect(std::function<void(Arguments...)> handler)
    {
        const auto slot = std::make_shared<Slot>(std::move(handler));
        const std::lock_guard lock(mutex_);
        std::erase_if(slots_, [](const auto& old) { return !old->isConnected; });
        slots_.push_back(slot);
        return SignalConnection({slot, &slot->isConnected});
    }

    void operator()(Arguments... arguments) const
    {
        CallWhile([] { return true; }, arguments...);
    }

    /// For arguments that a handler may destroy: calls no more handlers once the condition is false.
    template <typename Condition>
    void CallWhile(const Condition& condition, Arguments... arguments) const
    {
        for (const auto& slot : Slots())
        {
            if (slot->isConnected && condition())
                slot->handler(arguments...);
        }
    }

private:
    struct Slot
    {
        explicit Slot(std::function<void(Arguments...)> function) : handler(std::move(function)) {}

        const std::function<void(Arguments...)> handler;
        std::atomic<bool> isConnected = true;
    };

    std::vector<std::shared_ptr<Slot>> Slots() const
    {
        const std::lock_guard lock(mutex_);
        return slots_;
    }

    mutable std::mutex mutex_;
    std::vector<std::shared_ptr<Slot>> slots_;
};

} // namespace orvan::physics
