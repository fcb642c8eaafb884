/*
 * Checks the texture service by calling its functions by name on pictures from test data, on files
 * in the project's folder and on textures built byte by byte. The fixture's helpers pass the
 * arguments and leave what the service returns beside the texture, such as result, size and
 * resolution, in members that the next call overwrites, so a test has to look at them first.
 * Errors gather in the project's messages, which must be empty at the end of each test. Much is
 * compared byte for byte, in little-endian order, with colors mostly stored as blue, green, red
 * and alpha.
 */
#include "Source/Kelvor/services/texture.hpp"

#include "engine/texture/image.hpp"
#include "runtime/bits/container/ttree/serialization/base64.hpp"
#include "runtime/model/data/serializer.hpp"
#include "tests/codec/pictures.hpp"
#include "tests/kelvor/system/project.hpp"
#include "tests/support/full_disk.hpp"
#include "tests/support/tree.hpp"

#include <gmock/gmock.h>

#include <cstring>

namespace orvan
{

namespace
{

using ::testing::ElementsAre;
using ::testing::ElementsAreArray;
using Bytes = TArray<std::uint8_t>;

Bytes ToBytes(std::string_view text)
{
    return {text.begin(), text.end()};
}

Bytes Decode(const char* base64)
{
    const Array<char> bytes = rt::bits::ttree::ReadBase64(base64);
    return ToBytes({bytes.data(), bytes.size()});
}

Bytes GetPicture(std::string_view name)
{
    for (const testing::Picture& picture : testing::kPictures)
        if (picture.name == name)
            return Decode(picture.file);
    // An unknown name gives no bytes, and loading those fails with "image source is empty", so a
    // misspelled picture shows up at once.
    return {};
}

/// An image of one gray byte each.
std::string MakeGrayImage(int width, int height)
{
    // The binary graymap header: width, height and the greatest value, then a single line break
    // before the pixels. With 255 as the greatest value each pixel takes one byte, so 5 by 3 needs
    // 15 of them.
    std::string image = "P5 " + std::to_string(width) + " " + std::to_string(height) + " 255\n";
    return image.append(static_cast<std::size_t>(width * height), 'g');
}

class TextureTest : public ::testing::Test
{
protected:
    TextureTest()
    {
        // The service needs a booted project, so this comes before its Setup.
        EXPECT_EQ(project.Boot(), EKelvorResult::then) << project.messages;
        CallFunction(service, "Setup", result, project.tarsk.Get());
    }

    // A test that provokes an error must take its message, or it fails here.
    ~TextureTest() override { EXPECT_EQ(project.messages, ""); }

    UTexture2D* Load(const Bytes& source, bool mipmapping = false, bool pow2 = false)
    {
        return CallFunction<UTexture2D*>(service, "Load", result, size, resolution, source, "Cloth", true,
                                         "mirror", mipmapping, pow2);
    }

    void LoadFrames(const Bytes& source, const FString& query = "")
    {
        CallFunction(service, "LoadFrames", result, frames, sizes, resolutions, metadata, source, "Cloth",
                     query, false, "wrap", false, false);
    }

    UTexture2D* LoadDocument(std::string_view text, bool mipmapping = true)
    {
        // Saves the tree as an archive and loads it like any other image source. Mipmapping is on
        // by default here, other than in Load, because most of these documents are about their
        // levels.
        return Load(ToBytes(rt::CreateDocSerializer()->Save(Tree(text), rt::DocFormat::Archive)), mipmapping);
    }

    static std::string GetLevels(const UTexture2D& texture)
    {
        std::string text;
        for (const FTexture2DMipMap& mip : texture.PlatformData->Mips)
        {
            // Besides listing the sizes, this checks that each level has exactly the bytes its
            // format and size ask for, so every comparison of levels covers their data size too.
            EXPECT_EQ(mip.BulkData.size(), GetMipSize(texture.GetPixelFormat(), mip.SizeX, mip.SizeY));
            text += std::to_string(mip.SizeX) + "x" + std::to_string(mip.SizeY) + " ";
        }
        return text;
    }

    FColor GetAverage(UTexture2D* texture)
    {
        FColor color;
        CallFunction(service, "AverageColor", result, color, texture);
        return color;
    }

