#pragma once

#include "runtime/bits/container/ttree/core.hpp"
#include "runtime/bits/error/error.hpp"

#include <exception>
#include <string>
#include <string_view>

// How an exception is reported. Functions that aren't given one are called while it is being handled, and
// leave it in place.

namespace orvan::rt::diag
{

namespace args
{

/// What a function does with an exception that it meets while it reports one.
enum class Propagation
{
    Suppress,
    Rethrow,
};

} // namespace args

/// A document that tells more of an error. Its report holds a copy.
using ContentInfo = boost::error_info<struct ContentInfoTag, TagTree>;

/// The report that scripts and peers get:
///
///     Name      the class of the exception, or "UnknownError"
///     Message   a sentence, but for an error without a phrase
///     Content   what ContentInfo holds, if there is one
///     Details   all that is known
///     Category  "Fatal", "Construe", "Composition", "Value", "Logic", "Io", "Os", "Runtime", "Generic" or
///               "Unknown"
///
/// If making it fails and that is suppressed, it ends early.
TagTree MakeExceptionRecord(args::Propagation propagation = args::Propagation::Suppress);

/// The record's "Details". If making them fails and that is suppressed, they say so.
std::string MakeExceptionDescription(args::Propagation propagation = args::Propagation::Suppress);

/// The same of a given error.
std::string MakeExceptionDescription(const boost::exception& error,
                                     args::Propagation propagation = args::Propagation::Suppress);
std::string MakeExceptionDescription(const std::exception& error,
                                     args::Propagation propagation = args::Propagation::Suppress);

/// The record's "Category".
const_string ClassifyException();

/// What went wrong, where and with what, in one line for the user of a program:
///
///     configuration.yaml:3:5: did not find expected ',' or ']'
///     Runtime.Communication.Tcp.Gateway: Address already in use
std::string SummarizeException();

/// The "Message" of a record for people to read: with the file, the name and the path that the error is
/// about, as far as the record's "Details" tell them.
std::string AddSubject(std::string_view message, std::string_view details);

namespace detail
{

/// The bare name of a thrown class: without the wrapper that Boost throws it in, and without the keywords
/// that some compilers put before it.
std::string_view CleanTypeName(std::string_view name);

} // namespace detail

} // namespace orvan::rt::diag
