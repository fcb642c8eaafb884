/*
 * Asks the kernel through /proc for the executable's path; Boost throws if the link can't be read.
 */
#include "runtime/bits/os/program.hpp"

#include <boost/filesystem/operations.hpp>

namespace orvan::rt::bits::os
{

boost::filesystem::path GetProgramPath()
{
    return boost::filesystem::read_symlink("/proc/self/exe");
}

} // namespace orvan::rt::bits::os
