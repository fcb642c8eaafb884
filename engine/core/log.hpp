#pragma once

#include <functional>
#include <string_view>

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

/// What ends the process when it can't go on.
extern std::function<void(std::string_view)> GFatalErrorHandler;

void ReportFatalError(std::string_view text);
