/*
 * Reads and writes TIFF files held in memory, through callbacks that stand in for a file. Reading
 * walks the chain of directories: each is checked before the library parses it, then its layout is
 * gathered and its pixels take one of three routes: copied as stored, converted here, or converted
 * by the library. All three leave red first in 8-bit colours, and a last step exchanges it with
 * blue. Writing sets a directory's tags, adds the rows and finishes the directory, once per frame.
 * The library keeps pointers to the source or target and to the report, so these have to outlive
 * the open handle.
 */
#include "codec/bytes.hpp"
#include "codec/formats.hpp"

#include <Imath/half.h>
#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <limits>
#include <memory>
#include <tiffio.h>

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

/// What the library last said.
struct Report
{
    char text[200] = "";

    // Messages longer than 199 characters are cut to leave room for the closing zero. Returning 1
    // tells the library that the message is dealt with, so that its global handler isn't called as
    // well.
    static int Take(TIFF*, void* handle, const char*, const char* format, va_list arguments)
    {
        std::vsnprintf(static_cast<Report*>(handle)->text, sizeof text, format, arguments);
        return 1;
    }
};

// The library copies the settings when it opens a file, so the options may go right after that
// call. The report may not, as its address is among the settings.
std::unique_ptr<TIFFOpenOptions, OptionsDeleter> MakeOptions(Report& report)
{
    std::unique_ptr<TIFFOpenOptions, OptionsDeleter> options(TIFFOpenOptionsAlloc());
    // This bounds a single allocation, not their sum. 2 << 30 is 2147483648, one more than an int
    // can hold, hence the wider type.
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), tmsize_t{2} << 30);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), Report::Take, &report);
    // Warnings are dropped, so they can't replace the text of an error in the report.
    TIFFOpenOptionsSetWarningHandlerExtR(
        options.get(), [](TIFF*, void*, const char*, const char*, va_list) { return 1; }, nullptr);
    return options;
}

// A step back arrives as a huge unsigned offset, and the sum wraps round to the right place: from
// position 100, an offset of 2^64 - 20 leads to 80. The result may lie past the end; this is left
// to the reads and writes.
std::uint64_t Seek(std::uint64_t size, std::uint64_t& position, std::uint64_t offset, int origin)
{
    const std::uint64_t base = origin == SEEK_CUR ? position : origin == SEEK_END ? size : 0;
    return position = base + offset;
}

/// A file in memory that is read.
struct Source
{
    std::string_view file;
    std::uint64_t position = 0;

    static tmsize_t Read(thandle_t handle, void* target, tmsize_t size)
    {
        auto& self = *static_cast<Source*>(handle);
        // A seek can lead past the end, where copy() would throw. Just before the end it takes
        // fewer bytes than asked for: 10 if 64 are wanted at position 90 of 100.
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
        return codec::Seek(self.file.size(), self.position, offset, origin);
    }

    static int Map(thandle_t handle, void** base, toff_t* size)
    {
        // The library gets the caller's own bytes, not a copy, so there is nothing to release when
        // it unmaps them. The cast is there because the callback's signature asks for a mutable
        // pointer.
        const auto& self = *static_cast<Source*>(handle);
        *base = const_cast<char*>(self.file.data());
        *size = self.file.size();
        return 1;
    }
};

/// A file in memory that is written.
struct Target
{
    std::string file;
    std::uint64_t position = 0;

    static tmsize_t Read(thandle_t handle, void* target, tmsize_t size)
    {
        auto& self = *static_cast<Target*>(handle);
        // The temporary source merely borrows the bytes, so the position it reaches has to be
        // carried back.
        Source source{self.file, self.position};
        size = Source::Read(&source, target, size);
        self.position = source.position;
        return size;
    }

    static tmsize_t Write(thandle_t handle, void* bytes, tmsize_t size)
    {
        auto& self = *static_cast<Target*>(handle);
        const auto count = static_cast<std::size_t>(size);
        // After a failure the position stays where it was, and the count of 0 tells the library
        // that nothing was written.
        if (!Put(self.file, self.position, bytes, count))
            return 0;
        self.position += count;
        return size;
    }

