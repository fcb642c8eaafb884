#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

namespace boost::interprocess
{

class named_mutex;
class shared_memory_object;

} // namespace boost::interprocess

// What two processes have in common: one creates it, the other opens it by its name. It is there as long as
// either has it open, and can be opened until its name is removed. Failures of the system come as
// boost::interprocess::interprocess_exception.

namespace orvan::physics
{

/// A part of a shared memory that stays mapped as long as any copy of this lives.
struct SharedRegion
{
    std::span<char> bytes;
    std::shared_ptr<const void> mapping;
};

class SharedMemory
{
public:
    /// No memory, of which there are no regions.
    SharedMemory() = default;

    static SharedMemory Create(const std::string& name, std::uint64_t size);
    static SharedMemory Open(const std::string& name);
    static void RemoveName(const std::string& name);

    /// Raises diag::LookupError "index is out of range" unless all of it lies in the memory. An empty region
    /// has no bytes.
    SharedRegion Map(std::uint64_t offset, std::uint64_t size) const;

private:
    std::shared_ptr<boost::interprocess::shared_memory_object> object_;
};

/// Works with std::lock_guard.
class SharedMutex
{
public:
    SharedMutex() = default;

    static SharedMutex Create(const std::string& name);
    static SharedMutex Open(const std::string& name);
    static void RemoveName(const std::string& name);

    /// The other process holds it for milliseconds. If it doesn't let go for seconds, it has died meanwhile:
    /// raises diag::RuntimeError "shared mutex is abandoned" then.
    void lock();
    void unlock();

private:
    std::shared_ptr<boost::interprocess::named_mutex> mutex_;
};

/// A name that nothing else has: the format with a random UUID in its braces.
std::string MakeUniqueName(const char* format);

} // namespace orvan::physics
