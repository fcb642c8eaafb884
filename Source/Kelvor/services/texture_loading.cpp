/*
 * Turns the bytes of an image into textures with their levels. LoadWithAny offers them to one
 * reader after another: image documents, DDS, the codec's frames, the engine's image wrapper and
 * Stbi. A reader that doesn't know the bytes lets the next one try, but one that has recognised
 * them can end the search by raising. The readers share MakePlatformData, which starts a texture
 * without levels, and AddMip, which takes a level's size from the number of levels already there,
 * so levels have to be added from the largest down.
 */
#include "Source/Kelvor/services/texture_loading.hpp"

#include "Source/Kelvor/services/texture_dds.hpp"
#include "codec/reader.hpp"
#include "engine/texture/image.hpp"
#include "runtime/bits/container/string/coerce.hpp"
#include "runtime/bits/container/ttree/navigation.hpp"
#include "runtime/model/data/document.hpp"
#include "runtime/model/data/serializer.hpp"

#include <algorithm>
#include <bit>
#include <cstring>

namespace orvan::kelvor
{

namespace
{

using codec::Image;
using PlatformData = std::unique_ptr<FTexturePlatformData>;
namespace diag = rt::diag;

[[noreturn]] void RaiseMalformed()
{
    ORVAN_RAISE(diag::IoError, "image file is malformed or not supported");
}

[[noreturn]] void RaiseUnsupported()
{
    ORVAN_RAISE(diag::NotImplementedError, "image format is not supported");
}

PlatformData MakePlatformData(EPixelFormat format, std::uint64_t width, std::uint64_t height)
{
    const FPixelFormatInfo info = GetPixelFormatInfo(format);
    codec::CheckSize(width, height, 1);
    // After the size in pixels comes the one in blocks, rounded up: 5 pixels in blocks of 4 are (5
    // + 3) / 4 = 2. The sides have 64 bits here and are narrowed only after both checks.
    codec::CheckSize((width + info.blockSizeX - 1) / info.blockSizeX,
                     (height + info.blockSizeY - 1) / info.blockSizeY, info.blockBytes);
    auto data = std::make_unique<FTexturePlatformData>();
    data->SizeX = static_cast<std::int32_t>(width);
    data->SizeY = static_cast<std::int32_t>(height);
    data->PixelFormat = format;
    return data;
}

/// The first level is as large as the texture, each further one has half of the sides.
FTexture2DMipMap& AddMip(FTexturePlatformData& data)
{
    // A texture of 8 x 2 gets 8 x 2, 4 x 1, 2 x 1 and 1 x 1, as a side stops at 1.
    const auto halved = [&](std::int32_t side)
    { return static_cast<std::uint16_t>(std::max(side >> data.Mips.size(), 1)); };
    return data.Mips.emplace_back(FTexture2DMipMap{halved(data.SizeX), halved(data.SizeY), {}});
}

/// Copies a level that is stored as it is drawn. No texture has levels below 1 x 1, and none may lack bytes.
void AddStoredMip(FTexturePlatformData& data, std::string_view bytes)
{
    // This comes before AddMip, which by itself would go on adding 1 x 1 levels.
    if (std::ssize(data.Mips) >=
        GetMaxMipCount(static_cast<std::uint32_t>(data.SizeX), static_cast<std::uint32_t>(data.SizeY)))
        RaiseMalformed();
    FTexture2DMipMap& mip = AddMip(data);
    const std::uint64_t size = GetMipSize(data.PixelFormat, mip.SizeX, mip.SizeY);
    // Bytes beyond the size are refused too. The raise also drops the unfinished texture, which
    // the caller holds in a unique_ptr.
    if (bytes.size() != size)
        RaiseMalformed();
    mip.BulkData = Array<std::uint8_t>(size);
    std::memcpy(mip.BulkData.data(), bytes.data(), size);
}

PlatformData LoadDocument(ObjectTree& objects, std::string_view source, rt::DocFormat format, bool mipmapping)
{
    static constexpr struct
    {
        std::string_view name;
        EPixelFormat format;
    } kFormats[] = {
        {"BGRA8", PF_B8G8R8A8}, {"DXT1", PF_DXT1},         {"DXT3", PF_DXT3},
        {"DXT5", PF_DXT5},      {"RGBA16F", PF_FloatRGBA}, {"RGBA32F", PF_A32B32G32R32F},
        {"R8", PF_G8},          {"R16", PF_G16},           {"R16F", PF_R16F},
        {"R32F", PF_R32_FLOAT}, {"RG8", PF_R8G8},          {"RG16", PF_G16R16},
        {"RG16F", PF_G16R16F},  {"RG32F", PF_G32R32F},
    };

    const TagTree document = Fetch<rt::DocSerializer>(objects).Load(source, format);
    const auto getSide = [&](const char* tag)
    {
        const auto side = rt::bits::str::Coerce<std::int32_t>(Text(Resolve(document, Tag(tag))));
        // A negative side becomes 0; cast as it is, -1 would turn into 18446744073709551615.
        return side > 0 ? static_cast<std::uint64_t>(side) : 0;
    };
    const std::uint64_t width = getSide("Width"), height = getSide("Height");
    const std::string_view name = Text(Resolve(document, Tag("Format")));
    const auto* const named = std::ranges::find(kFormats, name, [](const auto& entry) { return entry.name; });
    if (named == std::end(kFormats))
        RaiseUnsupported();

    PlatformData data = MakePlatformData(named->format, width, height);
    // Levels must be stored from the largest down, since AddStoredMip knows a level's size only by
    // its position. Without mipmapping the rest is neither copied nor checked.
    for (const auto& level : FindOr(document, Tag("Levels")))
    {
        AddStoredMip(*data, Text(level.tree));
        if (!mipmapping)
            break;
    }
    if (data->Mips.empty())
        RaiseMalformed();
    return data;
}

// ReadDds has already limited the levels to those wanted. Their bytes are copied, so the texture
// doesn't depend on the file's memory.
PlatformData LoadDds(const DdsTexture& texture)
{
    PlatformData data = MakePlatformData(texture.format, texture.width, texture.height);
    for (const std::string_view level : texture.levels)
        AddStoredMip(*data, level);
    return data;
}

EPixelFormat ToEngineFormat(codec::PixelFormat format)
{
    switch (format)
    {
    case codec::PixelFormat::Gray8:
        return PF_G8;
    case codec::PixelFormat::Gray16:
        return PF_G16;
    case codec::PixelFormat::GrayHalf:
        return PF_R16F;
    case codec::PixelFormat::GrayFloat:
        return PF_R32_FLOAT;
    case codec::PixelFormat::GrayAlpha8:
        return PF_R8G8;
    case codec::PixelFormat::Rgba8:
        return PF_R8G8B8A8;
    case codec::PixelFormat::Rgba16:
        return PF_R16G16B16A16_UINT;
    case codec::PixelFormat::RgbaHalf:
        return PF_FloatRGBA;
    case codec::PixelFormat::RgbaFloat:
        return PF_A32B32G32R32F;
    case codec::PixelFormat::Bgra8:
        break;
    }
    return PF_B8G8R8A8;
}

// Sets every fourth byte, so it fits only images of four bytes a pixel with alpha last.
// LoadWithStbi therefore turns scaling off for other formats.
Image ScaleOpaque(const Image& image, std::int32_t width, std::int32_t height)
{
    Image scaled = codec::Scale(image, width, height);
    for (std::size_t alpha = 3; alpha < scaled.pixels.size(); alpha += 4)
        scaled.pixels[alpha] = 255;
    return scaled;
}

/// Looks the query up in the first frame that has metadata. One that isn't there is an error; what is no text
/// isn't.
bool QueryMetadata(const codec::Frame& frame, const std::string& query, std::string& metadata)
{
    if (!frame.metadata)
        return false;
    const auto item = frame.metadata->find(query);
    if (item == frame.metadata->end())
        ORVAN_RAISE(diag::OsError, "IWICMetadataQueryReader::GetMetadataByName",
                    diag::MakeDetailsInfo("item not found"), diag::MakeNameInfo(query));
    // An item without text empties the result and returns false, so LoadFrames goes on to ask
    // later frames.
    metadata = item->second.value_or("");
    return item->second.has_value();
}

bool LoadFrames(std::string_view source, const LoadOptions& options, bool withPixels, LoadedImage& image)
{
    // Without a query the search counts as done from the start, so no frame is asked and the codec
    // is told that no metadata is wanted.
    bool isFound = options.query.empty();
    const auto take = [&](codec::Frame&& frame)
    {
        // The texture is made first: if that raises, this frame adds no size or resolution, and
        // the lists still match for the frames before it.
        if (withPixels)
            image.frames.push_back(
                MakeLevels(std::move(frame.image), options.mipmapping, options.pow2, codec::Scale));
        image.sizes.push_back({frame.width, frame.height});
        image.resolutions.push_back(
            {static_cast<float>(frame.horizontalResolution), static_cast<float>(frame.verticalResolution)});
        // Once a text is found it is kept, and later frames aren't asked.
        isFound = isFound || QueryMetadata(frame, options.query, image.metadata);
    };
    return codec::ReadFrames(
        source, {take, withPixels, !isFound, [&](std::string_view damage) { image.damage = damage; }});
}

bool LoadWithEngine(std::string_view source, LoadedImage& image)
{
    auto& module = FModuleManager::LoadModuleChecked<IImageWrapperModule>("ImageWrapper");
    const EImageFormat format = module.DetectImageFormat(source);
    if (format == EImageFormat::Invalid)
        return false;
    // From here on the kind is known, so a failure raises instead of passing the bytes to the next
    // reader.
    const std::unique_ptr<IImageWrapper> wrapper = module.CreateImageWrapper(format);
    Array<std::uint8_t> pixels;
    if (!wrapper || !wrapper->SetCompressed(source) || !wrapper->GetRaw(pixels))
        RaiseMalformed();
    // The raw pixels are stored as RGBA halves in a single level; this reader takes no options.
    PlatformData data = MakePlatformData(PF_FloatRGBA, static_cast<std::uint64_t>(wrapper->GetWidth()),
                                         static_cast<std::uint64_t>(wrapper->GetHeight()));
    AddMip(*data).BulkData = std::move(pixels);
    image.frames.push_back(std::move(data));
    image.sizes.push_back({wrapper->GetWidth(), wrapper->GetHeight()});
    return true;
}

bool LoadWithStbi(std::string_view source, const LoadOptions& options, LoadedImage& image)
{
    std::optional<Image> pixels = codec::ReadWithStbi(source);
    if (!pixels)
        return false;
    // The size is taken before the pixels are moved away. Only BGRA gets smaller levels or sides
    // cut to powers of two; an image of 5 x 3 in another format keeps its size and has one level.
    image.sizes.push_back({pixels->width, pixels->height});
    const bool isColored = pixels->format == codec::PixelFormat::Bgra8;
    image.frames.push_back(MakeLevels(std::move(*pixels), options.mipmapping && isColored,
                                      options.pow2 && isColored, ScaleOpaque));
    return true;
}

/// The name of the reader that has read the image; none if nobody knows it.
const char* LoadWithAny(ObjectTree& objects, std::string_view source, const LoadOptions& options,
                        LoadedImage& image)
{
    const std::optional<rt::DocFormat> format = rt::DetectDocFormat(source);
    if (format == rt::DocFormat::Binary || format == rt::DocFormat::Archive)
    {
        image.frames.push_back(LoadDocument(objects, source, *format, options.mipmapping));
        return "Tarsk";
    }
    // Documents and DDS files add frames but no sizes or resolutions, and pow2 has no effect on
    // them.
    if (const std::optional<DdsTexture> texture = ReadDds(source, options.mipmapping))
    {
        image.frames.push_back(LoadDds(*texture));
        return "Dds";
    }
    if (LoadFrames(source, options, true, image))
        return "Wic";
    if (LoadWithEngine(source, image))
        return "Unreal";
    if (LoadWithStbi(source, options, image))
        return "Stbi";
    return nullptr;
}

} // namespace

std::unique_ptr<FTexturePlatformData> MakeLevels(Image image, bool mipmapping, bool pow2,
                                                 decltype(codec::Scale)* scale)
{
    // Rounds down to a power of two: 5 and 7 become 4, 8 stays.
    const auto floor = [](std::int32_t side)
    { return static_cast<std::int32_t>(std::bit_floor(static_cast<std::uint32_t>(side))); };
    if (pow2 && (floor(image.width) != image.width || floor(image.height) != image.height))
        image = scale(image, floor(image.width), floor(image.height));
    PlatformData data =
        MakePlatformData(ToEngineFormat(image.format), static_cast<std::uint64_t>(image.width),
                         static_cast<std::uint64_t>(image.height));
    while (mipmapping && (image.width > 1 || image.height > 1))
    {
        // The next level is scaled before the pixels are moved out of this one. Halving rounds
        // down as the shift in AddMip does, so both agree: 5 x 3 gives 2 x 1, then 1 x 1.
        Image next = scale(image, std::max(image.width / 2, 1), std::max(image.height / 2, 1));
        AddMip(*data).BulkData = std::move(image.pixels);
        image = std::move(next);
    }
    // Adds the last level, which the loop leaves over, or the only one without mipmapping.
    AddMip(*data).BulkData = std::move(image.pixels);
    return data;
}

const char* LoadImage(ObjectTree& objects, std::string_view source, const LoadOptions& options,
                      LoadedImage& image)
{
    if (source.empty())
        ORVAN_RAISE(diag::IoError, "image source is empty");
    const char* const reader = LoadWithAny(objects, source, options, image);
    if (!reader)
        ORVAN_RAISE(diag::IoError, "image format is unknown");
    return reader;
}

void LoadImageMetadata(std::string_view source, const std::string& query, LoadedImage& image)
{
    // Only LoadFrames is asked, so an image that just another reader knows counts as unknown. No
    // frames are added.
    if (!LoadFrames(source, {false, false, query}, false, image))
        ORVAN_RAISE(diag::IoError, "image format is unknown");
}

} // namespace orvan::kelvor
