/*
 * Sets a variable with setenv, which replaces a value that is there already, and turns a failure
 * into an OsError that carries errno.
 */
#include "runtime/bits/os/environment.hpp"

#include "runtime/bits/error/error.hpp"

#include <cerrno>
#include <cstdlib>

namespace orvan::rt::bits::os
{

void SetEnvironment(const std::string& name, const std::string& value)
{
    if (::setenv(name.c_str(), value.c_str(), true) != 0)
        ORVAN_RAISE(diag::OsError, "system call failed", diag::ApiInfo("setenv"),
                    diag::MakeErrorCodeInfo(errno));
}

} // namespace orvan::rt::bits::os
