/*
 * Reads and writes PNG files through libpng, and their texts without it. ReadPng takes the header,
 * then the texts and the pixels if they are wanted, and hands over a single frame; WritePng builds
 * at most one text chunk and puts it before the pixels. Errors in the library are kept as text in
 * the decoder or encoder and leave by a jump to the setjmp of the running method, which returns
 * false; the callers turn that into a result or an exception. ReadHeader has to succeed before the
 * decoder's other methods are of use.
 */
#include "codec/bytes.hpp"
#include "codec/formats.hpp"

#include <algorithm>
#include <csetjmp>
#include <cstring>
#include <png.h>
#include <vector>

namespace orvan::codec
{

namespace
{

constexpr std::size_t kErrorSize = 200;

/// Keeps what the library says in the text of that size that it was given.
[[noreturn]] void Fail(png_structp png, png_const_charp message)
{
    // At most 199 bytes are copied into a buffer that began as zeros, so the text stays terminated
    // however long the message is.
    std::strncpy(static_cast<char*>(png_get_error_ptr(png)), message, kErrorSize - 1);
    // The library requires that an error handler doesn't return.
    png_longjmp(png, 1);
}

void IgnoreWarning(png_structp, png_const_charp) {}

/// The library leaves a failed call by a jump. So each group of calls stands in a method of its own that has
/// nothing to destroy.
class PngDecoder
{
public:
    explicit PngDecoder(std::string_view file) : rest_(file)
    {
        png_ = png_create_read_struct(PNG_LIBPNG_VER_STRING, error_, &Fail, &IgnoreWarning);
        info_ = png_ ? png_create_info_struct(png_) : nullptr;
        if (!info_)
            throw std::bad_alloc();
    }

    // A copy would destroy the same structures twice, and the library holds a pointer to this
    // object for reading.
    PngDecoder(const PngDecoder&) = delete;

    ~PngDecoder() { png_destroy_read_struct(&png_, &info_, nullptr); }

    bool ReadHeader()
    {
        // Set anew in each method that can fail, because a jump may only go to a method that is
        // still running.
        if (setjmp(png_jmpbuf(png_)))
            return false;
        png_set_read_fn(png_, this, &Read);
        png_set_user_limits(png_, PNG_UINT_31_MAX, PNG_UINT_31_MAX); // the size is checked before it is used
        // Texts and profiles would be unpacked.
        png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_NEVER, nullptr, -1);
        // GetFrame needs this chunk for the resolution, so it is exempted from the line before;
        // the order of the two calls matters.
        png_set_keep_unknown_chunks(png_, PNG_HANDLE_CHUNK_AS_DEFAULT,
                                    reinterpret_cast<png_const_bytep>("pHYs"), 1);
        png_read_info(png_, info_);
        return true;
    }

    Frame GetFrame() const
    {
        Frame frame;
        frame.width = static_cast<std::int32_t>(png_get_image_width(png_, info_));
        frame.height = static_cast<std::int32_t>(png_get_image_height(png_, info_));
        constexpr double kMetresPerInch = 0.0254;
        // 0 means that the file gives no resolution in metres, and the default of 96 stays. 2835
        // pixels per metre give 72.009 dots per inch.
        if (const png_uint_32 perMetre = png_get_x_pixels_per_meter(png_, info_))
            frame.horizontalResolution = perMetre * kMetresPerInch;
        if (const png_uint_32 perMetre = png_get_y_pixels_per_meter(png_, info_))
            frame.verticalResolution = perMetre * kMetresPerInch;
        return frame;
    }

    // Chooses the layout that ReadPixels then has to produce. Grey of 8 or 16 bits without
    // transparency stays grey, and 16 bits with transparency become Rgba16, grey or not. The rest
    // becomes Bgra8: palettes, grey below 8 bits, and also 16-bit colours without transparency,
    // which lose their low bits.
    PixelFormat GetFormat() const
    {
        const int depth = png_get_bit_depth(png_, info_), color = png_get_color_type(png_, info_);
        // Transparency may also come from a tRNS chunk, which png_set_expand turns into an alpha
        // channel.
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
            // Unpacks palettes and small grey values to whole bytes and makes alpha of a tRNS
            // chunk; together with the next call, each pixel then has separate colour channels.
            png_set_expand(png_);
            png_set_gray_to_rgb(png_);
            if (format == PixelFormat::Bgra8)
            {
                png_set_scale_16(png_);
                png_set_bgr(png_);
                // Adds an opaque alpha only where the pixels have none by now.
                png_set_add_alpha(png_, 0xff, PNG_FILLER_AFTER);
            }
        }
        if (format != PixelFormat::Bgra8 && format != PixelFormat::Gray8)
            png_set_swap(png_); // the file has the high byte first
        // Without this the rows of an interlaced file would not be put together from their passes.
        png_set_interlace_handling(png_);
        png_read_update_info(png_, info_);
        // The library writes as many bytes into each row as it says here, so a difference has to
        // be found before the pixels are read. The error text then stays empty.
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
        // A read is done whole or not at all. The jump out of png_error skips nothing that would
        // need destroying.
        if (size > rest.size())
            png_error(png, "unexpected end of file");
        std::memcpy(target, rest.data(), size);
        rest.remove_prefix(size);
    }

