#include "codec/image.hpp"

#include "runtime/bits/error/error.hpp"

#include <Imath/half.h>
#include <cmath>
#include <vector>

namespace orvan::codec
{

namespace
{

template <typename Channel>
Channel Round(double value)
{
    if constexpr (std::is_integral_v<Channel>)
        return static_cast<Channel>(value + 0.5);
    else
        return Channel(static_cast<float>(value));
}

/// Calls `add(source, target, weight)` for all pixels along one side that a scaled pixel covers a part of.
/// The weights of one scaled pixel sum up to the source's length.
template <typename Add>
void ForEachOverlap(std::int64_t sourceLength, std::int64_t targetLength, Add add)
{
    // In units in which a source pixel is as long as the target has pixels, and the other way round.
    for (std::int64_t target = 0; target < targetLength; ++target)
    {
        const std::int64_t begin = target * sourceLength, end = begin + sourceLength;
        for (std::int64_t source = begin / targetLength; source * targetLength < end; ++source)
        {
            const std::int64_t overlap =
                std::min(end, (source + 1) * targetLength) - std::max(begin, source * targetLength);
            add(static_cast<std::size_t>(source), static_cast<std::size_t>(target),
                static_cast<double>(overlap));
        }
    }
}

template <typename Channel, std::size_t kChannels>
void ScaleChannels(const Image& source, Image& target)
{
    const auto* const from = reinterpret_cast<const Channel*>(source.pixels.data());
    auto* const to = reinterpret_cast<Channel*>(target.pixels.data());
    const std::size_t sourceWidth = static_cast<std::size_t>(source.width) * kChannels;
    const std::size_t targetWidth = static_cast<std::size_t>(target.width) * kChannels;
    const double area = static_cast<double>(source.width) * source.height;

    std::vector<double> column(sourceWidth), row(targetWidth);
    std::size_t currentRow = 0;
    const auto finishRow = [&]
    {
        row.assign(targetWidth, 0);
        ForEachOverlap(source.width, target.width,
                       [&](std::size_t x, std::size_t scaledX, double weight)
                       {
                           for (std::size_t i = 0; i < kChannels; ++i)
                               row[scaledX * kChannels + i] += weight * column[x * kChannels + i];
                       });
        for (std::size_t i = 0; i < targetWidth; ++i)
            to[currentRow * targetWidth + i] = Round<Channel>(row[i] / area);
        column.assign(sourceWidth, 0);
    };
    ForEachOverlap(source.height, target.height,
                   [&](std::size_t y, std::size_t scaledY, double weight)
                   {
                       if (scaledY != currentRow)
                           finishRow();
                       currentRow = scaledY;
                       for (std::size_t i = 0; i < sourceWidth; ++i)
                           column[i] += weight * static_cast<double>(from[y * sourceWidth + i]);
                   });
    finishRow();
}

} // namespace

int GetPixelSize(PixelFormat format)
{
    switch (format)
    {
    case PixelFormat::Gray8:
        return 1;
    case PixelFormat::Gray16:
    case PixelFormat::GrayHalf:
    case PixelFormat::GrayAlpha8:
        return 2;
    case PixelFormat::GrayFloat:
    case PixelFormat::Bgra8:
        return 4;
    case PixelFormat::Rgba16:
        return 8;
    case PixelFormat::RgbaFloat:
        break;
    }
    return 16;
}

void CheckSize(std::uint64_t width, std::uint64_t height, std::uint64_t pixelSize)
{
    constexpr std::uint64_t kMaxSide = 65535, kMaxBytes = std::uint64_t{2} << 30;
    if (width - 1 >= kMaxSide || height - 1 >= kMaxSide || width * height * pixelSize > kMaxBytes)
        ORVAN_RAISE(rt::diag::IoError, "image file is malformed or not supported");
}

Image MakeImage(PixelFormat format, std::uint64_t width, std::uint64_t height)
{
    const auto pixelSize = static_cast<std::uint64_t>(GetPixelSize(format));
    CheckSize(width, height, pixelSize);
    return {format, static_cast<std::int32_t>(width), static_cast<std::int32_t>(height),
            Array<std::uint8_t>(width * height * pixelSize, 0)};
}

Image Scale(const Image& image, std::int32_t width, std::int32_t height)
{
    Image scaled =
        MakeImage(image.format, static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height));
    switch (image.format)
    {
    case PixelFormat::Gray8:
        ScaleChannels<std::uint8_t, 1>(image, scaled);
        break;
    case PixelFormat::Gray16:
        ScaleChannels<std::uint16_t, 1>(image, scaled);
        break;
    case PixelFormat::GrayHalf:
        ScaleChannels<Imath::half, 1>(image, scaled);
        break;
    case PixelFormat::GrayFloat:
        ScaleChannels<float, 1>(image, scaled);
        break;
    case PixelFormat::GrayAlpha8:
        ScaleChannels<std::uint8_t, 2>(image, scaled);
        break;
    case PixelFormat::Bgra8:
        ScaleChannels<std::uint8_t, 4>(image, scaled);
        break;
    case PixelFormat::Rgba16:
        ScaleChannels<std::uint16_t, 4>(image, scaled);
        break;
    case PixelFormat::RgbaFloat:
        ScaleChannels<float, 4>(image, scaled);
        break;
    }
    return scaled;
}

} // namespace orvan::codec
