#include "tests/support/opencl_cache.hpp"

#include "tests/support/temporary_folder.hpp"

#include <cstdlib>

/// Read by the leak sanitizer. The CPU device keeps its compiler until the process ends.
extern "C" const char* __lsan_default_suppressions()
{
    return "leak:libpocl\nleak:libLLVM\n";
}

/// Read by the address sanitizer. The leak check would follow wrong addresses to the thread-local data of
/// libraries that the CPU device loads, and crash at exit.
extern "C" const char* __asan_default_options()
{
    return "intercept_tls_get_addr=0";
}

namespace orvan::testing
{

OpenClCache::OpenClCache()
{
    // The variable is read once, so all tests of a process share the folder.
    static const TemporaryFolder folder;
    ::setenv("POCL_CACHE_DIR", folder.Path().c_str(), 1);
}

} // namespace orvan::testing