    std::string_view rest_;
    png_structp png_;
    png_infop info_;
    char error_[kErrorSize] = "";
};

struct Chunk
{
    // The four letters of the chunk's type.
    const char* type;
    std::string data;
};

/// Like the decoder, but for the bytes that are written: they may need more memory than there is, which must
/// not be thrown through the library.
class PngEncoder
{
public:
    PngEncoder()
    {
        png_ = png_create_write_struct(PNG_LIBPNG_VER_STRING, error_, &Fail, &IgnoreWarning);
        info_ = png_ ? png_create_info_struct(png_) : nullptr;
        if (!info_)
            throw std::bad_alloc();
    }

    PngEncoder(const PngEncoder&) = delete;

    ~PngEncoder() { png_destroy_write_struct(&png_, &info_); }

    // The image must have at least one row, since the row size is found by dividing by the height.
    // Formats other than Gray8, Gray16 and Rgba16 are written as if they were Bgra8.
    bool Write(const Image& image, const Chunk* chunk)
    {
        if (setjmp(png_jmpbuf(png_)))
            return false;
        png_set_write_fn(png_, this, &Write, nullptr);
        const bool isGray = image.format == PixelFormat::Gray8 || image.format == PixelFormat::Gray16;
        const bool isDeep = image.format == PixelFormat::Gray16 || image.format == PixelFormat::Rgba16;
        png_set_IHDR(png_, info_, static_cast<png_uint_32>(image.width),
                     static_cast<png_uint_32>(image.height), isDeep ? 16 : 8,
                     isGray ? PNG_COLOR_TYPE_GRAY : PNG_COLOR_TYPE_RGB_ALPHA, PNG_INTERLACE_NONE,
                     PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
        png_write_info(png_, info_);
        // The chunk stands between the header and the pixels. The library adds its length and
        // checksum.
        if (chunk)
            png_write_chunk(png_, reinterpret_cast<png_const_bytep>(chunk->type),
                            reinterpret_cast<png_const_bytep>(chunk->data.data()), chunk->data.size());
        // The pixels in memory have the low byte first, but the file wants the high one. For Gray8
        // the other branch changes nothing, as there are no colours to exchange.
        if (isDeep)
            png_set_swap(png_);
        else
            png_set_bgr(png_);
        const std::size_t rowSize = image.pixels.size() / static_cast<std::size_t>(image.height);
        for (const std::uint8_t* row = image.pixels.begin(); row != image.pixels.end(); row += rowSize)
            png_write_row(png_, row);
        png_write_end(png_, info_);
        return true;
    }

    const char* GetError() const { return error_; }

    // To be called once, after Write has returned true; it moves the bytes out.
    std::string TakeFile() { return std::move(file_); }

private:
    static void Write(png_structp png, png_bytep bytes, std::size_t size)
    {
        auto* const self = static_cast<PngEncoder*>(png_get_io_ptr(png));
        // Appends at the end. A failure is passed on by the jump instead of an exception.
        if (!Put(self->file_, self->file_.size(), bytes, size))
            png_error(png, "not enough memory");
    }

    std::string file_;
    png_structp png_;
    png_infop info_;
    char error_[kErrorSize] = "";
};

constexpr std::string_view kPropertiesKey = "XML:com.adobe.xmp";

// Each character from 0x80 up becomes two bytes: 0xe9 gives 0xc0 | 3 = 0xc3 and 0x80 | 0x29 =
// 0xa9.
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

/// Nothing for a text with other characters.
std::optional<std::string> ToLatin1(std::string_view utf8)
{
    std::string text;
    for (std::size_t i = 0; i < utf8.size(); ++i)
    {
        const auto code = static_cast<std::uint8_t>(utf8[i]);
        // Only the lead bytes 0xc2 and 0xc3 stand for characters up to 0xff. For 0xc3 0xa9, the
        // low byte of 0xc3 << 6 is 0xc0, and with 0x29 that makes 0xe9. A lead byte at the very
        // end gives nothing.
        if (code < 0x80)
            text += utf8[i];
        else if ((code == 0xc2 || code == 0xc3) && i + 1 < utf8.size())
            text += static_cast<char>(code << 6 | (utf8[++i] & 0x3f));
        else
            return {};
    }
    return text;
}

/// The texts may stand behind the pixels, which the library would have to unpack on its way there. Compressed
/// ones are left out.
Metadata ReadTexts(std::string_view file)
{
    Metadata metadata;
    const ByteReader reader{file, true};
    // Chunks follow the 8 bytes of the signature. Each has 12 bytes around its data: length, type
    // and checksum.
    for (std::uint64_t offset = 8; offset + 12 <= file.size();)
    {
        const std::uint32_t size = reader.Get32(offset);
        const std::string_view type = reader.GetBytes(offset + 4, 4);
        std::string_view rest = reader.GetBytes(offset + 8, size);
        // Cuts off what stands before the next zero byte, and the zero with it. If there is none,
        // it takes all that is left.
        const auto takeField = [&]
        {
            const std::string_view field = rest.substr(0, rest.find('\0'));
            rest.remove_prefix(std::min(field.size() + 1, rest.size()));
            return field;
        };
        const std::string_view key = takeField();
        // The first text with a key is kept, and later ones with the same key are ignored.
        const auto add = [&](std::string text)
        { metadata.try_emplace("/tEXt/{str=" + ToUtf8(key) + "}", std::move(text)); };
        if (type == "tEXt")
            add(ToUtf8(rest));
        else if (type == "iTXt" && rest.starts_with('\0'))
        {
            rest.remove_prefix(std::min<std::size_t>(rest.size(), 2)); // how it is compressed
            takeField();                                               // its language
            takeField();                                               // the key in that language
            if (key == kPropertiesKey)
                ReadProperties(metadata, "/xmp/", rest);
            else
                add(std::string(rest));
        }
        // Added in 64 bits, so that a huge length leads past the end and finishes the loop instead
        // of wrapping round. A text chunk with 20 bytes of data moves it by 32.
        offset += std::uint64_t{size} + 12;
    }
    return metadata;
}

// The rules of the PNG standard for keywords: 1 to 79 printable Latin-1 characters, with no space
// at either end and no two in a row. The no-break space 0xa0 is refused too.
bool IsKey(std::string_view latin1)
{
    constexpr std::size_t kMaxSize = 79;
    const auto isPrintable = [](char character)
    {
        const auto code = static_cast<std::uint8_t>(character);
        return (code >= 0x20 && code <= 0x7e) || code > 0xa0;
    };
    return !latin1.empty() && latin1.size() <= kMaxSize && std::ranges::all_of(latin1, isPrintable) &&
           latin1.front() != ' ' && latin1.back() != ' ' && latin1.find("  ") == latin1.npos;
}

std::optional<Chunk> MakeTextChunk(const MetadataItem& item)
{
    // In order: the end of the key, the compression flag and method, and the ends of an empty
    // language and an empty translated key. The length is given because the literal alone would
    // count as empty.
    constexpr std::string_view kPlain("\0\0\0\0\0", 5); // not compressed, no language
    if (item.query.empty())
        return {};
    if (const auto property = item.Inside("/xmp/"))
        return Chunk{"iTXt", std::string(kPropertiesKey).append(kPlain).append(WriteProperty(*property))};
    const auto entry = item.Inside("/tEXt/{str=", "}");
    const std::optional<std::string> key = entry ? ToLatin1(entry->query) : std::nullopt;
    // RaiseUnknownItem doesn't return, so the key is there below.
    if (!key || !IsKey(*key))
        RaiseUnknownItem(item);
    // tEXt holds only Latin-1, so a text with other characters goes into iTXt, which is UTF-8.
    // ReadTexts finds both by the same query.
    if (const std::optional<std::string> text = ToLatin1(item.text))
        return Chunk{"tEXt", *key + '\0' + *text};
    return Chunk{"iTXt", std::string(*key).append(kPlain).append(item.text)};
}

} // namespace

