/*
 * Reads and writes BMP and ICO files, which share one kind of bitmap behind different wrappings.
 * ReadBmp and ReadIco strip the wrapping and pass each bitmap to ReadBitmap, which parses the
 * header, then decodes pixels only if the receiver wants them, and hands over the frame. An
 * unusable header gives false, while pixels that can't be decoded raise an error. Pictures in an
 * icon may also be PNG, and WriteIco writes only those. Pixels in memory are blue, green, red,
 * alpha with the top row first, so both directions have to turn rows that are stored from the
 * bottom up.
 */
#include "codec/bytes.hpp"
#include "codec/formats.hpp"

#include <array>
#include <bit>
#include <cstdlib>

namespace orvan::codec
{

namespace
{

// The values are the numbers stored in the file. The constructor casts whatever it finds, so a
// Compression may hold a number without a name, which ReadPixels rejects.
enum class Compression : std::uint32_t
{
    None,
    Runs8,
    Runs4,
    Masks,
    MasksWithAlpha = 6,
};

/// A device-independent bitmap: header, palette and pixels, as BMP and ICO files hold them.
class Bitmap
{
public:
    /// The pixels follow the palette, unless the file says where they are. An icon's are followed by a mask.
    Bitmap(std::string_view bytes, std::uint64_t pixelOffset, bool isIcon) : reader_{bytes}, isIcon_(isIcon)
    {
        // Reading past the end gives zeros, so a cut header needs no check here: its missing sizes
        // come out as 0 and make it invalid.
        const std::uint32_t headerSize = reader_.Get32(0);
        const bool isOld = headerSize == 12;
        if (isOld)
        {
            width_ = reader_.Get16(4);
            height_ = reader_.Get16(6);
            bits_ = reader_.Get16(10);
        }
        else
        {
            // The sizes are signed in the newer header, and are kept in 64 bits so that negating
            // the smallest 32-bit number can't overflow.
            width_ = static_cast<std::int32_t>(reader_.Get32(4));
            height_ = static_cast<std::int32_t>(reader_.Get32(8));
            bits_ = reader_.Get16(14);
            compression_ = Compression{reader_.Get32(16)};
        }
        // A positive height means that the bottom row is stored first. The sign must be looked at
        // before the next line drops it.
        isUpsideDown_ = height_ > 0;
        // The height in an icon counts the picture and its mask together: 64 stands for 32 rows of
        // each.
        height_ = std::abs(height_) / (isIcon ? 2 : 1);
        isValid_ = (isOld || headerSize >= 40) && width_ > 0 && height_ > 0;

        paletteOffset_ = headerSize;
        if (compression_ == Compression::Masks || compression_ == Compression::MasksWithAlpha)
        {
            // The masks lie at 40, 44, 48 and 52 from the start of the header, so a header of 56
            // bytes or more has room for the fourth.
            const bool hasAlpha = compression_ == Compression::MasksWithAlpha || headerSize >= 56;
            for (std::uint32_t i = 0; i < (hasAlpha ? 4 : 3); ++i)
                masks_[i] = reader_.Get32(40 + i * 4);
            // A header of just 40 bytes has its masks behind it, and they push the palette back by
            // 4 bytes each. Longer headers contain them.
            if (headerSize == 40)
                paletteOffset_ += hasAlpha ? 16 : 12;
        }
        else if (bits_ == 16)
            masks_ = {0x7c00, 0x3e0, 0x1f, 0};
        else
            masks_ = {0xff0000, 0xff00, 0xff, isIcon && bits_ == 32 ? 0xff000000 : 0};
        paletteStep_ = isOld ? 3 : 4;
        // Deeper pixels hold their colours themselves, so their count stays 0 and no palette is
        // added to the pixel offset below.
        if (bits_ <= 8)
        {
            colorCount_ = isOld ? 0 : reader_.Get32(32);
            // No count, or one that can't be right, means a full palette: 4 bits give 1 << 4 = 16
            // colours.
            if (colorCount_ == 0 || colorCount_ > 256)
                colorCount_ = 1u << bits_;
        }
        // An offset of 0 means that none is given. With a header of 40 bytes and 256 colours of 4
        // bytes, the pixels then start at 40 + 1024 = 1064.
        pixelOffset_ = pixelOffset ? pixelOffset : paletteOffset_ + std::uint64_t{colorCount_} * paletteStep_;
    }

