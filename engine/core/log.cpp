/*
 * Writes log lines and reports failures. A failure becomes a text, which is dropped if the same
 * one was told within the last second, and only what is told reaches the listener. LogFailure and
 * ReportFailure have to be called while an exception is being handled, since the text is made from
 * it.
 */
#include "engine/core/log.hpp"

#include "runtime/model/diagnostics/exception_record.hpp"

#include <chrono>
#include <cstdlib>
#include <iostream>
#include <mutex>
#include <string>
#include <unordered_map>

namespace
{

/// Whether a text wasn't told during the last second.
bool IsNews(const std::string& text)
{
    using Clock = std::chrono::steady_clock;
    constexpr std::size_t kMaxTexts = 1000;
    static std::mutex mutex;
    static std::unordered_map<std::string, Clock::time_point> lastTimes;

    const std::lock_guard lock(mutex);
    // Keeps the map from growing without end; a text forgotten this way may be told again within
    // the second.
    if (lastTimes.size() >= kMaxTexts)
        lastTimes.clear();
    const Clock::time_point now = Clock::now();
    const auto [last, isNew] = lastTimes.try_emplace(text, now);
    if (!isNew && now - last->second < std::chrono::seconds(1))
        return false;
    // Only a told text sets the time, so a failure at 0, 0.4, 0.8 and 1.2 seconds is told at 0 and
    // 1.2 instead of falling silent for good.
    last->second = now;
    return true;
}

} // namespace

FLogOutput GLogOutput = [](const FLogCategory& category, ELogVerbosity, std::string_view text)
{ std::clog << category.name << ": " << text << std::endl; };

std::function<void(std::string_view)> GFatalErrorHandler = [](std::string_view text)
{
    std::cerr << "Fatal error: " << text << std::endl;
    std::abort();
};

void Log(const FLogCategory& category, ELogVerbosity verbosity, std::string_view text)
{
    if (verbosity <= category.verbosity)
        GLogOutput(category, verbosity, text);
}

bool LogFailure(std::string_view what) noexcept
{
    try
    {
        const std::string text =
            std::string(what).append(" has failed: ").append(orvan::rt::diag::SummarizeException());
        const bool isNews = IsNews(text);
        if (isNews)
            Log(LogScript, ELogVerbosity::Error, text);
        return isNews;
    }
    catch (...)
    {
        return false; // there is nobody left to tell
    }
}

void ReportFailure(std::string_view what) noexcept
{
    if (!LogFailure(what))
        return;
    try
    {
        if (const auto listener = GFailureListener) // which may be replaced meanwhile
            listener(what);
    }
    catch (...)
    {
        // Not ReportFailure, which would call the failing listener again.
        LogFailure("The listener to failures");
    }
}

void ReportFatalError(std::string_view text)
{
    GFatalErrorHandler(text);
}
