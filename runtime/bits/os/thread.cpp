#include "runtime/bits/os/thread.hpp"

#include <unistd.h>

namespace orvan::rt::bits::os
{

std::uint32_t GetThreadId()
{
    thread_local const std::uint32_t id = ::gettid(); // A system call takes as long as writing a log record.
    return id;
}

} // namespace orvan::rt::bits::os
