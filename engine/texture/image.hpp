#pragma once

#include "engine/core/color.hpp"
#include "engine/core/module.hpp"
#include "engine/texture/pixel_format.hpp"
#include "runtime/bits/container/array/array.hpp"

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace FImageUtils
{

/// The pixels at another size, each the mean of what it covers, without transparency.
TArray<FColor> ImageResize(std::int32_t width, std::int32_t height, const TArray<FColor>& colors,
                           std::int32_t newWidth, std::int32_t newHeight);

} // namespace FImageUtils

enum class EImageFormat : std::int8_t
{
    Invalid = -1,
    EXR = 5,
};

enum class ERGBFormat : std::int8_t
{
    Invalid = -1,
    RGBA = 0,
    BGRA = 1,
    Gray = 2,
};

/// Unpacks or packs one image.
class IImageWrapper
{
public:
    virtual ~IImageWrapper() = default;

    /// Reads what the bytes tell of the image; they must stay. False when they are malformed.
    virtual bool SetCompressed(std::string_view bytes) = 0;

    virtual std::int32_t GetWidth() const = 0;
    virtual std::int32_t GetHeight() const = 0;

    /// Fills the pixels, four halves each: red, green, blue and alpha. False when they are malformed.
    virtual bool GetRaw(orvan::Array<std::uint8_t>& pixels) = 0;

    /// Takes rows of pixels without padding. False for a wrong number of bytes, or a format that can't be
    /// packed. Channels of 16 and 32 bits are floats.
    virtual bool SetRaw(const orvan::Array<std::uint8_t>& pixels, std::int32_t width, std::int32_t height,
                        ERGBFormat format, std::int32_t bitDepth) = 0;

    /// The file that is made of them. Empty when that fails.
    virtual std::string GetCompressed() = 0;
};

/// Image files that the editor reads and writes by itself.
class IImageWrapperModule : public IModuleInterface
{
public:
    virtual EImageFormat DetectImageFormat(std::string_view bytes) const;
    virtual std::unique_ptr<IImageWrapper> CreateImageWrapper(EImageFormat format) const;
};
