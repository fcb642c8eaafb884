/*
 * Loads any bytes as MTL twice, first with default options, then with Errors.Syntax set; proper
 * refusals are ignored.
 */
#include "fuzz/mesh.hpp"
#include "runtime/bits/container/ttree/navigation.hpp"

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size)
{
    using namespace orvan;
    using namespace orvan::numeric::geometry;
    TagTree strict;
    Merge(strict, Dotted("Errors.Syntax"));
    Try([&] { LoadMtl({bytes, size}); });
    Try([&] { LoadMtl({bytes, size}, strict); });
    return 0;
}