    static toff_t Seek(thandle_t handle, toff_t offset, int origin)
    {
        auto& self = *static_cast<Target*>(handle);
        return codec::Seek(self.file.size(), self.position, offset, origin);
    }
};

/// The formats whose pixels are stored as they are, but for the order of 8-bit colours.
constexpr struct StoredFormat
{
    // The table serves both directions: reading looks for the row whose first four fields match
    // the file, writing for the row of a format. The sample format has to be compared too, as it
    // alone tells Gray16 from GrayHalf.
    std::uint16_t photometric, samples, bits, sampleFormat;
    PixelFormat format;
} kStoredFormats[] = {
    {PHOTOMETRIC_MINISBLACK, 1, 8, SAMPLEFORMAT_UINT, PixelFormat::Gray8},
    {PHOTOMETRIC_MINISBLACK, 1, 16, SAMPLEFORMAT_UINT, PixelFormat::Gray16},
    {PHOTOMETRIC_MINISBLACK, 1, 16, SAMPLEFORMAT_IEEEFP, PixelFormat::GrayHalf},
    {PHOTOMETRIC_MINISBLACK, 1, 32, SAMPLEFORMAT_IEEEFP, PixelFormat::GrayFloat},
    {PHOTOMETRIC_RGB, 4, 8, SAMPLEFORMAT_UINT, PixelFormat::Bgra8},
    {PHOTOMETRIC_RGB, 4, 16, SAMPLEFORMAT_UINT, PixelFormat::Rgba16},
    {PHOTOMETRIC_RGB, 4, 32, SAMPLEFORMAT_IEEEFP, PixelFormat::RgbaFloat},
};

// What the current directory says about its pixels. It is a snapshot, so a new one is needed after
// each move to another directory.
struct Layout
{
    std::uint32_t width = 0, height = 0;
    std::uint16_t bits = 1, samples = 1, sampleFormat = SAMPLEFORMAT_UINT, photometric = PHOTOMETRIC_RGB,
                  planes = PLANARCONFIG_CONTIG, inks = INKSET_CMYK;
    bool hasMultipliedAlpha = false;

