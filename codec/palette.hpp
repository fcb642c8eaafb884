#pragma once

#include "codec/image.hpp"

#include <optional>
#include <vector>

namespace orvan::codec
{

/// An image that names its colours by their numbers.
struct IndexedImage
{
    struct Color
    {
        std::uint8_t blue, green, red;
    };

    /// At most 256, one of which is not used if there are transparent pixels.
    std::vector<Color> colors;
    std::optional<std::uint8_t> transparentIndex;
    std::vector<std::uint8_t> pixels;
};

/// The colours of a Bgra8 image, or the means of similar ones if there are too many. Pixels that are more
/// than half transparent are wholly so.
IndexedImage MakeIndexed(const Image& image);

} // namespace orvan::codec
