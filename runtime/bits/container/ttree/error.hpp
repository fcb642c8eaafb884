#pragma once

#include "runtime/bits/error/error.hpp"

namespace orvan::rt::bits::ttree
{

// clang-format off
struct AccessError : virtual diag::LogicError {};
struct NavigationError : virtual AccessError {};
struct CombinationError : virtual NavigationError {};
struct QueryError : virtual NavigationError, virtual diag::ArgumentError {};
struct PayloadError : virtual AccessError {};
struct LookupError : virtual AccessError, virtual diag::LookupError {};
// clang-format on

/// The text of the path or query that failed.
using QueryInfo = boost::error_info<struct QueryInfoTag, const_string>;

} // namespace orvan::rt::bits::ttree