// False only if the header can't be read. Once it is, pixels that can't be read raise an error
// instead.
bool ReadPng(std::string_view file, Budget& budget, const Receiver& receiver)
{
    PngDecoder decoder(file);
    if (!decoder.ReadHeader())
        return false;
    Frame frame = decoder.GetFrame();
    // Works on the bytes of the file itself, so it doesn't depend on how far the decoder has read.
    if (receiver.wantsMetadata)
        frame.metadata = ReadTexts(file);
    if (receiver.wantsPixels)
    {
        Image& image = frame.image =
            MakeImage(budget, decoder.GetFormat(), static_cast<std::uint64_t>(frame.width),
                      static_cast<std::uint64_t>(frame.height));
        // Kept here and not in ReadPixels, where a jump would pass over its destructor.
        std::vector<png_bytep> rows(static_cast<std::size_t>(image.height));
        const std::size_t rowSize = image.pixels.size() / rows.size();
        for (std::size_t i = 0; i < rows.size(); ++i)
            rows[i] = image.pixels.data() + i * rowSize;
        if (!decoder.ReadPixels(image.format, rows.data(), rowSize))
            RaiseUnreadablePixels(decoder.GetError());
    }
    receiver.take(std::move(frame));
    return true;
}

// Only the first frame is written, and there must be one. The text is prepared first, so that an
// unknown item raises before anything is encoded.
std::string WritePng(std::span<Image> frames, const MetadataItem& item)
{
    const std::optional<Chunk> text = MakeTextChunk(item);
    PngEncoder encoder;
    if (!encoder.Write(frames.front(), text ? &*text : nullptr))
        RaiseUnwritable("IWICBitmapFrameEncode::WritePixels", encoder.GetError());
    return encoder.TakeFile();
}

} // namespace orvan::codec
