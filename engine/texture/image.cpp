/*
 * Reads and writes OpenEXR pictures in memory, and scales arrays of colours. Reading takes
 * SetCompressed and then GetRaw, which relies on the open file and the sizes that the first left
 * behind. Writing takes SetRaw and then GetCompressed, which packs the image that the first
 * checked and converted. The two directions share no state, so one wrapper can do either. What the
 * library throws while it reads or packs becomes false or an empty file.
 */
#include "engine/texture/image.hpp"

#include "codec/budget.hpp"
#include "codec/bytes.hpp"
#include "codec/image.hpp"

#include <Imath/ImathBox.h>
#include <OpenEXR/ImfChannelList.h>
#include <OpenEXR/ImfFrameBuffer.h>
#include <OpenEXR/ImfHeader.h>
#include <OpenEXR/ImfIO.h>
#include <OpenEXR/ImfOutputFile.h>
#include <OpenEXR/ImfRgbaFile.h>
#include <algorithm>
#include <cstring>
#include <exception>
#include <optional>

namespace
{

constexpr std::string_view kExrSignature = "\x76\x2f\x31\x01";

/// Whether the values in the header of each part are as long as they say. The library would make room for
/// them first.
bool HasWholeHeaders(std::string_view file)
{
    const orvan::codec::ByteReader reader{file};
    constexpr std::uint32_t kHasParts = 0x1000;
    const bool hasParts = reader.Get32(4) & kHasParts;
    // Gives the place behind the next zero, or one behind the file's end when there is none, which
    // ends the walk.
    const auto skipText = [&](std::uint64_t offset)
    { return std::min(file.find('\0', offset), file.size()) + 1; };
    // The signature and the version take four bytes each.
    std::uint64_t offset = 8;
    do
    {
        while (offset < file.size() && file[offset] != '\0')
        {
            const std::uint64_t size = skipText(skipText(offset)); // behind the name and the type
            offset = size + 4 + reader.Get32(size);
        }
        // An empty name ends a header. In a file with parts another header follows, unless a
        // second zero ends the list.
        ++offset;
    } while (hasParts && offset < file.size() && file[offset] != '\0');
    // A value that reaches beyond the end, or a missing last zero, leaves the offset behind the
    // file's size.
    return offset <= file.size();
}

/// Whether there are colours, or nothing but transparency. The library makes black of all that it doesn't
/// know, such as depth, and colours that belong to named layers.
bool HasPicture(const Imf::RgbaInputFile& file)
{
    const Imf::ChannelList& channels = file.header().channels();
    // Transparency counts only as the sole channel: a file with A and Z is refused, as its depth
    // would be lost. The list can be stepped through without a check because WRITE_A means that it
    // has a channel.
    const bool isMatte = file.channels() == Imf::WRITE_A && ++channels.begin() == channels.end();
    return (file.channels() & (Imf::WRITE_RGB | Imf::WRITE_Y)) != 0 || isMatte;
}

// Lets the library read from bytes that belong to someone else, so they must outlive the stream.
class MemoryStream : public Imf::IStream
{
public:
    explicit MemoryStream(std::string_view bytes) : IStream("image"), bytes_(bytes) {}

    bool read(char target[], int size) override
    {
        const auto wanted = static_cast<std::size_t>(size);
        // The position is compared first, as a seek may have put it behind the end and the
        // subtraction would wrap. With 10 bytes and the position at 8, reading 2 works and reading
        // 3 throws.
        if (position_ > bytes_.size() || wanted > bytes_.size() - position_)
            throw std::runtime_error("unexpected end of file");
        std::memcpy(target, bytes_.data() + position_, wanted);
        position_ += wanted;
        // The library wants to know whether more follows, so a read that ends exactly at the end
        // gives false though it succeeded.
        return position_ < bytes_.size();
    }

    std::uint64_t tellg() override { return position_; }

    void seekg(std::uint64_t position) override { position_ = position; }

private:
    std::string_view bytes_;
    std::uint64_t position_ = 0;
};

// Collects a file that the library writes, in which it may go back to fill in what it didn't know
// before.
class MemoryTarget : public Imf::OStream
{
public:
    MemoryTarget() : OStream("image") {}

