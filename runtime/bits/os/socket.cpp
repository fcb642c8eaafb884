#include "runtime/bits/os/socket.hpp"

#include <sys/ioctl.h>

namespace orvan::rt::bits::os
{

std::size_t CountUntakenBytes(int socket) noexcept
{
    int count = 0;
    return ::ioctl(socket, TIOCOUTQ, &count) == 0 ? static_cast<std::size_t>(count) : 0;
}

} // namespace orvan::rt::bits::os
