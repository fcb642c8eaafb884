#pragma once

#include "engine/core/collection_hold.hpp"
#include "engine/core/log.hpp"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <iterator>
#include <list>
#include <memory>
#include <utility>

/// Names one binding of one event, or none.
class FDelegateHandle
{
public:
    /// A handle that was never given out before.
    static FDelegateHandle Make()
    {
        static std::uint64_t last = 0;
        FDelegateHandle handle;
        handle.number_ = ++last;
        return handle;
    }

    bool IsValid() const noexcept { return number_ != 0; }

    void Reset() noexcept { number_ = 0; }

    friend bool operator==(const FDelegateHandle&, const FDelegateHandle&) = default;

private:
    std::uint64_t number_ = 0;
};

/// What is bound to an event, in the order of binding: the core of every kind of event.
///
/// Who is visited may add and remove bindings, visit the list again, and destroy it. What is added is first
/// visited the next time; what is removed is visited no more, but lives on until no visit is under way.
template <typename Binding>
class TBindingList
{
public:
    TBindingList() = default;

    TBindingList(const TBindingList& other) { Append(other); }

    TBindingList(TBindingList&& other) noexcept = default;

    TBindingList& operator=(TBindingList other) noexcept
    {
        state_.swap(other.state_);
        return *this;
    }

    ~TBindingList() { Clear(); }

    bool IsEmpty() const noexcept { return !state_ || state_->count == 0; }

    FDelegateHandle Add(Binding binding)
    {
        if (!state_)
            state_ = std::make_shared<State>();
        state_->entries.push_back({FDelegateHandle::Make(), std::move(binding)});
        ++state_->count;
        return state_->entries.back().handle;
    }

    /// Adds a copy of each binding of another list, or of this one.
    void Append(const TBindingList& other)
    {
        other.Visit(
            [this](const Binding& binding)
            {
                Add(binding);
                return true;
            });
    }

    /// Does nothing once the binding is gone.
    void Remove(FDelegateHandle handle)
    {
        RemoveEntries([&](const Entry& entry) { return entry.handle == handle; });
    }

    template <typename Predicate>
    void RemoveIf(Predicate matches)
    {
        RemoveEntries([&](const Entry& entry) { return matches(entry.binding); });
    }

    void Clear()
    {
        RemoveEntries([](const Entry&) { return true; });
    }

    /// Calls `visit(binding)` in the order of binding. The answer false removes the binding.
    template <typename Visitor>
    void Visit(Visitor&& visit) const
    {
        VisitEntries<false>(visit);
    }

    /// The same from the latest binding to the first one.
    template <typename Visitor>
    void VisitReversed(Visitor&& visit) const
    {
        VisitEntries<true>(visit);
    }

private:
    struct Entry
    {
        FDelegateHandle handle; // none once it is removed
        Binding binding;
    };

    struct State
    {
        std::list<Entry> entries; // which stay at their place while others are added
        std::size_t count = 0;    // of those that aren't removed
        int visits = 0;           // under way

        void Remove(Entry& entry)
        {
            entry.handle.Reset();
            --count;
        }

        /// Destroys what is removed, unless that may be running.
        void Sweep()
        {
            if (visits > 0 || count == entries.size())
                return;
            std::list<Entry> removed; // destroyed last, as a binding's end may use the event
            for (auto entry = entries.begin(); entry != entries.end();)
            {
                const auto next = std::next(entry);
                if (!entry->handle.IsValid())
                    removed.splice(removed.end(), entries, entry);
                entry = next;
            }
        }
    };

    /// One visit, which keeps the state alive and may end by an exception.
    struct VisitScope
    {
        const FCollectionHold hold; // the event may be a member of an object
        const std::shared_ptr<State> state;

        explicit VisitScope(std::shared_ptr<State> visited) : state(std::move(visited)) { ++state->visits; }

        ~VisitScope()
        {
            --state->visits;
            state->Sweep();
        }
    };

    template <bool reversed, typename Visitor>
    void VisitEntries(Visitor&& visit) const
    {
        if (IsEmpty())
            return;
        const VisitScope scope(state_);
        State& state = *scope.state;
        auto entry = state.entries.begin();
        auto last = std::prev(state.entries.end());
        if constexpr (reversed)
            std::swap(entry, last);
        while (true)
        {
            if (entry->handle.IsValid() && !visit(entry->binding) && entry->handle.IsValid())
                state.Remove(*entry);
            if (entry == last)
                return;
            reversed ? --entry : ++entry;
        }
    }

    template <typename Predicate>
    void RemoveEntries(Predicate matches)
    {
        if (IsEmpty())
            return;
        const std::shared_ptr<State> state = state_;
        for (Entry& entry : state->entries)
        {
            if (entry.handle.IsValid() && matches(entry))
                state->Remove(entry);
        }
        state->Sweep();
    }

    std::shared_ptr<State> state_; // none before the first binding
};

/// An event of the native code. Its handlers run at once, on the calling thread, the latest one first. An
/// error in a handler is reported and ends there.
template <typename... Arguments>
class TMulticastDelegate
{
public:
    template <typename Handler>
    FDelegateHandle Add(Handler handler)
    {
        return bindings_.Add({nullptr, [handler = std::move(handler)](Arguments... arguments) mutable
                              {
                                  std::invoke(handler, arguments...);
                                  return true;
                              }});
    }

    /// Binds a handler that is only called while its owner lives: a weak pointer, whose `Get` answers null
    /// after that.
    template <typename WeakPointer, typename Handler>
    FDelegateHandle Add(WeakPointer owner, Handler handler)
    {
        const void* const address = owner.Get();
        return bindings_.Add(
            {address, [owner = std::move(owner), handler = std::move(handler)](Arguments... arguments) mutable
             {
                 if (!owner.Get())
                     return false;
                 std::invoke(handler, arguments...);
                 return true;
             }});
    }

    void Remove(FDelegateHandle handle) { bindings_.Remove(handle); }

    /// Removes the handlers that an object owns.
    void RemoveAll(const void* owner)
    {
        bindings_.RemoveIf([owner](const Binding& binding) { return owner && binding.owner == owner; });
    }

    void Broadcast(Arguments... arguments) const
    {
        bindings_.VisitReversed(
            [&](Binding& binding)
            {
                bool isThere = true;
                Guard("The handler of an event", [&] { isThere = binding.call(arguments...); });
                return isThere;
            });
    }

private:
    struct Binding
    {
        const void* owner;                      // only to be compared
        std::function<bool(Arguments...)> call; // false once the owner is gone
    };

    TBindingList<Binding> bindings_;
};
