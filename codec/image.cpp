/*
 * Describes how each pixel format lays out its channels, and creates, converts and scales images
 * on that basis. A table gives the channel type, the channel count and the places of the colours,
 * so Convert can read a pixel as floats from one layout and write it in another. Scale picks a
 * template by channel type and count instead and averages the stored values. Both get their target
 * from MakeImage, which checks the size before it allocates.
 */
#include "codec/image.hpp"

#include "runtime/bits/error/error.hpp"

#include <Imath/half.h>
#include <array>
#include <cmath>
#include <cstring>
#include <vector>

namespace orvan::codec
{

namespace
{

enum class Channel
{
    Byte,
    Word,
    Half,
    Float,
};

// A gray format gives the same place for red, green and blue. Read as a colour it yields three
// equal values, so gray needs no case of its own.
struct Layout
{
    Channel channel;
    int count;
    /// Where a pixel has its red, green, blue and alpha. Without alpha it is opaque.
    std::array<int, 4> places;
};

const Layout& GetLayout(PixelFormat format)
{
    // Fails the test places[3] > 0, which tells whether there is alpha. The test works because no
    // row of the table has its alpha at place 0.
    static constexpr int kNone = -1;
    // Indexed by the value of the PixelFormat, so the rows must stand in the order of the enum.
    static constexpr Layout kLayouts[] = {
        {Channel::Byte, 1, {0, 0, 0, kNone}},  // Gray8
        {Channel::Word, 1, {0, 0, 0, kNone}},  // Gray16
        {Channel::Half, 1, {0, 0, 0, kNone}},  // GrayHalf
        {Channel::Float, 1, {0, 0, 0, kNone}}, // GrayFloat
        {Channel::Byte, 2, {0, 0, 0, 1}},      // GrayAlpha8
        {Channel::Byte, 4, {2, 1, 0, 3}},      // Bgra8
        {Channel::Byte, 4, {0, 1, 2, 3}},      // Rgba8
        {Channel::Word, 4, {0, 1, 2, 3}},      // Rgba16
        {Channel::Half, 4, {0, 1, 2, 3}},      // RgbaHalf
        {Channel::Float, 4, {0, 1, 2, 3}},     // RgbaFloat
    };
    return kLayouts[static_cast<std::size_t>(format)];
}

int GetSize(Channel channel)
{
    return channel == Channel::Byte ? 1 : channel == Channel::Float ? 4 : 2;
}

bool IsLinear(Channel channel)
{
    return channel == Channel::Half || channel == Channel::Float;
}

// Copies the bytes instead of casting the pointer, which would need a pixel aligned for T. The
// place counts channels, not bytes: place 3 of an Rgba16 pixel begins at byte 6.
template <typename T>
T Get(const std::uint8_t* pixel, int place)
{
    T value;
    std::memcpy(&value, pixel + static_cast<std::size_t>(place) * sizeof value, sizeof value);
    return value;
}

template <typename T>
void Put(std::uint8_t* pixel, int place, T value)
{
    std::memcpy(pixel + static_cast<std::size_t>(place) * sizeof value, &value, sizeof value);
}

/// Integers as 0 to 1.
float GetChannel(const std::uint8_t* pixel, Channel channel, int place)
{
    switch (channel)
    {
    case Channel::Byte:
        return pixel[place] / 255.f;
    case Channel::Word:
        return Get<std::uint16_t>(pixel, place) / 65535.f;
    case Channel::Half:
        return Get<Imath::half>(pixel, place);
    case Channel::Float:
        break;
    }
    return Get<float>(pixel, place);
}

// Halves and floats are stored without limits, so light brighter than 1 survives. Integers are
// limited to 0 to 1 first.
void PutChannel(std::uint8_t* pixel, Channel channel, int place, float value)
{
    // Adding 0.5 makes the cast round to the nearest integer: 0.5 becomes 128 of 255, and 1
    // becomes 255.5, which is cut to 255. The limit has to come before the cast, which is
    // undefined for a float that the integer can't hold.
    const auto stretch = [&](float greatest)
    { return value > 0 ? std::min(value, 1.f) * greatest + 0.5f : 0; }; // 0 for what is no number
    switch (channel)
    {
    case Channel::Byte:
        return Put(pixel, place, static_cast<std::uint8_t>(stretch(255)));
    case Channel::Word:
        return Put(pixel, place, static_cast<std::uint16_t>(stretch(65535)));
    case Channel::Half:
        return Put(pixel, place, Imath::half(value));
    case Channel::Float:
        return Put(pixel, place, value);
    }
}

// The sRGB curve with its straight part near black: 0.5 becomes about 0.214.
float ToLinear(float value)
{
    return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}

// The inverse of ToLinear. Negative values, which halves and floats can hold, take the straight
// part, as pow would give NaN for them.
float FromLinear(float value)
{
    return value <= 0.0031308f ? value * 12.92f : 1.055f * std::pow(value, 1 / 2.4f) - 0.055f;
}

// Channel is the stored type here, not the enum above. Integers need no limit, since a mean of
// them is never above the greatest one, and adding 0.5 rounds correctly because it is never
// negative.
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
        // From 3 pixels to 2, a source pixel is 2 units long and a scaled one 3. Scaled pixel 0
        // covers 0 to 3: all of source pixel 0 (weight 2) and half of pixel 1 (weight 1). Scaled
        // pixel 1 gets weights 1 and 2. The products need 64 bits, as 65535 * 65535 doesn't fit
        // into an int32.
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

// Scales in both directions in one pass. Source rows are added up by weight in column until a
// scaled row is complete, then finishRow adds up column along the width. Only one row of sums is
// kept for each direction. Shrinking 10, 20 over 30, 40 to one pixel gives the column sums 40 and
// 60, then 100, and divided by the area 4 the mean 25.
template <typename Channel, std::size_t kChannels>
void ScaleChannels(const Image& source, Image& target)
{
    const auto* const from = reinterpret_cast<const Channel*>(source.pixels.data());
    auto* const to = reinterpret_cast<Channel*>(target.pixels.data());
    const std::size_t sourceWidth = static_cast<std::size_t>(source.width) * kChannels;
    const std::size_t targetWidth = static_cast<std::size_t>(target.width) * kChannels;
    // The weights down a column sum up to the source's height and those along a row to its width,
    // so the sum of their products is this.
    const double area = static_cast<double>(source.width) * source.height;

    std::vector<double> column(sourceWidth), row(targetWidth);
    std::size_t currentRow = 0;
    // Writes the scaled row currentRow and empties column for the next one.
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
                       // Scaled rows come in rising order, so a new number means that the last row
                       // has all its parts. It must be finished before currentRow changes and
                       // before this row is added to column.
                       if (scaledY != currentRow)
                           finishRow();
                       currentRow = scaledY;
                       for (std::size_t i = 0; i < sourceWidth; ++i)
                           column[i] += weight * static_cast<double>(from[y * sourceWidth + i]);
                   });
    // No further row follows that would finish the last one.
    finishRow();
}

} // namespace

