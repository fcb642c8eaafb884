#pragma once

#include <csignal>
#include <sys/resource.h>

namespace orvan::testing
{

/// Lets no file grow beyond a size, as a full disk does.
class FullDisk
{
public:
    explicit FullDisk(rlim_t size) : oldHandler_(std::signal(SIGXFSZ, SIG_IGN))
    {
        ::getrlimit(RLIMIT_FSIZE, &old_);
        const rlimit limit{size, old_.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &limit);
    }

    ~FullDisk()
    {
        ::setrlimit(RLIMIT_FSIZE, &old_);
        std::signal(SIGXFSZ, oldHandler_);
    }

private:
    void (*const oldHandler_)(int);
    rlimit old_;
};

} // namespace orvan::testing
