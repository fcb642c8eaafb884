/*
 * Declares the errors of task execution and OpenCL work, with the details that a failed program
 * build carries.
 */
#pragma once

#include "runtime/bits/error/error.hpp"

namespace orvan::rt::exec
{

// clang-format off
struct ComputeError : virtual diag::RuntimeError {};
// A handler for ComputeError catches this too.
struct ComputeBuildError : virtual ComputeError {};
// Reaches whoever waits on a cancelled task's future.
struct TaskCancelledError : virtual diag::RuntimeError {};
// clang-format on

using ComputeErrorCodeInfo = boost::error_info<struct ComputeErrorCodeInfoTag, std::int32_t>;
using ComputeErrorStringInfo = boost::error_info<struct ComputeErrorStringInfoTag, const_string>;
using ComputeBuildLogInfo = boost::error_info<struct ComputeBuildLogInfoTag, const_string>;

} // namespace orvan::rt::exec
