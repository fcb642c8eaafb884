#include "runtime/bits/os/fault_trap.hpp"

#include <cassert>
#include <cfenv>
#include <csignal>
#include <cstdlib>
#include <dlfcn.h>
#include <ucontext.h>

// An exception that leaves a signal handler unwinds from the faulting instruction. This needs code that is
// compiled with -fnon-call-exceptions and -fasynchronous-unwind-tables, as all of ours is: there the compiler
// expects an exception from every instruction that may fault, but for those that use the stack. Where none
// may get out, such as from a noexcept function, std::terminate is called.

#if !defined(__x86_64__) || !defined(__linux__)
#error "The registers and error codes below are those of x86-64 on Linux."
#endif

namespace orvan::rt::bits::os
{

namespace
{

struct TrappedSignal
{
    int number;
    struct sigaction oldAction;
} trappedSignals[] = {{SIGSEGV, {}}, {SIGFPE, {}}, {SIGILL, {}}};

// The storage of both is there from the start: a signal handler can't make any.

/// The function of the thread's innermost trap.
[[gnu::tls_model("initial-exec")]] constinit thread_local FaultTrap::Raise current = nullptr;

/// A place of the thread's stack that was in use when its first trap was made.
[[gnu::tls_model("initial-exec")]] constinit thread_local std::uintptr_t usedStack = 0;

/// Whether an instruction belongs to the program or library that this function is in.
bool IsOurCode(greg_t instruction)
{
    dl_find_object ours;
    dl_find_object faulting;
    return ::_dl_find_object(reinterpret_cast<void*>(&IsOurCode), &ours) == 0 &&
           ::_dl_find_object(reinterpret_cast<void*>(instruction), &faulting) == 0 &&
           ours.dlfo_link_map == faulting.dlfo_link_map;
}

std::uint32_t ArithmeticFaultCode(int signalCode)
{
    switch (signalCode)
    {
    case FPE_INTDIV:
        return Fault::kIntegerDivideByZero;
    case FPE_FLTDIV:
        return Fault::kFloatDivideByZero;
    case FPE_FLTOVF:
        return Fault::kFloatOverflow;
    case FPE_FLTUND:
        return Fault::kFloatUnderflow;
    case FPE_FLTRES:
        return Fault::kFloatInexactResult;
    default:
        return Fault::kFloatInvalidOperation;
    }
}

Fault MakeMemoryFault(const siginfo_t& info, const greg_t* registers)
{
    constexpr int kPageFault = 14;
    constexpr int kWrite = 2;

    // The processor doesn't tell an address that can't exist at all.
    if (registers[REG_TRAPNO] != kPageFault)
        return {Fault::kAccessViolation, "access", ~std::uintptr_t{0}};
    return {Fault::kAccessViolation, registers[REG_ERR] & kWrite ? "write" : "read",
            reinterpret_cast<std::uintptr_t>(info.si_addr)};
}

/// Goes back to the rounding and the traps of the faulting code. The handler has been given the usual ones.
void RestoreArithmetic(const _libc_fpstate& saved)
{
    std::fenv_t environment;
    std::fegetenv(&environment);
    environment.__control_word = saved.cwd;
    environment.__mxcsr = saved.mxcsr;
    std::fesetenv(&environment);
}

/// Does what would have been done without a trap.
void PassOn(const struct sigaction& action, int signal, siginfo_t* info, void* context)
{
    if (action.sa_flags & SA_SIGINFO)
        action.sa_sigaction(signal, info, context);
    else if (action.sa_handler != SIG_DFL && action.sa_handler != SIG_IGN)
        action.sa_handler(signal);
    else
    {
        // The code runs into its fault again. A signal that was sent is sent again.
        ::sigaction(signal, &action, nullptr);
        if (info->si_code <= 0)
            ::raise(signal);
    }
}

/// Whether the code has run out of stack: below what was in use already, only a page that it lacks can fault.
bool IsEndOfStack(const siginfo_t& info, const greg_t* registers)
{
    constexpr int kRedZone = 128; // Functions may use as much below the stack pointer.
    const auto address = reinterpret_cast<std::uintptr_t>(info.si_addr);
    return address + kRedZone >= static_cast<std::uintptr_t>(registers[REG_RSP]) && address < usedStack;
}

void OnSignal(int signal, siginfo_t* info, void* context)
{
    const mcontext_t& machine = static_cast<ucontext_t*>(context)->uc_mcontext;
    const bool isFault = info->si_code > 0;
    if (current && isFault && IsOurCode(machine.gregs[REG_RIP]) &&
        !(signal == SIGSEGV && IsEndOfStack(*info, machine.gregs)))
    {
        RestoreArithmetic(*machine.fpregs);
        current(signal == SIGSEGV  ? MakeMemoryFault(*info, machine.gregs)
                : signal == SIGFPE ? Fault{ArithmeticFaultCode(info->si_code)}
                                   : Fault{Fault::kIllegalInstruction});
    }
    for (const TrappedSignal& trapped : trappedSignals)
    {
        if (trapped.number == signal)
            PassOn(trapped.oldAction, signal, info, context);
    }
}

} // namespace

FaultTrap::FaultTrap(Raise raise) : outer_(current)
{
    assert(raise);
    if (!outer_)
    {
        // The CPU driver of OpenCL would put a handler of its own in the place of ours.
        ::setenv("POCL_SIGFPE_HANDLER", "0", false);

        usedStack = reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0));
        struct sigaction action = {};
        action.sa_sigaction = &OnSignal;
        // An exception that leaves the handler doesn't unblock the signal, so it isn't blocked at all.
        action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
        for (TrappedSignal& trapped : trappedSignals)
            ::sigaction(trapped.number, &action, &trapped.oldAction);
    }
    current = raise;
}

FaultTrap::~FaultTrap()
{
    assert(current); // else this isn't the thread that made it
    current = outer_;
    if (!outer_)
    {
        for (const TrappedSignal& trapped : trappedSignals)
            ::sigaction(trapped.number, &trapped.oldAction, nullptr);
    }
}

} // namespace orvan::rt::bits::os
