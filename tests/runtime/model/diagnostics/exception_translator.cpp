/*
 * Provokes memory faults, arithmetic traps, signals and pure virtual calls, and checks which of
 * them turn into exceptions and which still end the process. ReportOf runs a failing function and
 * turns what it catches into one line of text to compare. The hardware faults run in child
 * processes of death tests, since signal handling, floating-point traps and exit codes belong to a
 * whole process. Translation lasts as long as the object from CreateProcessExceptionTranslator, so
 * a test that needs it keeps that object in a local variable.
 */
#include "runtime/model/diagnostics/exception_translator.hpp"

#include "runtime/model/data/document.hpp"
#include "runtime/model/diagnostics/exception_record.hpp"

#include <gtest/gtest.h>

#include <cfenv>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <iostream>
#include <memory>
#include <thread>
#include <tuple>

namespace orvan::rt::diag
{

namespace
{

using bits::os::Fault;

// The sanitizers would report these faults before the processor does.
#define ORVAN_FAULTY [[gnu::noinline]] __attribute__((no_sanitize("address", "undefined")))

ORVAN_FAULTY void WriteToNull()
{
    // The pointer itself is volatile too, so the compiler can't take it for null and has to make
    // the store.
    volatile int* volatile target = nullptr;
    *target = 1;
}

ORVAN_FAULTY void DivideByZero()
{
    volatile int value = 0;
    value = 1 / value;
}

ORVAN_FAULTY void CallNowhere()
{
    void (*volatile function)() = nullptr;
    function();
}

ORVAN_FAULTY void RunIllegalInstruction()
{
    asm volatile("ud2");
}

ORVAN_FAULTY void DivideByFloatingZero()
{
    volatile double value = 0;
    value = 1 / value;
}

/// No exception may get out of there, past a lock that is held.
ORVAN_FAULTY void ReadNullInLibrary()
{
    std::FILE* volatile nowhere = nullptr;
    std::fgetc(nowhere);
}

// The addition and the destruction of node come after the inner call, so it can't become a jump,
// and each level uses up more stack until none is left.
ORVAN_FAULTY int Recurse(int depth)
{
    const auto node = std::make_unique<int>(depth);
    return depth < 0 ? 0 : Recurse(depth + 1) + *node;
}

// Goes back to 0 only if unwinding destroys each Counted, which SurviveFaults tells its parent by
// the exit code.
int liveCount = 0;

struct Counted
{
    [[gnu::noinline]] Counted() { ++liveCount; }

    [[gnu::noinline]] ~Counted() { --liveCount; }
};

class Abstract
{
public:
    // While this constructor runs, the object isn't a Concrete yet, so the call meets the pure
    // virtual function.
    Abstract() { CallVirtually(); }

private:
    // A compiler takes the only function that is there.
    [[gnu::noinline, gnu::optimize("no-devirtualize")]] void CallVirtually() { Call(); }

    virtual void Call() = 0;
};

class Concrete : public Abstract
{
    void Call() override {}
};

/// What is reported of a fault, on one line.
std::string ReportOf(const std::function<void()>& fail)
{
    try
    {
        const Counted counted;
        fail();
    }
    catch (...)
    {
        const TagTree record = MakeExceptionRecord();
        return std::string(Text(Resolve(record, "Category"))) + ": " +
               std::string(Text(Resolve(record, "Message"))) + "\n";
    }
    return "Nothing happened.\n";
}

/// Runs in a child process, which reports what it caught.
void SurviveFaults()
{
    const auto translator = CreateProcessExceptionTranslator();
    CreateProcessExceptionTranslator(); // One that is gone again leaves the outer one in charge.
    ::feenableexcept(FE_DIVBYZERO);
    // Two faults come a second time, because a signal left blocked or a trap left switched off by
    // the first one would show only then.
    for (void (*const fault)() : {WriteToNull, DivideByZero, RunIllegalInstruction, DivideByFloatingZero,
                                  DivideByFloatingZero, WriteToNull})
        std::cerr << ReportOf(fault);
    std::exit(liveCount);
}

/// The sanitizers end a process in a way of their own.
bool IsCrash(int status)
{
    // The status is the raw one from waiting for the child, so a signal and an exit code other
    // than 0 both count.
    return status != 0;
}

} // namespace

TEST(ExceptionTranslatorDeathTest, LetsTheProcessGoOnAfterFaults)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "The thread sanitizer takes it that every signal handler returns.";
#endif
    EXPECT_EXIT(SurviveFaults(), ::testing::ExitedWithCode(0),
                "Fatal: Error occurred: access violation.\n"
                "Fatal: Error occurred: integer divide by zero.\n"
                "Fatal: Error occurred: illegal instruction.\n"
                "Fatal: Error occurred: structured exception occurred.\n"
                "Fatal: Error occurred: structured exception occurred.\n"
                "Fatal: Error occurred: access violation.\n");
}

TEST(ExceptionTranslatorDeathTest, LeavesTheRestToWhoWasThereBefore)
{
    const auto translator = CreateProcessExceptionTranslator();
    // A fault that was translated would let ReportOf return, and the death test would fail because
    // the child is still alive.
    for (void (*const fault)() : {ReadNullInLibrary, CallNowhere, +[] { Recurse(0); }})
        EXPECT_EXIT(ReportOf(fault), IsCrash, "");
    // The translator was created on the main thread, and a memory fault on another thread is not
    // translated.
    EXPECT_EXIT(std::thread(WriteToNull).join(), IsCrash, "");
    // This signal is sent by a call and not by a faulting instruction.
    EXPECT_EXIT(std::raise(SIGFPE), IsCrash, "");
}

TEST(ExceptionTranslatorDeathTest, EndsWithItsLife)
{
    CreateProcessExceptionTranslator();
    EXPECT_EXIT(WriteToNull(), IsCrash, "");
    EXPECT_EXIT(Concrete(), IsCrash, "pure virtual method called");
}

TEST(ExceptionTranslator, TellsWhatTheFaultWas)
{
    const std::tuple<Fault, std::string, std::string> cases[] = {
        {{0xC0000005, "read", 0}, "access violation", "read memory at address 0 "},
        {{0xC0000006, "write", 0xAB12}, "invalid page", "write memory at address 0XAB12 "},
        {{0xC0000094}, "integer divide by zero", ""},
        {{0xC0000090}, "structured exception occurred", ""},
    };
    for (const auto& [fault, phrase, access] : cases)
    {
        try
        {
            TranslateStructuredException(fault);
        }
        catch (const FatalError& error)
        {
            EXPECT_EQ(*boost::get_error_info<SehCodeInfo>(error), fault.code);
            EXPECT_EQ(*boost::get_error_info<PhraseInfo>(error), phrase);
            // Null when the fault names no access, as for 0xC0000094. The write to 0xAB12 gives
            // "Application tried to write memory at address 0XAB12 which is inaccessible."
            const const_string* const details = boost::get_error_info<DetailsInfo>(error);
            EXPECT_EQ(details ? std::string(*details) : "",
                      access.empty() ? "" : "Application tried to " + access + "which is inaccessible.");
        }
    }
}

TEST(ExceptionTranslator, TranslatesPureCallsOnEveryThread)
{
    const auto translator = CreateProcessExceptionTranslator();
    std::string report;
    std::thread([&] { report = ReportOf([] { Concrete(); }); }).join();
    EXPECT_EQ(report, "Fatal: Error occurred: pure virtual function call.\n");
}

} // namespace orvan::rt::diag
