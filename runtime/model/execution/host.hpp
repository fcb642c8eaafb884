#pragma once

#include "runtime/bits/container/ttree/core.hpp"

#include <memory>

namespace orvan::rt::exec
{

/// Keeps the configured peer processes as children, which end when it does, or when this process dies.
class HostController
{
public:
    virtual ~HostController() = default;
};

/// Starts the configured "Peers". "Hidden" is accepted: here a child has no window of its own. If one can't
/// be started, those before it are ended, and diag::OsError "process creation failed" is raised.
std::unique_ptr<HostController> CreateHostController(const TagTree& configuration);

} // namespace orvan::rt::exec
