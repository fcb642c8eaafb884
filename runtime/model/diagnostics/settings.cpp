/*
 * Warns about settings that can't be read and about those that no component has asked for. Values
 * are looked up one by one, and a LookupRecord notes which tags and texts were wanted.
 * WarnOfUnknown compares the whole tree with that record, so it has to come after all the reading.
 */
#include "runtime/model/diagnostics/settings.hpp"

#include <vector>

namespace orvan::rt::diag::log
{

void WarnOfSetting(const std::unique_ptr<Logger>& logger, std::string_view name, std::string_view value,
                   std::string_view fallback)
{
    Write(logger, Severity::Warning,
          "Setting can't be read, and has its default (Name={},Value={},Default={}).", name, value, fallback);
}

// A lookup makes the tag known and reading the text marks it as used, so WarnOfUnknown stays
// silent about both.
void Ignore(const TagTree& settings, std::initializer_list<bits::ttree::Path> names)
{
    for (const bits::ttree::Path& name : names)
    {
        if (const TagTree* const setting = Find(settings, name))
            Text(*setting); // which is noted
    }
}

void WarnOfUnknown(const std::unique_ptr<Logger>& logger, const bits::ttree::LookupRecord& asked,
                   const TagTree& settings, std::string_view place)
{
    struct Setting
    {
        const TagTree* node;
        std::string path;
        bool isAsked; ///< by its own name
    };

    std::vector<Setting> pending{{&settings, std::string(place), true}};
    while (!pending.empty())
    {
        // Taken out of the vector before the pop, as the pushes below may reuse or move its
        // storage.
        const auto [node, path, isAsked] = std::move(pending.back());
        pending.pop_back();
        if (isAsked && !node->payload.empty() && !asked.HasText(*node))
            Write(logger, Severity::Warning,
                  "Setting is a section, and its text has no effect (Name={},Text={}).", path, Text(*node));
        // Null if no child of this node was asked for.
        const bits::ttree::LookupRecord::Tags* const known = asked.Find(*node);
        for (std::size_t index = 0; index < node->Size(); ++index)
        {
            const TagTree::Tagged& child = node->at(index);
            const std::string childPath = path + (child.tag.empty() ? bits::str::CoerceFmt("[{}]", index)
                                                                    : "." + std::string(child.tag));
            // Without a record any child passes as part of a list, except at the root, where it is
            // unknown.
            const bool isKnown = known ? known->contains(std::string_view(child.tag)) : node != &settings;
            if (!isKnown)
                Write(logger, Severity::Warning, "Setting is unknown, and has no effect (Name={}).",
                      childPath);
            else if (known && !node->FindUnique(child.tag))
                Write(logger, Severity::Warning,
                      "Setting is there more than once, and has no effect (Name={}).", childPath);
            else
                pending.push_back({&child.tree, childPath, known != nullptr});
        }
    }
}

std::chrono::nanoseconds FetchDurationOr(const std::unique_ptr<Logger>& logger, const TagTree& settings,
                                         const bits::ttree::Path& path, std::chrono::nanoseconds fallback)
{
    constexpr const char* kUnits[] = {"Nanoseconds", "Microseconds", "Milliseconds",
                                      "Seconds",     "Minutes",      "Hours"};
    const TagTree* const setting = Find(settings, path);
    if (!setting)
        return fallback;
    bool isReadable = false;
    // Every unit is asked for, even after one was readable, so that each is noted and each bad
    // value gets its warning.
    for (const char* const unit : kUnits)
        isReadable |= FetchOptional<std::int64_t>(logger, *setting, unit, "0").has_value();
    if (isReadable)
        return bits::ttree::FetchDuration<std::chrono::nanoseconds>(*setting);
    // Only the message is rounded: a fallback of 1500 microseconds is shown as "1 ms" but returned
    // in full.
    const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(fallback);
    WarnOfSetting(logger, path.ToText(), Text(*setting), bits::str::CoerceFmt("{} ms", milliseconds.count()));
    return fallback;
}

} // namespace orvan::rt::diag::log