int GetPixelSize(PixelFormat format)
{
    const Layout& layout = GetLayout(format);
    return layout.count * GetSize(layout.channel);
}

void CheckSize(std::uint64_t width, std::uint64_t height, std::uint64_t pixelSize)
{
    constexpr std::uint64_t kMaxSide = 65535, kMaxBytes = std::uint64_t{2} << 30;
    // A side of 0 wraps round to the greatest number and fails as well. The product can't
    // overflow, because it is only worked out once both sides are known to be at most 65535.
    if (width - 1 >= kMaxSide || height - 1 >= kMaxSide || width * height * pixelSize > kMaxBytes)
        ORVAN_RAISE(rt::diag::IoError, "image file is malformed or not supported");
}

Image MakeImage(PixelFormat format, std::uint64_t width, std::uint64_t height)
{
    const auto pixelSize = static_cast<std::uint64_t>(GetPixelSize(format));
    CheckSize(width, height, pixelSize);
    // The casts to 32 bits lose nothing after the check.
    return {format, static_cast<std::int32_t>(width), static_cast<std::int32_t>(height),
            Array<std::uint8_t>(width * height * pixelSize, 0)};
}

// A negative side becomes a huge unsigned number by the cast, which MakeImage refuses.
Image Convert(const Image& image, PixelFormat format)
{
    Image converted =
        MakeImage(format, static_cast<std::uint64_t>(image.width), static_cast<std::uint64_t>(image.height));
    const Layout &from = GetLayout(image.format), &to = GetLayout(format);
    const bool wasLinear = IsLinear(from.channel), isLinear = IsLinear(to.channel);
    // The curve is applied only if one side is linear and the other isn't. Otherwise values pass
    // unchanged, so Bgra8 to Rgba8 merely swaps places.
    const auto getLight = [&](const std::uint8_t* pixel, int place)
    {
        const float value = GetChannel(pixel, from.channel, place);
        return wasLinear == isLinear ? value : isLinear ? ToLinear(value) : FromLinear(value);
    };
    std::array<float, 256> bytes{}; // as a picture has many more
    for (std::size_t i = 0; i < bytes.size() && from.channel == Channel::Byte; ++i)
    {
        const auto byte = static_cast<std::uint8_t>(i);
        // Place 0 serves for all colours, since they share one curve. This saves a call of pow for
        // each channel of each pixel.
        bytes[i] = getLight(&byte, 0);
    }

    const int sourceStep = GetPixelSize(image.format), targetStep = GetPixelSize(format);
    const std::uint8_t* source = image.pixels.begin();
    for (std::uint8_t* target = converted.pixels.begin(); target != converted.pixels.end();
         target += targetStep, source += sourceStep)
    {
        // A gray target gets all three written to the same place, which is right only if they are
        // equal. Hence the rule that a picture with colours needs a format with colours.
        for (std::size_t i = 0; i < 3; ++i)
            PutChannel(target, to.channel, to.places[i],
                       from.channel == Channel::Byte ? bytes[source[from.places[i]]]
                                                     : getLight(source, from.places[i]));
        // Alpha is no light and goes round the curve: GrayAlpha8 with 128 and 128 becomes about
        // 0.216 for the colours but 0.502 for alpha in RgbaHalf.
        if (to.places[3] > 0)
            PutChannel(target, to.channel, to.places[3],
                       from.places[3] > 0 ? GetChannel(source, from.channel, from.places[3]) : 1);
    }
    return converted;
}

Image Scale(const Image& image, std::int32_t width, std::int32_t height)
{
    Image scaled =
        MakeImage(image.format, static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height));
    // The template arguments must match the format's row in GetLayout, or pixels would be read at
    // wrong offsets.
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
    // The order of the colours doesn't matter here, as each channel is averaged by itself.
    case PixelFormat::Bgra8:
    case PixelFormat::Rgba8:
        ScaleChannels<std::uint8_t, 4>(image, scaled);
        break;
    case PixelFormat::Rgba16:
        ScaleChannels<std::uint16_t, 4>(image, scaled);
        break;
    case PixelFormat::RgbaHalf:
        ScaleChannels<Imath::half, 4>(image, scaled);
        break;
    case PixelFormat::RgbaFloat:
        ScaleChannels<float, 4>(image, scaled);
        break;
    }
    return scaled;
}

} // namespace orvan::codec