    // TIFFGetField leaves a variable alone if the tag is missing, so the initial values above
    // remain: 0 for a side, RGB for the photometric interpretation.
    explicit Layout(TIFF* tiff)
    {
        TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &width);
        TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &height);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_BITSPERSAMPLE, &bits);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLESPERPIXEL, &samples);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_SAMPLEFORMAT, &sampleFormat);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_PLANARCONFIG, &planes);
        TIFFGetFieldDefaulted(tiff, TIFFTAG_INKSET, &inks);
        TIFFGetField(tiff, TIFFTAG_PHOTOMETRIC, &photometric);
        // Samples of undefined type are taken for unsigned integers, so HasUnknownRange lets them
        // pass.
        if (sampleFormat == SAMPLEFORMAT_VOID)
            sampleFormat = SAMPLEFORMAT_UINT;
        std::uint16_t extraCount = 0, *extras = nullptr;
        TIFFGetFieldDefaulted(tiff, TIFFTAG_EXTRASAMPLES, &extraCount, &extras);
        // Just the first extra sample matters here, as it is the one that MakeRow takes for alpha.
        hasMultipliedAlpha = extraCount > 0 && extras[0] == EXTRASAMPLE_ASSOCALPHA;
    }

    /// Whether samples that mean light or ink may be below zero, or have two parts. Nothing tells what is
    /// black or white then.
    bool HasUnknownRange() const
    {
        // The comparison covers white-is-zero, black-is-zero and RGB, numbered 0 to 2. Palette
        // indices, for one, aren't light or ink and so aren't held to this rule.
        const bool isLightOrInk = photometric <= PHOTOMETRIC_RGB || photometric == PHOTOMETRIC_SEPARATED;
        return isLightOrInk && sampleFormat != SAMPLEFORMAT_UINT && sampleFormat != SAMPLEFORMAT_IEEEFP;
    }

    /// How many samples make up the colour of a pixel, if these mean light or ink and are converted here. The
    /// next one is its alpha. 0 for what the library knows, too: plain integers, but for 16-bit gray, which
    /// it shifts in tiles, and all that isn't whole bytes.
    std::uint16_t GetColorCount() const
    {
        const bool isInk = photometric == PHOTOMETRIC_SEPARATED && inks == INKSET_CMYK;
        // A palette or another set of inks gets 1 here, but isKnown then turns the result into 0.
        const std::uint16_t count = isInk ? 4 : photometric == PHOTOMETRIC_RGB ? 3 : 1;
        const bool isFloat = sampleFormat == SAMPLEFORMAT_IEEEFP && (bits == 16 || bits == 32);
        const bool isInteger = sampleFormat == SAMPLEFORMAT_UINT && (bits == 8 || bits == 16 || bits == 32);
        // Some results: 8-bit RGB with three samples is plain and gives 0, while a fourth sample
        // makes it 3. 16-bit gray gives 1 and 8-bit CMYK gives 4.
        const bool isKnownSize = bits == 8 || (bits == 16 && count == 3);
        const bool isPlain = isInteger && isKnownSize && !isInk && samples == count;
        const bool isKnown = (isInk || photometric <= PHOTOMETRIC_RGB) && samples >= count;
        return isKnown && (isFloat || isInteger) && !isPlain ? count : std::uint16_t{0};
    }

    std::optional<PixelFormat> GetStoredFormat() const
    {
        // The stored formats stand for colours that aren't multiplied by alpha, which is also how
        // WritePixels declares them. Multiplied ones have to take the way through MakeRow, which
        // divides them.
        if (hasMultipliedAlpha)
            return {};
        const auto* const stored = std::ranges::find_if(kStoredFormats,
                                                        [this](const StoredFormat& candidate)
                                                        {
                                                            return candidate.photometric == photometric &&
                                                                   candidate.samples == samples &&
                                                                   candidate.bits == bits &&
                                                                   candidate.sampleFormat == sampleFormat;
                                                        });
        return stored != std::end(kStoredFormats) ? std::optional(stored->format) : std::nullopt;
    }
};

/// Reads pixels of any size in bytes as they are stored, in rows or tiles, whose samples may lie apart. False
/// with the library's report of what is wrong.
bool ReadStored(TIFF* tiff, const Layout& layout, std::size_t pixelSize, std::uint8_t* pixels, Budget& budget)
{
    // An image in strips is read by scanlines, each treated as a tile of full width and one row,
    // so that one loop serves both cases.
    const bool isTiled = TIFFIsTiled(tiff);
    std::uint32_t tileWidth = layout.width, tileHeight = 1;
    if (isTiled)
    {
        TIFFGetField(tiff, TIFFTAG_TILEWIDTH, &tileWidth);
        TIFFGetField(tiff, TIFFTAG_TILELENGTH, &tileHeight);
        // The size of a tile comes from the file and may exceed that of the image, so it is
        // checked and charged to the budget before the buffer is made.
        CheckSize(tileWidth, tileHeight, pixelSize);
        budget.TakeMemory(std::uint64_t{tileWidth} * tileHeight * pixelSize);
    }
    // With separate planes, each pass brings one sample of every pixel. For RGB of 16 bits, a
    // pixel of 6 bytes then has 3 parts of 2 bytes; with interleaved samples there is one part of
    // 6.
    const std::uint16_t planeCount = layout.planes == PLANARCONFIG_SEPARATE ? layout.samples : 1;
    const std::size_t partSize = pixelSize / planeCount;
    Array<std::uint8_t> tile(std::size_t{tileWidth} * tileHeight * partSize);
    // The library writes as many bytes as it reckons itself. If that differs from the size worked
    // out here, the buffer and the copying below wouldn't fit the data.
    if (static_cast<std::size_t>(isTiled ? TIFFTileSize(tiff) : TIFFScanlineSize(tiff)) != tile.size())
        return false;

    const auto copyRow =
        [&](const std::uint8_t* source, std::uint32_t x, std::uint32_t y, std::uint16_t plane)
    {
        // Tiles may reach over the right edge: with a width of 100 and tiles of 64, the second one
        // has 36 columns to copy. Interleaved pixels go in one piece, as the step equals the
        // count, but separate samples go one by one.
        const std::size_t count = std::min(tileWidth, layout.width - x), step = planeCount == 1 ? count : 1;
        std::uint8_t* target = pixels + (std::size_t{y} * layout.width + x) * pixelSize + plane * partSize;
        for (std::size_t i = 0; i < count; i += step, target += pixelSize)
            std::memcpy(target, source + i * partSize, step * partSize);
    };
    // The plane is the outermost loop so that scanlines are asked for from top to bottom within
    // each plane. The library can't jump about freely in compressed strips.
    for (std::uint16_t plane = 0; plane < planeCount; ++plane)
        for (std::uint32_t top = 0; top < layout.height; top += tileHeight)
            for (std::uint32_t left = 0; left < layout.width; left += tileWidth)
            {
                if ((isTiled ? TIFFReadTile(tiff, tile.data(), left, top, 0, plane)
                             : TIFFReadScanline(tiff, tile.data(), top, plane)) < 0)
                    return false;
                // Rows of a tile below the bottom edge are skipped, as the image has no room for
                // them.
                for (std::uint32_t y = 0; y < std::min(tileHeight, layout.height - top); ++y)
                    copyRow(tile.data() + tileWidth * partSize * y, left, top + y, plane);
            }
    return true;
}

