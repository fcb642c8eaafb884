/*
 * Fills memory from the kernel's generator, calling getrandom until nothing is left to fill.
 */
#include "runtime/bits/os/random.hpp"

#include "runtime/bits/error/error.hpp"

#include <cerrno>
#include <sys/random.h>

namespace orvan::rt::bits::os
{

void FillRandom(void* target, std::size_t size)
{
    for (auto* next = static_cast<char*>(target); size > 0;)
    {
        const ssize_t count = getrandom(next, size, 0);
        if (count < 0 && errno != EINTR)
            ORVAN_RAISE(diag::OsError, "random generator failed", diag::MakeErrorCodeInfo(errno));
        // A call may give less than was asked for: 100 of 300 bytes leave 200 for the next round.
        // After an interruption nothing moves and the call is repeated.
        if (count > 0)
        {
            next += count;
            size -= static_cast<std::size_t>(count);
        }
    }
}

} // namespace orvan::rt::bits::os
