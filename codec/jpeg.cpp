/*
 * Reads and writes JPEG files with libjpeg. ReadJpeg takes a JpegDecoder through header, metadata,
 * pixels and end of file in this order, as each step relies on what the one before left in the
 * library's struct. WriteJpeg first turns the metadata item into the bytes of a marker, then has a
 * JpegEncoder write the first frame with it. Both classes keep the library's struct beside its
 * error handler, so that a failed call ends as a returned false and a text that the caller can
 * report.
 */
#include "codec/formats.hpp"

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <jpeglib.h>

namespace orvan::codec
{

namespace
{

// Both Exif tags and XMP properties are kept in APP1 markers, so only the first bytes tell them
// apart. The lengths below are given because the texts contain zeros, at which a plain literal
// would end.
constexpr int kMetadataMarker = JPEG_APP0 + 1;
// What begins such a marker.
constexpr std::string_view kTags("Exif\0\0", 6), kProperties("http://ns.adobe.com/xap/1.0/\0", 29);

/// Where the library goes when a call fails, and what it last said.
struct JpegErrors : jpeg_error_mgr
{
    std::jmp_buf jump;
    char text[JMSG_LENGTH_MAX] = "";

    JpegErrors() : jpeg_error_mgr{}
    {
        jpeg_std_error(this);
        // The library relies on this handler not to return. The jump goes to the latest setjmp,
        // whose method must still be running, so each method that can fail calls setjmp before its
        // first library call.
        error_exit = [](j_common_ptr jpeg)
        {
            auto* const self = static_cast<JpegErrors*>(jpeg->err);
            self->format_message(jpeg, self->text);
            std::longjmp(self->jump, 1);
        };
        // Keeps the text of a warning, which the library would otherwise print to stderr.
        output_message = [](j_common_ptr jpeg)
        { jpeg->err->format_message(jpeg, static_cast<JpegErrors*>(jpeg->err)->text); };
    }
};

/// The library leaves a failed call by a jump. So each group of calls stands in a method of its own that has
/// nothing to destroy.
class JpegDecoder
{
public:
    JpegDecoder()
    {
        jpeg_.err = &errors_;
        scans_.progress_monitor = &ScanLimit::Check;
    }

    // The library's struct points to members of this object, so a copy would refer to the
    // original's.
    JpegDecoder(const JpegDecoder&) = delete;

    // Does nothing if the library never got to create its state, since jpeg_ starts as zeros.
    ~JpegDecoder() { jpeg_destroy_decompress(&jpeg_); }

    // False for whatever has no readable JPEG header. The bytes aren't copied, so the file must
    // stay in memory as long as the decoder reads from it.
    bool ReadHeader(std::string_view file)
    {
        if (setjmp(errors_.jump))
            return false;
        jpeg_create_decompress(&jpeg_);
        // Has to follow jpeg_create_decompress, which clears the struct except for err.
        jpeg_.progress = &scans_;
        jpeg_mem_src(&jpeg_, reinterpret_cast<const unsigned char*>(file.data()), file.size());
        // Markers are dropped unless this is asked for before the header is read. The limit lets
        // even the longest one be kept whole.
        jpeg_save_markers(&jpeg_, kMetadataMarker, 0xffff);
        return jpeg_read_header(&jpeg_, TRUE) == JPEG_HEADER_OK;
    }

    Frame GetFrame() const
    {
        Frame frame;
        frame.width = static_cast<std::int32_t>(jpeg_.image_width);
        frame.height = static_cast<std::int32_t>(jpeg_.image_height);
        constexpr int kPerInch = 1, kPerCentimetre = 2;
        // A density per centimetre is turned into one per inch: 118 becomes 299.72. With any other
        // unit the numbers only give the shape of a pixel, and the frame keeps its default
        // resolution.
        const double unit = jpeg_.density_unit == kPerCentimetre ? 2.54 : 1;
        if ((jpeg_.density_unit == kPerInch || unit != 1) && jpeg_.X_density != 0 && jpeg_.Y_density != 0)
        {
            frame.horizontalResolution = jpeg_.X_density * unit;
            frame.verticalResolution = jpeg_.Y_density * unit;
        }
        return frame;
    }

    // Must be called before IsWhole, because jpeg_finish_decompress releases the saved markers.
    Metadata GetMetadata(Budget& budget) const
    {
        Metadata metadata;
        for (const jpeg_marker_struct* marker = jpeg_.marker_list; marker; marker = marker->next)
        {
            const std::string_view data(reinterpret_cast<const char*>(marker->data), marker->data_length);
            if (data.starts_with(kTags))
            {
                // Offsets in the tags count from behind the marker's beginning, so it is cut off
                // first.
                const std::string_view tiff = data.substr(kTags.size());
                ReadTiffTags(metadata, "/app1/ifd/", tiff, TiffDirectory::FindFirst(tiff), budget);
            }
            else if (data.starts_with(kProperties))
                ReadProperties(metadata, "/xmp/", data.substr(kProperties.size()));
        }
        return metadata;
    }

