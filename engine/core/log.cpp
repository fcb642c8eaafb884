#include "engine/core/log.hpp"

#include <cstdlib>
#include <iostream>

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

void ReportFatalError(std::string_view text)
{
    GFatalErrorHandler(text);
}
