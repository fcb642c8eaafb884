#pragma once

#include <cstdint>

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
    static constexpr std::uint32_t kFloatDivideByZero = 0xC000008E;
    static constexpr std::uint32_t kFloatInexactResult = 0xC000008F;
    static constexpr std::uint32_t kFloatInvalidOperation = 0xC0000090;
    static constexpr std::uint32_t kFloatOverflow = 0xC0000091;
    static constexpr std::uint32_t kFloatUnderflow = 0xC0000093;
    static constexpr std::uint32_t kIntegerDivideByZero = 0xC0000094;
    static constexpr std::uint32_t kPrivilegedInstruction = 0xC0000096;

    std::uint32_t code;
    /// What the code did with the memory at the address: "read", "write", or "access" for either of them.
    const char* access = "access";
    std::uintptr_t address = 0;
};

/// Hands faults of the thread that makes it to a function, which must throw. It is as if the faulting
/// instruction had thrown.
///
/// That holds for instructions of our own code only. A fault in a library, which may hold a lock, the end of
/// the stack, the faults of other threads and signals that somebody sent keep the action that was there
/// before, which mostly ends the process. Traps nest, but only one thread may have them.
class FaultTrap
{
public:
    using Raise = void (*)(const Fault&);

    explicit FaultTrap(Raise raise);
    FaultTrap(const FaultTrap&) = delete;
    ~FaultTrap();

private:
    const Raise outer_;
};

} // namespace orvan::rt::bits::os
