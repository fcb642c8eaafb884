#pragma once

#include "engine/core/text.hpp"

#include <cstddef>
#include <cstdint>
#include <vector>

class FTickFunction;
class ULevel;

/// The parts of a frame, in order.
enum ETickingGroup
{
    TG_PrePhysics,
    TG_StartPhysics,
    TG_DuringPhysics,
    TG_EndPhysics,
    TG_PostPhysics,
    TG_PostUpdateWork,
    TG_LastDemotable,
};

/// What is to be run in each frame: in the order of groups, within a group prerequisites first, then what has
/// high priority, then what was registered first.
///
/// A tick function may register and unregister any other, and itself. One that is registered during a frame
/// first runs in the next one.
class FTickList
{
public:
    FTickList() = default;
    FTickList(const FTickList&) = delete;
    FTickList& operator=(const FTickList&) = delete;
    ~FTickList();

    void Run(float seconds);

private:
    friend FTickFunction;

    void Sort();
    void FindRunGroup(FTickFunction& function) const;
    void Place(FTickFunction& function, std::vector<FTickFunction*>& order) const;

    std::vector<FTickFunction*> functions_; // null where one has been unregistered
    bool isSorted_ = true;
    std::uint64_t lastNumber_ = 0;
};

/// Something that runs once in each frame while it is registered with a level. It may end at any time, and so
/// may the level.
class FTickFunction
{
public:
    FTickFunction() = default;
    FTickFunction(const FTickFunction&) = delete;
    FTickFunction& operator=(const FTickFunction&) = delete;
    virtual ~FTickFunction();

    // To be set before it is registered.
    ETickingGroup tickGroup = TG_PrePhysics;
    /// The group in which it must have ended. As ticks run one after another, it has, long before.
    ETickingGroup endTickGroup = TG_PrePhysics;
    bool hasHighPriority = false;
    bool canEverTick = false;
    bool startsWithTickEnabled = true;

    /// Lets a registered function pause.
    void SetTickFunctionEnable(bool isEnabled) { isEnabled_ = isEnabled; }

    bool IsTickFunctionRegistered() const { return list_ != nullptr; }

    /// Moves it to the level. Without one, or when it can never tick, it is only unregistered.
    void RegisterTickFunction(ULevel* level);
    void UnRegisterTickFunction();

    /// Lets another function of the level run before this one, which moves to the other's group if that is
    /// later. Functions that wait for each other run in either order.
    void AddPrerequisite(FTickFunction& prerequisite);
    void RemovePrerequisite(FTickFunction& prerequisite);

    virtual void ExecuteTick(float seconds) = 0;

    /// Says which function it is, to people and to profilers.
    virtual FString DiagnosticMessage() = 0;
    virtual FName DiagnosticContext(bool isDetailed) = 0;

private:
    friend FTickList;

    bool isEnabled_ = false;
    FTickList* list_ = nullptr;
    std::size_t index_ = 0;                  // in the list
    std::uint64_t number_ = 0;               // in the order of registration
    ETickingGroup runGroup_ = TG_PrePhysics; // its own, or the latest of a prerequisite
    bool isPlaced_ = false;
    std::vector<FTickFunction*> prerequisites_;
    std::vector<FTickFunction*> dependents_; // whose prerequisite it is
};
