#include "runtime/model/execution/sequencer.hpp"

#include "runtime/bits/container/string/format.hpp"
#include "runtime/bits/error/error.hpp"
#include "runtime/bits/os/lock_file.hpp"
#include "runtime/bits/os/program.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"
#include "runtime/model/diagnostics/settings.hpp"

#include <cstdlib>

namespace orvan::rt::exec
{

namespace
{

/// A sum that is out of range wraps around.
std::int32_t Add(std::int32_t left, std::int32_t right)
{
    return static_cast<std::int32_t>(std::uint32_t(left) + std::uint32_t(right));
}

// Each operation changes the node of a configuration that a query addresses.

void Replace(TagTree& configuration, const const_string& query, std::int32_t ordinal)
{
    MergeAssign(configuration, Query(query), ordinal);
}

void Offset(TagTree& configuration, const const_string& query, std::int32_t ordinal)
{
    const auto value = Fetch<std::int32_t>(configuration, Query(query));
    MergeAssign(configuration, Query(query), Add(value, ordinal));
}

void Format(TagTree& configuration, const const_string& query, std::int32_t ordinal)
{
    const auto format = Fetch<const_string>(configuration, Query(query));
    MergeAssign(configuration, Query(query), bits::str::CoerceFmt(format, ordinal));
}

void Subscript(TagTree& configuration, const const_string& query, std::int32_t ordinal)
{
    const TagTree& list = Resolve(configuration, Query(query));
    const auto count = static_cast<std::int64_t>(list.Size());
    if (count == 0)
        ORVAN_RAISE(diag::ValueError, "nothing to choose from", diag::MakeNameInfo(query));
    const std::int64_t position = (ordinal % count + count) % count;
    Merge(configuration, Query(query), TagTree(list.at(position).tree), Combiner::ReplaceRoot);
}

struct Operation
{
    std::string_view name;
    void (*perform)(TagTree& configuration, const const_string& query, std::int32_t ordinal);
};

constexpr Operation kOperations[] = {
    {"Replace", Replace},
    {"Add", Offset},
    {"Format", Format},
    {"Subscript", Subscript},
};

void Perform(std::string_view name, TagTree& configuration, const const_string& query, std::int32_t ordinal)
{
    for (const Operation& operation : kOperations)
    {
        if (operation.name == name)
            return operation.perform(configuration, query, ordinal);
    }
    ORVAN_RAISE(diag::ValueError, "invalid operation", diag::MakeNameInfo(name));
}

class SequencerImpl : public Sequencer
{
public:
    SequencerImpl(const TagTree& configuration, const std::unique_ptr<diag::log::Logger>& logger)
        : operations_(FindOr(configuration, "Operations"))
    {
        const std::string_view source = Text(configuration);
        // Each source has its own.
        diag::log::Ignore(configuration, {"Ordinal", "Query", "Variable", "Initializer", "Limit", "File"});
        if (source == "Filesystem")
            HoldOrdinal(configuration, logger);
        else if (source == "Configuration")
            ordinal_ = Fetch<std::int32_t>(configuration,
                                           Query(FetchOr<const_string>(configuration, "Query", "Ordinal")));
        else if (source == "Environment")
            ordinal_ =
                ReadVariable(FetchOr<std::string>(configuration, "Variable", "ORVAN_RTM_EXEC_ORDINAL"));
        else
            ORVAN_RAISE(diag::ValueError, "invalid sequencer source", diag::MakeNameInfo(source));
    }

    std::int32_t GetOrdinal() const override { return ordinal_; }

    void Apply(TagTree& configuration) const override
    {
        for (const auto& [tag, operation] : operations_)
        {
            const auto query = Fetch<const_string>(operation, "Query");
            try
            {
                Perform(Text(operation), configuration, query, ordinal_);
            }
            catch (...)
            {
                if (!Find(operation, "Optional"))
                    throw;
            }
        }
    }

private:
    static std::int32_t ReadVariable(const std::string& name)
    {
        const char* const value = std::getenv(name.c_str());
        if (!value)
            ORVAN_RAISE(diag::ValueError, "environment variable is not set", diag::MakeNameInfo(name));
        return bits::str::Coerce<std::int32_t>(value);
    }

    void HoldOrdinal(const TagTree& configuration, const std::unique_ptr<diag::log::Logger>& logger)
    {
        const auto first = diag::log::FetchOr<std::int32_t>(logger, configuration, "Initializer", 0);
        const auto limit = diag::log::FetchOr<std::int32_t>(logger, configuration, "Limit", 255);
        const auto pattern = FetchOr<const_string>(configuration, "File", "%TMP%/orvan-{1}-{0}.tmp");
        const std::uint64_t program = HashText(bits::os::GetProgramPath().native());
        for (std::int32_t attempt = 0; attempt < limit && !lock_; ++attempt)
        {
            ordinal_ = Add(first, attempt);
            lock_ = bits::os::LockFile::TryHold(
                bits::fs::CoercePath(bits::str::CoerceFmt(pattern, ordinal_, program)));
        }
        if (!lock_)
            ORVAN_RAISE(diag::RuntimeError, "lock file creation failed", diag::MakeNameInfo(pattern),
                        diag::OrdinalInfo(static_cast<std::int64_t>(program)));
    }

    TagTree operations_;
    std::int32_t ordinal_ = 0;
    std::unique_ptr<bits::os::LockFile> lock_;
};

} // namespace

std::unique_ptr<Sequencer> CreateSequencer(const TagTree& configuration,
                                           const std::unique_ptr<diag::log::Logger>& logger)
{
    return std::make_unique<SequencerImpl>(configuration, logger);
}

std::int32_t ReadConfiguredOrdinal(const ObjectTree& objects)
{
    return Fetch<std::int32_t>(Fetch<TagTree>(objects),
                               Tag("Runtime") / "Execution" / "Sequencer" / "Ordinal");
}

} // namespace orvan::rt::exec
