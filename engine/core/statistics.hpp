#pragma once

#include <atomic>
#include <cstdint>

/// The clock that statistics count with.
struct FPlatformTime
{
    static constexpr double kSecondsPerCycle = 1e-7;

    /// Starts over every seven minutes. The difference of two readings is right all the same.
    static std::uint32_t Cycles();
};

struct FStatGroup
{
    const char* name;
    const char* category;
};

enum class EStatKind
{
    Cycles,
    Counter
};

/// A number that is measured anew in each frame. Any thread may measure.
class FStat
{
public:
    /// Whether anything is measured. While it isn't, no statistic changes.
    static inline std::atomic<bool> enabled = true;

    /// Ends the frame of all statistics: what was measured can be read, and they start again at 0.
    static void EndFrame();

    /// The texts must outlive the statistic.
    FStat(const FStatGroup& group, const char* name, EStatKind kind);
    FStat(const FStat&) = delete;
    FStat& operator=(const FStat&) = delete;
    ~FStat();

    const FStatGroup& GetGroup() const noexcept { return group_; }

    const char* GetName() const noexcept { return name_; }

    EStatKind GetKind() const noexcept { return kind_; }

    void Set(std::int64_t value) noexcept
    {
        if (enabled)
            current_ = value;
    }

    void Add(std::int64_t value) noexcept
    {
        if (enabled)
            current_ += value;
    }

    /// What the last finished frame measured.
    std::int64_t GetLastFrame() const noexcept { return finished_; }

private:
    const FStatGroup& group_;
    const char* name_;
    EStatKind kind_;
    std::atomic<std::int64_t> current_ = 0;
    std::atomic<std::int64_t> finished_ = 0;
};

/// Adds the cycles of its life to a statistic.
class FScopeCycleCounter
{
public:
    explicit FScopeCycleCounter(FStat& stat) noexcept : stat_(stat), start_(FPlatformTime::Cycles()) {}

    FScopeCycleCounter(const FScopeCycleCounter&) = delete;
    FScopeCycleCounter& operator=(const FScopeCycleCounter&) = delete;

    ~FScopeCycleCounter() { stat_.Add(FPlatformTime::Cycles() - start_); }

private:
    FStat& stat_;
    std::uint32_t start_;
};
