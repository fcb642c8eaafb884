#pragma once

#include "codec/image.hpp"
#include "codec/metadata.hpp"

#include <functional>
#include <optional>
#include <string_view>

namespace orvan::codec
{

/// One of the pictures in a file, as it is stored: not turned, without a colour profile applied, and not laid
/// over others.
struct Frame
{
    std::int32_t width = 0;
    std::int32_t height = 0;
    // In dots per inch.
    double horizontalResolution = 96;
    double verticalResolution = 96;
    /// None where the format has no place for it, and unless it is wanted.
    std::optional<Metadata> metadata;
    /// Empty unless pixels are wanted.
    Image image;
};

/// Who gets what a file holds.
struct Receiver
{
    std::function<void(Frame&& frame)> take;
    bool wantsPixels = true;
    bool wantsMetadata = false;
    /// Told what is wrong with a file whose pictures are worth having all the same.
    std::function<void(std::string_view reason)> warn = [](std::string_view) {};
};

/// Reads a PNG, JPEG, TIFF, GIF, BMP or ICO file and hands over its frames in order. What has no format of
/// its own in a level is converted to Bgra8.
///
/// False when the bytes are none of these or have no readable header. Raises OsError with the name of the
/// failed step and the library's text, and IoError "image file is malformed or not supported".
bool ReadFrames(std::string_view file, const Receiver& receiver);

/// Reads an HDR, TGA, PSD, PIC or PNM file as Gray8, GrayAlpha8 or Bgra8. None when it is none of these; one
/// that ends too early raises IoError "image file is malformed or not supported".
std::optional<Image> ReadWithStbi(std::string_view file);

} // namespace orvan::codec
