#include "codec/bytes.hpp"
#include "codec/formats.hpp"

#include <csetjmp>
#include <cstring>
#include <png.h>
#include <vector>

namespace orvan::codec
{

namespace
{

/// The library leaves a failed call by a jump. So each group of calls stands in a method of its own that has
/// nothing to destroy.
class PngDecoder
{
public:
    explicit PngDecoder(std::string_view file) : rest_(file)
    {
        png_ =
            png_create_read_struct(PNG_LIBPNG_VER_STRING, this, &Fail, [](png_structp, png_const_charp) {});
        info_ = png_ ? png_create_info_struct(png_) : nullptr;
        if (!info_)
            throw std::bad_alloc();
    }

    PngDecoder(const PngDecoder&) = delete;

    ~PngDecoder() { png_destroy_read_struct(&png_, &info_, nullptr); }

    bool ReadHeader()
    {
        if (setjmp(png_jmpbuf(png_)))
            return false;
        png_set_read_fn(png_, this, &Read);
        png_set_user_limits(png_, PNG_UINT_31_MAX, PNG_UINT_31_MAX); // the size is checked before it is used
        png_read_info(png_, info_);
        return true;
    }

    Frame GetFrame() const
    {
        Frame frame;
        frame.width = static_cast<std::int32_t>(png_get_image_width(png_, info_));
        frame.height = static_cast<std::int32_t>(png_get_image_height(png_, info_));
        constexpr double kMetresPerInch = 0.0254;
        if (const png_uint_32 perMetre = png_get_x_pixels_per_meter(png_, info_))
            frame.horizontalResolution = perMetre * kMetresPerInch;
        if (const png_uint_32 perMetre = png_get_y_pixels_per_meter(png_, info_))
            frame.verticalResolution = perMetre * kMetresPerInch;
        return frame;
    }

    PixelFormat GetFormat() const
    {
        const int depth = png_get_bit_depth(png_, info_), color = png_get_color_type(png_, info_);
        const bool hasAlpha = (color & PNG_COLOR_MASK_ALPHA) || png_get_valid(png_, info_, PNG_INFO_tRNS);
        if (color == PNG_COLOR_TYPE_GRAY && !hasAlpha && depth >= 8)
            return depth == 16 ? PixelFormat::Gray16 : PixelFormat::Gray8;
        return depth == 16 && hasAlpha ? PixelFormat::Rgba16 : PixelFormat::Bgra8;
    }

    /// Also false for rows of another length than the image's.
    bool ReadPixels(PixelFormat format, png_bytepp rows, std::size_t rowSize)
    {
        if (setjmp(png_jmpbuf(png_)))
            return false;
        if (format == PixelFormat::Bgra8 || format == PixelFormat::Rgba16)
        {
            png_set_expand(png_);
            png_set_gray_to_rgb(png_);
            if (format == PixelFormat::Bgra8)
            {
                png_set_scale_16(png_);
                png_set_bgr(png_);
                png_set_add_alpha(png_, 0xff, PNG_FILLER_AFTER);
            }
        }
        if (format != PixelFormat::Bgra8 && format != PixelFormat::Gray8)
            png_set_swap(png_); // the file has the high byte first
        png_set_interlace_handling(png_);
        png_read_update_info(png_, info_);
        if (png_get_rowbytes(png_, info_) != rowSize)
            return false;
        png_read_image(png_, rows);
        return true;
    }

    const char* GetError() const { return error_; }

private:
    static void Read(png_structp png, png_bytep target, std::size_t size)
    {
        std::string_view& rest = static_cast<PngDecoder*>(png_get_io_ptr(png))->rest_;
        if (size > rest.size())
            png_error(png, "unexpected end of file");
        std::memcpy(target, rest.data(), size);
        rest.remove_prefix(size);
    }

    [[noreturn]] static void Fail(png_structp png, png_const_charp message)
    {
        std::strncpy(static_cast<PngDecoder*>(png_get_error_ptr(png))->error_, message, sizeof error_ - 1);
        png_longjmp(png, 1);
    }

    std::string_view rest_;
    png_structp png_;
    png_infop info_;
    char error_[200] = "";
};

std::string ToUtf8(std::string_view latin1)
{
    std::string text;
    for (const char character : latin1)
    {
        const auto code = static_cast<std::uint8_t>(character);
        if (code < 0x80)
            text += character;
        else
            text.append({static_cast<char>(0xc0 | code >> 6), static_cast<char>(0x80 | (code & 0x3f))});
    }
    return text;
}

/// The texts may stand behind the pixels, which the library would have to unpack on its way there.
Metadata ReadTexts(std::string_view file)
{
    constexpr std::string_view kProperties("XML:com.adobe.xmp\0\0\0\0\0", 22); // not compressed
    Metadata metadata;
    const ByteReader reader{file, true};
    for (std::uint64_t offset = 8; offset + 12 <= file.size();)
    {
        const std::uint32_t size = reader.Get32(offset);
        const std::string_view type = reader.GetBytes(offset + 4, 4),
                               chunk = reader.GetBytes(offset + 8, size);
        const std::size_t keyEnd = chunk.find('\0');
        if (type == "tEXt" && keyEnd != chunk.npos)
            metadata.try_emplace("/tEXt/{str=" + ToUtf8(chunk.substr(0, keyEnd)) + "}",
                                 ToUtf8(chunk.substr(keyEnd + 1)));
        else if (type == "iTXt" && chunk.starts_with(kProperties))
            ReadProperties(metadata, "/xmp/", chunk.substr(kProperties.size()));
        offset += std::uint64_t{size} + 12;
    }
    return metadata;
}

} // namespace

bool ReadPng(std::string_view file, bool withPixels, const FrameHandler& handle)
{
    PngDecoder decoder(file);
    if (!decoder.ReadHeader())
        return false;
    Frame frame = decoder.GetFrame();
    frame.metadata = ReadTexts(file);
    if (withPixels)
    {
        Image& image = frame.image = MakeImage(decoder.GetFormat(), static_cast<std::uint64_t>(frame.width),
                                               static_cast<std::uint64_t>(frame.height));
        std::vector<png_bytep> rows(static_cast<std::size_t>(image.height));
        const std::size_t rowSize = image.pixels.size() / rows.size();
        for (std::size_t i = 0; i < rows.size(); ++i)
            rows[i] = image.pixels.data() + i * rowSize;
        if (!decoder.ReadPixels(image.format, rows.data(), rowSize))
            RaiseUnreadablePixels(decoder.GetError());
    }
    handle(std::move(frame));
    return true;
}

} // namespace orvan::codec
