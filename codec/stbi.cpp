/*
 * Loads HDR, TGA, PSD, PIC and binary PNM files with stb_image and turns them into an Image of
 * 8-bit channels. ReadWithStbi asks for the size first, checks it and takes memory from a budget,
 * and only then decodes by one of three ways: LoadPnm for PNM, the library's own loader for HDR
 * after IsWholeHdr has walked its rows, and LoadWhole for the others. The checks around the
 * library serve to raise an error for files that are cut off, which it would fill up or wait for.
 */
#include "codec/budget.hpp"
#include "codec/bytes.hpp"
#include "codec/reader.hpp"
#include "runtime/bits/error/error.hpp"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_NO_STDIO
#define STBI_NO_FAILURE_STRINGS
#define STBI_ONLY_HDR
#define STBI_ONLY_TGA
#define STBI_ONLY_PSD
#define STBI_ONLY_PIC
#define STBI_ONLY_PNM
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb/stb_image.h>
#pragma GCC diagnostic pop

namespace orvan::codec
{

namespace
{

[[noreturn]] void RaiseMalformed()
{
    ORVAN_RAISE(rt::diag::IoError, "image file is malformed or not supported");
}

/// The library finds the pixels of a PNM file, but would exchange the bytes of 16-bit numbers, and leave out
/// all pixels if the last one is missing.
stbi_uc* LoadPnm(const stbi_uc* bytes, int size, int& width, int& height, int& channels)
{
    stbi__context context;
    stbi__start_mem(&context, bytes, size);
    // Reads the header and leaves the buffer at the first sample. The result is 8 or 16 bits, so a
    // sample has 1 or 2 bytes.
    const int sampleSize = stbi__pnm_info(&context, &width, &height, &channels) / 8;
    // Starting with a size_t keeps the whole product from being calculated as int.
    const std::size_t count = std::size_t{1} * width * height * channels;
    if (static_cast<std::size_t>(context.img_buffer_end - context.img_buffer) < count * sampleSize)
        RaiseMalformed();
    // From malloc, since the caller releases it with stbi_image_free as it does the library's own
    // pixels. If it fails, null is returned.
    auto* const pixels = static_cast<stbi_uc*>(std::malloc(count));
    for (std::size_t i = 0; i < count && pixels; ++i)
        pixels[i] = context.img_buffer[i * sampleSize]; // the high byte comes first
    return pixels;
}

/// A file with zeros behind its end, which knows how far it is read.
struct EndlessFile
{
    std::string_view bytes;
    // Goes on past the end of the bytes, which is how LoadWhole learns that too much was asked
    // for.
    std::uint64_t position = 0;

    // Reports the full size even when zeros were filled in. At position 8 of 10 bytes, a read of
    // 128 copies 2, adds 126 zeros and moves to 136.
    static int Read(void* handle, char* target, int size)
    {
        auto& self = *static_cast<EndlessFile*>(handle);
        const auto wanted = static_cast<std::size_t>(size);
        const std::string_view taken =
            self.position < self.bytes.size() ? self.bytes.substr(self.position, wanted) : std::string_view();
        std::ranges::fill(std::ranges::copy(taken, target).out, target + wanted, '\0');
        self.position += wanted;
        return size;
    }

    static void Skip(void* handle, int size)
    {
        static_cast<EndlessFile*>(handle)->position += static_cast<std::uint64_t>(size);
    }

