#pragma once

#include "runtime/bits/container/ttree/core.hpp"
#include "runtime/model/diagnostics/logger.hpp"

#include <memory>

namespace orvan::rt::exec
{

/// Holds the configured settings of the whole process. Its end gives the old ones back.
class ProcessController
{
public:
    virtual ~ProcessController() = default;
};

/// Applies "ProcessorAffinity", "PriorityClass" and "Console". "SystemTimerResolution" is only checked, and
/// "PriorityBoost" and "ErrorDialogs" are accepted: this system has nothing of the kind.
///
/// Raises diag::OsError when the system refuses a setting, with all earlier ones taken back. A priority that
/// the user may not raise stays as it is, with a warning.
std::unique_ptr<ProcessController>
CreateProcessController(const TagTree& configuration,
                        const std::unique_ptr<diag::log::Logger>& logger = nullptr);

} // namespace orvan::rt::exec