    // Has to agree with the out_color_space that ReadPixels sets: one byte for gray, four for
    // everything else, inks included.
    PixelFormat GetFormat() const
    {
        return jpeg_.jpeg_color_space == JCS_GRAYSCALE ? PixelFormat::Gray8 : PixelFormat::Bgra8;
    }

    /// What the library keeps of the image if its pixels come in several scans.
    std::uint64_t GetScanMemory() const
    {
        std::uint64_t size = 0;
        // The library then holds the coefficients of all blocks until the last scan is read. A
        // component of 200 x 200 blocks takes 200 * 200 * 128 = 5120000 bytes. If the first scan
        // has all components and isn't progressive, rows are decoded as they come and nothing is
        // counted.
        if (jpeg_.progressive_mode || jpeg_.comps_in_scan < jpeg_.num_components)
            for (int i = 0; i < jpeg_.num_components; ++i)
                size += std::uint64_t{jpeg_.comp_info[i].width_in_blocks} *
                        jpeg_.comp_info[i].height_in_blocks * sizeof(JBLOCK);
        return size;
    }

    /// Each scan goes over the whole image, and a small file can have very many.
    bool ReadPixels(std::uint8_t* pixels, std::size_t rowSize, int maxScans)
    {
        if (setjmp(errors_.jump))
            return false;
        // Set before jpeg_start_decompress, which for several scans reads them all and calls the
        // monitor meanwhile. With the initial 0 the first scan would already be one too many.
        scans_.greatest = maxScans;
        const bool isForPrint = jpeg_.num_components == 4;
        jpeg_.out_color_space = isForPrint                                ? JCS_CMYK
                                : jpeg_.jpeg_color_space == JCS_GRAYSCALE ? JCS_GRAYSCALE
                                                                          : JCS_EXT_BGRA;
        jpeg_start_decompress(&jpeg_);
        while (jpeg_.output_scanline < jpeg_.output_height)
        {
            JSAMPROW row = pixels + jpeg_.output_scanline * rowSize;
            jpeg_read_scanlines(&jpeg_, &row, 1);
            // Done in place, as four inks take as many bytes as a BGRA pixel.
            if (isForPrint)
                ConvertInks(row, rowSize);
        }
        return true;
    }

    const char* GetError() const { return errors_.text; }

    /// Goes to the end of the file. False if it isn't there, or if the library had to guess pixels.
    bool IsWhole()
    {
        if (setjmp(errors_.jump))
            return false;
        jpeg_finish_decompress(&jpeg_);
        // At an early end of the file the library only warns and fills up the picture, so the
        // warnings have to be counted.
        return errors_.num_warnings == 0;
    }

private:
    /// Adobe's programs store how much light an ink lets through, not how much of it there is.
    void ConvertInks(std::uint8_t* row, std::size_t rowSize) const
    {
        // XOR with 255 turns an amount of ink into the light it lets through, XOR with 0 keeps a
        // value that is light already. Full cyan without the Adobe marker, 255 0 0 0, gives red 0
        // and green and blue 255.
        const int inversion = jpeg_.saw_Adobe_marker ? 0 : 255;
        for (std::uint8_t* pixel = row; pixel != row + rowSize; pixel += 4)
        {
            const int black = pixel[3] ^ inversion;
            const auto mix = [&](int ink)
            { return static_cast<std::uint8_t>((ink ^ inversion) * black / 255); };
            // Cyan makes red and yellow makes blue, so the two swap places. Red waits here until
            // pixel[2] has been read.
            const std::uint8_t red = mix(pixel[0]);
            pixel[0] = mix(pixel[2]);
            pixel[1] = mix(pixel[1]);
            pixel[2] = red;
            pixel[3] = 255;
        }
    }

    struct ScanLimit : jpeg_progress_mgr
    {
        int greatest = 0;

        // Runs inside library calls, so it leaves as an error does, by the jump that ReadPixels
        // has set.
        static void Check(j_common_ptr jpeg)
        {
            const auto* const self = static_cast<const ScanLimit*>(jpeg->progress);
            if (reinterpret_cast<j_decompress_ptr>(jpeg)->input_scan_number <= self->greatest)
                return;
            auto* const errors = static_cast<JpegErrors*>(jpeg->err);
            std::snprintf(errors->text, sizeof errors->text, "too many scans");
            std::longjmp(errors->jump, 1);
        }
    };

    jpeg_decompress_struct jpeg_{};
    JpegErrors errors_;
    ScanLimit scans_{};
};

/// Like the decoder.
class JpegEncoder
{
public:
    // The struct starts as zeros, so the destructor may run even if Write was never called.
    JpegEncoder() { jpeg_.err = &errors_; }

    JpegEncoder(const JpegEncoder&) = delete;

    ~JpegEncoder()
    {
        jpeg_destroy_compress(&jpeg_);
        // The library allocates the buffer with malloc.
        std::free(file_);
    }