/// One row of colours: floats as they are, which is linear light, and integers as such.
template <typename Sample>
Image MakeRow(const Layout& layout, const std::uint8_t* stored)
{
    // Imath::half isn't an integral type, so halves become floats like the 32-bit ones. Integers
    // of any size become 16-bit channels.
    constexpr bool kIsInteger = std::is_integral_v<Sample>;
    using Channel = std::conditional_t<kIsInteger, std::uint16_t, float>;
    const auto get = [](Sample sample)
    {
        // Integers are scaled to the range 0 to 1, so a byte of 51 becomes 0.2. Floats are divided
        // by 1 and may go beyond that range.
        const float greatest = kIsInteger ? static_cast<float>(std::numeric_limits<Sample>::max()) : 1;
        return static_cast<float>(sample) / greatest;
    };
    const auto put = [](float value)
    {
        // Dividing by alpha can lift a colour above 1, which wouldn't fit the channel, hence the
        // limit. Adding a half rounds to the nearest value: 0.2 gives 13107.5, which is cut to
        // 13107.
        if constexpr (kIsInteger)
            return static_cast<Channel>(std::min(value, 1.f) * 65535 + 0.5f);
        else
            return value;
    };

    Image row = MakeImage(kIsInteger ? PixelFormat::Rgba16 : PixelFormat::RgbaFloat, layout.width, 1);
    auto* color = reinterpret_cast<Channel*>(row.pixels.data());
    const auto* sample = reinterpret_cast<const Sample*>(stored);
    const std::uint16_t colorCount = layout.GetColorCount();
    for (std::uint32_t x = 0; x < layout.width; ++x, sample += layout.samples, color += 4)
    {
        // The sample behind the colours is alpha, whatever its declared kind. Without one the
        // pixel is opaque, and further samples are passed over.
        const float alpha = colorCount < layout.samples ? get(sample[colorCount]) : 1;
        // Undoes the multiplication: 0.25 stored with an alpha of 0.5 is scaled by 2 and gives
        // 0.5. An alpha of 0 can't be divided by, so the colour stays as it is.
        const float scale = layout.hasMultipliedAlpha && alpha > 0 ? 1 / alpha : 1;
        for (std::size_t i = 0; i < 3; ++i)
        {
            // A lone gray sample is repeated for red, green and blue.
            float value = get(sample[colorCount == 1 ? 0 : i]);
            // Each ink takes away light, and black dims all three colours: a cyan of 0.2 under a
            // black of 0.5 leaves 0.8 * 0.5 = 0.4 of red.
            if (colorCount == 4)
                value = (1 - value) * (1 - get(sample[3]));
            else if (layout.photometric == PHOTOMETRIC_MINISWHITE)
                value = 1 - value;
            color[i] = put(value * scale);
        }
        color[3] = put(alpha);
    }
    return row;
}

