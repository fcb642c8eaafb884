#include "runtime/bits/os/fault_trap.hpp"

#include <csignal>
#include <cstdlib>
#include <pthread.h>
#include <sys/resource.h>
#include <ucontext.h>
#include <unwind.h>
#include <utility>

namespace orvan::rt::bits::os
{

struct FaultTrap::State
{
    void (*const raise)(const Fault&);
    State* const outer;
    const std::uintptr_t stackTop;
    stack_t oldSignalStack;
    char signalStack[64 * 1024]; // An overflow leaves no other room to throw in.
};

namespace
{

struct TrappedSignal
{
    int number;
    struct sigaction oldAction;
} trappedSignals[] = {{SIGSEGV, {}}, {SIGFPE, {}}, {SIGILL, {}}};

/// The innermost trap of the thread. Its storage is there from the start: a signal handler can't make any.
[[gnu::tls_model("initial-exec")]] constinit thread_local FaultTrap::State* current = nullptr;

/// The registers of the faulting code. An exception that leaves the signal handler unwinds from these.
using Registers = greg_t*;

std::uint64_t ReadLeb128(const std::uint8_t*& data)
{
    std::uint64_t value = 0;
    for (int shift = 0;; shift += 7)
    {
        const std::uint64_t byte = *data++;
        value |= (byte & 0x7F) << shift;
        if (byte < 0x80)
            return value;
    }
}

/// Whether a function lets exceptions pass at the place where a frame stands. What the compiler has listed
/// for it says so, or else std::terminate is called.
bool CanThrow(_Unwind_Context* frame)
{
    constexpr int kOmitted = 0xFF;

    const auto* data = static_cast<const std::uint8_t*>(_Unwind_GetLanguageSpecificData(frame));
    if (!data)
        return true;
    ++data; // the start of the landing pads, which is the function's
    if (*data++ != kOmitted)
        ReadLeb128(data); // the size of the list of types
    ++data;               // the format of this list, which is LEB128
    const std::uint64_t size = ReadLeb128(data);

    int isExact = 0;
    const std::uintptr_t place = _Unwind_GetIPInfo(frame, &isExact) - !isExact;
    for (const auto* const end = data + size; data < end;)
    {
        const std::uintptr_t start = _Unwind_GetRegionStart(frame) + ReadLeb128(data);
        const std::uint64_t length = ReadLeb128(data);
        ReadLeb128(data); // the landing pad
        ReadLeb128(data); // what is caught there
        if (place - start < length)
            return true;
    }
    return false;
}

/// Goes back to the innermost call from which an exception gets out. Compilers take it that calls of some
/// functions, and any use of the stack, never fail. The functions left here lose their destructors.
void LeaveWhatCannotThrow(const Registers registers)
{
    struct Search
    {
        const Registers registers;
        const std::uintptr_t fault;
        bool hasBegun = false;
        bool isLeaving = false;
    } search{registers, static_cast<std::uintptr_t>(registers[REG_RIP])};

    const auto visit = [](_Unwind_Context* frame, void* data)
    {
        constexpr std::pair<int, int> kPreserved[] = {{3, REG_RBX},  {6, REG_RBP},  {12, REG_R12},
                                                      {13, REG_R13}, {14, REG_R14}, {15, REG_R15}};
        Search& search = *static_cast<Search*>(data);
        search.hasBegun = search.hasBegun || _Unwind_GetIP(frame) == search.fault;
        if (!search.hasBegun)
            return _URC_NO_REASON;
        if (search.isLeaving)
        {
            search.registers[REG_RIP] = _Unwind_GetIP(frame) - 1;
            search.registers[REG_RSP] = _Unwind_GetCFA(frame);
            for (const auto& [column, place] : kPreserved)
                search.registers[place] = _Unwind_GetGR(frame, column);
        }
        search.isLeaving = !CanThrow(frame);
        return search.isLeaving || !_Unwind_GetLanguageSpecificData(frame) ? _URC_NO_REASON
                                                                           : _URC_END_OF_STACK;
    };
    _Unwind_Backtrace(visit, &search);
}

bool IsInStack(std::uintptr_t address, const Registers registers)
{
    constexpr int kRedZone = 128; // Functions may use as much below the stack pointer.
    return address + kRedZone >= static_cast<std::uintptr_t>(registers[REG_RSP]) &&
           address < current->stackTop;
}

/// The destructors run on the stack that has overflowed. Only the main thread's can grow.
void ExtendStack()
{
    rlimit limit;
    if (::getrlimit(RLIMIT_STACK, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY)
    {
        limit.rlim_cur += 64 * 1024;
        ::setrlimit(RLIMIT_STACK, &limit);
    }
}

Fault MakeMemoryFault(const siginfo_t& info, const Registers registers)
{
    constexpr int kPageFault = 14;
    constexpr int kWrite = 2;
    constexpr int kExecute = 16;

    // The processor doesn't tell an address that can't exist at all.
    if (registers[REG_TRAPNO] != kPageFault)
        return {Fault::kAccessViolation, "access", ~std::uintptr_t{0}};

    const auto address = reinterpret_cast<std::uintptr_t>(info.si_addr);
    if (registers[REG_ERR] & kExecute)
    {
        // There is no function here to unwind, only the call that led nowhere.
        registers[REG_RIP] = *reinterpret_cast<const greg_t*>(registers[REG_RSP]) - 1;
        registers[REG_RSP] += sizeof(greg_t);
        return {Fault::kAccessViolation, "execute", address};
    }
    if (IsInStack(address, registers))
    {
        ExtendStack();
        return {Fault::kStackOverflow};
    }
    return {Fault::kAccessViolation, registers[REG_ERR] & kWrite ? "write" : "read", address};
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

void OnSignal(int signal, siginfo_t* info, void* context)
{
    const bool isFault = info->si_code > 0 && (signal != SIGFPE || info->si_code == FPE_INTDIV);
    if (current && isFault)
    {
        const Registers registers = static_cast<ucontext_t*>(context)->uc_mcontext.gregs;
        const Fault fault = signal == SIGSEGV  ? MakeMemoryFault(*info, registers)
                            : signal == SIGFPE ? Fault{Fault::kIntegerDivideByZero}
                                               : Fault{Fault::kIllegalInstruction};
        LeaveWhatCannotThrow(registers);
        current->raise(fault);
    }
    for (const TrappedSignal& trapped : trappedSignals)
    {
        if (trapped.number == signal)
            PassOn(trapped.oldAction, signal, info, context);
    }
}

std::uintptr_t GetStackTop()
{
    void* bottom = nullptr;
    std::size_t size = 0;
    pthread_attr_t attributes;
    if (::pthread_getattr_np(::pthread_self(), &attributes) == 0)
    {
        ::pthread_attr_getstack(&attributes, &bottom, &size);
        ::pthread_attr_destroy(&attributes);
    }
    return reinterpret_cast<std::uintptr_t>(bottom) + size;
}

} // namespace

FaultTrap::FaultTrap(void (*raise)(const Fault&)) : state_(new State{raise, current, GetStackTop(), {}, {}})
{
    const stack_t signalStack{state_->signalStack, 0, sizeof(state_->signalStack)};
    ::sigaltstack(&signalStack, &state_->oldSignalStack);
    if (!current)
    {
        // The CPU driver of OpenCL would put a handler of its own in the place of ours.
        ::setenv("POCL_SIGFPE_HANDLER", "0", false);

        struct sigaction action = {};
        action.sa_sigaction = &OnSignal;
        // An exception that leaves the handler doesn't unblock the signal, so it isn't blocked at all.
        action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
        for (TrappedSignal& trapped : trappedSignals)
            ::sigaction(trapped.number, &action, &trapped.oldAction);
    }
    current = state_.get();
}

FaultTrap::~FaultTrap()
{
    current = state_->outer;
    if (!current)
    {
        for (const TrappedSignal& trapped : trappedSignals)
            ::sigaction(trapped.number, &trapped.oldAction, nullptr);
    }
    ::sigaltstack(&state_->oldSignalStack, nullptr);
}

} // namespace orvan::rt::bits::os
