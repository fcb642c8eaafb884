#include "codec/formats.hpp"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <memory>
#include <tiffio.h>
#include <vector>

namespace orvan::codec
{

namespace
{

struct TiffCloser
{
    void operator()(TIFF* tiff) const { TIFFClose(tiff); }
};

struct OptionsDeleter
{
    void operator()(TIFFOpenOptions* options) const { TIFFOpenOptionsFree(options); }
};

/// A file in memory, and what the library last said of it.
struct Source
{
    std::string_view file;
    std::uint64_t position = 0;
    char error[200] = "";

    static tmsize_t Read(thandle_t handle, void* target, tmsize_t size)
    {
        auto& self = *static_cast<Source*>(handle);
        if (self.position >= self.file.size())
            return 0;
        const std::size_t taken =
            self.file.copy(static_cast<char*>(target), static_cast<std::size_t>(size), self.position);
        self.position += taken;
        return static_cast<tmsize_t>(taken);
    }

    static toff_t Seek(thandle_t handle, toff_t offset, int origin)
    {
        auto& self = *static_cast<Source*>(handle);
        const std::uint64_t base = origin == SEEK_CUR   ? self.position
                                   : origin == SEEK_END ? self.file.size()
                                                        : 0;
        return self.position = base + offset;
    }

    static int Map(thandle_t handle, void** base, toff_t* size)
    {
        const auto& self = *static_cast<Source*>(handle);
        *base = const_cast<char*>(self.file.data());
        *size = self.file.size();
        return 1;
    }

    static int Report(TIFF*, void* handle, const char*, const char* format, va_list arguments)
    {
        char* const error = static_cast<Source*>(handle)->error;
        std::vsnprintf(error, sizeof Source::error, format, arguments);
        return 1;
    }
};

struct Layout
{
    std::uint32_t width = 0, height = 0;
    std::uint16_t bits = 1, samples = 1, sampleFormat = SAMPLEFORMAT_UINT, photometric = PHOTOMETRIC_RGB,
                  planes = PLANARCONFIG_CONTIG;
    bool hasMultipliedAlpha = false;

    explicit Layout(TIFF* tiff)
    {
        TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &width);
        TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &height);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_BITSPERSAMPLE, &bits);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLESPERPIXEL, &samples);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLEFORMAT, &sampleFormat);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_PLANARCONFIG, &planes);
        TIFFGetField(tiff, TIFFTAG_PHOTOMETRIC, &photometric);
        std::uint16_t extraCount = 0, *extras = nullptr;
        TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &extraCount, &extras);
        hasMultipliedAlpha = extraCount > 0 && extras[0] == EXTRASAMPLE_ASSOCALPHA;
    }

    /// The format whose pixels are stored as they are, but for the order of 8-bit colours.
    std::optional<PixelFormat> GetStoredFormat() const
    {
        struct Stored
        {
            int photometric, samples, bits, sampleFormat;
            PixelFormat format;
        };

        static constexpr Stored kStored[] = {
            {PHOTOMETRIC_MINISBLACK, 1, 8, SAMPLEFORMAT_UINT, PixelFormat::Gray8},
            {PHOTOMETRIC_MINISBLACK, 1, 16, SAMPLEFORMAT_UINT, PixelFormat::Gray16},
            {PHOTOMETRIC_MINISBLACK, 1, 16, SAMPLEFORMAT_IEEEFP, PixelFormat::GrayHalf},
            {PHOTOMETRIC_MINISBLACK, 1, 32, SAMPLEFORMAT_IEEEFP, PixelFormat::GrayFloat},
            {PHOTOMETRIC_RGB, 4, 8, SAMPLEFORMAT_UINT, PixelFormat::Bgra8},
            {PHOTOMETRIC_RGB, 4, 16, SAMPLEFORMAT_UINT, PixelFormat::Rgba16},
            {PHOTOMETRIC_RGB, 4, 32, SAMPLEFORMAT_IEEEFP, PixelFormat::RgbaFloat},
        };
        if (planes != PLANARCONFIG_CONTIG || hasMultipliedAlpha)
            return {};
        const auto* const stored = std::ranges::find_if(kStored,
                                                        [this](const Stored& candidate)
                                                        {
                                                            return candidate.photometric == photometric &&
                                                                   candidate.samples == samples &&
                                                                   candidate.bits == bits &&
                                                                   candidate.sampleFormat == sampleFormat;
                                                        });
        return stored != std::end(kStored) ? std::optional(stored->format) : std::nullopt;
    }
};

