/*
 * Declares an error type that handlers of RuntimeError catch too.
 */
#pragma once

#include "runtime/bits/error/error.hpp"

namespace orvan::rt::comm
{

struct QueueingError : virtual diag::RuntimeError
{
};

} // namespace orvan::rt::comm