    void write(const char bytes[], int size) override
    {
        const auto count = static_cast<std::size_t>(size);
        // Grows the file only where the write passes its end. Writing 4 bytes at 8 into a file of
        // 100 replaces them and keeps the size.
        file_.resize(std::max(file_.size(), position_ + count));
        std::memcpy(file_.data() + position_, bytes, count);
        position_ += count;
    }

    std::uint64_t tellp() override { return position_; }

    void seekp(std::uint64_t position) override { position_ = position; }

    std::string TakeFile() { return std::move(file_); }

private:
    std::string file_;
    std::uint64_t position_ = 0;
};

class ExrWrapper : public IImageWrapper
{
public:
    bool SetCompressed(std::string_view bytes) override
    {
        if (!HasWholeHeaders(bytes))
            return false;
        try
        {
            stream_.emplace(bytes);
            file_.emplace(*stream_);
            if (!HasPicture(*file_))
                return false;
            const Imath::Box2i& window = file_->dataWindow();
            // Both corners belong to the window, hence the 1: from -10 to 9 it is 20 wide. Corners
            // far apart could overflow 32 bits, so it is counted in 64.
            const std::int64_t width = std::int64_t{window.max.x} - window.min.x + 1;
            const std::int64_t height = std::int64_t{window.max.y} - window.min.y + 1;
            orvan::codec::CheckSize(static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height),
                                    sizeof(Imf::Rgba));
            // The budget depends on the length of the packed file, and is charged with the
            // unpacked pixels before GetRaw makes room for them.
            orvan::codec::Budget(bytes.size())
                .TakeMemory(static_cast<std::uint64_t>(width * height) * sizeof(Imf::Rgba));
            width_ = static_cast<std::int32_t>(width);
            height_ = static_cast<std::int32_t>(height);
            return true;
        }
        catch (const std::exception&)
        {
            return false;
        }
    }

    std::int32_t GetWidth() const override { return width_; }

    std::int32_t GetHeight() const override { return height_; }

    // Needs a SetCompressed that returned true, and its bytes still in place, as the rows are only
    // read from them here. After a failure the array may be partly filled.
    bool GetRaw(orvan::Array<std::uint8_t>& pixels) override
    {
        try
        {
            const auto width = static_cast<std::size_t>(width_), height = static_cast<std::size_t>(height_);
            pixels = orvan::Array<std::uint8_t>(width * height * sizeof(Imf::Rgba), 0);
            const Imath::Box2i& window = file_->dataWindow();
            // The library counts from the corner of a larger window that the pixels are a part of.
            auto* const first = reinterpret_cast<Imf::Rgba*>(pixels.data());
            // The library puts pixel (x, y) at base + x + y * width, counted in pixels. For a
            // window 20 wide that begins at (10, 5), the base lies 110 before the first pixel, so
            // that (10, 5) lands on it.
            file_->setFrameBuffer(first - window.min.x - std::int64_t{window.min.y} * width_, 1, width);
            file_->readPixels(window.min.y, window.max.y);
            return true;
        }
        catch (const std::exception&)
        {
            return false;
        }
    }

    bool SetRaw(const orvan::Array<std::uint8_t>& pixels, std::int32_t width, std::int32_t height,
                ERGBFormat format, std::int32_t bitDepth) override
    {
        using orvan::codec::PixelFormat;

        // Which pixels are taken, and what they become before they are packed. GetCompressed only
        // knows the formats in the last column, so a new row must keep to them or extend it.
        static constexpr struct
        {
            ERGBFormat format;
            std::int32_t bitDepth;
            PixelFormat given, packed; // the file has floats only
        } kFormats[] = {
            {ERGBFormat::BGRA, 8, PixelFormat::Bgra8, PixelFormat::RgbaHalf},
            {ERGBFormat::RGBA, 8, PixelFormat::Rgba8, PixelFormat::RgbaHalf},
            {ERGBFormat::RGBA, 16, PixelFormat::RgbaHalf, PixelFormat::RgbaHalf},
            {ERGBFormat::Gray, 8, PixelFormat::Gray8, PixelFormat::GrayHalf},
            {ERGBFormat::Gray, 16, PixelFormat::GrayHalf, PixelFormat::GrayHalf},
            {ERGBFormat::Gray, 32, PixelFormat::GrayFloat, PixelFormat::GrayFloat},
        };

        const auto* const known =
            std::ranges::find_if(kFormats, [&](const auto& candidate)
                                 { return candidate.format == format && candidate.bitDepth == bitDepth; });
        // The order matters: an unknown format is ruled out before its row is used, and sides
        // below 1 before they are cast to unsigned. For 2 x 3 pixels of BGRA with 8 bits, 24 bytes
        // are expected.
        if (known == std::end(kFormats) || width < 1 || height < 1 ||
            pixels.size() != static_cast<std::uint64_t>(width) * static_cast<std::uint64_t>(height) *
                                 static_cast<std::uint64_t>(GetPixelSize(known->given)))
            return false;
        raw_ = {known->given, width, height, pixels};
        if (known->packed != known->given)
            raw_ = Convert(raw_, known->packed);
        return true;
    }

