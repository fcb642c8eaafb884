#pragma once

#include "tests/support/temporary_folder.hpp"

#include <cstdlib>

namespace orvan::testing
{

/// Lets OpenCL leave its compiled programs in a temporary folder. To be there before the first device is.
class OpenClCache
{
public:
    OpenClCache()
    {
        // OpenCL reads the variable once, so all tests of a process share the folder.
        static const TemporaryFolder folder;
        ::setenv("POCL_CACHE_DIR", folder.Path().c_str(), 1);
    }
};

} // namespace orvan::testing
