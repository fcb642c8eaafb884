#pragma once

#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/logger.hpp"

// How a component reads its own settings: as documents are read, but a value that can't be read is a warning,
// which names what holds in its place. Messages are read without a word. Read each setting once, and all of
// them whatever they say, or else the others are taken for unknown.

namespace orvan::rt::diag::log
{

/// What the functions below write, for a component that names its settings in its own way.
void WarnOfSetting(const std::unique_ptr<Logger>& logger, std::string_view name, std::string_view value,
                   std::string_view fallback);

template <typename T>
std::optional<T> FetchOptional(const std::unique_ptr<Logger>& logger, const TagTree& settings,
                               const bits::ttree::Path& path, std::string_view fallback = "none")
{
    const std::optional<T> value = bits::ttree::FetchOptional<T>(settings, path);
    if (!value)
    {
        if (const TagTree* const setting = Find(settings, path))
            WarnOfSetting(logger, path.ToText(), Text(*setting), fallback);
    }
    return value;
}

template <typename T>
T FetchOr(const std::unique_ptr<Logger>& logger, const TagTree& settings, const bits::ttree::Path& path,
          T fallback)
{
    return FetchOptional<T>(logger, settings, path, bits::str::Coerce<std::string>(fallback))
        .value_or(fallback);
}

/// Says that settings may be there, but mean nothing here, or nothing at present.
void Ignore(const TagTree& settings, std::initializer_list<bits::ttree::Path> names);

/// Warns of what a component has not asked for, all in all, in its settings, as it may be misspelt, and of
/// texts of sections. A node of which it has asked for no child is a list, or free in its form.
void WarnOfUnknown(const std::unique_ptr<Logger>& logger, const bits::ttree::LookupRecord& asked,
                   const TagTree& settings, std::string_view place);

/// A duration holds if any of its units can be read.
std::chrono::nanoseconds FetchDurationOr(const std::unique_ptr<Logger>& logger, const TagTree& settings,
                                         const bits::ttree::Path& path, std::chrono::nanoseconds fallback);

} // namespace orvan::rt::diag::log
