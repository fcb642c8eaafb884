/*
 * Applies processor affinity and priority to the thread that runs the constructor, and holds both
 * as scoped changes that are undone when the controller is destroyed. The constructor does the
 * work, one setting after another, and the object then offers its owner nothing but its lifetime.
 */
#include "runtime/model/execution/thread.hpp"

#include "runtime/bits/error/error.hpp"
#include "runtime/bits/os/scheduling.hpp"
#include "runtime/model/diagnostics/settings.hpp"
#include "runtime/model/execution/processor_mask.hpp"
#include "runtime/model/execution/setting.hpp"

#include <cerrno>

namespace orvan::rt::exec
{

namespace log = diag::log;

namespace
{

constexpr NamedValue<int> kPriorities[] = {
    {"AboveNormal", 1}, {"BelowNormal", -1}, {"Highest", 2},       {"Idle", -15},
    {"Lowest", -2},     {"Normal", 0},       {"TimeCritical", 15},
};

class ThreadControllerImpl : public ThreadController
{
public:
    ThreadControllerImpl(const TagTree& configuration, const std::unique_ptr<log::Logger>& logger)
    {
        log::Ignore(configuration, {"PriorityBoost", "ErrorDialogs"}); // which other systems have
        // If a later setting raises, the members built so far are destroyed, which takes this
        // affinity back.
        ApplySetting(configuration, "ProcessorAffinity",
                     [&](const TagTree& processors)
                     { affinity_ = bits::os::SetThreadAffinity(FetchProcessorMask(processors)); });
        // Numbers from 0 to 63 pass and change nothing; 64 and above are refused with EINVAL.
        if (log::FetchOr<std::uint32_t>(logger, configuration, "IdealProcessor", 0) >= 64)
            ORVAN_RAISE(diag::OsError, "thread ideal processor setting failed",
                        diag::MakeErrorCodeInfo(EINVAL));
        ApplySetting(configuration, "Priority",
                     [&](const TagTree& name)
                     {
                         // The name is turned into its number first: "Highest" asks for 2, "Idle"
                         // for -15.
                         priority_ = bits::os::SetThreadPriority(
                             CoerceName(Text(name), kPriorities, "priority coercion failed"));
                         // An empty change is no failure: the controller is still created and the
                         // affinity stays in force.
                         if (!priority_)
                             log::Write(
                                 logger, log::Severity::Warning,
                                 "Thread priority is not raised, for lack of permission (Priority={}).",
                                 Text(name));
                     });
    }

private:
    // Taken back after the priority, as members are destroyed in reverse order.
    bits::os::ScopedChange affinity_;
    bits::os::ScopedChange priority_;
};

} // namespace

std::unique_ptr<ThreadController> CreateThreadController(const TagTree& configuration,
                                                         const std::unique_ptr<log::Logger>& logger)
{
    return std::make_unique<ThreadControllerImpl>(configuration, logger);
}

} // namespace orvan::rt::exec