    /// Whether there is a header that makes sense.
    bool IsValid() const { return isValid_; }

    Frame GetFrame() const
    {
        Frame frame;
        frame.width = static_cast<std::int32_t>(width_);
        frame.height = static_cast<std::int32_t>(height_);
        // A palette step of 4 marks the newer header, as the old one has no resolution. A
        // resolution of 0 leaves the frame's own default. 3780 pixels per metre give 3780 * 0.0254
        // = 96.012 per inch.
        if (paletteStep_ == 4 && !isIcon_)
        {
            constexpr double kMetresPerInch = 0.0254;
            if (const std::uint32_t perMetre = reader_.Get32(24))
                frame.horizontalResolution = perMetre * kMetresPerInch;
            if (const std::uint32_t perMetre = reader_.Get32(28))
                frame.verticalResolution = perMetre * kMetresPerInch;
        }
        return frame;
    }

    // Needs a valid header, so ask IsValid first. Bounds are checked for the picture as a whole
    // before the loops, since reading past the end would give zeros and not fail.
    Image ReadPixels(Budget& budget) const
    {
        const auto width = static_cast<std::uint64_t>(width_), height = static_cast<std::uint64_t>(height_);
        CheckSize(width, height, 4);
        if (compression_ == Compression::Runs8 || compression_ == Compression::Runs4)
            return ReadRuns(budget);
        const bool isKnown = compression_ == Compression::None || compression_ == Compression::Masks ||
                             compression_ == Compression::MasksWithAlpha;
        if (!isKnown || (bits_ != 1 && bits_ != 4 && bits_ != 8 && bits_ != 16 && bits_ != 24 && bits_ != 32))
            RaiseUnreadablePixels("unknown kind of bitmap");
        // Rows are padded to whole groups of 4 bytes: 10 pixels of 24 bits take 30 bytes, and (240
        // + 31) / 32 * 4 = 32.
        const std::uint64_t rowSize = (width * bits_ + 31) / 32 * 4;
        const std::uint64_t maskRowSize = isIcon_ ? (width + 31) / 32 * 4 : 0;
        if (pixelOffset_ + rowSize * height > reader_.bytes.size())
            RaiseUnreadablePixels("unexpected end of file");

        Image image = MakeImage(budget, PixelFormat::Bgra8, width, height);
        bool hasAlpha = masks_[3] != 0;
        if (isIcon_ && hasAlpha)
            hasAlpha = HasVisiblePixel(rowSize); // older programs left the fourth byte empty
        // The mask follows the picture and is only required when it's used, that is, without
        // alpha. For a bitmap that is no icon its row size is 0, so this asks for nothing more.
        const std::uint64_t maskOffset = pixelOffset_ + rowSize * height;
        if (!hasAlpha && maskOffset + maskRowSize * height > reader_.bytes.size())
            RaiseUnreadablePixels("unexpected end of file");
        for (std::uint64_t y = 0; y < height; ++y)
        {
            const std::uint64_t storedRow = isUpsideDown_ ? height - 1 - y : y;
            const std::uint64_t row = pixelOffset_ + storedRow * rowSize;
            std::uint8_t* pixel = image.pixels.data() + y * width * 4;
            for (std::uint64_t x = 0; x < width; ++x, pixel += 4)
            {
                if (bits_ <= 8)
                {
                    const std::uint64_t bit = x * bits_;
                    const std::uint32_t byte = reader_.Get8(row + bit / 8);
                    // The leftmost pixel sits in the highest bits. With 4 bits, x = 1 starts at
                    // bit 4, so the shift is 8 - 4 - 4 = 0 and the low half is taken.
                    SetColor(pixel, byte >> (8 - bits_ - bit % 8) & ((1u << bits_) - 1));
                }
                else
                {
                    const std::uint32_t value = reader_.Get(row + x * bits_ / 8, static_cast<int>(bits_ / 8));
                    // The masks run red, green, blue, but the pixel starts with blue, hence 2 -
                    // channel.
                    for (const int channel : {0, 1, 2})
                        pixel[2 - channel] = GetChannel(value, masks_[static_cast<std::size_t>(channel)]);
                    pixel[3] = hasAlpha ? GetChannel(value, masks_[3]) : 255;
                }
                // A set bit in the mask hides the pixel. The mask has one bit per pixel and its
                // rows are in the same order as the picture's.
                if (isIcon_ && !hasAlpha &&
                    (reader_.Get8(maskOffset + storedRow * maskRowSize + x / 8) >> (7 - x % 8) & 1))
                    pixel[3] = 0;
            }
        }
        return image;
    }

private:
    // An index beyond the palette leaves the three colour bytes as they were but still makes the
    // pixel opaque.
    void SetColor(std::uint8_t* pixel, std::uint32_t index) const
    {
        const std::uint64_t color = paletteOffset_ + std::uint64_t{index} * paletteStep_;
        for (std::uint64_t i = 0; i < 3 && index < colorCount_; ++i)
            pixel[i] = static_cast<std::uint8_t>(reader_.Get8(color + i));
        pixel[3] = 255;
    }

