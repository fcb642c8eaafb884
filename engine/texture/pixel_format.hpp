#pragma once

#include <bit>
#include <cstdint>

/// How a pixel, or a block of them, is stored. The numbers stand in files.
enum EPixelFormat : std::uint8_t
{
    PF_Unknown = 0,
    PF_A32B32G32R32F = 1,
    PF_B8G8R8A8 = 2,
    PF_G8 = 3,
    PF_G16 = 4,
    PF_DXT1 = 5,
    PF_DXT3 = 6,
    PF_DXT5 = 7,
    PF_FloatRGB = 9,
    PF_FloatRGBA = 10,
    PF_R32_FLOAT = 13,
    PF_G16R16 = 14,
    PF_G16R16F = 15,
    PF_G16R16F_FILTER = 16,
    PF_G32R32F = 17,
    PF_A16B16G16R16 = 19,
    PF_R16F = 21,
    PF_R16F_FILTER = 22,
    PF_BC5 = 23,
    PF_A8 = 27,
    PF_R32_UINT = 28,
    PF_R16_UINT = 32,
    PF_R16G16B16A16_UINT = 34,
    PF_R16G16B16A16_SINT = 35,
    PF_R8G8B8A8 = 37,
    PF_A8R8G8B8 = 38,
    PF_BC4 = 39,
    PF_R8G8 = 40,
    PF_R16G16_UINT = 49,
    PF_BC7 = 56,
    PF_R8_UINT = 57,
    PF_L8 = 58,
    PF_XGXR8 = 59,
    PF_R8G8B8A8_UINT = 60,
    PF_R8G8B8A8_SNORM = 61,
    PF_R16G16B16A16_UNORM = 62,
    PF_R16G16B16A16_SNORM = 63,
};

struct FPixelFormatInfo
{
    std::uint8_t blockSizeX;
    std::uint8_t blockSizeY;
    std::uint8_t blockBytes;
};

/// How many pixels a format stores together, and in how many bytes. No bytes for an unknown one.
constexpr FPixelFormatInfo GetPixelFormatInfo(EPixelFormat format)
{
    switch (format)
    {
    case PF_G8:
    case PF_A8:
    case PF_R8_UINT:
    case PF_L8:
        return {1, 1, 1};
    case PF_G16:
    case PF_R16F:
    case PF_R16F_FILTER:
    case PF_R16_UINT:
    case PF_R8G8:
        return {1, 1, 2};
    case PF_B8G8R8A8:
    case PF_FloatRGB:
    case PF_R32_FLOAT:
    case PF_G16R16:
    case PF_G16R16F:
    case PF_G16R16F_FILTER:
    case PF_R32_UINT:
    case PF_R8G8B8A8:
    case PF_A8R8G8B8:
    case PF_R16G16_UINT:
    case PF_XGXR8:
    case PF_R8G8B8A8_UINT:
    case PF_R8G8B8A8_SNORM:
        return {1, 1, 4};
    case PF_FloatRGBA:
    case PF_G32R32F:
    case PF_A16B16G16R16:
    case PF_R16G16B16A16_UINT:
    case PF_R16G16B16A16_SINT:
    case PF_R16G16B16A16_UNORM:
    case PF_R16G16B16A16_SNORM:
        return {1, 1, 8};
    case PF_A32B32G32R32F:
        return {1, 1, 16};
    case PF_DXT1:
    case PF_BC4:
        return {4, 4, 8};
    case PF_DXT3:
    case PF_DXT5:
    case PF_BC5:
    case PF_BC7:
        return {4, 4, 16};
    case PF_Unknown:
        break;
    }
    return {1, 1, 0};
}

/// The bytes that a level takes.
constexpr std::uint64_t GetMipSize(EPixelFormat format, std::uint64_t width, std::uint64_t height)
{
    const FPixelFormatInfo info = GetPixelFormatInfo(format);
    return (width + info.blockSizeX - 1) / info.blockSizeX *
           ((height + info.blockSizeY - 1) / info.blockSizeY) * info.blockBytes;
}

/// How many levels there are at most, each with half the sides of the one before it, down to 1 x 1.
constexpr int GetMaxMipCount(std::uint32_t width, std::uint32_t height)
{
    return std::bit_width(width | height);
}
