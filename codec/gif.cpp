/*
 * Reads and writes GIF files through giflib, with callbacks that work on memory. ReadGif walks the
 * records in order: an extension sets the transparent index and metadata for the picture that
 * follows, and each picture goes to the receiver as a frame of its own, not drawn over earlier
 * ones. WriteGif sends out the screen, the loop if there is an animation, and then the frames,
 * each with its own palette. The library works on a stream, so each record must be used up before
 * the next is asked for. Its failures come back as status codes, which the two checks turn into
 * errors.
 */
#include "codec/bytes.hpp"
#include "codec/formats.hpp"
#include "codec/palette.hpp"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <gif_lib.h>
#include <memory>
#include <vector>

namespace orvan::codec
{

namespace
{

constexpr const char* kDelay = "/grctlext/Delay";

struct GifCloser
{
    void operator()(GifFileType* gif) const { DGifCloseFile(gif, nullptr); }
};

// Ignores a failure to close, so it only serves when an exception cuts the writing short. WriteGif
// closes the file itself to learn the result.
struct GifFinisher
{
    void operator()(GifFileType* gif) const { EGifCloseFile(gif, nullptr); }
};

struct ColorMapDeleter
{
    void operator()(ColorMapObject* colors) const { GifFreeMapObject(colors); }
};

void Check(int status, const GifFileType& gif)
{
    if (status != GIF_OK)
    {
        const char* const reason = GifErrorString(gif.Error);
        RaiseUnreadablePixels(reason ? reason : "");
    }
}

/// What is drawn over a picture pixel by pixel is drawn here on nothing.
Image ReadPixels(GifFileType& gif, int transparentIndex, Budget& budget)
{
    const GifImageDesc& place = gif.Image;
    Image image = MakeImage(budget, PixelFormat::Bgra8, static_cast<std::uint64_t>(place.Width),
                            static_cast<std::uint64_t>(place.Height));
    // A picture's own palette goes before the one that is shared by the file. There may be
    // neither, and then no pixel is set.
    const ColorMapObject* const colors = place.ColorMap ? place.ColorMap : gif.SColorMap;
    std::vector<GifPixelType> row(static_cast<std::size_t>(place.Width));
    const auto readRow = [&](int y)
    {
        Check(DGifGetLine(&gif, row.data(), place.Width), gif);
        std::uint8_t* pixel = image.pixels.data() + static_cast<std::size_t>(y) * row.size() * 4;
        for (const GifPixelType index : row)
        {
            // Transparent pixels and indices beyond the palette are left as MakeImage made them.
            // NO_TRANSPARENT_COLOR is -1, which no unsigned index equals.
            if (index != transparentIndex && colors && index < colors->ColorCount)
            {
                const GifColorType& color = colors->Colors[index];
                const std::uint8_t bytes[] = {color.Blue, color.Green, color.Red, 255};
                std::memcpy(pixel, bytes, 4);
            }
            pixel += 4;
        }
    };

    // Interlaced rows are stored in four passes. For a height of 10 these are rows 0 and 8, then
    // 4, then 2 and 6, then 1, 3, 5, 7 and 9.
    static constexpr struct
    {
        int first, step;
    } kPasses[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};

    if (place.Interlace)
        for (const auto& pass : kPasses)
            for (int y = pass.first; y < place.Height; y += pass.step)
                readRow(y);
    else
        for (int y = 0; y < place.Height; ++y)
            readRow(y);
    return image;
}

// Passes over the compressed blocks without unpacking them, which leaves the stream at the next
// record. The library sets the block to null at the end.
void SkipPixels(GifFileType& gif)
{
    int codeSize;
    GifByteType* block;
    Check(DGifGetCode(&gif, &codeSize, &block), gif);
    while (block)
        Check(DGifGetCodeNext(&gif, &block), gif);
}

void CheckWritten(int status, const GifFileType& gif)
{
    if (status != GIF_OK)
    {
        const char* const reason = GifErrorString(gif.Error);
        RaiseUnwritable("IWICBitmapFrameEncode::WritePixels", reason ? reason : "");
    }
}

/// Makes programs show the frames in a loop without end.
void WriteLoop(GifFileType& gif)
{
    // The length of the second text is given because it holds zero bytes, at which it would
    // otherwise end.
    constexpr std::string_view kName = "NETSCAPE2.0", kForever("\1\0\0", 3);
    CheckWritten(EGifPutExtensionLeader(&gif, APPLICATION_EXT_FUNC_CODE), gif);
    for (const std::string_view block : {kName, kForever})
        CheckWritten(EGifPutExtensionBlock(&gif, static_cast<int>(block.size()), block.data()), gif);
    CheckWritten(EGifPutExtensionTrailer(&gif), gif);
}

/// How long each frame is shown, in hundredths of a second.
std::uint16_t GetDelay(const MetadataItem& item)
{
    std::uint16_t delay = 0;
    const char* const end = item.text.data() + item.text.size();
    const auto [rest, error] = std::from_chars(item.text.data(), end, delay);
    // The whole text must be a number from 0 to 65535: an empty text, "10x", "-1" and "70000" are
    // all refused.
    if (item.query != kDelay || error != std::errc() || rest != end)
        RaiseUnknownItem(item);
    return delay;
}

// The order is fixed: the control extension applies to the picture after it, so it comes before
// the description, and the rows come last.
void WriteFrame(GifFileType& gif, const Image& image, int delay)
{
    IndexedImage indexed = MakeIndexed(image);
    constexpr int kColorCount = 256;
    // Has room for 256 colours, so the indexed image must not have more.
    const std::unique_ptr<ColorMapObject, ColorMapDeleter> colors(GifMakeMapObject(kColorCount, nullptr));
    if (!colors)
        throw std::bad_alloc();
    std::ranges::transform(indexed.colors, colors->Colors,
                           [](const IndexedImage::Color& color) {
                               return GifColorType{color.red, color.green, color.blue};
                           });

    // Each frame is a whole picture, so none may show through the next one.
    GraphicsControlBlock control{DISPOSE_BACKGROUND, false, delay, NO_TRANSPARENT_COLOR};
    if (indexed.transparentIndex)
        control.TransparentColor = *indexed.transparentIndex;
    GifByteType extension[4];
    EGifGCBToExtension(&control, extension);
    CheckWritten(EGifPutExtension(&gif, GRAPHICS_EXT_FUNC_CODE, sizeof extension, extension), gif);
    CheckWritten(EGifPutImageDesc(&gif, 0, 0, image.width, image.height, false, colors.get()), gif);
    // The indices lie row after row without padding, so a step of one width reaches the next row.
    for (std::size_t i = 0; i < indexed.pixels.size(); i += static_cast<std::size_t>(image.width))
        CheckWritten(EGifPutLine(&gif, indexed.pixels.data() + i, image.width), gif);
}

} // namespace

bool ReadGif(std::string_view file, Budget& budget, const Receiver& receiver)
{
    // Takes bytes off the front of the view that UserData points to, which is the parameter file
    // itself. At the end it returns fewer bytes than asked for, which the library reports as a
    // failure.
    const auto read = [](GifFileType* gif, GifByteType* target, int size)
    {
        std::string_view& rest = *static_cast<std::string_view*>(gif->UserData);
        const std::size_t taken = rest.copy(reinterpret_cast<char*>(target), static_cast<std::size_t>(size));
        rest.remove_prefix(taken);
        return static_cast<int>(taken);
    };
    const std::unique_ptr<GifFileType, GifCloser> gif(DGifOpen(&file, read, nullptr));
    if (!gif)
        return false;
    int transparentIndex = NO_TRANSPARENT_COLOR;
    Metadata metadata;
    for (;;)
    {
        GifRecordType record;
        const int status = DGifGetRecordType(gif.get(), &record);
        // Only a failure between records is forgiven, and only after a picture. One inside a
        // picture still raises.
        if (status != GIF_OK && gif->ImageCount > 0)
        {
            receiver.warn("the file lacks its end"); // as many do, whose pictures are all there
            return true;
        }
        Check(status, *gif);
        if (record == TERMINATE_RECORD_TYPE)
            return true;
        if (record == EXTENSION_RECORD_TYPE)
        {
            int code;
            GifByteType* block;
            Check(DGifGetExtension(gif.get(), &code, &block), *gif);
            GraphicsControlBlock control;
            // An extension may be empty, and then the block is null. Otherwise its first byte is
            // the length and the data follow.
            if (code == GRAPHICS_EXT_FUNC_CODE && block &&
                DGifExtensionToGCB(block[0], block + 1, &control) == GIF_OK)
            {
                transparentIndex = control.TransparentColor;
                metadata[kDelay]; // a number
            }
            // The remaining blocks must be read even if the extension is of no interest, or the
            // next record would be looked for in the middle of it.
            while (block)
                Check(DGifGetExtensionNext(gif.get(), &block), *gif);
            continue;
        }
        Check(DGifGetImageDesc(gif.get()), *gif);
        Frame frame;
        frame.width = gif->Image.Width;
        frame.height = gif->Image.Height;
        // The exchange leaves the metadata empty, so that a delay doesn't carry over to a later
        // frame without one.
        if (receiver.wantsMetadata)
            frame.metadata = std::exchange(metadata, {});
        if (receiver.wantsPixels)
            frame.image = ReadPixels(*gif, transparentIndex, budget);
        else
            SkipPixels(*gif);
        // The index was meant for this picture alone.
        transparentIndex = NO_TRANSPARENT_COLOR;
        receiver.take(std::move(frame));
    }
}

std::string WriteGif(std::span<Image> frames, const MetadataItem& item)
{
    // The item decides, not the number of frames: without a query, even several frames get no loop
    // and a delay of 0.
    const bool isAnimation = !item.query.empty();
    const int delay = isAnimation ? GetDelay(item) : 0;
    // Declared before the handle, because closing that still writes to it when an exception
    // unwinds.
    std::string file;
    const auto write = [](GifFileType* gif, const GifByteType* bytes, int size)
    {
        std::string& target = *static_cast<std::string*>(gif->UserData);
        // A result of 0 tells the library that the write failed, since an exception must not pass
        // through its C code.
        return Put(target, target.size(), bytes, static_cast<std::size_t>(size)) ? size : 0;
    };
    std::unique_ptr<GifFileType, GifFinisher> gif(EGifOpen(&file, write, nullptr));
    if (!gif)
        throw std::bad_alloc();
    // Must come before the screen, with which the version is written. The control extensions need
    // the newer version.
    EGifSetGifVersion(gif.get(), true);
    constexpr int kColorBits = 8;
    // Width and height are sought separately, so that each frame fits: 30 x 10 and 20 x 40 give a
    // screen of 30 x 40. There must be at least one frame.
    const std::int32_t width = std::ranges::max(frames, {}, &Image::width).width;
    const std::int32_t height = std::ranges::max(frames, {}, &Image::height).height;
    CheckWritten(EGifPutScreenDesc(gif.get(), width, height, kColorBits, 0, nullptr), *gif);
    if (isAnimation)
        WriteLoop(*gif);
    for (const Image& frame : frames)
        WriteFrame(*gif, frame, delay);
    int error = 0;
    // Closing writes the end of the file, so it has to happen before the text is returned. The
    // release keeps the handle from being closed twice.
    if (EGifCloseFile(gif.release(), &error) != GIF_OK)
        RaiseUnwritable("system call failed", "the file could not be finished");
    return file;
}

} // namespace orvan::codec
