#pragma once

#include "engine/core/color.hpp"
#include "engine/core/module.hpp"
#include "engine/texture/pixel_format.hpp"
#include "runtime/bits/container/array/array.hpp"

#include <cstdint>
#include <memory>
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

/// Unpacks one image.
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
};

/// Image files that the editor reads by itself.
class IImageWrapperModule : public IModuleInterface
{
public:
    virtual EImageFormat DetectImageFormat(std::string_view bytes) const;
    virtual std::unique_ptr<IImageWrapper> CreateImageWrapper(EImageFormat format) const;
};
