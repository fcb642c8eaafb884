#pragma once

#include "engine/texture/pixel_format.hpp"

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace orvan::kelvor
{

/// A texture as it is drawn. Its levels are views of the file.
struct DdsTexture
{
    EPixelFormat format;
    std::uint32_t width;
    std::uint32_t height;
    std::vector<std::string_view> levels;
};

/// None for any other file, which also one with a cube map, a volume or several textures is. Raises
/// NotImplementedError "image format is not supported" and IoError "image file is malformed or not
/// supported".
std::optional<DdsTexture> ReadDds(std::string_view file, bool withAllLevels);

} // namespace orvan::kelvor