/// False with the library's report of what is wrong.
bool ReadStored(TIFF* tiff, Image& image)
{
    const auto height = static_cast<std::uint32_t>(image.height);
    const std::size_t rowSize = image.pixels.size() / height;
    if (!TIFFIsTiled(tiff))
    {
        if (static_cast<std::size_t>(TIFFScanlineSize(tiff)) != rowSize)
            return false;
        for (std::uint32_t y = 0; y < height; ++y)
            if (TIFFReadScanline(tiff, image.pixels.data() + y * rowSize, y) < 0)
                return false;
        return true;
    }
    std::uint32_t tileWidth = 0, tileHeight = 0;
    TIFFGetField(tiff, TIFFTAG_TILEWIDTH, &tileWidth);
    TIFFGetField(tiff, TIFFTAG_TILELENGTH, &tileHeight);
    const auto pixelSize = static_cast<std::size_t>(GetPixelSize(image.format));
    CheckSize(tileWidth, tileHeight, pixelSize);
    const std::size_t tileRowSize = tileWidth * pixelSize;
    if (static_cast<std::size_t>(TIFFTileSize(tiff)) != tileRowSize * tileHeight)
        return false;
    std::vector<std::uint8_t> tile(tileRowSize * tileHeight);
    for (std::uint32_t top = 0; top < height; top += tileHeight)
        for (std::size_t left = 0; left < rowSize; left += tileRowSize)
        {
            if (TIFFReadTile(tiff, tile.data(), static_cast<std::uint32_t>(left / pixelSize), top, 0, 0) < 0)
                return false;
            for (std::uint32_t y = 0; y < std::min(tileHeight, height - top); ++y)
                std::memcpy(image.pixels.data() + (top + y) * rowSize + left, tile.data() + y * tileRowSize,
                            std::min(tileRowSize, rowSize - left));
        }
    return true;
}

void ExchangeRedAndBlue(Image& image)
{
    for (std::uint8_t* pixel = image.pixels.begin(); pixel != image.pixels.end(); pixel += 4)
        std::swap(pixel[0], pixel[2]);
}

/// Lets the library convert. It gives colours that are multiplied by their alpha.
bool ReadConverted(TIFF* tiff, Image& image, char* error)
{
    TIFFRGBAImage converter;
    if (!TIFFRGBAImageBegin(&converter, tiff, 1, error))
        return false;
    const std::unique_ptr<TIFFRGBAImage, void (*)(TIFFRGBAImage*)> end(&converter, TIFFRGBAImageEnd);
    converter.req_orientation = converter.orientation;
    if (!TIFFRGBAImageGet(&converter, reinterpret_cast<std::uint32_t*>(image.pixels.data()),
                          static_cast<std::uint32_t>(image.width), static_cast<std::uint32_t>(image.height)))
        return false;
    for (std::uint8_t* pixel = image.pixels.begin(); pixel != image.pixels.end(); pixel += 4)
    {
        const int alpha = pixel[3];
        for (int i = 0; i < 3 && alpha != 0 && alpha != 255; ++i)
            pixel[i] = static_cast<std::uint8_t>(std::min((pixel[i] * 255 + alpha / 2) / alpha, 255));
    }
    return true;
}

Image ReadPixels(TIFF* tiff, const Layout& layout, Source& source)
{
    const std::optional<PixelFormat> stored = layout.GetStoredFormat();
    Image image = MakeImage(stored.value_or(PixelFormat::Bgra8), layout.width, layout.height);
    source.error[0] = '\0';
    if (!(stored ? ReadStored(tiff, image) : ReadConverted(tiff, image, source.error)))
        RaiseUnreadablePixels(source.error);
    if (image.format == PixelFormat::Bgra8)
        ExchangeRedAndBlue(image);
    return image;
}

} // namespace

bool ReadTiff(std::string_view file, bool withPixels, const FrameHandler& handle)
{
    Source source{file};
    const std::unique_ptr<TIFFOpenOptions, OptionsDeleter> options(TIFFOpenOptionsAlloc());
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), tmsize_t{2} << 30);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), Source::Report, &source);
    TIFFOpenOptionsSetWarningHandlerExtR(
        options.get(), [](TIFF*, void*, const char*, const char*, va_list) { return 1; }, nullptr);
    const std::unique_ptr<TIFF, TiffCloser> tiff(TIFFClientOpenExt(
        "image", "r", &source, Source::Read, [](thandle_t, void*, tmsize_t) { return tmsize_t{0}; },
        Source::Seek, [](thandle_t) { return 0; },
        [](thandle_t handle) -> toff_t { return static_cast<Source*>(handle)->file.size(); }, Source::Map,
        [](thandle_t, void*, toff_t) {}, options.get()));
    if (!tiff)
        return false;
    do
    {
        const Layout layout(tiff.get());
        Frame frame;
        CheckSize(layout.width, layout.height, 1);
        frame.width = static_cast<std::int32_t>(layout.width);
        frame.height = static_cast<std::int32_t>(layout.height);
        float x = 0, y = 0;
        std::uint16_t unit = RESUNIT_INCH;
        TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_RESOLUTIONUNIT, &unit);
        if (unit != RESUNIT_NONE && TIFFGetField(tiff.get(), TIFFTAG_XRESOLUTION, &x) &&
            TIFFGetField(tiff.get(), TIFFTAG_YRESOLUTION, &y) && x > 0 && y > 0)
        {
            const double perInch = unit == RESUNIT_CENTIMETER ? 2.54 : 1;
            frame.horizontalResolution = x * perInch;
            frame.verticalResolution = y * perInch;
        }
        ReadTiffTags(frame.metadata.emplace(), "/ifd/", file, TIFFCurrentDirOffset(tiff.get()));
        if (withPixels)
            frame.image = ReadPixels(tiff.get(), layout, source);
        handle(std::move(frame));
    } while (TIFFReadDirectory(tiff.get()));
    return true;
}

} // namespace orvan::codec
