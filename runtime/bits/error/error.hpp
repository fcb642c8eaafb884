#pragma once

#include "runtime/bits/container/string/const_string.hpp"

#include <boost/current_function.hpp>
#include <boost/exception/exception.hpp>
#include <boost/exception/get_error_info.hpp>
#include <boost/exception/info.hpp>
#include <boost/system/error_code.hpp>

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <typeinfo>

namespace orvan::rt::diag
{

/// The root of all errors. An error class has no members: what it says travels as details, and its class
/// is there to be caught by. Peers and scripts are told its name, so that no error may be renamed or moved.
struct Error : virtual boost::exception
{
};

namespace detail
{

class StdLogicError : public std::logic_error
{
public:
    StdLogicError() : std::logic_error("logic error") {}
};

class StdRuntimeError : public std::runtime_error
{
public:
    StdRuntimeError() : std::runtime_error("runtime error") {}
};

template <typename Value>
struct ValueInfoTag;

} // namespace detail

// Misuse, wrong values and wrong states.
// clang-format off
struct LogicError : virtual Error, virtual detail::StdLogicError {};
struct ValueError : virtual LogicError {};
struct ArgumentError : virtual ValueError {};
struct CastError : virtual ValueError {};
struct LookupError : virtual ValueError {};
struct DomainError : virtual ValueError {};
struct NotImplementedError : virtual LogicError {};

// What the outside world does to us.
struct RuntimeError : virtual Error, virtual detail::StdRuntimeError {};
struct IoError : virtual RuntimeError {};
struct OsError : virtual RuntimeError {};
struct ParseError : virtual RuntimeError {};
struct SerializationError : virtual RuntimeError {};

// Faults of the program itself. A handler for std::exception does not see them.
struct FatalError : virtual Error {};
struct SehError : virtual FatalError {};
struct PureCallError : virtual FatalError {};
// clang-format on

/// A short phrase without a final full stop, mostly in lower case.
using PhraseInfo = boost::error_info<struct PhraseInfoTag, const_string>;
/// A whole sentence, shown as it is.
using ParagraphInfo = boost::error_info<struct ParagraphInfoTag, const_string>;
using DetailsInfo = boost::error_info<struct DetailsInfoTag, const_string>;
using ApiInfo = boost::error_info<struct ApiInfoTag, const_string>;
using SourceInfo = boost::error_info<struct SourceInfoTag, const_string>;
using TargetInfo = boost::error_info<struct TargetInfoTag, const_string>;
using NameInfo = boost::error_info<struct NameInfoTag, const_string>;
using FunctionInfo = boost::error_info<struct FunctionInfoTag, const_string>;
using OrdinalInfo = boost::error_info<struct OrdinalInfoTag, std::int64_t>;
using PositionInfo = boost::error_info<struct PositionInfoTag, std::int64_t>;
using SizeInfo = boost::error_info<struct SizeInfoTag, std::uint64_t>;
using LineInfo = boost::error_info<struct LineInfoTag, std::uint64_t>;
using ColumnInfo = boost::error_info<struct ColumnInfoTag, std::uint64_t>;
using ErrorCodeInfo = boost::error_info<struct ErrorCodeInfoTag, boost::system::error_code>;
using SehCodeInfo = boost::error_info<struct SehCodeInfoTag, std::uint32_t>;
/// The part of a configuration that a component was made from.
using SettingsInfo = boost::error_info<struct SettingsInfoTag, const_string>;
template <typename Value>
using ValueInfo = boost::error_info<detail::ValueInfoTag<Value>, Value>;

// A detail made from a string literal views it. These own a copy of a text that may go away.
inline DetailsInfo MakeDetailsInfo(std::string_view text)
{
    return DetailsInfo(const_string::Copy(text));
}

inline SourceInfo MakeSourceInfo(std::string_view text)
{
    return SourceInfo(const_string::Copy(text));
}

inline NameInfo MakeNameInfo(std::string_view text)
{
    return NameInfo(const_string::Copy(text));
}

/// The readable name of a type: "int", "orvan::rt::DocFormat".
std::string TypeName(const std::type_info& type);

inline SourceInfo MakeSourceInfo(const std::type_info& type)
{
    return MakeSourceInfo(TypeName(type));
}

inline TargetInfo MakeTargetInfo(const std::type_info& type)
{
    return TargetInfo(const_string::Copy(TypeName(type)));
}

/// The system's own number for what went wrong, as `errno` has it after a failed call.
inline ErrorCodeInfo MakeErrorCodeInfo(int code)
{
    return ErrorCodeInfo(boost::system::error_code(code, boost::system::system_category()));
}

/// Throws a finished error so that boost::current_exception captures its exact class and all its details.
template <typename E>
[[noreturn]] void ThrowError(const E& error)
{
    throw boost::exception_detail::clone_impl<E>(error);
}

/// Does something, and adds what only its caller knows to the details of an error.
template <typename Action, typename... Details>
decltype(auto) Annotate(const Action& action, const Details&... details)
{
    try
    {
        return action();
    }
    catch (boost::exception& error)
    {
        (void(error << details), ...);
        throw;
    }
}

/// The text that describes the exception being handled: place, type, standard text and every detail.
std::string DescribeCurrentException();
/// The same of a given error. One that is of both classes is described whole by either.
std::string DescribeException(const boost::exception& error);
std::string DescribeException(const std::exception& error);

namespace detail
{

struct ThrowSite
{
    const char* function;
    const char* file;
    int line;
};

template <typename E, typename... Details>
[[noreturn]] void Raise(const ThrowSite& site, const const_string& phrase, const Details&... details)
{
    E error;
    error << PhraseInfo(phrase);
    (void(error << details), ...);
    error << boost::throw_function(site.function) << boost::throw_file(site.file)
          << boost::throw_line(site.line);
    ThrowError(error);
}

} // namespace detail

} // namespace orvan::rt::diag

/// Raises an error of a class, with its phrase and further details, from the place where it stands:
///
///     ORVAN_RAISE(diag::LookupError, "index is out of range", diag::OrdinalInfo(index));
#define ORVAN_RAISE(Class, ...)                                                                              \
    ::orvan::rt::diag::detail::Raise<Class>({BOOST_CURRENT_FUNCTION, __FILE__, __LINE__}, __VA_ARGS__)
