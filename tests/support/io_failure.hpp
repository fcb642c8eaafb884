/*
 * Turns an I/O error into one string, so that a test can compare phrase, path and system code at
 * once.
 */
#pragma once

#include "runtime/bits/storage/filesystem/error.hpp"

#include <string>

namespace orvan::testing
{

inline std::string DescribeIoFailure(std::string_view phrase, const boost::filesystem::path& path, int code)
{
    // Phrase "Cannot open", path "/tmp/a" and code 2 give "Cannot open: /tmp/a, 2".
    return std::string(phrase) + ": " + path.string() + ", " + std::to_string(code);
}

/// What an action's diag::IoError says, in the words of DescribeIoFailure, or "" if there is none.
template <typename Action>
std::string IoFailureOf(Action&& action)
{
    try
    {
        action();
    }
    catch (const rt::diag::IoError& error)
    {
        const auto* phrase = boost::get_error_info<rt::diag::PhraseInfo>(error);
        const auto* path = boost::get_error_info<rt::bits::fs::PathInfo>(error);
        const auto* code = boost::get_error_info<rt::diag::ErrorCodeInfo>(error);
        // A missing detail is replaced, with "no path" or -1, so the comparison shows the gap.
        // Other exceptions reach the caller.
        return DescribeIoFailure(phrase ? *phrase : const_string(), path ? *path : "no path",
                                 code ? code->value() : -1);
    }
    return "";
}

} // namespace orvan::testing
