#pragma once

#include "runtime/bits/container/ttree/error.hpp"

#include <string>

namespace orvan::testing
{

/// What an action's error of the given class says: its phrase, and behind a colon the name, source text,
/// query, position or system code that it is about. "" if there is no error.
template <typename Error, typename Action>
std::string FailureOf(Action&& action)
{
    try
    {
        action();
        return "";
    }
    catch (const Error& error)
    {
        std::string text(*boost::get_error_info<rt::diag::PhraseInfo>(error));
        const auto append = [&]<typename Detail>(Detail*)
        {
            if (const auto* const detail = boost::get_error_info<Detail>(error))
                text.append(": ").append(*detail);
        };
        append(static_cast<rt::diag::NameInfo*>(nullptr));
        append(static_cast<rt::diag::SourceInfo*>(nullptr));
        append(static_cast<rt::bits::ttree::QueryInfo*>(nullptr));
        if (const auto* const position = boost::get_error_info<rt::diag::PositionInfo>(error))
            text += ": " + std::to_string(*position);
        if (const auto* const code = boost::get_error_info<rt::diag::ErrorCodeInfo>(error))
            text += ": " + code->message();
        return text;
    }
}

} // namespace orvan::testing
