/*
 * Picks the reader for a file by its first bytes, trying the signatures in order, and gives it a
 * budget made from the file's size.
 */
#include "codec/reader.hpp"

#include "codec/formats.hpp"

namespace orvan::codec
{

bool ReadFrames(std::string_view file, const Receiver& receiver)
{
    static constexpr struct
    {
        // Signatures with a zero byte need their length, or the view would end at it.
        std::string_view signature;
        bool (*read)(std::string_view file, Budget& budget, const Receiver& receiver);
    } kFormats[] = {
        {"\x89PNG\r\n\x1a\n", ReadPng},
        {"\xff\xd8\xff", ReadJpeg},
        {{"II*\0", 4}, ReadTiff},
        {{"MM\0*", 4}, ReadTiff},
        {{"II+\0", 4}, ReadTiff},
        {{"MM\0+", 4}, ReadTiff},
        {"GIF8", ReadGif},
        {"BM", ReadBmp},
        {{"\0\0\1\0", 4}, ReadIco},
    };

    Budget budget(file.size());
    for (const auto& format : kFormats)
    {
        if (file.starts_with(format.signature))
            return format.read(file, budget, receiver);
    }
    return false;
}

} // namespace orvan::codec
