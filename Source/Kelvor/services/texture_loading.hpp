#pragma once

#include "codec/image.hpp"
#include "engine/core/containers.hpp"
#include "engine/core/math.hpp"
#include "engine/texture/texture.hpp"
#include "runtime/model/data/object.hpp"

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace orvan::kelvor
{

/// What an image holds, frame by frame. Some kinds of images tell no sizes or resolutions; sizes are those
/// before any scaling.
struct LoadedImage
{
    std::vector<std::unique_ptr<FTexturePlatformData>> frames;
    TArray<FIntPoint> sizes;
    TArray<FVector2D> resolutions;
    /// What the query has found, if anything.
    std::string metadata;
    /// What is wrong with a file that could be read all the same.
    std::string damage;
};

struct LoadOptions
{
    /// Adds all smaller levels.
    bool mipmapping = false;
    /// Shrinks the sides to powers of two.
    bool pow2 = false;
    /// Asks for one text about the image, see codec::Metadata. Empty for none.
    std::string query;
};

/// Reads an image document, a DDS file or any other image and adds to what is there, also when a later frame
/// fails. Raises IoError "image source is empty" and "image format is unknown", and the errors of whichever
/// reader has recognised the image. Returns the name of that reader.
const char* LoadImage(ObjectTree& objects, std::string_view source, const LoadOptions& options,
                      LoadedImage& image);

/// Makes each level of the one before it, by the given way of scaling.
std::unique_ptr<FTexturePlatformData> MakeLevels(codec::Image image, bool mipmapping, bool pow2 = false,
                                                 decltype(codec::Scale)* scale = codec::Scale);

/// Reads sizes, resolutions and metadata only, of those images that may have all of them.
void LoadImageMetadata(std::string_view source, const std::string& query, LoadedImage& image);

} // namespace orvan::kelvor
