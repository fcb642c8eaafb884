/*
 * Gives any bytes to the DDS reader, with and without all levels, and aborts if the levels it
 * returns break the rules below.
 */
#include "Source/Kelvor/services/texture_dds.hpp"
#include "runtime/bits/error/error.hpp"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size)
{
    using namespace orvan;
    for (const bool withAllLevels : {false, true})
    {
        try
        {
            const std::optional<kelvor::DdsTexture> texture = kelvor::ReadDds({bytes, size}, withAllLevels);
            if (texture && texture->levels.empty())
                std::abort();
            // Whatever it is, it lies within the file.
            const char* next = texture ? texture->levels.front().data() : bytes;
            for (const std::string_view level : texture ? texture->levels : std::vector<std::string_view>())
            {
                // Levels must follow each other without gaps, and none may be empty. In a file of
                // 100 bytes, a level that starts at 36 may have at most 64.
                if (level.data() != next || level.empty() || level.size() > size - (next - bytes))
                    std::abort();
                next += level.size();
            }
        }
        catch (const rt::diag::IoError&)
        {
        }
        catch (const rt::diag::NotImplementedError&)
        {
        }
    }
    return 0;
}
