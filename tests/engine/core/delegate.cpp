/*
 * Checks how events call their handlers, above all when a handler changes the event during a
 * broadcast. Handlers run from the newest to the oldest and are removed by handle, by owner, or
 * once their owner is gone. The last test covers TBindingList, which keeps its bindings in order
 * of insertion.
 */
#include "engine/core/delegate.hpp"

#include <gtest/gtest.h>

#include <memory>
#include <string>

namespace
{

/// What an object's weak pointer is to events.
struct WeakOwner
{
    // The pointer is shared, so setting it to null also reaches the copies an event keeps and
    // plays the part of the object's death.
    std::shared_ptr<int*> object;

    int* Get() const { return *object; }
};

} // namespace

TEST(Delegate, CallsTheLatestHandlerFirst)
{
    TMulticastDelegate<const std::string&> event;
    event.Broadcast("nobody");
    std::string calls;
    event.Add([&](const std::string& text) { calls += "first " + text; });
    const FDelegateHandle second = event.Add([&](const std::string&) { calls += "second, "; });

    event.Broadcast("call");
    EXPECT_EQ(calls, "second, first call");

    event.Remove(second);
    // Removing a handle twice does no harm.
    event.Remove(second);
    calls.clear();
    event.Broadcast("call");
    EXPECT_EQ(calls, "first call");
}

TEST(Delegate, ForgetsHandlersWithTheirOwner)
{
    int object = 0;
    const WeakOwner owner{std::make_shared<int*>(&object)};
    int other = 0;
    const WeakOwner otherOwner{std::make_shared<int*>(&other)};
    // Its use count tells whether the event still holds the handler that captured it.
    const auto captured = std::make_shared<int>();
    int calls = 0;
    TMulticastDelegate<> event;
    event.Add(owner, [&calls, captured] { ++calls; });
    event.Add(otherOwner, [&calls] { calls += 10; });

    event.RemoveAll(&other);
    event.Broadcast();
    EXPECT_EQ(calls, 1);

    *owner.object = nullptr;
    event.Broadcast();
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(captured.use_count(), 1) << "a dead owner's handler is still there";
}

TEST(Delegate, LetsHandlersChangeIt)
{
    TMulticastDelegate<int> event;
    std::string calls;
    FDelegateHandle first;
    FDelegateHandle itself;
    // The oldest handler would run last, but is removed before its turn.
    first = event.Add([&](int) { calls += "never "; });
    event.Add([&](int depth) { calls += "oldest" + std::to_string(depth) + ' '; });
    itself = event.Add(
        [&](int depth)
        {
            event.Remove(itself);
            event.Remove(first);
            event.Add([&](int) { calls += "new "; });
            event.Broadcast(depth + 1);
            calls += "back ";
        });

    event.Broadcast(0);
    // The inner broadcast calls the added handler and then the oldest with depth 1. The outer one
    // goes on with the oldest at depth 0 and leaves out the handler added meanwhile.
    EXPECT_EQ(calls, "new oldest1 back oldest0 ");
}

TEST(Delegate, EndsWhenAHandlerDestroysIt)
{
    auto event = std::make_unique<TMulticastDelegate<>>();
    const auto captured = std::make_shared<int>(7);
    int seen = 0;
    event->Add([] { FAIL() << "called on a destroyed event"; });
    event->Add(
        [&, captured]
        {
            event.reset();
            seen = *captured; // what the running handler holds is still there
        });

    event->Broadcast();
    EXPECT_EQ(seen, 7);
    // Once the broadcast is over, the handler and its capture are gone.
    EXPECT_EQ(captured.use_count(), 1);
}

TEST(Delegate, GoesOnAfterAFailure)
{
    TMulticastDelegate<> event;
    FDelegateHandle handle;
    handle = event.Add(
        [&]
        {
            event.Remove(handle);
            // Broadcast lets no exception out, and the event must remain usable for the second
            // call.
            throw 1;
        });
    int calls = 0;
    event.Add([&] { ++calls; });

    event.Broadcast();
    event.Broadcast();
    EXPECT_EQ(calls, 2);
}

TEST(BindingList, VisitsAndCopiesInOrder)
{
    TBindingList<int> list;
    for (const int binding : {1, 2, 3})
        list.Add(binding);
    list.RemoveIf([](int binding) { return binding == 2; });
    TBindingList<int> copy = list;
    // Appending a list to itself must add only the bindings it had before: 1, 3, 1, 3.
    copy.Append(copy);
    list.Clear();

    std::string visited;
    copy.Visit(
        [&](int binding)
        {
            visited += std::to_string(binding);
            // Returning false removes the binding, so the second visit finds only the ones.
            return binding != 3;
        });
    EXPECT_EQ(visited, "1313");
    visited.clear();
    copy.Visit([&](int binding) { return visited += std::to_string(binding), true; });
    EXPECT_EQ(visited, "11");
    EXPECT_TRUE(list.IsEmpty());
}
