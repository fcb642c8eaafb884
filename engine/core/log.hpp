#pragma once

#include <functional>
#include <string_view>
#include <type_traits>

enum class ELogVerbosity
{
    NoLogging,
    Fatal,
    Error,
    Warning,
    Display,
    Log,
    Verbose,
    VeryVerbose
};

/// What a line is about, and how much detail is wanted of that.
struct FLogCategory
{
    const char* name;
    ELogVerbosity verbosity = ELogVerbosity::Log;
};

/// Of the engine itself.
inline FLogCategory LogEngine = {"LogEngine"};
/// What scripts are told of their mistakes.
inline FLogCategory LogScript = {"LogScript"};

using FLogOutput = std::function<void(const FLogCategory&, ELogVerbosity, std::string_view)>;

/// Where lines go: at first to the console.
extern FLogOutput GLogOutput;

/// Writes a line, unless its category is less verbose.
void Log(const FLogCategory& category, ELogVerbosity verbosity, std::string_view text);

/// Tells a script of its mistake.
inline void ReportScriptWarning(std::string_view text)
{
    Log(LogScript, ELogVerbosity::Warning, text);
}

/// Tells of the exception being handled, which has ended something. What fails again and again is told once
/// in a second; false when it isn't told now.
bool LogFailure(std::string_view what) noexcept;

/// The same on the game thread, where the listener is told, too.
void ReportFailure(std::string_view what) noexcept;

/// Is told what has failed, while the exception is being handled.
inline std::function<void(std::string_view what)> GFailureListener;

/// Does something for others, such as calling their handler or tick. An error ends there and is reported, so
/// that the next one is called. What it was is a text, or a function that makes it.
template <typename Name, typename Action>
void Guard(const Name& name, const Action& action)
{
    try
    {
        action();
    }
    catch (...)
    {
        if constexpr (std::is_invocable_v<Name>)
            ReportFailure(name());
        else
            ReportFailure(name);
    }
}

/// What ends the process when it can't go on.
extern std::function<void(std::string_view)> GFatalErrorHandler;

void ReportFatalError(std::string_view text);
