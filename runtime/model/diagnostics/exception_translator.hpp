#pragma once

#include "runtime/bits/os/fault_trap.hpp"

#include <memory>

namespace orvan::rt::diag
{

/// Turns faults of the program into errors, as long as it lives: those of the processor in our own code, on
/// the thread that makes it, and pure virtual calls on all threads.
class ExceptionTranslator
{
public:
    virtual ~ExceptionTranslator() = default;
};

/// Translators are dropped in reverse order, on the thread that made them.
std::unique_ptr<ExceptionTranslator> CreateProcessExceptionTranslator();

/// Throws a SehError.
[[noreturn]] void TranslateStructuredException(const bits::os::Fault& fault);

} // namespace orvan::rt::diag
