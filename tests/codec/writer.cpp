/*
 * Writes pictures with WriteFrames, reads the files back with ReadFrames and compares, so most
 * tests here depend on the reader as well. MakePicture supplies a small picture in a wanted pixel
 * format, and Read returns its frames with both pixels and metadata. An optional metadata item, a
 * query path with its text, goes in with the frames and must come back under the same path. What a
 * container can't hold has to fail with an OsError whose text names the refused call. The last
 * test checks Convert, on which MakePicture and the pixel comparisons rely.
 */
#include "codec/writer.hpp"

#include "codec/reader.hpp"
#include "runtime/bits/error/error.hpp"

#include <gmock/gmock.h>

#include <Imath/half.h>
#include <cstring>

namespace orvan::codec
{

namespace
{

using ::testing::ElementsAre;
using ::testing::HasSubstr;

constexpr PixelFormat kFormats[] = {PixelFormat::Gray8,     PixelFormat::Gray16,     PixelFormat::GrayHalf,
                                    PixelFormat::GrayFloat, PixelFormat::GrayAlpha8, PixelFormat::Bgra8,
                                    PixelFormat::Rgba8,     PixelFormat::Rgba16,     PixelFormat::RgbaHalf,
                                    PixelFormat::RgbaFloat};

// Together with the formats above these give 6 * 10 = 60 files in the first test.
constexpr Container kContainers[] = {Container::Bmp,  Container::Png,  Container::Ico,
                                     Container::Jpeg, Container::Tiff, Container::Gif};

/// Few colours, partly transparent, with rows that need padding.
Image MakePicture(PixelFormat format, std::int32_t width = 7, std::int32_t height = 5)
{
    Image picture =
        MakeImage(PixelFormat::Bgra8, static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height));
    for (std::size_t i = 0; i < picture.pixels.size(); i += 4)
    {
        // The number wraps after 255, and multiples of 5 are skipped, so even a large picture has
        // at most 204 colours besides that of the skipped pixels. This stays below the 256 of a
        // GIF file, which can therefore keep them exactly.
        const auto number = static_cast<std::uint8_t>(i / 4);
        const std::uint8_t pixel[] = {static_cast<std::uint8_t>(number * 7), number,
                                      static_cast<std::uint8_t>(255 - number), 255};
        if (number % 5 != 0)
            std::memcpy(picture.pixels.data() + i, pixel, 4);
    }
    return Convert(picture, format);
}

std::vector<Frame> Read(std::string_view file)
{
    std::vector<Frame> frames;
    // A file that can't be read is a failure here, as each one was just written.
    EXPECT_TRUE(ReadFrames(file, {[&](Frame&& frame) { frames.push_back(std::move(frame)); }, true, true}));
    return frames;
}

std::string DescribeFailure(const auto& action)
{
    // Only an OsError counts as a refusal; other exceptions escape and fail the test. The
    // description is of the exception being handled, so it has to be taken inside the handler.
    try
    {
        action();
    }
    catch (const rt::diag::OsError&)
    {
        return rt::diag::DescribeCurrentException();
    }
    // This text matches none of the expected parts, so a missing refusal shows up clearly in the
    // test's output.
    return "no failure";
}

TEST(WriteFrames, KeepsPixelsWhereTheFileCan)
{
    for (const Container container : kContainers)
        for (const PixelFormat format : kFormats)
        {
            SCOPED_TRACE(std::to_string(static_cast<int>(container)) + " " +
                         std::to_string(static_cast<int>(format)));
            const Image picture = MakePicture(format);
            const std::vector<Frame> frames = Read(WriteFrames(container, {picture}));
            ASSERT_EQ(frames.size(), 1u);
            const Image& image = frames[0].image;
            EXPECT_NEAR(frames[0].horizontalResolution, 96, 0.1);
            // The file may hold another format than the picture, so the picture is first converted
            // to the format that was read. JPEG changes the pixels themselves, which leaves only
            // their count to compare: 7 x 5 pixels of GrayFloat are 140 bytes, 140 / 4 * 1 = 35
            // bytes as Gray8.
            if (container != Container::Jpeg)
                EXPECT_EQ(image.pixels, Convert(picture, image.format).pixels);
            else
                EXPECT_EQ(image.pixels.size(), picture.pixels.size() /
                                                   static_cast<std::size_t>(GetPixelSize(format)) *
                                                   static_cast<std::size_t>(GetPixelSize(image.format)));
        }
    // Nothing is lost of these.
    const auto getFormat = [](Container container, PixelFormat format)
    { return Read(WriteFrames(container, {MakePicture(format)})).at(0).image.format; };
    EXPECT_EQ(getFormat(Container::Png, PixelFormat::Gray16), PixelFormat::Gray16);
    // PNG has only whole numbers as samples, so halves are stored in 16 bits.
    EXPECT_EQ(getFormat(Container::Png, PixelFormat::RgbaHalf), PixelFormat::Rgba16);
    EXPECT_EQ(getFormat(Container::Tiff, PixelFormat::GrayHalf), PixelFormat::GrayHalf);
    // A float holds each half exactly, so the wider format costs nothing but space.
    EXPECT_EQ(getFormat(Container::Tiff, PixelFormat::RgbaHalf), PixelFormat::RgbaFloat);
    EXPECT_EQ(getFormat(Container::Jpeg, PixelFormat::GrayFloat), PixelFormat::Gray8);
}

TEST(WriteFrames, HoldsSeveralFrames)
{
    for (const Container container : {Container::Ico, Container::Tiff, Container::Gif})
    {
        // The frames differ in size, and 256 is the greatest width an icon can have; a later test
        // shows that 257 is refused.
        const Image first = MakePicture(PixelFormat::Bgra8), second = MakePicture(PixelFormat::Bgra8, 256, 3);
        const std::vector<Frame> frames = Read(WriteFrames(container, {first, second}));
        ASSERT_EQ(frames.size(), 2u);
        EXPECT_EQ(frames[0].image.pixels, first.pixels);
        EXPECT_EQ(frames[1].image.pixels, second.pixels);
    }
}

TEST(WriteFrames, MakesAnimations)
{
    const Image picture = MakePicture(PixelFormat::Bgra8);
    const std::string file = WriteFrames(Container::Gif, {picture, picture}, {"/grctlext/Delay", "4"});
    // The first block makes the animation repeat, with a count of 0 for no end. In the second, 9
    // combines the flag for a transparent colour with the order to clear the frame after its time,
    // and 4, 0 is the delay in hundredths of a second, low byte first.
    const std::string loop("\x21\xff\x0bNETSCAPE2.0\3\1\0\0\0", 19), delay("\x21\xf9\4\x09\4\0", 6);
    EXPECT_THAT(file, HasSubstr(loop));
    const std::size_t first = file.find(delay);
    ASSERT_NE(first, file.npos);
    // The block must occur a second time, since one delay item holds for both frames.
    EXPECT_NE(file.find(delay, first + 1), file.npos);
    EXPECT_EQ(Read(file).at(1).image.pixels, picture.pixels);
}

/// A GIF file has no more than 256 colours.
TEST(WriteFrames, TakesSimilarColorsTogether)
{
    Image picture = MakeImage(PixelFormat::Bgra8, 64, 64);
    for (std::size_t i = 0; i < 64 * 64; ++i)
    {
        // Blue grows by 4 with each column and green by 4 with each row, which makes 64 * 64 =
        // 4096 different colours.
        const std::uint8_t pixel[] = {static_cast<std::uint8_t>(i % 64 * 4),
                                      static_cast<std::uint8_t>(i / 64 * 4), 100, 255};
        std::memcpy(picture.pixels.data() + i * 4, pixel, 4);
    }
    const Image reduced = Read(WriteFrames(Container::Gif, {picture})).at(0).image;
    ASSERT_EQ(reduced.pixels.size(), picture.pixels.size());
    // With 256 colours for 4096, about 16 must share one. A block of 4 x 4 neighbours spans 12
    // levels in blue and green, so its middle is 6 away from the edges, within the 10 allowed.
    for (std::size_t i = 0; i < picture.pixels.size(); ++i)
        ASSERT_NEAR(reduced.pixels[i], picture.pixels[i], 10) << i;
}

TEST(WriteFrames, StoresTexts)
{
    // The paths cover plain PNG texts, XMP, and TIFF tags both in the main directory and in the
    // nested Exif one, which JPEG keeps under app1. The XMP title has characters that XML must
    // escape, and spaces and a line break that must survive.
    const struct
    {
        Container container;
        const char* query;
        const char* text;
    } cases[] = {
        {Container::Png, "/tEXt/{str=Title}", "Gr\u00fcn"},
        {Container::Png, "/tEXt/{str=Title}", "\u6f22"}, // beyond Latin-1
        {Container::Png, "/xmp/dc:title", " a <b> & \"c\"\nd "},
        {Container::Jpeg, "/xmp/photoshop:Headline", "\u6f22"},
        {Container::Jpeg, "/app1/ifd/{ushort=270}", "a shirt"},
        {Container::Tiff, "/ifd/{ushort=270}", "a shirt"},
        {Container::Tiff, "/ifd/{ushort=50123}", "of our own"},
        {Container::Tiff, "/ifd/xmp/dc:title", "a shirt"},
        {Container::Tiff, "/ifd/exif/{ushort=36867}", "2024:01:02 03:04:05"},
        {Container::Jpeg, "/app1/ifd/exif/{ushort=36867}", "2024:01:02 03:04:05"},
    };

    for (const auto& [container, query, text] : cases)
    {
        const std::vector<Frame> frames =
            Read(WriteFrames(container, {MakePicture(PixelFormat::Bgra8)}, {query, text}));
        const auto item = frames.at(0).metadata->find(query);
        // The iterator is used right after this, so a missing item has to end the test.
        ASSERT_NE(item, frames[0].metadata->end()) << query;
        EXPECT_EQ(item->second, text) << query;
    }
    // These have no place for any.
    for (const Container container : {Container::Bmp, Container::Ico})
        EXPECT_FALSE(Read(WriteFrames(container, {MakePicture(PixelFormat::Bgra8)}, {"/xmp/dc:title", "a"}))
                         .at(0)
                         .metadata);
}

TEST(WriteFrames, RefusesWhatTheFileCannotHold)
{
    const Image picture = MakePicture(PixelFormat::Bgra8);
    // Without an item of its own a case passes an empty one, so that the failure comes from the
    // frames.
    const auto refuse = [](Container container, std::vector<Image> frames, const MetadataItem& item = {})
    { return DescribeFailure([&] { WriteFrames(container, frames, item); }); };
    EXPECT_THAT(refuse(Container::Tiff, {}), HasSubstr("there is no frame"));
    for (const Container container : {Container::Bmp, Container::Png, Container::Jpeg})
        EXPECT_THAT(refuse(container, {picture, picture}), HasSubstr("IWICBitmapEncoder::CreateNewFrame"));
    EXPECT_THAT(refuse(Container::Ico, {MakePicture(PixelFormat::Bgra8, 257, 1)}),
                HasSubstr("IWICBitmapFrameEncode::SetSize"));

    // JPEG gives the length of a segment in 16 bits, so 70000 bytes don't fit. The string must
    // outlive the table below, which keeps only a pointer to its characters.
    const std::string longText(70000, 'a');

    // Each item breaks another rule: a path of another container, a PNG keyword that starts with a
    // space or leaves Latin-1, an unknown prefix, a name with a slash, a character XML forbids, a
    // tag that holds a number or describes the pixels, a tag beyond 65535, or a delay that is no
    // number.
    const struct
    {
        Container container;
        const char* query;
        const char* text;
    } items[] = {
        {Container::Png, "/ifd/{ushort=270}", "a"},
        {Container::Png, "/tEXt/{str= Title}", "a"},
        {Container::Png, "/tEXt/{str=\u6f22}", "a"},
        {Container::Png, "/xmp/unknown:title", "a"},
        {Container::Png, "/xmp/dc:ti/tle", "a"},
        {Container::Png, "/xmp/dc:title", "\1"},
        {Container::Jpeg, "/app1/ifd/{ushort=274}", "a"}, // a number
        {Container::Jpeg, "/app1/ifd/{ushort=270}", longText.c_str()},
        {Container::Tiff, "/ifd/{ushort=256}", "a"},
        {Container::Tiff, "/ifd/{ushort=70000}", "a"},
        {Container::Tiff, "/ifd/{ushort=59932}", "a"}, // the free space behind an item
        {Container::Tiff, "/ifd/exif/{ushort=33434}", "a"},
        {Container::Gif, "/xmp/dc:title", "a"},
        {Container::Gif, "/grctlext/Delay", "fast"},
    };

    for (const auto& [container, query, text] : items)
        EXPECT_THAT(refuse(container, {picture}, {query, text}),
                    HasSubstr("IWICMetadataQueryWriter::SetMetadataByName"))
            << query;
}

TEST(Convert, ShowsTheSamePictureInAllFormats)
{
    Image linear = MakeImage(PixelFormat::RgbaFloat, 2, 1);
    const float values[] = {0.5f, -1, 2, 0.5f, std::numeric_limits<float>::quiet_NaN(), 0, 1, 1};
    std::memcpy(linear.pixels.data(), values, sizeof values);
    // Colours go from linear light through the sRGB curve, so 0.5 becomes 188, while alpha stays
    // linear and becomes 128. -1 and 2 are clamped to 0 and 255, and the NaN becomes 0.
    EXPECT_THAT(Convert(linear, PixelFormat::Bgra8).pixels, ElementsAre(255, 0, 188, 128, 255, 0, 0, 255));

    for (const PixelFormat format : {PixelFormat::Rgba16, PixelFormat::RgbaHalf, PixelFormat::RgbaFloat})
    {
        const Image picture = MakePicture(PixelFormat::Bgra8);
        // The way to a wider format and back must return the same bytes, so rounding may never add
        // up to half a step of 8 bits.
        EXPECT_EQ(Convert(Convert(picture, format), PixelFormat::Bgra8).pixels, picture.pixels);
    }
}

} // namespace

} // namespace orvan::codec
