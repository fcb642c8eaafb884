#include "runtime/bits/os/thread.hpp"

#include <unistd.h>

namespace orvan::rt::bits::os
{

std::uint32_t GetThreadId()
{
    return ::gettid();
}

} // namespace orvan::rt::bits::os