/// Fills the image with what the library can't convert, or not well: red first, as it does.
bool ReadSamples(TIFF* tiff, const Layout& layout, Image& image, Budget& budget)
{
    const std::size_t pixelSize = std::size_t{layout.samples} * layout.bits / 8;
    CheckSize(layout.width, layout.height, pixelSize);
    const std::size_t rowSize = layout.width * pixelSize;
    budget.TakeMemory(rowSize * layout.height);
    // The whole image is gathered before any conversion, because separate planes complete a pixel
    // only with the last pass.
    Array<std::uint8_t> stored(rowSize * layout.height);
    if (!ReadStored(tiff, layout, pixelSize, stored.data(), budget))
        return false;
    const bool isFloat = layout.sampleFormat == SAMPLEFORMAT_IEEEFP;
    // GetColorCount has let through just integers of 8, 16 or 32 bits and floats of 16 or 32, so
    // the last case is the 32-bit integer.
    const auto makeRow = layout.bits == 8               ? MakeRow<std::uint8_t>
                         : layout.bits == 16 && isFloat ? MakeRow<Imath::half>
                         : layout.bits == 16            ? MakeRow<std::uint16_t>
                         : isFloat                      ? MakeRow<float>
                                                        : MakeRow<std::uint32_t>;
    std::uint8_t* target = image.pixels.data();
    // Converting row by row keeps the wide intermediate pixels down to one row at a time. The rows
    // arrive with red first although the image is labelled Bgra8; ReadPixels puts that right.
    for (const std::uint8_t* row = stored.begin(); row != stored.end(); row += rowSize)
        target = std::ranges::copy(Convert(makeRow(layout, row), PixelFormat::Rgba8).pixels, target).out;
    return true;
}

// Expects pixels of four bytes. It is its own inverse, so it serves reading as well as writing.
void ExchangeRedAndBlue(Image& image)
{
    for (std::uint8_t* pixel = image.pixels.begin(); pixel != image.pixels.end(); pixel += 4)
        std::swap(pixel[0], pixel[2]);
}

/// Lets the library convert.
bool ReadConverted(TIFF* tiff, Image& image, char* error)
{
    TIFFRGBAImage converter;
    if (!TIFFRGBAImageBegin(&converter, tiff, 1, error))
        return false;
    // Created after the beginning has succeeded, so that just a converter that was set up is
    // ended, on every way out.
    const std::unique_ptr<TIFFRGBAImage, void (*)(TIFFRGBAImage*)> end(&converter, TIFFRGBAImageEnd);
    // By default the library turns the image to start at the bottom left. Asking for the
    // orientation that it has keeps the rows in stored order, as on the other two routes.
    converter.req_orientation = converter.orientation;
    // The library packs a pixel into 32 bits with red in the lowest byte, which on a little-endian
    // machine puts red first in memory.
    return TIFFRGBAImageGet(&converter, reinterpret_cast<std::uint32_t*>(image.pixels.data()),
                            static_cast<std::uint32_t>(image.width),
                            static_cast<std::uint32_t>(image.height));
}

Image ReadPixels(TIFF* tiff, const Layout& layout, Report& report, Budget& budget)
{
    if (layout.HasUnknownRange())
        RaiseUnreadablePixels("samples are neither unsigned nor floats");
    // A direct match comes before conversion: plain 16-bit gray has a colour count of 1 too, but
    // as a stored format it keeps all its bits. What has no match becomes Bgra8.
    const std::optional<PixelFormat> stored = layout.GetStoredFormat();
    Image image = MakeImage(budget, stored.value_or(PixelFormat::Bgra8), layout.width, layout.height);
    // The report lives through all frames, so text from an earlier call has to go, or it could be
    // given as the reason here.
    report.text[0] = '\0';
    const auto pixelSize = static_cast<std::size_t>(GetPixelSize(image.format));
    const bool isRead = stored ? ReadStored(tiff, layout, pixelSize, image.pixels.data(), budget)
                        : layout.GetColorCount() != 0 ? ReadSamples(tiff, layout, image, budget)
                                                      : ReadConverted(tiff, image, report.text);
    if (!isRead)
        RaiseUnreadablePixels(report.text);
    if (image.format == PixelFormat::Bgra8)
        ExchangeRedAndBlue(image);
    return image;
}

