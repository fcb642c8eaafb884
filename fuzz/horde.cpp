/*
 * Loads any bytes with LoadHorde and hands the mesh to SaveAll.
 */
#include "fuzz/mesh.hpp"

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size)
{
    using namespace orvan::numeric::geometry;
    Try([&] { SaveAll(LoadHorde({bytes, size})); });
    return 0;
}
