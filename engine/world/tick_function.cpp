/*
 * Keeps a level's tick functions in running order and calls them once a frame. Registering,
 * unregistering and changing prerequisites only clear isSorted_, and the next Run sorts before it
 * calls anything. A list and its functions point at each other through functions_, list_ and
 * index_, as do prerequisites and dependents, so whichever side ends first must clear the other's
 * pointers.
 */
#include "engine/world/tick_function.hpp"

#include "engine/core/log.hpp"
#include "engine/world/world.hpp"

#include <algorithm>
#include <tuple>

FTickList::~FTickList()
{
    for (FTickFunction* const function : functions_)
    {
        if (function)
            function->list_ = nullptr;
    }
}

void FTickList::Run(float seconds)
{
    if (!isSorted_)
        Sort();
    const std::size_t count = functions_.size(); // without what is registered meanwhile
    // By index, since a tick that registers another function may make the vector move its
    // elements.
    for (std::size_t i = 0; i < count; ++i)
    {
        FTickFunction* const function = functions_[i];
        if (!function || !function->isEnabled_)
            continue;
        const auto name = [&]
        {
            // Unregistering nulls the slot, so a pointer that no longer matches is never followed.
            const bool exists = functions_[i] == function; // it may have destroyed itself
            return std::string(exists ? ToConstString(function->DiagnosticMessage()) : "A tick function");
        };
        Guard(name, [&] { function->ExecuteTick(seconds); });
    }
}

void FTickList::Sort()
{
    // Empty slots go only here, before index_ is given out anew.
    std::erase(functions_, nullptr);
    for (FTickFunction* const function : functions_)
        function->isPlaced_ = false;
    for (FTickFunction* const function : functions_)
        FindRunGroup(*function);
    std::ranges::sort(
        functions_, {},
        [](const FTickFunction* function)
        { return std::tuple(function->runGroup_, !function->hasHighPriority, function->number_); });

    // Place uses the same mark as FindRunGroup, so it has to be cleared between the two.
    for (FTickFunction* const function : functions_)
        function->isPlaced_ = false;
    std::vector<FTickFunction*> order;
    order.reserve(functions_.size());
    for (FTickFunction* const function : functions_)
        Place(*function, order);
    functions_ = std::move(order);
    for (std::size_t i = 0; i < functions_.size(); ++i)
        functions_[i]->index_ = i;
    isSorted_ = true;
}

void FTickList::FindRunGroup(FTickFunction& function) const
{
    if (function.isPlaced_)
        return;
    // Marked before the recursion, so that functions which wait for each other don't recurse
    // forever.
    function.isPlaced_ = true;
    function.runGroup_ = function.tickGroup;
    for (FTickFunction* const prerequisite : function.prerequisites_)
    {
        if (prerequisite->list_ != this)
            continue;
        FindRunGroup(*prerequisite);
        // A TG_PrePhysics function with a TG_PostPhysics prerequisite runs in TG_PostPhysics; its
        // tickGroup stays as it was set.
        function.runGroup_ = std::max(function.runGroup_, prerequisite->runGroup_);
    }
}

void FTickList::Place(FTickFunction& function, std::vector<FTickFunction*>& order) const
{
    if (function.isPlaced_)
        return;
    function.isPlaced_ = true;
    // Prerequisites are appended first: if number 1 waits for number 2 in the same group, the
    // order becomes 2, 1.
    for (FTickFunction* const prerequisite : function.prerequisites_)
    {
        if (prerequisite->list_ == this)
            Place(*prerequisite, order);
    }
    order.push_back(&function);
}

FTickFunction::~FTickFunction()
{
    UnRegisterTickFunction();
    for (FTickFunction* const prerequisite : prerequisites_)
        std::erase(prerequisite->dependents_, this);
    for (FTickFunction* const dependent : dependents_)
        std::erase(dependent->prerequisites_, this);
}

void FTickFunction::RegisterTickFunction(ULevel* level)
{
    UnRegisterTickFunction();
    if (!level || !canEverTick)
        return;
    // Registering again wakes a paused function if it starts enabled; one that was enabled
    // beforehand stays so either way.
    isEnabled_ = isEnabled_ || startsWithTickEnabled;
    list_ = &level->tickFunctions;
    list_->isSorted_ = false;
    index_ = list_->functions_.size();
    number_ = ++list_->lastNumber_;
    list_->functions_.push_back(this);
}

void FTickFunction::UnRegisterTickFunction()
{
    if (!list_)
        return;
    list_->isSorted_ = false;
    // The slot is emptied rather than erased, as erasing would shift the index_ of others and the
    // place of a running loop.
    list_->functions_[index_] = nullptr;
    list_ = nullptr;
}

void FTickFunction::AddPrerequisite(FTickFunction& prerequisite)
{
    if (std::ranges::find(prerequisites_, &prerequisite) != prerequisites_.end())
        return;
    prerequisites_.push_back(&prerequisite);
    prerequisite.dependents_.push_back(this);
    if (list_)
        list_->isSorted_ = false;
}

void FTickFunction::RemovePrerequisite(FTickFunction& prerequisite)
{
    std::erase(prerequisites_, &prerequisite);
    std::erase(prerequisite.dependents_, this);
    if (list_)
        list_->isSorted_ = false;
}
