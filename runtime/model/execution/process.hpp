#pragma once

#include "runtime/bits/container/ttree/core.hpp"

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
/// Raises diag::OsError when the system refuses a setting, with all earlier ones taken back.
std::unique_ptr<ProcessController> CreateProcessController(const TagTree& configuration);

} // namespace orvan::rt::exec
