#pragma once

#include "runtime/bits/container/string/format.hpp"

#include <initializer_list>
#include <memory>
#include <string_view>

namespace orvan::rt::diag::log
{

enum class Severity
{
    Trace,
    Debug,
    Info,
    Warning,
    Error,
    Critical,
};

/// Writes records under the category and the channel that it was created with.
///
/// A plain logger serves one thread at a time, a locked one any number. It may outlive the controller that
/// made it; what it writes then goes nowhere.
class Logger
{
public:
    virtual ~Logger() = default;

    /// The message is put together only if a sink wants the record.
    virtual void Write(Severity severity, std::string_view format,
                       std::initializer_list<bits::str::FormatArgument> arguments) = 0;
};

/// Writes a record, if there is a logger:
///
///     log::Write(logger_, log::Severity::Info, "Connection established (Endpoint={}).", endpoint);
template <typename... Arguments>
void Write(const std::unique_ptr<Logger>& logger, Severity severity, const const_string& format,
           const Arguments&... arguments)
{
    if (logger)
        logger->Write(severity, format, {bits::str::FormatArgument(arguments)...});
}

} // namespace orvan::rt::diag::log
