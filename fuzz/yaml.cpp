/*
 * Hands the fuzzer's bytes to a check that loads and saves them as YAML.
 */
#include "fuzz/document.hpp"

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size)
{
    using namespace orvan::rt::bits::ttree;
    CheckRoundTrip(LoadYaml, SaveYaml, {bytes, size});
    return 0;
}
