/*
 * Swaps the log output for a recorder and checks that a Display category drops a Log message and
 * keeps an Error.
 */
#include "engine/core/log.hpp"

#include <gtest/gtest.h>

#include <string>

TEST(Log, KeepsWhatItsCategoryWants)
{
    std::string lines;
    const FLogOutput output =
        std::exchange(GLogOutput, [&](const FLogCategory& category, ELogVerbosity, std::string_view text)
                      { lines += std::string(category.name) + ": " + std::string(text) + '\n'; });
    const FLogCategory category = {"Test", ELogVerbosity::Display};
    Log(category, ELogVerbosity::Log, "detail");
    Log(category, ELogVerbosity::Error, "error");
    ReportScriptWarning("warning");
    // The recorder refers to the local lines, so it has to go before they do.
    GLogOutput = output;
    EXPECT_EQ(lines, "Test: error\nLogScript: warning\n");
}
