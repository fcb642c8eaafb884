#include "runtime/model/diagnostics/settings.hpp"

#include <algorithm>

namespace orvan::rt::diag::log
{

void WarnOfSetting(const std::unique_ptr<Logger>& logger, std::string_view name, std::string_view value,
                   std::string_view fallback)
{
    Write(logger, Severity::Warning,
          "Setting can't be read, and has its default (Name={},Value={},Default={}).", name, value, fallback);
}

std::chrono::nanoseconds FetchDurationOr(const std::unique_ptr<Logger>& logger, const TagTree& settings,
                                         const bits::ttree::Path& path, std::chrono::nanoseconds fallback)
{
    constexpr std::string_view kUnits[] = {"Nanoseconds", "Microseconds", "Milliseconds",
                                           "Seconds",     "Minutes",      "Hours"};
    const TagTree* const setting = Find(settings, path);
    if (!setting)
        return fallback;
    bool isReadable = false;
    for (const auto& [tag, count] : *setting)
    {
        if (std::ranges::count(kUnits, std::string_view(tag)) > 0)
            isReadable |= FetchOptional<std::int64_t>(logger, *setting, tag, "0").has_value();
        else
            WarnOfSetting(logger, tag, Text(count), "0");
    }
    if (isReadable)
        return bits::ttree::FetchDuration<std::chrono::nanoseconds>(*setting);
    const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(fallback);
    WarnOfSetting(logger, path.ToText(), Text(*setting), bits::str::CoerceFmt("{} ms", milliseconds.count()));
    return fallback;
}

} // namespace orvan::rt::diag::log