    // Any format but Gray8 is taken as Bgra8, so the caller has to convert others before. Alpha is
    // lost, as JPEG has none.
    bool Write(const Image& image, std::string_view marker)
    {
        constexpr int kQuality = 90;
        constexpr UINT16 kResolution = 96;
        if (setjmp(errors_.jump))
            return false;
        jpeg_create_compress(&jpeg_);
        jpeg_mem_dest(&jpeg_, &file_, &fileSize_);
        jpeg_.image_width = static_cast<JDIMENSION>(image.width);
        jpeg_.image_height = static_cast<JDIMENSION>(image.height);
        const bool isGray = image.format == PixelFormat::Gray8;
        jpeg_.input_components = isGray ? 1 : 4;
        jpeg_.in_color_space = isGray ? JCS_GRAYSCALE : JCS_EXT_BGRA;
        // Needs in_color_space, and resets the density, which is therefore set afterwards.
        jpeg_set_defaults(&jpeg_);
        jpeg_set_quality(&jpeg_, kQuality, TRUE);
        jpeg_.density_unit = 1; // per inch
        jpeg_.X_density = jpeg_.Y_density = kResolution;
        jpeg_start_compress(&jpeg_, TRUE);
        // Such a marker may only be written between the start and the first row.
        if (!marker.empty())
            jpeg_write_marker(&jpeg_, kMetadataMarker, reinterpret_cast<const JOCTET*>(marker.data()),
                              static_cast<unsigned>(marker.size()));
        const std::size_t rowSize = image.pixels.size() / static_cast<std::size_t>(image.height);
        while (jpeg_.next_scanline < jpeg_.image_height)
        {
            // The library doesn't change the rows it compresses, though its type isn't const.
            JSAMPROW row = const_cast<JSAMPROW>(image.pixels.data()) + jpeg_.next_scanline * rowSize;
            jpeg_write_scanlines(&jpeg_, &row, 1);
        }
        jpeg_finish_compress(&jpeg_);
        return true;
    }

    const char* GetError() const { return errors_.text; }

    // Valid once Write has returned true, as finishing the file sets the buffer and its size.
    std::string GetFile() const { return {reinterpret_cast<const char*>(file_), fileSize_}; }

private:
    jpeg_compress_struct jpeg_{};
    JpegErrors errors_;
    unsigned char* file_ = nullptr;
    unsigned long fileSize_ = 0;
};

// Empty without a query, and then Write leaves the marker out.
std::string MakeMarker(const MetadataItem& item)
{
    // The marker's length field has 16 bits and counts its own two bytes too: 65535 - 2.
    constexpr std::size_t kMaxSize = 65533;
    std::string marker;
    if (item.query.empty())
        return marker;
    if (const auto property = item.Inside("/xmp/"))
        marker = std::string(kProperties) + WriteProperty(*property);
    else if (const auto tag = item.Inside("/app1/ifd/"))
        marker = std::string(kTags) + WriteTiffTag(*tag);
    else
        RaiseUnknownItem(item);
    if (marker.size() > kMaxSize)
        RaiseUnwritable("IWICMetadataQueryWriter::SetMetadataByName",
                        "text is too long for this kind of file");
    return marker;
}

} // namespace

bool ReadJpeg(std::string_view file, Budget& budget, const Receiver& receiver)
{
    JpegDecoder decoder;
    if (!decoder.ReadHeader(file))
        return false;
    Frame frame = decoder.GetFrame();
    if (receiver.wantsMetadata)
        frame.metadata = decoder.GetMetadata(budget);
    if (receiver.wantsPixels)
    {
        // About as many as one image of the greatest size may have.
        const std::uint64_t maxScans = 8 * budget.GetMemory() /
                                       (std::uint64_t{4} * static_cast<std::uint64_t>(frame.width) *
                                        static_cast<std::uint64_t>(frame.height));
        // The library allocates this itself, so it is taken from the budget before decoding
        // starts.
        budget.TakeMemory(decoder.GetScanMemory());
        frame.image = MakeImage(budget, decoder.GetFormat(), static_cast<std::uint64_t>(frame.width),
                                static_cast<std::uint64_t>(frame.height));
        Array<std::uint8_t>& pixels = frame.image.pixels;
        if (!decoder.ReadPixels(pixels.data(), pixels.size() / static_cast<std::size_t>(frame.height),
                                static_cast<int>(std::min<std::uint64_t>(maxScans, 1000))))
            RaiseUnreadablePixels(decoder.GetError());
        // The pixels are kept even so, and the receiver only gets a warning.
        if (!decoder.IsWhole())
            receiver.warn(decoder.GetError());
    }
    receiver.take(std::move(frame));
    return true;
}

std::string WriteJpeg(std::span<Image> frames, const MetadataItem& item)
{
    // Made first, so that an item that can't be written raises before anything is encoded.
    const std::string marker = MakeMarker(item);
    JpegEncoder encoder;
    // Takes the first frame only; there must be one.
    if (!encoder.Write(frames.front(), marker))
        RaiseUnwritable("IWICBitmapFrameEncode::WritePixels", encoder.GetError());
    return encoder.GetFile();
}

} // namespace orvan::codec
