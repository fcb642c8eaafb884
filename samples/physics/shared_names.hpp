#pragma once

#include "runtime/bits/os/lock_file.hpp"

#include <string>

namespace orvan::simulator
{

/// What the memory of a scene and its mutexes are called until they are open on both sides.
///
/// A process that is killed leaves them behind. The next one that makes some removes them.
class SharedNames
{
public:
    SharedNames();
    SharedNames(const SharedNames&) = delete;
    ~SharedNames();

    std::string GetMemory() const { return prefix_ + ".Memory"; }

    std::string GetInputMutex() const { return prefix_ + ".Input"; }

    std::string GetOutputMutex() const { return prefix_ + ".Output"; }

private:
    /// Holds the names that begin like this, whoever has made them, and removes them.
    SharedNames(std::string prefix, std::unique_ptr<rt::bits::os::LockFile> lock)
        : prefix_(std::move(prefix)), lock_(std::move(lock))
    {
    }

    static void RemoveAbandoned();

    const std::string prefix_;
    /// Tells others that somebody needs the names.
    const std::unique_ptr<rt::bits::os::LockFile> lock_;
};

} // namespace orvan::simulator
