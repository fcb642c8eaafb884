#pragma once

#include "engine/object/object.hpp"
#include "engine/texture/pixel_format.hpp"
#include "runtime/bits/container/array/array.hpp"

#include <cstdint>
#include <memory>
#include <vector>

/// A texture at one size: rows of pixels, or of blocks of them, without padding.
struct FTexture2DMipMap
{
    std::uint16_t SizeX = 0;
    std::uint16_t SizeY = 0;
    orvan::Array<std::uint8_t> BulkData;
};

/// What is drawn of a texture: the same picture at falling sizes, the largest first.
struct FTexturePlatformData
{
    std::int32_t SizeX = 0;
    std::int32_t SizeY = 0;
    EPixelFormat PixelFormat = PF_Unknown;
    std::vector<FTexture2DMipMap> Mips;
};

/// What is drawn beyond a texture's edge.
enum TextureAddress : std::uint8_t
{
    TA_Wrap,
    TA_Clamp,
    TA_Mirror
};

/// How a texture is drawn, whatever its pixels are.
struct FTextureSettings
{
    bool SRGB = true;
    TextureAddress AddressX = TA_Wrap;
    TextureAddress AddressY = TA_Wrap;
};

enum ETextureSourceFormat : std::uint8_t
{
    TSF_Invalid = 0,
    TSF_G8 = 1,
    TSF_BGRA8 = 2,
    TSF_RGBA16 = 4,
    TSF_RGBA16F = 5,
};

/// The picture that the editor keeps with an asset, to make what is drawn of it.
struct FTextureSource
{
    std::int32_t SizeX = 0;
    std::int32_t SizeY = 0;
    ETextureSourceFormat Format = TSF_Invalid;
    orvan::Array<std::uint8_t> Data;
};

class UTexture2D : public UObject, public FTextureSettings
{
public:
    static const UClass& StaticClass();

    /// Takes the platform data over into what is drawn.
    void UpdateResource() { ++resourceUpdates_; }

    /// How often that has happened.
    int GetResourceUpdates() const { return resourceUpdates_; }

    EPixelFormat GetPixelFormat() const { return PlatformData ? PlatformData->PixelFormat : PF_Unknown; }

    bool HasAlphaChannel() const;

    FTextureSource Source;
    /// The file that it was made of.
    FString SourceFilePath;
    std::unique_ptr<FTexturePlatformData> PlatformData;

private:
    int resourceUpdates_ = 0;
};
