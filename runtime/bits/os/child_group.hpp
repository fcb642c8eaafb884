#pragma once

#include "runtime/bits/os/file_descriptor.hpp"
#include "runtime/bits/os/spawn.hpp"

#include <vector>

namespace orvan::rt::bits::os
{

/// Children that live no longer than the group, nor than this process, however it ends.
///
/// With them goes what they have started themselves, as long as it has not left their process group.
class ChildGroup
{
public:
    ChildGroup() = default;
    ChildGroup(const ChildGroup&) = delete;
    ~ChildGroup();

    /// Sets what concerns the group in the command. Raises diag::OsError "process creation failed".
    void Start(Command command);

private:
    void StartGuard();

    std::vector<int> children_; ///< The first one guards the others, and leads the process group.
    FileDescriptor guardLine_;
};

} // namespace orvan::rt::bits::os
