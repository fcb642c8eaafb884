/*
 * Feeds pictures to ReadFrames and to some smaller readers, and compares what comes out with known
 * pixels, sizes and texts. The stored pictures are base64 text in kPictures, next to the frames
 * expected of them; other tests build their bytes by hand or alter a stored picture. ReadFrames
 * passes its frames one by one to a callback, and the helper Read gathers them. Read asks for
 * pixels or for metadata, not for both, so tests of sizes and texts pass false. Many literals hold
 * zero bytes and therefore need their explicit length.
 */
#include "codec/reader.hpp"

#include "codec/bytes.hpp"
#include "runtime/bits/container/ttree/serialization/base64.hpp"
#include "runtime/bits/error/error.hpp"
#include "tests/codec/pictures.hpp"

#include <gmock/gmock.h>

#include <Imath/half.h>
#include <cstring>

namespace orvan::codec
{

namespace
{

using rt::bits::ttree::ReadBase64;
using ::testing::ElementsAre;

std::string Decode(const char* text)
{
    const Array<char> bytes = ReadBase64(text);
    return {bytes.begin(), bytes.end()};
}

std::vector<Frame> Read(std::string_view file, bool withPixels = true)
{
    std::vector<Frame> frames;
    // A false result drops the frames that were already taken, so an empty vector stands for a
    // file that was not read. Exceptions pass through to the test.
    if (!ReadFrames(file,
                    {[&](Frame&& frame) { frames.push_back(std::move(frame)); }, withPixels, !withPixels}))
        frames.clear();
    return frames;
}

std::string GetFile(std::string_view name)
{
    for (const testing::Picture& picture : testing::kPictures)
        if (picture.name == name)
            return Decode(picture.file);
    return {};
}

TEST(ReadFrames, ShowsWhatOtherProgramsShow)
{
    for (const testing::Picture& picture : testing::kPictures)
    {
        SCOPED_TRACE(picture.name);
        const std::string file = Decode(picture.file);
        const std::vector<Frame> frames = Read(file), sizes = Read(file, false);
        // These two have to stop the test, as the loop below uses one index for all three lists.
        ASSERT_EQ(frames.size(), picture.frames.size());
        ASSERT_EQ(sizes.size(), frames.size());
        for (std::size_t i = 0; i < frames.size(); ++i)
        {
            const testing::Picture::Frame& expected = picture.frames[i];
            const Image& image = frames[i].image;
            EXPECT_EQ(image.format, expected.format);
            EXPECT_THAT((std::array{frames[i].width, frames[i].height}),
                        ElementsAre(expected.width, expected.height));
            EXPECT_THAT((std::array{sizes[i].width, sizes[i].height}),
                        ElementsAre(expected.width, expected.height));
            // Without pixels a frame still tells its size, but its image must hold no bytes.
            EXPECT_EQ(sizes[i].image.pixels.size(), 0u);
            const std::string pixels = Decode(expected.pixels);
            EXPECT_THAT(image.pixels,
                        ::testing::ElementsAreArray(reinterpret_cast<const std::uint8_t*>(pixels.data()),
                                                    pixels.size()));
        }
    }
}

TEST(ReadFrames, RefusesGrayWithoutAKnownRange)
{
    std::string tiff = GetFile("white_is_zero.tif");
    // This is the start of a little-endian TIFF entry: tag 339 (0x153), type 3 for 16-bit numbers,
    // and a count of 1. The byte right behind these eight is the low byte of the value.
    constexpr std::string_view kSampleFormat("\x53\x01\3\0\1\0\0\0", 8);
    char& sampleFormat = tiff.at(tiff.find(kSampleFormat) + kSampleFormat.size());
    // Checking the old value shows that the search has hit the right byte before it is changed.
    EXPECT_EQ(sampleFormat, 1);
    sampleFormat = 2; // signed
    EXPECT_THROW(Read(tiff), rt::diag::OsError);
    // The refusal concerns the pixels only; the size can still be told.
    EXPECT_EQ(Read(tiff, false).at(0).width, 18);
}

TEST(ReadFrames, TellsResolutionAndTexts)
{
    const Frame png = Read(GetFile("rgba8.png"), false).at(0);
    // PNG stores whole pixels per metre, so 72 per inch becomes 2835 per metre, which reads back
    // as about 72.009.
    EXPECT_NEAR(png.horizontalResolution, 72, 0.02);
    EXPECT_EQ(png.metadata->at("/tEXt/{str=Title}"), "Shirt");
    EXPECT_EQ(Read(GetFile("progressive.jpg"), false).at(0).verticalResolution, 150);
    EXPECT_EQ(Read(GetFile("moving.gif"), false).at(0).horizontalResolution, 96);
    const Frame tiff = Read(GetFile("pages.tif"), false).at(0);
    EXPECT_EQ(tiff.metadata->at("/ifd/{ushort=270}"), "two pages");
    // Tag 256, the width, is a number. It is listed, but without a text.
    EXPECT_EQ(tiff.metadata->at("/ifd/{ushort=256}"), std::nullopt);
}

/// With other bytes, a file is refused, or gives frames, but never more than that. Cut off, it gives all of
/// its frames, or a warning.
TEST(ReadFrames, SurvivesDamagedFiles)
{
    for (const testing::Picture& picture : testing::kPictures)
    {
        SCOPED_TRACE(picture.name);
        const std::string file = Decode(picture.file);
        // Gives the frames only if the file was read without any complaint. A warning, a false
        // result and an Error all give an empty vector, so the checks below need to tell just two
        // cases apart. An exception of another type escapes and fails the test.
        const auto read = [](std::string_view damaged)
        {
            std::vector<Frame> frames;
            bool isWarned = false;
            const auto take = [&](Frame&& frame) { frames.push_back(std::move(frame)); };
            try
            {
                const bool isRead =
                    ReadFrames(damaged, {take, true, true, [&](std::string_view) { isWarned = true; }});
                isWarned = isWarned || !isRead;
            }
            catch (const rt::diag::Error&)
            {
                isWarned = true;
            }
            return isWarned ? std::vector<Frame>() : std::move(frames);
        };
        const auto hasSamePixels = [](const Frame& a, const Frame& b)
        { return a.image.pixels == b.image.pixels; };
        const std::vector<Frame> whole = read(file);
        // If the intact file gave a warning, whole would be empty and the comparisons below would
        // mean little.
        EXPECT_EQ(whole.size(), picture.frames.size());
        for (std::size_t i = 0; i < file.size(); ++i)
        {
            // Tries each shorter length, from the empty file to one that lacks only its last byte.
            const std::vector<Frame> frames = read(std::string(file, 0, i));
            EXPECT_TRUE(frames.empty() || std::ranges::equal(frames, whole, hasSamePixels)) << i;
            std::string changed = file;
            // 0x15 flips three bits, so the byte is certain to differ from before.
            changed[i] = static_cast<char>(changed[i] ^ 0x15);
            // The result is not looked at, since a changed byte may well leave a readable picture.
            // What counts is that the call returns.
            read(changed);
        }
    }
}

TEST(ReadFrames, ShowsAJpegThatLacksItsEnd)
{
    const std::string file = GetFile("progressive.jpg");
    std::string reason;
    std::int32_t width = 0;
    // A JPEG without its last 20 bytes is still a success: the frame arrives, and the complaint
    // goes to the warning callback instead of the return value.
    EXPECT_TRUE(
        ReadFrames({file.data(), file.size() - 20}, {[&](Frame&& frame) { width = frame.image.width; }, true,
                                                     false, [&](std::string_view text) { reason = text; }}));
    EXPECT_EQ(width, 5);
    EXPECT_EQ(reason, "Premature end of JPEG file");
}

std::string ToBytes(std::uint32_t number, int size)
{
    // The lowest byte comes first, as the formats below need it: 0x10000 in 4 bytes gives 0, 0, 1,
    // 0, which is how an icon file begins.
    std::string bytes;
    Append(bytes, number, size);
    return bytes;
}

/// A few bytes may name the same part of a file, or go over the same pixels, again and again.
TEST(ReadFrames, TakesNoMoreThanAFileIsWorth)
{
    constexpr std::uint32_t kCount = 40;
    std::string icon = ToBytes(0x10000, 4) + ToBytes(kCount, 2);
    // A 46-byte bitmap that claims 7000 x 7000 pixels. An icon states twice the height, as a mask
    // follows the colours, hence 14000. 0x80001 is one plane of 8 bits, the 1 behind it chooses
    // run-length packing, and the final bytes 0, 1 end the picture at once.
    const std::string bitmap = ToBytes(40, 4) + ToBytes(7000, 4) + ToBytes(14000, 4) + ToBytes(0x80001, 4) +
                               ToBytes(1, 4) + std::string(12, '\0') + ToBytes(1, 4) + std::string(8, '\0') +
                               std::string("\0\1", 2);
    // Each entry has 16 bytes and the header 6, so the bitmap starts at 6 + 40 * 16 = 646, and all
    // 40 entries point there.
    for (std::uint32_t i = 0; i < kCount; ++i)
        icon += std::string(8, '\0') + ToBytes(static_cast<std::uint32_t>(bitmap.size()), 4) +
                ToBytes(6 + kCount * 16, 4);
    std::uint64_t memory = 0;
    const auto add = [&](Frame&& frame) { memory += frame.image.pixels.size(); };
    EXPECT_THROW(ReadFrames(icon + bitmap, {add}), rt::diag::IoError);
    // One picture takes 7000 * 7000 * 4 = 196,000,000 bytes. The limit of 314,572,800 leaves room
    // for one, but not for two.
    EXPECT_LE(memory, 300u << 20);

    // The texts start behind 8 bytes of header, 2 of count, 2000 entries of 12 bytes and 4 for the
    // next directory, at 24014. All entries name the same 100,000 bytes, so a file of 124,014
    // bytes claims 200 million bytes of text.
    constexpr std::uint32_t kTextCount = 2000, kTextSize = 100000, kTextOffset = 10 + kTextCount * 12 + 4;
    std::string tiff = "II*" + ToBytes(0, 1) + ToBytes(8, 4) + ToBytes(kTextCount, 2);
    for (std::uint32_t i = 0; i < kTextCount; ++i)
        tiff += ToBytes(40000 + i, 2) + ToBytes(2, 2) + ToBytes(kTextSize, 4) + ToBytes(kTextOffset, 4);
    tiff.append(4, '\0').append(kTextSize, 'a');
    EXPECT_THROW(Read(tiff, false), rt::diag::IoError);

    // The last scan once more, and the size after the mark of the frame.
    std::string jpeg = GetFile("progressive.jpg");
    const std::size_t scan = jpeg.rfind("\xff\xda");
    // The last two bytes are the mark for the end of the image. They stay out of the copy, or the
    // first copy would end the picture.
    const std::string last = jpeg.substr(scan, jpeg.size() - 2 - scan);
    for (int i = 0; i < 100; ++i)
        jpeg.insert(scan, last);
    // Behind the mark come 2 bytes of length and 1 of precision, so height and width start at 5.
    // Both become 0x1001, or 4097, which makes each of the added scans go over almost 17 million
    // pixels.
    jpeg.replace(jpeg.find("\xff\xc2") + 5, 4, "\x10\x01\x10\x01");
    EXPECT_THROW(Read(jpeg), rt::diag::OsError);
}

TEST(ReadFrames, TakesNoMemoryForHugeClaims)
{
    std::string bitmap = GetFile("rgb.bmp");
    const std::int32_t side = 60000;
    // Width and height stand at 18 and 22, behind the 14-byte file header and the 4-byte size of
    // the next one. At 60000 x 60000 the pixels would need 14.4 GB at four bytes each.
    std::memcpy(bitmap.data() + 18, &side, sizeof side);
    std::memcpy(bitmap.data() + 22, &side, sizeof side);
    EXPECT_THROW(Read(bitmap), rt::diag::IoError);
    EXPECT_EQ(Read(bitmap, false).at(0).width, side);
}

TEST(ReadFrames, UnpacksRunsOfColors)
{
    // 4 x 2 pixels of 8 bits: 3 times colour 1, colour 0; in the row above only the last two: 1, 0.
    std::string bitmap("BM\0\0\0\0\0\0\0\0\x3e\0\0\0\x28\0\0\0\4\0\0\0\2\0\0\0\1\0\x08\0\1\0\0\0"
                       "\0\0\0\0\0\0\0\0\0\0\0\0\2\0\0\0\0\0\0\0\x01\x02\x03\0\x11\x12\x13\0"
                       "\3\1\1\0\0\0\0\2\2\0\1\1\1\0\0\1",
                       78);
    const Image image = Read(bitmap).at(0).image;
    // Rows are stored from the bottom up, so the first packed row comes out last. The jump 0, 2,
    // 2, 0 skips two pixels, which stay zero in alpha too, while written pixels get an alpha of
    // 255.
    EXPECT_THAT(image.pixels, ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 17, 18, 19, 255, 1, 2, 3, 255, //
                                          17, 18, 19, 255, 17, 18, 19, 255, 17, 18, 19, 255, 1, 2, 3, 255));
}

TEST(ReadTiffTags, KnowsLargeFiles)
{
    // The entry has 20 bytes: tag 270, type 2 for text, a count of 3 and 8 bytes for the value. As
    // "ab" and its closing zero fit into those 8 bytes, they stand there in place of an offset.
    const std::string_view file("II+\0\x08\0\0\0\x10\0\0\0\0\0\0\0" // the directory stands at 16
                                "\1\0\0\0\0\0\0\0\x0e\1\2\0\3\0\0\0\0\0\0\0ab\0\0\0\0\0\0",
                                44);
    Metadata metadata;
    Budget budget(file.size());
    ReadTiffTags(metadata, "/ifd/", file, 16, budget);
    EXPECT_EQ(metadata, (Metadata{{"/ifd/{ushort=270}", "ab"}}));
}

TEST(ReadProperties, FindsAttributesElementsAndFirstItems)
{
    Metadata metadata;
    ReadProperties(
        metadata, "/xmp/",
        "<x:xmpmeta xmlns:x='adobe:ns:meta/'><rdf:RDF><rdf:Description xmp:Rating='5'>"
        "<dc:title><rdf:Alt><rdf:li xml:lang='x-default'>A &amp; B</rdf:li><rdf:li>C</rdf:li></rdf:Alt>"
        "</dc:title><tiff:Make>D</tiff:Make></rdf:Description></rdf:RDF></x:xmpmeta>");
    // Only the first item of a list is kept, so C is missing, and the language attribute and the
    // rdf wrappers leave no entries of their own.
    EXPECT_EQ(metadata,
              (Metadata{{"/xmp/xmp:Rating", "5"}, {"/xmp/dc:title", "A & B"}, {"/xmp/tiff:Make", "D"}}));
}

TEST(ReadWithStbi, ReadsOtherFormats)
{
    const std::optional<Image> color = ReadWithStbi("P6 2 1 255\nabcdef");
    ASSERT_TRUE(color);
    EXPECT_EQ(color->format, PixelFormat::Bgra8);
    // The file holds red, green, blue; the image holds blue, green, red and an opaque alpha.
    EXPECT_THAT(color->pixels, ElementsAre('c', 'b', 'a', 255, 'f', 'e', 'd', 255));
    EXPECT_EQ(ReadWithStbi("P5 2 1 255\nab")->format, PixelFormat::Gray8);
    const std::string deep = "P5 2 1 65535\n\x12\x34\xff\x56";
    // Samples of 16 bits have their high byte first, and only that one is kept: 0x1234 gives 0x12.
    EXPECT_THAT(ReadWithStbi(deep)->pixels, ElementsAre(0x12, 0xff));
    EXPECT_THROW(ReadWithStbi({deep.data(), deep.size() - 1}), rt::diag::IoError);

    // A row of 8 pixels: all red 128, green 64, blue 0, exponent 129.
    const std::string hdr = std::string("#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 1 +X 8\n")
                                .append("\2\2\0\x08\x88\x80\x88\x40\x88\0\x88\x81", 12);
    const std::optional<Image> light = ReadWithStbi(hdr);
    // Exponent 129 scales by 2^(129 - 136), so red is 128 / 128 = 1 and green 64 / 128 = 0.5. With
    // a gamma of 2.2 these become 255 and 186.
    EXPECT_THAT(std::vector(light->pixels.begin(), light->pixels.begin() + 4), ElementsAre(0, 186, 255, 255));
    EXPECT_THROW(ReadWithStbi({hdr.data(), hdr.size() - 2}), rt::diag::IoError);
    // Data of no known format gives an empty optional, while a known format that is cut off
    // throws.
    EXPECT_FALSE(ReadWithStbi("just some text, and no image at all"));

    std::string psd16("8BPS\0\1\0\0\0\0\0\0\0\3\0\0\0\1\0\0\0\1\0\x10\0\3\0\0\0\0\0\0\0\0\0"
                      "\0\0\0\0\0a?b?c?",
                      46);
    EXPECT_THAT(ReadWithStbi(psd16)->pixels, ElementsAre('c', 'b', 'a', 255));
    // Byte 39 is the low byte of the compression field: 26 bytes of header and three empty
    // sections of 4 bytes come before that field.
    psd16[39] = 1; // compressed
    EXPECT_THROW(ReadWithStbi(psd16), rt::diag::IoError);

    // Both have 2 x 1 pixels, which are cut off.
    const std::string tga("\0\0\2\0\0\0\0\0\0\0\0\0\2\0\1\0\x18\0abcdef", 24);
    // The colours lie in planes, "cf" for red, "be" for green and "ad" for blue, so both files
    // show the same two pixels.
    const std::string psd("8BPS\0\1\0\0\0\0\0\0\0\3\0\0\0\1\0\0\0\2\0\x08\0\3\0\0\0\0\0\0\0\0\0\0"
                          "\0\0\0\0cfbead",
                          46);
    for (const std::string_view file : {tga, psd})
    {
        EXPECT_THAT(ReadWithStbi(file)->pixels, ElementsAre('a', 'b', 'c', 255, 'd', 'e', 'f', 255));
        EXPECT_THROW(ReadWithStbi(file.substr(0, file.size() - 1)), rt::diag::IoError);
    }
}

TEST(Scale, TakesTheMeanOfAreas)
{
    Image image = MakeImage(PixelFormat::Gray8, 3, 2);
    std::ranges::copy(std::array{0, 90, 30, 60, 30, 90}, image.pixels.begin());
    EXPECT_THAT(Scale(image, 1, 1).pixels, ElementsAre(50));
    // The left pixel takes column 0 and half of column 1: (60 + 120 / 2) / 3 = 40. The right one
    // takes the rest: (120 / 2 + 120) / 3 = 60.
    EXPECT_THAT(Scale(image, 2, 1).pixels, ElementsAre(40, 60)); // 1 1/2 columns each
    EXPECT_EQ(Scale(image, 3, 2).pixels, image.pixels);

    Image half = MakeImage(PixelFormat::GrayHalf, 2, 1);
    const Imath::half values[] = {1.5f, -0.5f};
    std::memcpy(half.pixels.data(), values, sizeof values);
    Imath::half mean;
    std::memcpy(&mean, Scale(half, 1, 1).pixels.data(), sizeof mean);
    // Halves are averaged as numbers, sign included: (1.5 - 0.5) / 2 = 0.5.
    EXPECT_EQ(mean, 0.5f);
}

} // namespace

} // namespace orvan::codec
