#pragma once

#include "runtime/model/data/object.hpp"
#include "runtime/model/diagnostics/logger.hpp"

#include <cstdint>
#include <memory>

namespace orvan::rt::exec
{

/// Gives the process a number, its ordinal, and fits the configuration to it, so that several processes can
/// start from one document.
class Sequencer
{
public:
    virtual ~Sequencer() = default;

    /// Never changes; any thread may ask.
    virtual std::int32_t GetOrdinal() const = 0;

    /// Performs the configured operations on a configuration. When one fails, those before it stay done.
    virtual void Apply(TagTree& configuration) const = 0;
};

/// Takes the ordinal from the configuration, from the environment, or as the first one whose lock file no
/// other process holds. The sequencer keeps that file. Raises a diag::Error when there is none.
std::unique_ptr<Sequencer> CreateSequencer(const TagTree& configuration,
                                           const std::unique_ptr<diag::log::Logger>& logger = nullptr);

/// The ordinal that the configuration of a process names.
std::int32_t ReadConfiguredOrdinal(const ObjectTree& objects);

} // namespace orvan::rt::exec

namespace orvan::rt::bits::ttree
{

template <>
struct RegistryPath<exec::Sequencer>
{
    static constexpr auto kPath = Tag("Runtime") / "Execution" / "Sequencer";
};

} // namespace orvan::rt::bits::ttree
