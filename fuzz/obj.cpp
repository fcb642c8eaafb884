/*
 * Loads an OBJ from all but the first byte, with options chosen by that byte, and saves it.
 */
#include "fuzz/mesh.hpp"
#include "runtime/bits/container/ttree/navigation.hpp"

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size)
{
    using namespace orvan;
    using namespace orvan::numeric::geometry;
    if (size == 0)
        return 0;

    // The first character chooses the options.
    TagTree options;
    int choice = *bytes;
    for (const char* const option :
         {"Components", "Materials", "Errors.Syntax", "Errors.Topology", "Repairs.OrphanVertices"})
    {
        // The lowest bit belongs to the first option: 5 sets Components and Errors.Syntax.
        if (choice & 1)
            Merge(options, Dotted(option));
        choice >>= 1;
    }
    Try([&] { SaveAll(LoadObj({bytes + 1, size - 1}, options)); });
    return 0;
}