    /// A texture of one level with the given bytes.
    static UTexture2D* MakeTexture(EPixelFormat format, std::uint16_t width, std::uint16_t height,
                                   const Bytes& bytes)
    {
        auto* const texture = NewObject<UTexture2D>();
        // The bytes aren't checked against the format and size. Tests use this to build textures
        // with too little data on purpose.
        texture->PlatformData = std::make_unique<FTexturePlatformData>();
        texture->PlatformData->PixelFormat = format;
        texture->PlatformData->Mips.push_back(
            {width, height, Array<std::uint8_t>(bytes.begin(), bytes.end())});
        return texture;
    }

    testing::Project project;
    UKelvorTextureService* const service = NewObject<UKelvorTextureService>();
    EKelvorResult result{};
    // No image has this size or resolution. A 0 found here later was therefore written by the
    // service and isn't just a value nobody touched.
    FIntPoint size = {-1, -1};
    FVector2D resolution = {-1, -1};
    TArray<UTexture2D*> frames;
    TArray<FIntPoint> sizes;
    TArray<FVector2D> resolutions;
    FString metadata;
};

TEST_F(TextureTest, LoadsAPicture)
{
    const UTexture2D* const texture = Load(GetPicture("rgba8.png"));
    ASSERT_TRUE(texture) << project.messages;
    EXPECT_EQ(result, EKelvorResult::then);
    EXPECT_EQ(size, (FIntPoint{5, 4}));
    // PNG keeps whole pixels per meter, so 72 per inch can't be stored exactly: 2835 per meter
    // gives 72.009.
    EXPECT_NEAR(resolution.x, 72, 0.02);
    EXPECT_EQ(GetLevels(*texture), "5x4 ");
    EXPECT_TRUE(texture->SRGB);
    EXPECT_EQ(texture->AddressX, TA_Mirror);
    EXPECT_EQ(texture->AddressY, TA_Mirror);
    EXPECT_EQ(texture->GetResourceUpdates(), 1);
    EXPECT_TRUE(texture->HasAnyFlags(RF_Transient));
    // Both are asked to be called "Cloth", yet each texture gets a name of its own, so a second
    // load doesn't replace the first.
    EXPECT_NE(texture->GetFName(), Load(GetPicture("rgba8.png"))->GetFName());

    // With powers of two the 5 by 4 picture is scaled to 4 by 4 and halved down to a single pixel.
    // The size that is told stays that of the source.
    EXPECT_EQ(GetLevels(*Load(GetPicture("rgba8.png"), true, true)), "4x4 2x2 1x1 ");
    EXPECT_EQ(size, (FIntPoint{5, 4}));
}

TEST_F(TextureTest, LoadsAllFramesWithTheirMetadata)
{
    // 270 is the TIFF tag for the image description, a text. 256 further below is the width, a
    // number, which gives an empty text.
    LoadFrames(GetPicture("pages.tif"), "/ifd/{ushort=270}");
    ASSERT_EQ(frames.size(), 2u) << project.messages;
    EXPECT_EQ(frames[1]->GetPixelFormat(), PF_G8);
    EXPECT_THAT(sizes, ElementsAre(FIntPoint{5, 4}, FIntPoint{3, 2}));
    EXPECT_EQ(resolutions.size(), 2u);
    EXPECT_EQ(metadata, "two pages");

    const auto load = [&](const char* picture, const FString& query)
    {
        return CallFunction<FString>(service, "LoadMetadata", result, sizes, resolutions, GetPicture(picture),
                                     query);
    };
    EXPECT_EQ(load("pages.tif", "/ifd/{ushort=270}"), "two pages");
    EXPECT_EQ(sizes.size(), 2u);
    EXPECT_EQ(load("rgba8.png", "/tEXt/{str=Title}"), "Shirt");
    EXPECT_EQ(load("pages.tif", "/ifd/{ushort=256}"), ""); // a number
    EXPECT_EQ(load("rgb.bmp", "/tEXt/{str=Title}"), "");   // no place for any
    // Finding no text isn't a failure when the format has no metadata at all or the value isn't a
    // text. A query that a PNG can't answer is one, as the next lines show.
    EXPECT_EQ(result, EKelvorResult::then);
    EXPECT_EQ(load("rgba8.png", "/tEXt/{str=Author}"), "");
    EXPECT_EQ(result, EKelvorResult::failed);
    EXPECT_THAT(project.TakeMessages(), ::testing::HasSubstr("IWICMetadataQueryReader::GetMetadataByName"));
}

TEST_F(TextureTest, ReadsFilesUnderOtherExtensions)
{
    const auto read = [&](bool seek)
    {
        return CallFunction<UTexture2D*>(service, "Read", result, size, resolution,
                                         FPaths::projectUserDir + "/cloth", seek, "Cloth", false, "clamp",
                                         false, false);
    };
    const auto write = [&](const char* name, const char* picture)
    {
        const Bytes bytes = GetPicture(picture);
        project.folder.Write(name, {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    };
    // The two files differ in pixel format, which tells which of them was read. PF_G16 below means
    // that the PNG was taken though a JPEG lies beside it.
    write("cloth.jpg", "progressive.jpg");
    write("cloth.png", "gray16.png");
    const UTexture2D* const texture = read(true);
    ASSERT_TRUE(texture) << project.messages;
    EXPECT_EQ(texture->GetPixelFormat(), PF_G16);
    // The texture keeps the path that was asked for, not the one that was found.
    EXPECT_EQ(texture->SourceFilePath, FPaths::projectUserDir + "/cloth");
    // Without seeking only the exact path is tried, and no file has that name.
    EXPECT_FALSE(read(false));
    EXPECT_THAT(project.TakeMessages(), ::testing::HasSubstr("file creation failed"));
}

TEST_F(TextureTest, LoadsWhatIsDrawnAsItIsStored)
{
    const Bytes dds = Decode(testing::kDds);
    const UTexture2D* const texture = Load(dds, true);
    ASSERT_TRUE(texture) << project.messages;
    EXPECT_EQ(texture->GetPixelFormat(), PF_DXT5);
    EXPECT_TRUE(GetLevels(*texture).starts_with("8x8 4x4 2x2 ")) << GetLevels(*texture);
    // A DDS header takes 128 bytes with its signature. The first level of 8 by 8 pixels has four
    // blocks of 16 bytes, 64 in all, and must arrive unchanged, without being unpacked.
    EXPECT_THAT(texture->PlatformData->Mips[0].BulkData,
                ElementsAreArray(dds.begin() + 128, dds.begin() + 192));
    EXPECT_EQ(size, (FIntPoint{0, 0})); // nothing is told
    // The file holds further levels, but without mipmapping only the first is used.
    EXPECT_EQ(GetLevels(*Load(dds)), "8x8 ");

    // Six bytes fill the level of 3 by 2 and one byte the next: each side is halved and rounded
    // down, but never below 1. The unknown node More does no harm.
    EXPECT_EQ(GetLevels(*LoadDocument("Width=3, Height=2, Format=R8, Levels{a=abcdef, b=x}, More")),
              "3x2 1x1 ");
    EXPECT_EQ(GetLevels(*LoadDocument("Width=3, Height=2, Format=R8, Levels{a=abcdef, b=x}", false)), "3x2 ");

    const UTexture2D* const exr = Load(Decode(testing::kExr), true);
    ASSERT_TRUE(exr) << project.messages;
    EXPECT_EQ(exr->GetPixelFormat(), PF_FloatRGBA);
    // Mipmapping was asked for, but an EXR picture still gets just its one level.
    EXPECT_EQ(GetLevels(*exr), "5x4 ");
    const std::uint8_t* const first = exr->PlatformData->Mips[0].BulkData.data();
    // Four half floats in the order red, green, blue, alpha. 1 is 0x3c00, with its low byte first.
    EXPECT_THAT(std::vector(first, first + 8), ElementsAre(0, 0, 0, 0, 0, 0x3c, 0, 0x3c)); // blue is 1
}

TEST_F(TextureTest, KeepsSizeAndLevelOfGrayImages)
{
    // Neither powers of two nor mipmaps change a gray image: it stays 5 by 3 with a single level.
    // Its format has no place for a resolution, hence the zeros.
    EXPECT_EQ(GetLevels(*Load(ToBytes(MakeGrayImage(5, 3)), true, true)), "5x3 ");
    EXPECT_EQ(size, (FIntPoint{5, 3}));
    EXPECT_EQ(resolution, (FVector2D{0, 0}));
}

TEST_F(TextureTest, RefusesWhatIsNoImage)
{
    const auto refuse = [&](const Bytes& source)
    {
        // Mipmapping is on, so the smaller levels of a DDS file are looked at as well, and a byte
        // missing from the last one is noticed.
        EXPECT_FALSE(Load(source, true));
        EXPECT_EQ(result, EKelvorResult::failed);
        return project.TakeMessages();
    };
    EXPECT_EQ(refuse({}), "Error occurred: image source is empty.|");
    EXPECT_EQ(refuse(ToBytes("just some text")), "Error occurred: image format is unknown.|");

    constexpr const char* kMalformed = "Error occurred: image file is malformed or not supported.|";
    Bytes dds = Decode(testing::kDds);
    dds.pop_back();
    EXPECT_EQ(refuse(dds), kMalformed);
    // The width is stored from byte 16 on, low byte first. A 1 in its third byte adds 65536 to the
    // 8 that is there.
    dds[18] = 1; // 65544 pixels wide
    EXPECT_EQ(refuse(dds), kMalformed);
    // The four letters naming the compression begin at byte 84. The file is still cut short and
    // too wide, but the unknown format is reported, so it is checked before the sizes.
    std::memcpy(&dds[84], "DXT7", 4);
    EXPECT_EQ(refuse(dds), "Error occurred: image format is not supported.|");
    Bytes exr = Decode(testing::kExr);
    exr.resize(exr.size() - 9);
    EXPECT_EQ(refuse(exr), kMalformed);
    exr = Decode(testing::kExr);
    // The channel entries are 18 bytes apart, each beginning with its name. The new letters keep
    // the alphabetical order that EXR wants, so what is refused is the lack of any color and not a
    // broken list.
    exr[28] = 'I', exr[46] = 'N', exr[64] = 'Z'; // in place of blue, green and red
    EXPECT_EQ(refuse(exr), kMalformed);

    // Each row breaks one rule: a format name in small letters, a missing height, no levels, no
    // width, one byte for two pixels, and a second level below one of a single pixel, which can't
    // be halved any more.
    const struct
    {
        const char* document;
        const char* message;
    } documents[] = {
        {"Width=1, Height=1, Format=r8, Levels{a=x}", "Error occurred: image format is not supported.|"},
        {"Width=1, Format=R8, Levels{a=x}", "Error occurred: path resolution failed. (Height)|"},
        {"Width=1, Height=1, Format=R8", kMalformed},
        {"Width=0, Height=1, Format=R8, Levels{a=x}", kMalformed},
        {"Width=2, Height=1, Format=R8, Levels{a=x}", kMalformed},
        {"Width=1, Height=1, Format=R8, Levels{a=x, b=x}", kMalformed},
    };

    for (const auto& [document, message] : documents)
    {
        EXPECT_FALSE(LoadDocument(document));
        EXPECT_EQ(project.TakeMessages(), message) << document;
    }
}

TEST_F(TextureTest, WarnsOfAHalfCopiedPicture)
{
    Bytes jpeg = GetPicture("progressive.jpg");
    // Without its last 20 bytes the picture can still be shown in part, so it loads and the damage
    // goes only to the log. The path in that line is empty, as the source was bytes and not a
    // file.
    jpeg.resize(jpeg.size() - 20);
    EXPECT_TRUE(Load(jpeg)) << project.messages;
    EXPECT_THAT(project.folder.Read("log.txt"),
                ::testing::HasSubstr("Texture file is damaged (Path=, Reason=Premature end of JPEG file)."));
}

TEST_F(TextureTest, InspectsTextures)
{
    std::int32_t format = -1;
    bool hasAlpha = false;
    const auto inspect = [&](UTexture2D* texture)
    { return CallFunction<bool>(service, "Inspect", format, hasAlpha, texture); };
    // A typed null, since CallFunction is handed the argument as it is and a bare nullptr would
    // have no texture type.
    UTexture2D* const none = nullptr;
    EXPECT_FALSE(inspect(none));
    // A null texture just gives false; the format keeps its value and no message is left.
    // PurgeCache with the same null does report an error, and that one is the only message below.
    EXPECT_EQ(format, -1);
    UTexture2D* const texture = Load(GetPicture("rgba8.png"));
    EXPECT_TRUE(inspect(texture));
    EXPECT_EQ(format, PF_B8G8R8A8);
    EXPECT_TRUE(hasAlpha);

    CallFunction(service, "PurgeCache", result, texture);
    EXPECT_EQ(result, EKelvorResult::then);
    CallFunction(service, "PurgeCache", result, none);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: texture object is invalid.|");
}

TEST_F(TextureTest, ReadsRenderTargetsBack)
{
    const auto make = [](std::int32_t width, FColor color)
    {
        auto* const target = NewObject<UTextureRenderTarget2D>();
        target->SizeX = width;
        target->SizeY = 2;
        target->AddressX = TA_Clamp;
        target->Resource = std::make_unique<FRenderTarget>();
        // One color for all pixels, so any averaging for smaller levels must give that same color
        // back.
        target->Resource->Pixels.assign(static_cast<std::size_t>(width) * 2, color);
        return target;
    };
    auto* const first = make(3, {3, 2, 1, 4}); // red 1, green 2, blue 3, alpha 4
    auto* const second = make(3, {7, 6, 5, 8});
    const UTexture2D* const whole = CallFunction<UTexture2D*>(service, "Readback", result, first, true);
    ASSERT_TRUE(whole) << project.messages;
    EXPECT_EQ(GetLevels(*whole), "3x2 1x1 ");
    EXPECT_EQ(whole->AddressY, TA_Clamp);
    // The single pixel of the second level, in the order blue, green, red, alpha.
    EXPECT_THAT(whole->PlatformData->Mips[1].BulkData, ElementsAre(3, 2, 1, 4));

    const auto read = [&](UTextureRenderTarget2D* g, UTextureRenderTarget2D* b, UTextureRenderTarget2D* a)
    {
        auto* const texture = CallFunction<UTexture2D*>(service, "ReadbackChannels", result, first, g, b, a,
                                                        false, "wrap", false);
        // The first pixel is enough, as each target has one color. An empty result stands for a
        // failure.
        return texture ? std::vector(texture->PlatformData->Mips[0].BulkData.begin(),
                                     texture->PlatformData->Mips[0].BulkData.begin() + 4)
                       : std::vector<std::uint8_t>();
    };
    // The first target always gives red. Each use of a target takes its next channel: second gives
    // its red 5 to green, its green 6 to blue and its blue 7 to alpha.
    EXPECT_THAT(read(second, second, second), ElementsAre(6, 5, 1, 7));
    // Here first comes up again for blue and gives its green 2, as its red is used already; second
    // gives red 5 to green and green 6 to alpha.
    EXPECT_THAT(read(second, first, second), ElementsAre(2, 5, 1, 6));

    EXPECT_THAT(read(make(4, {}), first, first), ElementsAre());
    EXPECT_EQ(project.TakeMessages(), "Error occurred: render targets are not compatible.|");
    // The width is wrong here too, but the null target is reported, so all targets are checked
    // before their sizes are compared.
    EXPECT_THAT(read(make(4, {}), nullptr, first), ElementsAre());
    EXPECT_EQ(project.TakeMessages(), "Error occurred: render target object is invalid.|");
    // The target is valid and has the right size, but no pixels can be read from it, which is an
    // error of its own.
    second->Resource->Pixels.clear();
    EXPECT_THAT(read(second, first, first), ElementsAre());
    EXPECT_EQ(project.TakeMessages(), "Error occurred: render target resource read failed.|");
}

TEST_F(TextureTest, WritesWhatCanBeReadAgain)
{
    const auto getPath = [](const char* name) { return FPaths::projectUserDir + "/" + name; };
    const auto write = [&](UTexture2D* texture, const char* name)
    { CallFunction(service, "Write", result, texture, getPath(name)); };
    const auto read = [&](const char* name)
    {
        return CallFunction<UTexture2D*>(service, "Read", result, size, resolution, getPath(name), false,
                                         "Cloth", false, "wrap", false, false);
    };

    // Two pixels of four bytes each, and one pixel of four half floats: 1, 0.5, 0 and 1.
    const Bytes eight = {1, 2, 3, 4, 5, 6, 7, 8}, halves = {0, 0x3c, 0, 0x38, 0, 0, 0, 0x3c};

    const struct
    {
        const char* name;
        EPixelFormat format;
        Bytes bytes;
        EPixelFormat readFormat;
        Bytes readBytes;
    } cases[] = {
        {"a.PNG", PF_B8G8R8A8, eight, PF_B8G8R8A8, eight},
        {"a.dib", PF_R8G8B8A8, eight, PF_B8G8R8A8, {3, 2, 1, 4, 7, 6, 5, 8}},
        {"a.tif", PF_R16F, {0, 0x3c, 0, 0x38}, PF_R16F, {0, 0x3c, 0, 0x38}},
        {"b.tif", PF_A8, {1, 2}, PF_G8, {1, 2}},
        {"a.exr", PF_FloatRGBA, halves, PF_FloatRGBA, halves},
        {"b.exr",
         PF_G8,
         {0, 255},
         PF_FloatRGBA,
         {0, 0, 0, 0, 0, 0, 0, 0x3c, //
          0, 0x3c, 0, 0x3c, 0, 0x3c, 0, 0x3c}},
        {"c.exr", PF_B8G8R8A8, {0, 0, 255, 255}, PF_FloatRGBA, {0, 0x3c, 0, 0, 0, 0, 0, 0x3c}},
        {"d.exr", PF_R32_FLOAT, {0, 0, 0, 0x3f}, PF_FloatRGBA, {0, 0x38, 0, 0x38, 0, 0x38, 0, 0x3c}},
    };

    for (const auto& [name, format, bytes, readFormat, readBytes] : cases)
    {
        SCOPED_TRACE(name);
        // Each texture is a single row, as long as its bytes allow: eight bytes of four a pixel
        // make it 2 wide.
        const auto width = static_cast<std::uint16_t>(bytes.size() / GetPixelFormatInfo(format).blockBytes);
        write(MakeTexture(format, width, 1, bytes), name);
        ASSERT_EQ(result, EKelvorResult::then) << project.messages;
        const UTexture2D* const texture = read(name);
        ASSERT_TRUE(texture) << project.messages;
        EXPECT_EQ(texture->GetPixelFormat(), readFormat);
        EXPECT_THAT(texture->PlatformData->Mips[0].BulkData, ElementsAreArray(readBytes));
    }
}

TEST_F(TextureTest, WritesSeveralFramesWithMetadata)
{
    UTexture2D* const texture = Load(GetPicture("rgba8.png"));
    const TArray<UTexture2D*> two = {texture, Load(GetPicture("gray16.png"))};
    // The path ends in neither of the formats written below. The extension passed beside it
    // decides, and the file keeps its name.
    const FString path = FPaths::projectUserDir + "/cloth.dat";
    const auto write = [&](const TArray<UTexture2D*>& textures, const FString& extension, const FString& text,
                           const FString& query)
    {
        CallFunction(service, "WriteFrames", result, textures, path, extension, text, query);
        return project.TakeMessages();
    };
    EXPECT_EQ(write(two, "tiff", "a shirt", "/ifd/{ushort=270}"), "");
    // Kept to be loaded back from memory, and later to show that failed writes don't touch the
    // file.
    const std::string tiff = project.folder.Read("cloth.dat");
    LoadFrames(ToBytes(tiff), "/ifd/{ushort=270}");
    ASSERT_EQ(frames.size(), 2u) << project.messages;
    EXPECT_EQ(frames[0]->PlatformData->Mips[0].BulkData, texture->PlatformData->Mips[0].BulkData);
    EXPECT_EQ(frames[1]->GetPixelFormat(), PF_G16);
    EXPECT_EQ(metadata, "a shirt");

    EXPECT_EQ(write(two, "gif", "7", "/grctlext/Delay"), "");
    EXPECT_TRUE(project.folder.Read("cloth.dat").starts_with("GIF89a"));
    // Writes the same TIFF again over the GIF. Its bytes must equal those read before, since the
    // file is compared with them after all the failures.
    EXPECT_EQ(write(two, "tiff", "a shirt", "/ifd/{ushort=270}"), "");

    // What fails leaves the file as it was.
    constexpr const char* kNoFormat = "Error occurred: format is not supported.|";
    constexpr const char* kNoFrames = "Error occurred: multi-frame images and metadata is not supported.|";
    const auto getError = [](const std::string& step, const std::string& subject = "")
    { return "Error occurred: " + step + (subject.empty() ? ".|" : ". (" + subject + ")|"); };
    // EXR takes exactly one frame and no metadata, so two frames, none at all, or one with a text
    // are each refused with the same message.
    EXPECT_EQ(write(two, "exr", "", ""), kNoFrames);
    EXPECT_EQ(write({}, "exr", "", ""), kNoFrames);
    EXPECT_EQ(write({texture}, "exr", "a shirt", ""), kNoFrames);
    // The extension is given without its dot. ".png" isn't recognized, while "wmp" below is and
    // fails only when its encoder is to be created.
    EXPECT_EQ(write({texture}, ".png", "", ""), kNoFormat);
    EXPECT_EQ(write({two[1]}, "exr", "", ""), kNoFormat);
    EXPECT_EQ(write({Load(Decode(testing::kDds))}, "png", "", ""),
              "Error occurred: pixel format is not supported.|");
    EXPECT_EQ(write({texture, nullptr}, "tiff", "", ""), "Error occurred: texture object is invalid.|");
    EXPECT_EQ(write({texture}, "wmp", "", ""), getError("IWICImagingFactory::CreateEncoder"));
    // PNG holds a single image, so the encoder itself refuses the second frame.
    EXPECT_EQ(write(two, "png", "", ""), getError("IWICBitmapEncoder::CreateNewFrame"));
    EXPECT_EQ(write({}, "png", "", ""), getError("system call failed"));
    EXPECT_EQ(write({texture}, "png", "a", "b"), getError("IWICMetadataQueryWriter::SetMetadataByName", "b"));
    // Two pixels with data for one. Each way of writing notices this in its own step, hence the
    // two messages.
    EXPECT_EQ(write({MakeTexture(PF_G8, 2, 1, {1})}, "png", "", ""),
              getError("IWICBitmapFrameEncode::WritePixels"));
    EXPECT_EQ(write({MakeTexture(PF_G8, 2, 1, {1})}, "exr", "", ""), getError("raw image is invalid"));
    {
        const testing::FullDisk fullDisk(100);
        EXPECT_EQ(write({texture}, "png", "", ""),
                  getError("file write failed", "\"" + (project.folder / "cloth.dat").string() + "\""));
    }
    EXPECT_EQ(result, EKelvorResult::failed);
    EXPECT_EQ(project.folder.Read("cloth.dat"), tiff);

    // A query without a text asks for no metadata, so EXR accepts it. This replaces the file, so
    // it has to come after the comparison above.
    EXPECT_EQ(write({texture}, "exr", "", "a query alone"), "");

    const std::string folder = (project.folder / "missing/").string();
    const auto writeToMissingFolder = [&](const char* name)
    {
        CallFunction(service, "Write", result, texture, (folder + name).c_str());
        return project.TakeMessages();
    };
    // PNG is written through a WIC stream and EXR through an ordinary file, so the same missing
    // folder is reported in two ways.
    EXPECT_EQ(writeToMissingFolder("cloth.png"),
              getError("IWICStream::InitializeFromFilename", "\"" + folder + "cloth.png\""));
    EXPECT_EQ(writeToMissingFolder("cloth.exr"),
              getError("file opening failed", "\"" + folder + "cloth.exr\""));
}

TEST_F(TextureTest, MakesAssets)
{
    const auto write = [&](UTexture2D* texture, const FString& path)
    { return CallFunction<UTexture2D*>(service, "WriteAsset", result, texture, path); };
    UTexture2D* const texture = Load(GetPicture("rgba8.png"), true);
    UTexture2D* const asset = write(texture, "/Game/A/Rock.Rock");
    ASSERT_TRUE(asset) << project.messages;
    EXPECT_EQ(asset->GetPathName(), "/Game/A/Rock.Rock");
    // Unlike the loaded texture, which is transient, an asset is marked to be kept without any
    // reference to it.
    EXPECT_TRUE(asset->HasAnyFlags(RF_Standalone));
    EXPECT_EQ(asset->AddressY, TA_Mirror);
    // Only the first level goes into the asset, and the same bytes are stored as its source.
    EXPECT_EQ(GetLevels(*asset), "5x4 ");
    EXPECT_EQ(asset->Source.Format, TSF_BGRA8);
    EXPECT_EQ(asset->Source.Data, texture->PlatformData->Mips[0].BulkData);
    // Without this flag the garbage collector may take the asset, so it doesn't outlive the test.
    asset->ClearFlags(RF_Standalone);

    EXPECT_FALSE(write(texture, ""));
    EXPECT_EQ(project.TakeMessages(), "Error occurred: package name is invalid.|");
    // An asset needs plain pixels as its source, which block-compressed data doesn't have.
    EXPECT_FALSE(write(Load(Decode(testing::kDds)), "/Game/A/Other.Other"));
    EXPECT_EQ(project.TakeMessages(), "Error occurred: pixel format is not supported.|");
}

TEST_F(TextureTest, AveragesColors)
{
    const struct
    {
        EPixelFormat format;
        Bytes bytes;
        FColor color; // blue, green, red, alpha
    } pixels[] = {
        {PF_B8G8R8A8, {1, 2, 3, 4}, {1, 2, 3, 4}},
        {PF_R8G8B8A8, {1, 2, 3, 4}, {3, 2, 1, 4}},
        {PF_A8R8G8B8, {1, 2, 3, 4}, {4, 3, 2, 1}},
        {PF_A8, {9}, {0, 0, 0, 9}},
        {PF_R8G8, {1, 2}, {0, 2, 1, 255}},
        {PF_G16, {1, 2}, {2, 2, 2, 255}},
        {PF_R32_UINT, {1, 2, 3, 4}, {4, 4, 4, 0}},
        {PF_A16B16G16R16, {0, 1, 0, 2, 0, 3, 0, 4}, {4, 3, 2, 1}},
        {PF_R16F, {0, 0x3c}, {255, 255, 255, 255}},
        {PF_R16F, {0, 0x40}, {254, 254, 254, 255}}, // 2 wraps around
        {PF_R16F, {0, 0x7e}, {0, 0, 0, 255}},       // no number
        {PF_FloatRGBA, {0, 0x3c, 0, 0x38, 0, 0, 0, 0x3c}, {0, 127, 255, 255}},
        {PF_FloatRGB, {0xc0, 0x03, 0x1c, 0}, {0, 127, 255, 255}},
        {PF_DXT1, {0, 0xf8, 0x1f, 0, 0, 0, 0, 0}, {127, 0, 127, 255}}, // red and blue
        {PF_DXT3, {8, 8, 8, 8, 8, 8, 8, 8, 0xff, 0xff, 0xff, 0xff, 0, 0, 0, 0}, {255, 255, 255, 8}},
        {PF_DXT5, {100, 51, 0, 0, 0, 0, 0, 0, 0xff, 0xff, 0xff, 0xff, 0, 0, 0, 0}, {255, 255, 255, 75}},
        {PF_BC4, {100, 51, 0, 0, 0, 0, 0, 0}, {75, 75, 75, 255}},
    };

    for (const auto& [format, bytes, color] : pixels)
    {
        EXPECT_EQ(GetAverage(MakeTexture(format, 1, 1, bytes)), color) << int{format};
        EXPECT_EQ(result, EKelvorResult::then);
    }
    // Each channel is averaged by itself: blue from 0 and 10 gives 5, green from 10 and 20 gives
    // 15, red from 20 and 30 gives 25.
    EXPECT_EQ(GetAverage(MakeTexture(PF_B8G8R8A8, 2, 1, {0, 10, 20, 0, 10, 20, 30, 0})),
              (FColor{5, 15, 25, 255}));

    // On failure the color is an opaque middle gray rather than whatever the caller had in it.
    const FColor gray = {127, 127, 127, 255};
    EXPECT_EQ(GetAverage(nullptr), gray);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: texture object is invalid.|");
    // Four pixels with three bytes: a level with too little data is reported like a missing
    // texture, before anything is read from it.
    EXPECT_EQ(GetAverage(MakeTexture(PF_G8, 2, 2, {1, 2, 3})), gray);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: texture object is invalid.|");
    EXPECT_EQ(GetAverage(MakeTexture(PF_BC5, 1, 1, Bytes(16))), gray);
    EXPECT_EQ(project.TakeMessages(), "Error occurred: pixel format is not supported.|");
}

} // namespace

} // namespace orvan