/// Finds out where the next directory stands. The library takes over all values of one, as often as they are
/// named, and leaves out those that aren't there, even the colours of a palette. So this comes first.
std::uint64_t CheckDirectory(std::string_view file, std::uint64_t offset, Budget& budget)
{
    constexpr std::uint32_t kAscii = 2, kFirstOther = 700; // all below but texts describe the pixels
    const TiffDirectory directory(file, offset);
    // The cost grows with the square: 200 tags take 40000 parts.
    budget.TakePart(directory.tags.size() * directory.tags.size()); // as it sorts them at each unknown one
    for (const TiffDirectory::Tag& tag : directory.tags)
    {
        const bool isNeeded = tag.number < kFirstOther && tag.type != kAscii;
        // The size is compared first so that the subtraction can't wrap, as a sum of offset and
        // size could. In a file of 1000 bytes, a value of 100 bytes may start at 900 at the
        // latest.
        if (isNeeded && (tag.size > file.size() || tag.offset > file.size() - tag.size))
            RaiseUnreadablePixels("unexpected end of file");
        // Texts and tags with high numbers are charged as well, although they may point past the
        // end.
        budget.TakePart(tag.size);
    }
    return directory.next;
}

using Writer = std::unique_ptr<TIFF, TiffCloser>;

// The target and the report must outlive the writer, which still uses them when it closes. The "l"
// in the mode asks for little-endian order.
Writer OpenWriter(Target& target, Report& report)
{
    Writer tiff(TIFFClientOpenExt(
        "image", "wl", &target, Target::Read, Target::Write, Target::Seek, [](thandle_t) { return 0; },
        [](thandle_t handle) -> toff_t { return static_cast<Target*>(handle)->file.size(); }, nullptr,
        nullptr, MakeOptions(report).get()));
    if (!tiff)
        RaiseUnwritable("IWICBitmapEncoder::Initialize", report.text);
    return tiff;
}

/// Adds a text to the directory that is being made, with any tag that isn't known to hold something else, and
/// free space behind it. The query is the tag's number.
bool AddText(TIFF* tiff, const MetadataItem& item)
{
    constexpr std::uint32_t kPadding = 59932;
    std::uint16_t tag = 0;
    const char* const end = item.query.data() + item.query.size();
    // The whole query has to be a number that fits 16 bits: "270" passes, while "270x", "70000"
    // and an empty query don't. The padding's own tag is refused because it is set below.
    if (const auto [rest, error] = std::from_chars(item.query.data(), end, tag);
        error != std::errc() || rest != end || tag == kPadding)
        return false;
    const TIFFField* const field = TIFFFindField(tiff, tag, TIFF_ANY);
    // A known tag has to be a text that is set without a count, since the call below passes
    // nothing but the string.
    if (field && (TIFFFieldDataType(field) != TIFF_ASCII || TIFFFieldPassCount(field)))
        return false;
    char text[] = "Text", padding[] = "Padding";
    // The padding comes first so that a count of 1 leaves out the second entry, which is needed
    // just for a tag that the library doesn't know.
    const TIFFFieldInfo fields[] = {
        {kPadding, TIFF_VARIABLE2, TIFF_VARIABLE2, TIFF_UNDEFINED, FIELD_CUSTOM, true, true, padding},
        {tag, TIFF_VARIABLE, TIFF_VARIABLE, TIFF_ASCII, FIELD_CUSTOM, true, false, text},
    };
    TIFFMergeFieldInfo(tiff, fields, field ? 1 : 2);
    const std::string zeros(kPaddingSize, '\0');
    // The copy supplies the closing zero that the library looks for. The padding's count must be
    // 32 bits wide, because TIFF_VARIABLE2 makes the library fetch that type from the variable
    // arguments.
    return TIFFSetField(tiff, tag, std::string(item.text).c_str()) &&
           TIFFSetField(tiff, kPadding, static_cast<std::uint32_t>(zeros.size()), zeros.data());
}

