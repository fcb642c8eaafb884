#pragma once

#include "runtime/bits/container/array/array.hpp"

#include <cstdint>

namespace orvan::codec
{

/// How a pixel is stored. Channels are unsigned integers, halves or floats of the machine's byte order.
enum class PixelFormat
{
    Gray8,
    Gray16,
    GrayHalf,
    GrayFloat,
    GrayAlpha8,
    Bgra8,
    Rgba8,
    Rgba16,
    RgbaHalf,
    RgbaFloat,
};

/// In bytes.
int GetPixelSize(PixelFormat format);

/// Rows of pixels without padding, the upper one first.
struct Image
{
    PixelFormat format = PixelFormat::Bgra8;
    std::int32_t width = 0;
    std::int32_t height = 0;
    Array<std::uint8_t> pixels;
};

/// Raises IoError "image file is malformed or not supported" for sides outside 1 to 65535 and for more than
/// 2 GB, so that a few bytes from outside can't take all memory.
void CheckSize(std::uint64_t width, std::uint64_t height, std::uint64_t pixelSize);

/// A black and transparent image of a size that is checked first.
Image MakeImage(PixelFormat format, std::uint64_t width, std::uint64_t height);

/// The same picture in another format, which must have colours if this one has any. Integers are taken as
/// sRGB, halves and floats as linear light.
Image Convert(const Image& image, PixelFormat format);

/// The image at another size, at least 1 x 1: each pixel is the mean of the area that it covers.
Image Scale(const Image& image, std::int32_t width, std::int32_t height);

} // namespace orvan::codec
