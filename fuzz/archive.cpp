/*
 * Loads any bytes as an archive; what is accepted must survive saving and reloading.
 */
#include "runtime/bits/container/ttree/serialization/archive.hpp"

#include "fuzz/document.hpp"

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size)
{
    using namespace orvan::rt::bits::ttree;
    CheckRoundTrip(LoadArchive, SaveArchive, {bytes, size});
    return 0;
}