/// Begins the first directory of a file with a text in it, or in the camera's directory, which is written
/// first.
void AddTag(TIFF* tiff, const MetadataItem& item)
{
    if (const auto tag = item.Inside("{ushort=", "}"))
    {
        if (AddText(tiff, *tag))
            return;
    }
    else if (const auto cameraTag = item.Inside("exif/{ushort=", "}"))
    {
        std::uint64_t offset = 0;
        // The calls that create a directory return 0 for success, unlike the others here. The
        // camera's directory must be written at once, as the main one refers to it by its offset.
        if (TIFFCreateEXIFDirectory(tiff) == 0 && AddText(tiff, *cameraTag) &&
            TIFFWriteCustomDirectory(tiff, &offset))
        {
            TIFFFreeDirectory(tiff); // the next one would forget what this one holds
            if (TIFFCreateDirectory(tiff) == 0 && TIFFSetField(tiff, TIFFTAG_EXIFIFD, offset))
                return;
        }
    }
    // Every failure above ends here, as does a query of neither form.
    RaiseUnknownItem(item);
}

void AddItem(TIFF* tiff, const MetadataItem& item)
{
    if (item.query.empty())
        return;
    // This has to be tested before the shorter "/ifd/", which such a query begins with as well.
    if (const auto property = item.Inside("/ifd/xmp/"))
    {
        const std::string packet = WriteProperty(*property);
        TIFFSetField(tiff, TIFFTAG_XMLPACKET, static_cast<std::uint32_t>(packet.size()), packet.data());
    }
    else if (const auto tag = item.Inside("/ifd/"))
        AddTag(tiff, *tag);
    else
        RaiseUnknownItem(item);
}

// Fills and finishes one directory. The image is changed on the way, as 8-bit colours are
// exchanged in place.
bool WritePixels(TIFF* tiff, Image& image)
{
    constexpr float kResolution = 96;
    // The format must have a row in the table, as the result isn't compared with its end.
    // WriteFrames sees to that: each format it chooses for TIFF has one.
    const auto& stored = *std::ranges::find(kStoredFormats, image.format, &StoredFormat::format);
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, static_cast<std::uint32_t>(image.width));
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, static_cast<std::uint32_t>(image.height));
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, int{stored.photometric});
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, int{stored.samples});
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, int{stored.bits});
    TIFFSetField(tiff, TIFFTAG_SAMPLEFORMAT, int{stored.sampleFormat});
    TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    // The compression has to be set before the predictor, a tag that the library knows only once
    // the codec is in place.
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_LZW);
    // Storing differences between neighbours suits integers; the bits of floats don't form such
    // smooth runs.
    if (stored.sampleFormat == SAMPLEFORMAT_UINT)
        TIFFSetField(tiff, TIFFTAG_PREDICTOR, PREDICTOR_HORIZONTAL);
    TIFFSetField(tiff, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
    TIFFSetField(tiff, TIFFTAG_XRESOLUTION, kResolution);
    TIFFSetField(tiff, TIFFTAG_YRESOLUTION, kResolution);
    // RGB accounts for three samples, so the fourth has to be declared, here as alpha that the
    // colours aren't multiplied by.
    if (stored.samples == 4)
    {
        const std::uint16_t alpha = EXTRASAMPLE_UNASSALPHA;
        TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, 1, &alpha);
    }
    // The default depends on the length of a scanline, so the width, samples and bits must be set
    // by now.
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, TIFFDefaultStripSize(tiff, 0));

    if (image.format == PixelFormat::Bgra8)
        ExchangeRedAndBlue(image);
    const auto height = static_cast<std::uint32_t>(image.height);
    // The height can't be 0, since WriteFrames refuses sides below 1.
    const std::size_t rowSize = image.pixels.size() / height;
    for (std::uint32_t y = 0; y < height; ++y)
        if (TIFFWriteScanline(tiff, image.pixels.data() + y * rowSize, y, 0) < 0)
            return false;
    // Besides writing the tags, this starts an empty directory, so the next frame can be set up in
    // the same way.
    return TIFFWriteDirectory(tiff);
}

} // namespace

