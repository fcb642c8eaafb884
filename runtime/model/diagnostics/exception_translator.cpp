/*
 * Turns faults of the processor and pure virtual calls into C++ exceptions. While a translator
 * lives, its trap hands faults to TranslateStructuredException, which throws a SehError with the
 * code, a phrase and, for memory faults, the address. The translator also counts itself in
 * translatorCount, by which __cxa_pure_virtual chooses between throwing a PureCallError and ending
 * the process.
 */
#include "runtime/model/diagnostics/exception_translator.hpp"

#include "runtime/bits/error/error.hpp"

#include <atomic>
#include <cstdio>
#include <cxxabi.h>
#include <exception>

namespace orvan::rt::diag
{

namespace
{

using bits::os::Fault;

// A count and not a flag, as translators may overlap: pure virtual calls throw until the last one
// is gone. It is atomic because such a call may come on any thread.
std::atomic<int> translatorCount = 0;

class ProcessExceptionTranslator final : public ExceptionTranslator
{
public:
    ProcessExceptionTranslator() { ++translatorCount; }

    ~ProcessExceptionTranslator() override { --translatorCount; }

private:
    const bits::os::FaultTrap trap_{&TranslateStructuredException};
};

const_string PhraseOf(std::uint32_t code)
{
    switch (code)
    {
    case Fault::kAccessViolation:
        return "access violation";
    case Fault::kInvalidPage:
        return "invalid page";
    case Fault::kIllegalInstruction:
        return "illegal instruction";
    case Fault::kDatatypeMisalignment:
        return "datatype misalignment";
    case Fault::kIntegerDivideByZero:
        return "integer divide by zero";
    case Fault::kPrivilegedInstruction:
        return "privileged instruction";
    default:
        return "structured exception occurred";
    }
}

} // namespace

std::unique_ptr<ExceptionTranslator> CreateProcessExceptionTranslator()
{
    return std::make_unique<ProcessExceptionTranslator>();
}

void TranslateStructuredException(const Fault& fault)
{
    SehError error;
    error << SehCodeInfo(fault.code) << PhraseInfo(PhraseOf(fault.code));
    if (fault.code == Fault::kAccessViolation || fault.code == Fault::kInvalidPage)
    {
        char text[128];
        // A text too long for the buffer is cut, not overrun. The address 16 is shown as 0X10, and
        // zero as a plain 0.
        std::snprintf(text, sizeof(text),
                      "Application tried to %s memory at address %#lX which is inaccessible.", fault.access,
                      fault.address);
        error << MakeDetailsInfo(text);
    }
    ThrowError(error);
}

} // namespace orvan::rt::diag

/// What a call of a pure virtual function runs into. It replaces the function of the language's own runtime,
/// which ends the process.
extern "C" void __cxxabiv1::__cxa_pure_virtual()
{
    // std::terminate doesn't return, so the throw below is reached only while a translator lives.
    if (orvan::rt::diag::translatorCount == 0)
    {
        std::fputs("pure virtual method called\n", stderr);
        std::terminate();
    }
    orvan::rt::diag::PureCallError error;
    error << orvan::rt::diag::PhraseInfo("pure virtual function call");
    orvan::rt::diag::ThrowError(error);
}
