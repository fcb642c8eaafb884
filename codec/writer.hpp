#pragma once

#include "codec/image.hpp"
#include "codec/metadata.hpp"

#include <string>
#include <vector>

namespace orvan::codec
{

enum class Container
{
    Bmp,
    Png,
    Ico,
    Jpeg,
    Tiff,
    Gif,
};

/// Makes the bytes of a file. Each frame is stored in the closest format that the container has, which is the
/// same one wherever possible. The item goes to the first frame; BMP and ICO files have no place for any.
///
/// Raises OsError with the name of the failed step and the reason for what the container can't hold, such as
/// a second frame or an item that isn't text.
std::string WriteFrames(Container container, std::vector<Image> frames, const MetadataItem& item = {});

} // namespace orvan::codec
