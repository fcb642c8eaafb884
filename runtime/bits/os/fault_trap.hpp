#pragma once

#include <cstdint>
#include <memory>

namespace orvan::rt::bits::os
{

/// What the processor objected to in the running code.
struct Fault
{
    // Reports on any system use these numbers.
    static constexpr std::uint32_t kAccessViolation = 0xC0000005;
    static constexpr std::uint32_t kInvalidPage = 0xC0000006;
    static constexpr std::uint32_t kIllegalInstruction = 0xC000001D;
    static constexpr std::uint32_t kDatatypeMisalignment = 0x80000002;
    static constexpr std::uint32_t kIntegerDivideByZero = 0xC0000094;
    static constexpr std::uint32_t kPrivilegedInstruction = 0xC0000096;
    static constexpr std::uint32_t kStackOverflow = 0xC00000FD;

    std::uint32_t code;
    /// What the code did with the memory at the address: "read", "write", "execute", or "access" for any of
    /// them.
    const char* access = "access";
    std::uintptr_t address = 0;
};

/// Hands the faults of the thread that makes it to a function, which must throw. It is as if the faulting
/// code had thrown, but functions from which no exception can come are left without their destructors.
///
/// Other threads, and signals that somebody sent, keep the action that was there before. Only the main thread
/// is sure to have room on its stack for destructors after an overflow. Traps nest, but only one thread may
/// have them.
class FaultTrap
{
public:
    explicit FaultTrap(void (*raise)(const Fault&));
    ~FaultTrap();

    struct State;

private:
    const std::unique_ptr<State> state_;
};

} // namespace orvan::rt::bits::os
