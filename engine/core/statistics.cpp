#include "engine/core/statistics.hpp"

#include <chrono>
#include <mutex>
#include <vector>

namespace
{

struct Registry
{
    std::mutex mutex;
    std::vector<FStat*> stats;
};

Registry& AllStats()
{
    static Registry registry;
    return registry;
}

} // namespace

std::uint32_t FPlatformTime::Cycles()
{
    using Cycle = std::chrono::duration<std::int64_t, std::ratio<1, 10'000'000>>;
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return static_cast<std::uint32_t>(std::chrono::duration_cast<Cycle>(now).count());
}

void FStat::EndFrame()
{
    if (!enabled)
        return;
    Registry& registry = AllStats();
    const std::lock_guard lock(registry.mutex);
    for (FStat* const stat : registry.stats)
        stat->finished_ = stat->current_.exchange(0);
}

FStat::FStat(const FStatGroup& group, const char* name, EStatKind kind)
    : group_(group), name_(name), kind_(kind)
{
    Registry& registry = AllStats();
    const std::lock_guard lock(registry.mutex);
    registry.stats.push_back(this);
}

FStat::~FStat()
{
    Registry& registry = AllStats();
    const std::lock_guard lock(registry.mutex);
    std::erase(registry.stats, this);
}