    /// The bits that a mask selects, stretched to the whole range.
    static std::uint8_t GetChannel(std::uint32_t value, std::uint32_t mask)
    {
        if (mask == 0)
            return 0;
        // For example, the mask 0x7c00 gives a shift of 10 and a greatest value of 31, so a
        // channel of 16 becomes 16 * 255 / 31 = 131. The product needs 64 bits, as a mask may
        // cover all 32. A mask of 0 has returned above, since it would divide by 0.
        const int shift = std::countr_zero(mask);
        const std::uint64_t greatest = mask >> shift, channel = (value & mask) >> shift;
        // A division would take most of the time for whole bytes, which most files have.
        return static_cast<std::uint8_t>(greatest == 255 ? channel : channel * 255 / greatest);
    }

    // Looks at every fourth byte from the third on, which is the alpha of 32-bit pixels. Their
    // rows have no padding, so one loop can cross them all.
    bool HasVisiblePixel(std::uint64_t rowSize) const
    {
        for (std::uint64_t i = 3; i < rowSize * static_cast<std::uint64_t>(height_); i += 4)
            if (reader_.Get8(pixelOffset_ + i) != 0)
                return true;
        return false;
    }

    /// Runs of one colour, or of two in turn for 4 bits. What they leave out stays transparent.
    Image ReadRuns(Budget& budget) const
    {
        const auto width = static_cast<std::uint64_t>(width_), height = static_cast<std::uint64_t>(height_);
        const bool isHalved = compression_ == Compression::Runs4;
        if (bits_ != (isHalved ? 4u : 8u))
            RaiseUnreadablePixels("unknown kind of bitmap");
        Image image = MakeImage(budget, PixelFormat::Bgra8, width, height);
        std::uint64_t x = 0, y = 0, offset = pixelOffset_;
        // Pixels outside the picture are dropped, but x still advances, so a run that is too long
        // can't write past the image or spill into the next row. Rows count from the bottom.
        const auto put = [&](std::uint32_t index)
        {
            if (x < width && y < height)
                SetColor(image.pixels.data() + ((height - 1 - y) * width + x) * 4, index);
            ++x;
        };
        // For 4 bits an even place takes the high half of the byte and an odd one the low half:
        // the byte 0x12 repeated 5 times gives 1, 2, 1, 2, 1.
        const auto putPart = [&](std::uint32_t byte, std::uint32_t i) {
            put(!isHalved ? byte : i % 2 == 0 ? byte >> 4 : byte & 15);
        };
        // Stops below the last row, or in it once x reaches the width. With a height of 2 and y =
        // 1, a full row gives 1 + 1 < 2, which is false.
        while (y + (x < width ? 0 : 1) < height) // the last row needs no end
        {
            if (offset + 2 > reader_.bytes.size())
                RaiseUnreadablePixels("unexpected end of file");
            const std::uint32_t count = reader_.Get8(offset), value = reader_.Get8(offset + 1);
            offset += 2;
            // A count above 0 repeats the value. A count of 0 makes the value a command: 0 ends
            // the row, 1 ends the picture, 2 moves ahead, and more announces that many single
            // pixels.
            if (count > 0)
            {
                for (std::uint32_t i = 0; i < count; ++i)
                    putPart(value, i);
            }
            else if (value == 0)
            {
                x = 0;
                ++y;
            }
            else if (value == 1)
                break;
            else if (value == 2)
            {
                x += reader_.Get8(offset);
                y += reader_.Get8(offset + 1);
                offset += 2;
            }
            else
            {
                const std::uint32_t size = isHalved ? (value + 1) / 2 : value;
                if (offset + size > reader_.bytes.size())
                    RaiseUnreadablePixels("unexpected end of file");
                for (std::uint32_t i = 0; i < value; ++i)
                    putPart(reader_.Get8(offset + (isHalved ? i / 2 : i)), i);
                // Single pixels are padded to an even number of bytes: 5 pixels of 4 bits take 3
                // bytes, and the next command comes after 4.
                offset += size + size % 2;
            }
        }
        return image;
    }

