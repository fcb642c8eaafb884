/*
 * Turns frames into the bytes of a file of the chosen kind. Two tables, both indexed by the
 * container, give the writer with its limits and the format to store. WriteFrames checks the count
 * and sizes, converts frames that need it and passes all to the writer, so the writers get frames
 * that are within these limits.
 */
#include "codec/writer.hpp"

#include "codec/formats.hpp"

namespace orvan::codec
{

namespace
{

struct Encoder
{
    std::string (*write)(std::span<Image> frames, const MetadataItem& item);
    std::size_t maxFrames;
    std::int32_t maxSide;
};

// The container's value is the index, so the rows must keep the order of the enumeration.
const Encoder& GetEncoder(Container container)
{
    static constexpr std::size_t kMany = 65535;
    static constexpr Encoder kEncoders[] = {
        {WriteBmp, 1, 65535},      // Bmp
        {WritePng, 1, 65535},      // Png
        {WriteIco, kMany, 256},    // Ico
        {WriteJpeg, 1, 65500},     // Jpeg
        {WriteTiff, kMany, 65535}, // Tiff
        {WriteGif, kMany, 65535},  // Gif
    };
    return kEncoders[static_cast<std::size_t>(container)];
}

PixelFormat GetClosestFormat(PixelFormat format, Container container)
{
    using enum PixelFormat;
    // Rows follow the order of PixelFormat, columns that of Container. GrayHalf, for example,
    // becomes Gray16 in PNG but stays as it is in TIFF.
    static constexpr PixelFormat kClosest[][6] = {
        // Bmp   Png     Ico    Jpeg   Tiff       Gif
        {Gray8, Gray8, Bgra8, Gray8, Gray8, Bgra8},      // Gray8
        {Gray8, Gray16, Bgra8, Gray8, Gray16, Bgra8},    // Gray16
        {Gray8, Gray16, Bgra8, Gray8, GrayHalf, Bgra8},  // GrayHalf
        {Gray8, Gray16, Bgra8, Gray8, GrayFloat, Bgra8}, // GrayFloat
        {Bgra8, Bgra8, Bgra8, Bgra8, Bgra8, Bgra8},      // GrayAlpha8
        {Bgra8, Bgra8, Bgra8, Bgra8, Bgra8, Bgra8},      // Bgra8
        {Bgra8, Bgra8, Bgra8, Bgra8, Bgra8, Bgra8},      // Rgba8
        {Bgra8, Rgba16, Bgra8, Bgra8, Rgba16, Bgra8},    // Rgba16
        {Bgra8, Rgba16, Bgra8, Bgra8, RgbaFloat, Bgra8}, // RgbaHalf
        {Bgra8, Rgba16, Bgra8, Bgra8, RgbaFloat, Bgra8}, // RgbaFloat
    };
    return kClosest[static_cast<std::size_t>(format)][static_cast<std::size_t>(container)];
}

} // namespace

std::string WriteFrames(Container container, std::vector<Image> frames, const MetadataItem& item)
{
    const Encoder& encoder = GetEncoder(container);
    if (frames.empty())
        RaiseUnwritable("system call failed", "there is no frame");
    if (frames.size() > encoder.maxFrames)
        RaiseUnwritable("IWICBitmapEncoder::CreateNewFrame", "too many frames for this kind of file");
    for (Image& frame : frames)
    {
        // The smaller side catches zero and negative sizes, the larger one the limit: 300 by 200
        // is too much for ICO with its 256.
        if (std::min(frame.width, frame.height) < 1 || std::max(frame.width, frame.height) > encoder.maxSide)
            RaiseUnwritable("IWICBitmapFrameEncode::SetSize", "wrong size for this kind of file");
        const PixelFormat closest = GetClosestFormat(frame.format, container);
        if (frame.format != closest)
            frame = Convert(frame, closest);
    }
    // The text ends at its first zero character, if there is one. If nothing is left, the writer
    // gets an empty item, as if none had been given.
    const std::string_view text = item.text.substr(0, item.text.find('\0'));
    return encoder.write(frames, item.query.empty() || text.empty() ? MetadataItem()
                                                                    : MetadataItem{item.query, text});
}

} // namespace orvan::codec
