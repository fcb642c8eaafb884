#include "runtime/model/execution/process.hpp"

#include "runtime/bits/error/error.hpp"
#include "runtime/bits/os/console.hpp"
#include "runtime/bits/os/scheduling.hpp"
#include "runtime/model/diagnostics/settings.hpp"
#include "runtime/model/execution/processor_mask.hpp"
#include "runtime/model/execution/setting.hpp"

#include <cerrno>
#include <limits>

namespace orvan::rt::exec
{

namespace log = diag::log;

namespace
{

constexpr NamedValue<int> kNicenessOfClasses[] = {
    {"AboveNormal", -4}, {"BelowNormal", 4}, {"High", -10}, {"Idle", 19}, {"Normal", 0}, {"Realtime", -20},
};

void CheckTimerResolution(const TagTree& duration)
{
    const std::int64_t period = FetchDuration<std::chrono::milliseconds>(duration).count();
    if (period < 1 || period > std::numeric_limits<std::uint32_t>::max())
        ORVAN_RAISE(diag::OsError, "system timer resolution setting failed");
}

bits::os::ScopedChange OpenConsole(const TagTree& settings, const std::unique_ptr<log::Logger>& logger)
{
    const bool mayAllocate = log::FetchOr(logger, settings, "Allocate", false);
    if (log::FetchOr(logger, settings, "Attach", false) && (bits::os::HasTerminal() || !mayAllocate))
        return bits::os::AttachTerminal();
    if (mayAllocate)
    {
        // Here a terminal starts a process, never the other way round.
        ORVAN_RAISE(diag::OsError, "console allocation failed", diag::MakeErrorCodeInfo(ENOTSUP));
    }
    return {};
}

class ProcessControllerImpl : public ProcessController
{
public:
    ProcessControllerImpl(const TagTree& configuration, const std::unique_ptr<log::Logger>& logger)
    {
        log::Ignore(configuration, {"PriorityBoost", "ErrorDialogs"}); // which other systems have
        ApplySetting(configuration, "ProcessorAffinity",
                     [&](const TagTree& processors)
                     { affinity_ = bits::os::SetProcessAffinity(FetchProcessorMask(processors)); });
        ApplySetting(configuration, "PriorityClass",
                     [&](const TagTree& name)
                     {
                         priority_ = bits::os::SetProcessNiceness(
                             CoerceName(Text(name), kNicenessOfClasses, "priority class coercion failed"));
                         if (!priority_)
                             log::Write(logger, log::Severity::Warning,
                                        "Process priority is not raised, for lack of permission "
                                        "(PriorityClass={}).",
                                        Text(name));
                     });
        ApplySetting(configuration, "SystemTimerResolution", CheckTimerResolution);
        ApplySetting(configuration, "Console",
                     [&](const TagTree& settings)
                     {
                         console_ = OpenConsole(settings, logger);
                         if (const auto title = FetchOptional<const_string>(settings, "Title"))
                             title_ = bits::os::SetTerminalTitle(*title);
                     });
    }

private:
    // Taken back from the last to the first.
    bits::os::ScopedChange affinity_;
    bits::os::ScopedChange priority_;
    bits::os::ScopedChange console_;
    bits::os::ScopedChange title_;
};

} // namespace

std::unique_ptr<ProcessController> CreateProcessController(const TagTree& configuration,
                                                           const std::unique_ptr<log::Logger>& logger)
{
    return std::make_unique<ProcessControllerImpl>(configuration, logger);
}

} // namespace orvan::rt::exec