    static int IsAtEnd(void* handle)
    {
        const auto& self = *static_cast<const EndlessFile*>(handle);
        return self.position >= self.bytes.size();
    }
};

/// The library takes zeros for what a file that ends too early lacks.
stbi_uc* LoadWhole(std::string_view bytes, int& width, int& height, int& channels)
{
    EndlessFile file{bytes};
    stbi_io_callbacks callbacks{EndlessFile::Read, EndlessFile::Skip, EndlessFile::IsAtEnd};
    // A context of its own, because its buffer has to be looked at after loading, which the
    // library's public functions don't allow.
    stbi__context context;
    stbi__start_callbacks(&context, &callbacks, &file);
    stbi_uc* const pixels = stbi__load_and_postprocess_8bit(&context, &width, &height, &channels, 0);
    // The library reads ahead, so what is still in its buffer was not used. For a file of 100
    // bytes at position 128, 40 unused bytes mean that 88 were needed, which is fine; 20 would
    // mean 108, which is too many.
    const std::uint64_t unused = static_cast<std::uint64_t>(context.img_buffer_end - context.img_buffer);
    if (!pixels || file.position - unused <= bytes.size())
        return pixels;
    // Released by hand, as the raw pointer would be lost when the next line throws.
    stbi_image_free(pixels);
    RaiseMalformed();
}

/// The library would take the bytes of 16-bit numbers for pixels of their own.
bool HasPackedDepth(std::string_view file)
{
    const ByteReader reader{file, true};
    if (!file.starts_with("8BPS") || reader.Get16(22) != 16)
        return false;
    // Behind the header of 26 bytes stand three sections, each led by its length in 4 bytes. If
    // all are empty, the compression is found at 26 + 12 = 38; anything but 0 there means packed
    // pixels.
    std::uint64_t offset = 26;
    for (int section = 0; section < 3; ++section)
        offset += 4 + std::uint64_t{reader.Get32(offset)};
    return reader.Get16(offset) != 0;
}

/// Whether the pixels of an HDR file are all there. The library would wait for the rest of a run forever.
bool IsWholeHdr(const stbi_uc* bytes, int size)
{
    stbi__context context;
    stbi__start_mem(&context, bytes, size);
    int width = 0, height = 0;
    stbi__hdr_info(&context, &width, &height, nullptr);
    const ByteReader reader{{reinterpret_cast<const char*>(context.img_buffer),
                             static_cast<std::size_t>(context.img_buffer_end - context.img_buffer)}};
    std::uint64_t offset = 0;
    for (int y = 0; y < height; ++y)
    {
        // A row with runs starts with the bytes 2 and 2 and then its width, whose high byte is
        // below 128. Only widths from 8 to 32767 can have them.
        const bool hasRuns =
            width >= 8 && width < 32768 && reader.Get16(offset) == 0x202 && reader.Get8(offset + 2) < 128;
        // Pixels without runs have 4 bytes each, and this is accepted only for the whole image,
        // from its first row on. Dividing avoids a product that might overflow.
        if (!hasRuns)
            return y == 0 && reader.bytes.size() / 4 / width >= static_cast<std::size_t>(height);
        offset += 4;
        for (int channel = 0; channel < 4; ++channel)
            for (int left = width; left > 0;)
            {
                if (offset >= reader.bytes.size())
                    return false;
                // Above 128 it is a run: 133 stands for 5 pixels and takes 2 bytes. Otherwise that
                // many values follow: 5 stands for 5 pixels and takes 6 bytes. A 0 covers no pixel
                // but still moves on by a byte, so the loop ends with the data at the latest.
                const auto count = static_cast<int>(reader.Get8(offset));
                const bool isRun = count > 128;
                left -= isRun ? count - 128 : count;
                offset += isRun ? 2 : 1 + count;
            }
    }
    // The last piece may claim more bytes than there are.
    return offset <= reader.bytes.size();
}

} // namespace

std::optional<Image> ReadWithStbi(std::string_view file)
{
    // The library takes sizes as int.
    if (file.size() > std::numeric_limits<int>::max())
        return {};
    const auto* const bytes = reinterpret_cast<const stbi_uc*>(file.data());
    const auto size = static_cast<int>(file.size());
    int width, height, channels;
    if (!stbi_info_from_memory(bytes, size, &width, &height, &channels))
        return {};
    const bool isHdr = stbi_is_hdr_from_memory(bytes, size); // which is unpacked to floats first
    const auto pixelCount = static_cast<std::uint64_t>(width) * static_cast<std::uint64_t>(height);
    // Four floats make 16 bytes for a pixel of an HDR file. This and the budget come before
    // decoding, so that a small file can't ask for a huge image.
    CheckSize(static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height), isHdr ? 16 : 4);
    Budget(file.size()).TakeMemory(pixelCount * 8);
    // Has to come before the load below, which would not return for an HDR file that ends within a
    // run.
    if ((isHdr && !IsWholeHdr(bytes, size)) || HasPackedDepth(file))
        RaiseMalformed();
    const std::unique_ptr<stbi_uc, void (*)(void*)> pixels(
        file.starts_with("P5") || file.starts_with("P6") ? LoadPnm(bytes, size, width, height, channels)
        : isHdr ? stbi_load_from_memory(bytes, size, &width, &height, &channels, 0)
                : LoadWhole(file, width, height, channels),
        stbi_image_free);
    if (!pixels)
        return {};

    // Uses the channels that loading has set; both 3 and 4 become Bgra8.
    const PixelFormat format = channels == 1   ? PixelFormat::Gray8
                               : channels == 2 ? PixelFormat::GrayAlpha8
                                               : PixelFormat::Bgra8;
    Image image = MakeImage(format, static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height));
    if (format != PixelFormat::Bgra8)
    {
        std::memcpy(image.pixels.data(), pixels.get(), image.pixels.size());
        return image;
    }
    // The library gives red first, so red and blue change places. Three channels get an opaque
    // alpha, and the source moves on by 3 or 4 bytes while the target moves by 4.
    const stbi_uc* source = pixels.get();
    for (std::uint8_t* pixel = image.pixels.begin(); pixel != image.pixels.end(); pixel += 4)
    {
        pixel[0] = source[2];
        pixel[1] = source[1];
        pixel[2] = source[0];
        pixel[3] = channels == 4 ? source[3] : 255;
        source += channels;
    }
    return image;
}

} // namespace orvan::codec