    std::string GetCompressed() override
    {
        try
        {
            const bool isGray = raw_.format != orvan::codec::PixelFormat::RgbaHalf;
            const Imf::PixelType type =
                raw_.format == orvan::codec::PixelFormat::GrayFloat ? Imf::FLOAT : Imf::HALF;
            const std::size_t channelSize = type == Imf::FLOAT ? 4 : 2;
            const auto pixelSize = static_cast<std::size_t>(GetPixelSize(raw_.format));
            Imf::Header header(raw_.width, raw_.height);
            Imf::FrameBuffer channels;
            // The channels of a pixel lie side by side, so each slice begins one channel behind
            // the last, with the same strides. For RGBA halves they begin at bytes 0, 2, 4 and 6,
            // with 8 bytes from pixel to pixel.
            char* channel = reinterpret_cast<char*>(raw_.pixels.data());
            for (const char name : std::string_view(isGray ? "Y" : "RGBA"))
            {
                header.channels().insert(std::string(1, name), Imf::Channel(type));
                channels.insert(
                    std::string(1, name),
                    Imf::Slice(type, channel, pixelSize, pixelSize * static_cast<std::size_t>(raw_.width)));
                channel += channelSize;
            }
            MemoryTarget target;
            {
                // The file is only complete when this object is destroyed, as the table of where
                // its rows lie is filled in then. The block makes that happen before the target is
                // emptied.
                Imf::OutputFile file(target, header);
                file.setFrameBuffer(channels);
                file.writePixels(raw_.height);
            }
            return target.TakeFile();
        }
        catch (const std::exception&)
        {
            return {};
        }
    }

private:
    std::optional<MemoryStream> stream_;
    // Reads through stream_, so it is declared after it and destroyed before it.
    std::optional<Imf::RgbaInputFile> file_;
    std::int32_t width_ = 0;
    std::int32_t height_ = 0;
    orvan::codec::Image raw_; // to be packed
};

} // namespace

TArray<FColor> FImageUtils::ImageResize(std::int32_t width, std::int32_t height, const TArray<FColor>& colors,
                                        std::int32_t newWidth, std::int32_t newHeight)
{
    using namespace orvan::codec;
    Image image =
        MakeImage(PixelFormat::Bgra8, static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height));
    // Copies as many bytes as the image has, so there must be at least width * height colours,
    // laid out like Bgra8.
    std::memcpy(image.pixels.data(), colors.data(), image.pixels.size());
    const Image scaled = Scale(image, newWidth, newHeight);
    const auto* const pixels = reinterpret_cast<const FColor*>(scaled.pixels.data());
    TArray<FColor> result(pixels, pixels + scaled.pixels.size() / sizeof(FColor));
    // Comes after the scaling, so the result is opaque whatever transparency was given.
    for (FColor& color : result)
        color.A = 255;
    return result;
}

// Looks at the first bytes only. A file that is recognised here can still be refused by
// SetCompressed.
EImageFormat IImageWrapperModule::DetectImageFormat(std::string_view bytes) const
{
    return bytes.starts_with(kExrSignature) ? EImageFormat::EXR : EImageFormat::Invalid;
}

// Null for all formats but EXR. Each wrapper holds the state of its own image.
std::unique_ptr<IImageWrapper> IImageWrapperModule::CreateImageWrapper(EImageFormat format) const
{
    return format == EImageFormat::EXR ? std::make_unique<ExrWrapper>() : nullptr;
}
