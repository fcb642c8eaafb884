#include "fuzz/document.hpp"

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size)
{
    using namespace orvan::rt::bits::ttree;
    try
    {
        // Written down, a payload may take one level more.
        CheckRoundTrip(LoadJson, SaveJson, {bytes, size}, {.depth = 0, .nodeNumber = 0});
    }
    catch (const JsonSaveError&)
    {
        // Member names may hold more than tags that are written.
    }
    return 0;
}
