#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <memory>

namespace orvan::rt::exec
{

/// Holds the configured settings of the thread that created it. Its end, on that same thread, gives the old
/// ones back.
class ThreadController
{
public:
    virtual ~ThreadController() = default;
};

/// Applies "ProcessorAffinity" and "Priority" to the calling thread. "IdealProcessor" is only checked, and
/// "PriorityBoost" and "ErrorDialogs" are accepted: this system has nothing of the kind.
///
/// Raises diag::OsError when the system refuses a setting, with all earlier ones taken back.
std::unique_ptr<ThreadController> CreateThreadController(const TagTree& configuration);

} // namespace orvan::rt::exec