// Hands each directory to the receiver as a frame. False means that the library couldn't open the
// file, before any frame was handed over; later failures raise.
bool ReadTiff(std::string_view file, Budget& budget, const Receiver& receiver)
{
    std::uint64_t offset = TiffDirectory::FindFirst(file);
    // Comes before opening, because the library reads the first directory as soon as it opens a
    // file.
    std::uint64_t next = CheckDirectory(file, offset, budget);
    Source source{file};
    Report report;
    const std::unique_ptr<TIFF, TiffCloser> tiff(TIFFClientOpenExt(
        "image", "r", &source, Source::Read, [](thandle_t, void*, tmsize_t) { return tmsize_t{0}; },
        Source::Seek, [](thandle_t) { return 0; },
        [](thandle_t handle) -> toff_t { return static_cast<Source*>(handle)->file.size(); }, Source::Map,
        [](thandle_t, void*, toff_t) {}, MakeOptions(report).get()));
    if (!tiff)
        return false;
    for (;;)
    {
        const Layout layout(tiff.get());
        Frame frame;
        // The sides are checked even if just metadata is wanted, and before they are turned into
        // signed numbers.
        CheckSize(layout.width, layout.height, 1);
        frame.width = static_cast<std::int32_t>(layout.width);
        frame.height = static_cast<std::int32_t>(layout.height);
        float x = 0, y = 0;
        std::uint16_t unit = RESUNIT_INCH;
        TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_RESOLUTIONUNIT, &unit);
        // Both resolutions have to be there and above zero, or the frame keeps its initial ones.
        if (unit != RESUNIT_NONE && TIFFGetField(tiff.get(), TIFFTAG_XRESOLUTION, &x) &&
            TIFFGetField(tiff.get(), TIFFTAG_YRESOLUTION, &y) && x > 0 && y > 0)
        {
            // The frame counts dots per inch: 100 per centimetre become 254.
            const double perInch = unit == RESUNIT_CENTIMETER ? 2.54 : 1;
            frame.horizontalResolution = x * perInch;
            frame.verticalResolution = y * perInch;
        }
        // The tags are read from the file itself, so the offset has to belong to the directory
        // that the library is at.
        if (receiver.wantsMetadata)
            ReadTiffTags(frame.metadata.emplace(), "/ifd/", file, offset, budget);
        if (receiver.wantsPixels)
            frame.image = ReadPixels(tiff.get(), layout, report, budget);
        receiver.take(std::move(frame));
        if (next == 0)
            return true;
        // The offset and the library move on together, and the check comes first again. As another
        // directory is known to follow, a failed read is an error and not the end.
        offset = next;
        next = CheckDirectory(file, offset, budget);
        if (!TIFFReadDirectory(tiff.get()))
            ORVAN_RAISE(rt::diag::OsError, "IWICBitmapDecoder::GetFrame",
                        rt::diag::MakeDetailsInfo(report.text));
    }
}

std::string WriteTiff(std::span<Image> frames, const MetadataItem& item)
{
    Target target;
    Report report;
    {
        // The block closes the writer before the bytes are moved out, since closing may still
        // write to the target. The item is added ahead of the pixels, while the first directory is
        // still open.
        const Writer tiff = OpenWriter(target, report);
        AddItem(tiff.get(), item);
        for (Image& frame : frames)
            if (!WritePixels(tiff.get(), frame))
                RaiseUnwritable("IWICBitmapFrameEncode::WritePixels", report.text);
    }
    return std::move(target.file);
}

// Makes a file whose directory holds the tag and no image. The query comes without the "/ifd/"
// that AddItem strips.
std::string WriteTiffTag(const MetadataItem& item)
{
    Target target;
    Report report;
    {
        const Writer tiff = OpenWriter(target, report);
        AddTag(tiff.get(), item);
        // Written explicitly, so that a failure can be raised before the writer closes.
        if (!TIFFWriteDirectory(tiff.get()))
            RaiseUnwritable("IWICMetadataQueryWriter::SetMetadataByName", report.text);
    }
    return std::move(target.file);
}

} // namespace orvan::codec