    // Starts at the bitmap's header, not at the file's, so all offsets here count from there.
    ByteReader reader_;
    bool isIcon_;
    bool isValid_ = false;
    bool isUpsideDown_ = true;
    std::int64_t width_ = 0;
    std::int64_t height_ = 0;
    std::uint32_t bits_ = 0;
    Compression compression_ = Compression::None;
    std::array<std::uint32_t, 4> masks_{}; // red, green, blue, alpha
    std::uint64_t paletteOffset_ = 0;
    std::uint64_t paletteStep_ = 4;
    // Stays 0 for more than 8 bits per pixel.
    std::uint32_t colorCount_ = 0;
    std::uint64_t pixelOffset_ = 0;
};

bool ReadBitmap(std::string_view bytes, std::uint64_t pixelOffset, bool isIcon, Budget& budget,
                const Receiver& receiver)
{
    const Bitmap bitmap(bytes, pixelOffset, isIcon);
    if (!bitmap.IsValid())
        return false;
    Frame frame = bitmap.GetFrame();
    if (receiver.wantsPixels)
        frame.image = bitmap.ReadPixels(budget);
    receiver.take(std::move(frame));
    return true;
}

} // namespace

bool ReadBmp(std::string_view file, Budget& budget, const Receiver& receiver)
{
    constexpr std::uint64_t kFileHeaderSize = 14;
    const std::uint64_t pixelOffset = ByteReader{file}.Get32(10);
    if (file.size() <= kFileHeaderSize || pixelOffset <= kFileHeaderSize)
        return false;
    // The file counts the offset from its own start, Bitmap from its header, so the 14 bytes
    // between them are taken off. The check above keeps the result above 0, which would mean that
    // no offset is given.
    return ReadBitmap(file.substr(kFileHeaderSize), pixelOffset - kFileHeaderSize, false, budget, receiver);
}

bool ReadIco(std::string_view file, Budget& budget, const Receiver& receiver)
{
    const ByteReader reader{file};
    const std::uint32_t count = reader.Get16(4);
    const Receiver pictureReceiver{receiver.take, receiver.wantsPixels}; // an icon has no metadata
    for (std::uint32_t i = 0; i < count; ++i)
    {
        const std::uint64_t entry = 6 + std::uint64_t{i} * 16;
        const std::string_view picture = reader.GetBytes(reader.Get32(entry + 12), reader.Get32(entry + 8));
        // Entries may point at the same bytes again and again, so each one is charged for its
        // picture, however small the file is.
        budget.TakePart(picture.size());
        const bool isRead = picture.starts_with("\x89PNG")
                                ? ReadPng(picture, budget, pictureReceiver)
                                : ReadBitmap(picture, 0, true, budget, pictureReceiver);
        // Nothing has been handed over at the first picture, so false can still say that this is
        // no icon. Later ones have to raise, as the receiver already has frames.
        if (!isRead && i == 0)
            return false;
        if (!isRead)
            RaiseUnreadablePixels("unreadable picture in an icon");
    }
    return count > 0;
}

// Writes the first frame only, so there must be one, with a height above 0. A format other than
// Gray8 is written as 32-bit pixels in the order blue, green, red, alpha.
std::string WriteBmp(std::span<Image> frames, const MetadataItem&)
{
    constexpr std::uint32_t kFileHeaderSize = 14, kColorCount = 256, kPixelsPerMetre = 3780; // 96 dpi
    const Image& image = frames.front();
    const bool isGray = image.format == PixelFormat::Gray8;
    const std::uint32_t headerSize = isGray ? 40 : 108; // the longer one knows of transparency
    // This gives 14 + 40 + 1024 = 1078 for gray and 14 + 108 = 122 otherwise.
    const std::uint32_t pixelOffset = kFileHeaderSize + headerSize + (isGray ? kColorCount * 4 : 0);
    const std::size_t rowSize = image.pixels.size() / static_cast<std::size_t>(image.height);
    const std::size_t paddedRowSize = (rowSize + 3) / 4 * 4;
    const auto imageSize = static_cast<std::uint32_t>(paddedRowSize * static_cast<std::size_t>(image.height));

    std::string file = "BM";
    file.reserve(pixelOffset + imageSize);
    Append(file, pixelOffset + imageSize, 4);
    Append(file, 0, 4);
    Append(file, pixelOffset, 4);

    Append(file, headerSize, 4);
    Append(file, static_cast<std::uint32_t>(image.width), 4);
    Append(file, static_cast<std::uint32_t>(image.height), 4);
    Append(file, 1, 2); // plane
    Append(file, isGray ? 8 : 32, 2);
    Append(file, static_cast<std::uint32_t>(isGray ? Compression::None : Compression::Masks), 4);
    Append(file, imageSize, 4);
    Append(file, kPixelsPerMetre, 4);
    Append(file, kPixelsPerMetre, 4);
    file.append(8, '\0'); // all colours of the palette are used
    // Gray pixels become indices into a palette of grays: entry 0x80 is 0x80 * 0x10101 = 0x808080.
    if (isGray)
        for (std::uint32_t i = 0; i < kColorCount; ++i)
            Append(file, i * 0x10101, 4);
    else
    {
        for (const std::uint32_t mask : {0xff0000u, 0xff00u, 0xffu, 0xff000000u})
            Append(file, mask, 4);
        Append(file, 0x73524742, 4); // sRGB
        file.append(pixelOffset - file.size(), '\0');
    }

    // The height was written as a positive number, which promises the bottom row first, so this
    // walks from the end of the pixels to their start.
    for (const std::uint8_t* row = image.pixels.end(); row != image.pixels.begin();)
    {
        row -= rowSize;
        file.append(reinterpret_cast<const char*>(row), rowSize).append(paddedRowSize - rowSize, '\0');
    }
    return file;
}

std::string WriteIco(std::span<Image> frames, const MetadataItem&)
{
    std::string file, pictures;
    Append(file, 0, 2);
    Append(file, 1, 2); // icons, not cursors
    Append(file, static_cast<std::uint32_t>(frames.size()), 2);
    // Pictures start behind the list: two frames give 6 + 2 * 16 = 38. Each offset is taken before
    // its picture is appended, so the second is 38 plus the first one's size.
    const std::size_t listSize = file.size() + frames.size() * 16;
    for (Image& frame : frames)
    {
        const std::string picture = WritePng({&frame, 1}, {});
        Append(file, static_cast<std::uint32_t>(frame.width), 1); // 0 is 256
        Append(file, static_cast<std::uint32_t>(frame.height), 1);
        Append(file, 0, 2); // no palette
        Append(file, 1, 2); // plane
        Append(file, 32, 2);
        Append(file, static_cast<std::uint32_t>(picture.size()), 4);
        Append(file, static_cast<std::uint32_t>(listSize + pictures.size()), 4);
        pictures += picture;
    }
    return file + pictures;
}

} // namespace orvan::codec
