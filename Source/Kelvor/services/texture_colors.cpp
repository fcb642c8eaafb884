/*
 * Turns the raw bytes of a mip level into 8-bit colours, one for each pixel or, in compressed
 * formats, each block. UnpackColors checks the level against the size its format requires, then
 * walks the bytes block by block and hands each block to Unpack, which picks the channels. Wider
 * channels are cut down by ToByte or by taking their high byte, and compressed blocks are reduced
 * to the mean of their endpoints.
 */
#include "Source/Kelvor/services/texture_colors.hpp"

#include "runtime/bits/error/error.hpp"

#include <Imath/half.h>
#include <cstring>
#include <numeric>

namespace orvan::kelvor
{

namespace
{

using Byte = std::uint8_t;

// Copies the bytes instead of casting the pointer, as a channel may lie at an address that isn't
// aligned for T. The index counts values, not bytes.
template <typename T>
T Read(const Byte* source, int index = 0)
{
    T value;
    std::memcpy(&value, source + static_cast<std::size_t>(index) * sizeof(T), sizeof value);
    return value;
}

/// Of a channel outside 0 to 1 the low eight bits remain; without any, as of what is no number, 0.
Byte ToByte(float channel)
{
    const float scaled = channel * 255;
    // The limits enclose the range of an int32, as converting anything beyond it would be
    // undefined; NaN fails the comparison. The fraction is cut off: 0.5 gives 127, 1.5 gives 382
    // and so 126, -0.5 gives -127 and so 129.
    return scaled > -2147483904.f && scaled < 2147483648.f
               ? static_cast<Byte>(static_cast<std::int32_t>(scaled))
               : Byte{0};
}

Byte FloatToByte(const Byte* source, int index = 0)
{
    return ToByte(Read<float>(source, index));
}

Byte HalfToByte(std::uint16_t bits)
{
    return ToByte(Imath::half(Imath::half::FromBits, bits));
}

Byte HalfToByte(const Byte* source, int index = 0)
{
    return HalfToByte(Read<std::uint16_t>(source, index));
}

FColor Gray(Byte value)
{
    return {value, value, value, 255};
}

FColor Mean(const Byte* endpoints, int alpha)
{
    const int first = Read<std::uint16_t>(endpoints), second = Read<std::uint16_t>(endpoints, 1);
    const auto mean5 = [&](int shift)
    {
        const auto expand = [&](int color)
        {
            const int value = color >> shift & 31;
            // Repeats the top bits below, so 31 becomes 248 | 7 = 255 and 0 stays 0; a plain shift
            // would end at 248.
            return value << 3 | value >> 2;
        };
        return static_cast<Byte>((expand(first) + expand(second)) >> 1);
    };
    const auto expand6 = [](int color)
    {
        const int value = color >> 5 & 63;
        return value << 2 | value >> 4;
    };
    // Blue comes first and lies in the low five bits. For 0xf800 and 0x001f, red and blue both
    // become (255 + 0) >> 1 = 127, and green 0.
    return {mean5(0), static_cast<Byte>((expand6(first) + expand6(second)) >> 1), mean5(11),
            static_cast<Byte>(alpha)};
}

/// The colour of one pixel or block. Some formats have their channels in an order of their own.
FColor Unpack(EPixelFormat format, const Byte* s)
{
    switch (format)
    {
    case PF_A32B32G32R32F:
        return {FloatToByte(s, 1), FloatToByte(s, 2), FloatToByte(s, 3), FloatToByte(s, 0)};
    case PF_B8G8R8A8:
        return {s[0], s[1], s[2], s[3]};
    case PF_G8:
    case PF_R8_UINT:
    case PF_L8:
        return Gray(s[0]);
    case PF_G16:
    case PF_R16_UINT:
        return Gray(s[1]);
    case PF_FloatRGB:
    {
        // Three halves without signs, which lack the last bits: 11, 11 and 10 of them remain.
        const auto packed = Read<std::uint32_t>(s);
        // The shift puts the remaining bits where a half has them: 0x3c0 << 4 is 0x3c00, which is
        // 1.0 and gives 255.
        const auto get = [&](int shift, std::uint32_t mask, int lost)
        { return HalfToByte(static_cast<std::uint16_t>((packed >> shift & mask) << lost)); };
        return {get(22, 0x3ff, 5), get(11, 0x7ff, 4), get(0, 0x7ff, 4), 255};
    }
    case PF_FloatRGBA:
        return {HalfToByte(s, 2), HalfToByte(s, 1), HalfToByte(s, 0), HalfToByte(s, 3)};
    case PF_R32_FLOAT:
        return Gray(FloatToByte(s));
    case PF_G16R16:
        return {0, s[3], s[1], 255};
    case PF_G16R16F:
    case PF_G16R16F_FILTER:
        return {0, HalfToByte(s, 1), HalfToByte(s, 0), 255};
    case PF_G32R32F:
        return {0, FloatToByte(s, 1), FloatToByte(s, 0), 255};
    case PF_A16B16G16R16:
        return {s[7], s[5], s[3], s[1]};
    case PF_R16F:
    case PF_R16F_FILTER:
        return Gray(HalfToByte(s));
    case PF_A8:
        return {0, 0, 0, s[0]};
    case PF_R32_UINT:
        return {s[3], s[3], s[3], 0};
    case PF_R8G8B8A8:
    case PF_R8G8B8A8_UINT:
        return {s[2], s[1], s[0], s[3]};
    case PF_A8R8G8B8:
        return {s[3], s[2], s[1], s[0]};
    case PF_R8G8:
        return {0, s[1], s[0], 255};
    case PF_DXT1:
        return Mean(s, 255);
    case PF_DXT3:
        // The first eight bytes hold 4-bit alphas, two to a byte, so the mean of the bytes is
        // about the mean alpha.
        return Mean(s + 8, std::accumulate(s, s + 8, 0) >> 3);
    case PF_DXT5:
        return Mean(s + 8, (s[0] + s[1]) >> 1);
    case PF_BC4:
        return Gray(static_cast<Byte>((s[0] + s[1]) >> 1));
    default:
        ORVAN_RAISE(rt::diag::NotImplementedError, "pixel format is not supported",
                    rt::diag::ValueInfo<int>(format));
    }
}

} // namespace

TArray<FColor> UnpackColors(EPixelFormat format, const FTexture2DMipMap& mip)
{
    const std::size_t size = GetMipSize(format, mip.SizeX, mip.SizeY);
    const std::size_t blockBytes = std::max<std::size_t>(GetPixelFormatInfo(format).blockBytes, 1);
    if (mip.SizeX == 0 || mip.SizeY == 0 || mip.BulkData.size() < size)
        ORVAN_RAISE(rt::diag::ValueError, "texture object is invalid");
    // There is at least one element, so even with a size of 0 Unpack runs and raises for a format
    // it doesn't know.
    TArray<FColor> colors(std::max<std::size_t>(size / blockBytes, 1));
    const Byte* source = mip.BulkData.data();
    for (FColor& color : colors)
    {
        color = Unpack(format, source);
        source += blockBytes;
    }
    return colors;
}

} // namespace orvan::kelvor
