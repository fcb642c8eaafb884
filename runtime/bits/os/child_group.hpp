#pragma once

#include "runtime/bits/os/spawn.hpp"

#include <thread>
#include <vector>

namespace orvan::rt::bits::os
{

/// Children that live no longer than the group, nor than this process.
///
/// The end of the group also kills what they started themselves, as long as it has not left their process
/// group. When this process is killed, the system kills the children alone.
class ChildGroup
{
public:
    ChildGroup() = default;
    ChildGroup(const ChildGroup&) = delete;
    ~ChildGroup();

    /// Raises diag::OsError "process creation failed".
    void Start(const Command& command);

private:
    struct Child
    {
        int id;
        /// The system kills a child together with the thread that started it, so that one stays.
        std::thread keeper;
    };

    std::vector<Child> children_;
};

} // namespace orvan::rt::bits::os
