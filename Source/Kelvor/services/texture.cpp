/*
 * Makes textures from encoded images and render targets, and writes textures back as image files
 * or assets. Loading from memory and from files meets in CreateTextures, which has the image
 * decoded and wraps its frames one by one with MakeTexture; readback builds its own pixels and
 * ends in MakeTexture as well. The calls for a single texture are thin wrappers around those for
 * several. Errors are raised as exceptions inside the function given to Try, which reports them
 * through the result parameter. Most of the methods that take a texture go through
 * GetPlatformData, which vouches for at least one level.
 */
#include "Source/Kelvor/services/texture.hpp"

#include "Source/Kelvor/services/texture_colors.hpp"
#include "Source/Kelvor/services/texture_loading.hpp"
#include "Source/Kelvor/services/texture_saving.hpp"
#include "Source/Kelvor/system/asset.hpp"
#include "Source/Kelvor/system/encoding.hpp"
#include "engine/core/paths.hpp"
#include "engine/object/declare.hpp"
#include "engine/texture/image.hpp"
#include "runtime/bits/storage/filesystem/file_mapping.hpp"
#include "runtime/bits/storage/filesystem/path.hpp"

#include <boost/filesystem/operations.hpp>

#include <algorithm>
#include <array>
#include <cstring>

using orvan::kelvor::AsText;
using orvan::kelvor::LoadedImage;
using orvan::kelvor::Try;
using orvan::kelvor::TrySetup;
namespace bits = orvan::rt::bits;
namespace diag = orvan::rt::diag;
namespace fs = boost::filesystem;

namespace
{

const FHeader kHeader = {"/Script/Kelvor", "services/texture_030419"};

// Raises an error for a null or dead texture and for one without levels, so callers may use the
// first and the last level unchecked. The reference points into the texture and is good only as
// long as the texture keeps this data.
const FTexturePlatformData& GetPlatformData(const UTexture2D* texture)
{
    if (!IsLive(texture) || !texture->PlatformData || texture->PlatformData->Mips.empty())
        ORVAN_RAISE(diag::ValueError, "texture object is invalid");
    return *texture->PlatformData;
}

// Goes by the size of a pixel rather than by the meaning of its channels, because the bytes are
// stored unconverted. PF_G16R16, for example, shares TSF_BGRA8 with the formats of four channels,
// since both take four bytes. Half floats are kept apart from the integers of the same size.
ETextureSourceFormat GetSourceFormat(EPixelFormat format)
{
    switch (format)
    {
    case PF_B8G8R8A8:
    case PF_G16R16:
    case PF_R8G8B8A8:
    case PF_A8R8G8B8:
    case PF_R16G16_UINT:
    case PF_XGXR8:
    case PF_R8G8B8A8_UINT:
    case PF_R8G8B8A8_SNORM:
        return TSF_BGRA8;
    case PF_G8:
    case PF_R8_UINT:
    case PF_L8:
        return TSF_G8;
    case PF_FloatRGBA:
        return TSF_RGBA16F;
    case PF_R16G16B16A16_UINT:
    case PF_R16G16B16A16_SINT:
    case PF_R16G16B16A16_UNORM:
    case PF_R16G16B16A16_SNORM:
        return TSF_RGBA16;
    default:
        // Block-compressed formats end up here as well, as no case above covers them.
        ORVAN_RAISE(diag::NotImplementedError, "pixel format is not supported", diag::ValueInfo<int>(format));
    }
}

/// The path itself if anything is there, or else with the first extension under which something is.
fs::path Seek(fs::path path)
{
    // The order is a priority: with both wall.dds and wall.png present, a search for wall finds
    // the first.
    for (const char* const extension :
         {"tba", "tbz",  "tbn", "dds", "hdr", "exr", "tga", "bmp", "dib", "tif",  "tiff", "png",
          "jpg", "jpeg", "psd", "wmp", "pic", "pnm", "ppm", "pgm", "ico", "icns", "gif"})
    {
        // The test comes before the replacement, so the first round looks at the path as given and
        // each later one at the extension set in the round before. The last extension is returned
        // untested; if nothing is there either, opening the file reports it.
        if (fs::exists(path))
            break;
        // Replaces an extension instead of adding one: wall.old turns into wall.tba, not
        // wall.old.tba.
        path.replace_extension(extension);
    }
    return path;
}

/// What all textures of one call have in common.
struct TextureSettings
{
    // Callers fill this struct by position, so a member that is added or moved has to be matched
    // in their braces. The same name is used for all frames of an image.
    FName name;
    bool srgb;
    EKelvorTextureAddress address;
    bool mipmapping;
    bool pow2;
};

// Takes over the pixel data. Both axes get the same address mode; the cast relies on the two enums
// sharing their numbers.
UTexture2D* MakeTexture(std::unique_ptr<FTexturePlatformData> data, const TextureSettings& settings,
                        const FString& path)
{
    auto* const texture = orvan::kelvor::MakeObject<UTexture2D>(nullptr, settings.name);
    texture->SRGB = settings.srgb;
    texture->AddressX = texture->AddressY = static_cast<TextureAddress>(settings.address);
    texture->PlatformData = std::move(data);
    texture->SourceFilePath = path;
    // Builds the render resource from the platform data, so it has to come after the data and the
    // settings are in place.
    texture->UpdateResource();
    return texture;
}

// Shared by LoadFrames and ReadFrames, which clear the outputs first, since frames are appended
// here. The path is empty for images from memory; it serves the warning and the texture's source
// path but isn't opened here.
void CreateTextures(const UKelvorTextureService& service, std::string_view source,
                    const TextureSettings& settings, const FString& path, const FString& query,
                    TArray<UTexture2D*>& frames, TArray<FIntPoint>& sizes, TArray<FVector2D>& resolutions,
                    FString& metadata)
{
    const int address = static_cast<int>(settings.address);
    // The query gets into the log only when there is one.
    if (query.IsEmpty())
        service.LogDebug("Loading Texture (Name={}, Size={}, Srgb={}, Address={}, Mipmapping={}, Pow2={}).",
                         settings.name, source.size(), settings.srgb, address, settings.mipmapping,
                         settings.pow2);
    else
        service.LogDebug(
            "Loading Texture (Name={}, Size={}, Query={}, Srgb={}, Address={}, Mipmapping={}, Pow2={}).",
            settings.name, source.size(), query, settings.srgb, address, settings.mipmapping, settings.pow2);

    LoadedImage image;
    const char* const reader = orvan::kelvor::LoadImage(
        service.GetObjectTree(), source,
        {settings.mipmapping, settings.pow2, std::string(ToConstString(query))}, image);
    service.LogDebug("Texture file loaded (Backend={})", reader);
    // Damage is no failure: the frames that could be decoded still become textures, and the caller
    // learns of it from the log alone.
    if (!image.damage.empty())
        service.LogWarning("Texture file is damaged (Path={}, Reason={}).", path, image.damage);
    // The data is moved out of the image, so whatever is logged about a frame has to be read
    // before MakeTexture is called.
    for (std::unique_ptr<FTexturePlatformData>& data : image.frames)
    {
        service.LogDebug("Processing Texture frame (PixelFormat={}, MipmapsNum={}, Width={}, Height={})",
                         static_cast<int>(data->PixelFormat), data->Mips.size(), data->SizeX, data->SizeY);
        frames.push_back(MakeTexture(std::move(data), settings, path));
    }
    // Reached only when all frames have become textures, so an error on the way leaves sizes,
    // resolutions and metadata empty.
    sizes = std::move(image.sizes);
    resolutions = std::move(image.resolutions);
    metadata = ToFString(image.metadata);
    if (!metadata.IsEmpty())
        service.LogDebug("Processing Texture metadata (Size={})", metadata.Len());
}

// A successful read must also deliver one colour per pixel, because callers index the result and
// copy it by that count. The sides are widened before they are multiplied: 65536 by 65536 wouldn't
// fit into 32 bits.
TArray<FColor> ReadPixels(const UTextureRenderTarget2D& target)
{
    TArray<FColor> colors;
    if (!target.GameThread_GetRenderTargetResource()->ReadPixels(colors) ||
        colors.size() != static_cast<std::size_t>(target.SizeX) * static_cast<std::size_t>(target.SizeY))
        ORVAN_RAISE(diag::RuntimeError, "render target resource read failed");
    return colors;
}

/// Red, green, blue and alpha of the result each come from the render target at that place.
TArray<FColor> ReadChannels(const std::array<UTextureRenderTarget2D*, 4>& targets)
{
    static constexpr std::uint8_t FColor::*kChannels[] = {&FColor::R, &FColor::G, &FColor::B, &FColor::A};
    // One target for all four places would give its own channels in their own order, so its pixels
    // are returned as they are, without the copying below.
    if (std::ranges::count(targets, targets[0]) == 4)
        return ReadPixels(*targets[0]);
    // The targets must be of equal size, which ReadbackChannels has checked. Every place is filled
    // exactly once, in the round of the first place that holds the same target.
    TArray<FColor> result;
    for (std::size_t channel = 0; channel < 4; ++channel)
    {
        const auto* const begin = targets.begin();
        // Reading back is costly, so a target that is given more than once is read at its first
        // place, where its later places are filled as well.
        if (std::find(begin, begin + channel, targets[channel]) != begin + channel)
            continue; // read already
        const TArray<FColor> colors = ReadPixels(*targets[channel]);
        result.resize(colors.size());
        std::size_t taken = 0;
        // Earlier places can't hold this target, or the round would have been skipped. For the
        // targets X, Y, X, Y the first round puts X's red into red and X's green into blue; the
        // second puts Y's red into green and Y's green into alpha.
        for (std::size_t to = channel; to < 4; ++to)
        {
            if (targets[to] != targets[channel])
                continue;
            for (std::size_t i = 0; i < result.size(); ++i)
                result[i].*kChannels[to] = colors[i].*kChannels[taken];
            // Counts the places filled from this target and not the places passed, so its channels
            // are used up from red on without gaps.
            ++taken;
        }
    }
    return result;
}

/// The first one, or one of zeros.
template <typename T>
T GetFirst(const TArray<T>& elements)
{
    // For pointers the empty case gives null, which is how an image without frames turns into no
    // texture.
    return elements.empty() ? T{} : elements.front();
}

// Uses the loader for metadata, so no frames are made. The outputs are replaced only after reading
// has succeeded.
FString GetMetadata(const UKelvorTextureService& service, std::string_view source, const FString& query,
                    TArray<FIntPoint>& sizes, TArray<FVector2D>& resolutions)
{
    LoadedImage image;
    orvan::kelvor::LoadImageMetadata(source, std::string(ToConstString(query)), image);
    FString metadata = ToFString(image.metadata);
    service.LogDebug("Processing Texture metadata (Size={})", metadata.Len());
    sizes = std::move(image.sizes);
    resolutions = std::move(image.resolutions);
    return metadata;
}

} // namespace

const UEnum& StaticEnum(EKelvorTextureAddress)
{
    // These numbers have to match those of the C++ enum, since MakeTexture casts the value
    // straight to the engine's type.
    static const UEnum type(kHeader, "EKelvorTextureAddress", {{"wrap", 0}, {"clamp", 1}, {"mirror", 2}});
    return type;
}

const UClass& UKelvorTextureService::StaticClass()
{
    using namespace declare;
    using Self = UKelvorTextureService;
    // Built on the first call and shared from then on. The names in each list belong to the C++
    // parameters by position, with the return value left out, so a changed signature needs its
    // list changed in the same way. The names under Advanced repeat some of that list and have to
    // be renamed along with it.
    static const UClass type =
        Class<Self, UKelvorTarskBase>(kHeader, "KelvorTextureService", "Kelvor|Texture")
            .Metadata({{"BlueprintType", "true"}, {"IsBlueprintBase", "true"}})
            .Function("Setup", &Self::Setup, "result, tarsk")
            .Function("Load", &Self::Load,
                      "result, size, resolution, source, name, srgb, address, mipmapping, pow2",
                      Advanced("resolution, name, srgb, address, mipmapping, pow2"))
            .Function("LoadFrames", &Self::LoadFrames,
                      "result, frames, sizes, resolutions, metadata, source, name, query, srgb, address, "
                      "mipmapping, pow2",
                      Advanced("resolutions, metadata, name, query, srgb, address, mipmapping, pow2"))
            .Function("Read", &Self::Read,
                      "result, size, resolution, path, seek, name, srgb, address, mipmapping, pow2",
                      Advanced("resolution, seek, name, srgb, address, mipmapping, pow2"))
            .Function("ReadFrames", &Self::ReadFrames,
                      "result, frames, sizes, resolutions, metadata, path, seek, name, query, srgb, address, "
                      "mipmapping, pow2",
                      Advanced("resolutions, metadata, seek, name, query, srgb, address, mipmapping, pow2"))
            .Function("LoadMetadata", &Self::LoadMetadata, "result, sizes, resolutions, source, query",
                      Advanced("sizes, resolutions"))
            .Function("ReadMetadata", &Self::ReadMetadata, "result, sizes, resolutions, path, query",
                      Advanced("sizes, resolutions"))
            .Function("Inspect", &Self::Inspect, "pixelFormat, hasAlphaChannel, texture", Pure)
            .Function("PurgeCache", &Self::PurgeCache, "result, texture")
            .Function("Readback", &Self::Readback, "result, renderTarget, mipmapping", Advanced("mipmapping"))
            .Function("ReadbackChannels", &Self::ReadbackChannels,
                      "result, r, g, b, a, srgb, address, mipmapping", Advanced("srgb, address, mipmapping"))
            .Function("Write", &Self::Write, "result, texture, path")
            .Function("WriteFrames", &Self::WriteFrames, "result, frames, path, extension, metadata, query",
                      Advanced("frames, extension, metadata, query"))
            .Function("WriteAsset", &Self::WriteAsset, "result, texture, assetPath")
            .Function("AverageColor", &Self::AverageColor,
                      "result, color, texture, defaultColor=(R=127,G=127,B=127,A=255)");
    return type;
}

void UKelvorTextureService::Setup(EKelvorResult& result, UKelvorTarsk* tarsk)
{
    // The service has nothing of its own to prepare, so the function only logs.
    TrySetup(result, this, tarsk, [&] { Log("Texture Service setup."); });
}

UTexture2D* UKelvorTextureService::Load(EKelvorResult& result, FIntPoint& size, FVector2D& resolution,
                                        const TArray<std::uint8_t>& source, FName name, bool srgb,
                                        EKelvorTextureAddress address, bool mipmapping, bool pow2) const
{
    // All frames of the image are made into textures, although just the first is handed out. For
    // long animations this costs as much as LoadFrames.
    TArray<UTexture2D*> frames;
    TArray<FIntPoint> sizes;
    TArray<FVector2D> resolutions;
    FString metadata;
    LoadFrames(result, frames, sizes, resolutions, metadata, source, name, {}, srgb, address, mipmapping,
               pow2);
    size = GetFirst(sizes);
    resolution = GetFirst(resolutions);
    // The result is checked because an error at a later frame can leave earlier ones in the array;
    // a failed call returns null even then.
    return result == EKelvorResult::then ? GetFirst(frames) : nullptr;
}

void UKelvorTextureService::LoadFrames(EKelvorResult& result, TArray<UTexture2D*>& frames,
                                       TArray<FIntPoint>& sizes, TArray<FVector2D>& resolutions,
                                       FString& metadata, const TArray<std::uint8_t>& source, FName name,
                                       FString query, bool srgb, EKelvorTextureAddress address,
                                       bool mipmapping, bool pow2) const
{
    Try(result, this,
        [&]
        {
            // Clearing happens before anything can fail, so a failed call doesn't leave the caller
            // with the results of an earlier one.
            frames.clear();
            sizes.clear();
            resolutions.clear();
            metadata = {};
            // No path is given, so these textures have an empty source path.
            CreateTextures(*this, AsText(source), {name, srgb, address, mipmapping, pow2}, {}, query, frames,
                           sizes, resolutions, metadata);
        });
}

UTexture2D* UKelvorTextureService::Read(EKelvorResult& result, FIntPoint& size, FVector2D& resolution,
                                        const FString& path, bool seek, FName name, bool srgb,
                                        EKelvorTextureAddress address, bool mipmapping, bool pow2) const
{
    // Works like Load: all frames are made, the first is returned, and a failure gives null.
    TArray<UTexture2D*> frames;
    TArray<FIntPoint> sizes;
    TArray<FVector2D> resolutions;
    FString metadata;
    ReadFrames(result, frames, sizes, resolutions, metadata, path, seek, name, {}, srgb, address, mipmapping,
               pow2);
    size = GetFirst(sizes);
    resolution = GetFirst(resolutions);
    return result == EKelvorResult::then ? GetFirst(frames) : nullptr;
}

void UKelvorTextureService::ReadFrames(EKelvorResult& result, TArray<UTexture2D*>& frames,
                                       TArray<FIntPoint>& sizes, TArray<FVector2D>& resolutions,
                                       FString& metadata, const FString& path, bool seek, FName name,
                                       FString query, bool srgb, EKelvorTextureAddress address,
                                       bool mipmapping, bool pow2) const
{
    Try(result, this,
        [&]
        {
            frames.clear();
            sizes.clear();
            resolutions.clear();
            metadata = {};
            // The path is resolved first, so that Seek tests the place where the file will be
            // opened.
            fs::path file = bits::fs::FindPath(ToConstString(path));
            if (seek)
                file = Seek(std::move(file));
            LogDebug("Reading Texture file (Path={}).", file.string());
            // The view points into the mapping, which therefore has to stay in a local variable
            // until the textures are made.
            const auto mapping = bits::fs::CreateFileMapping(file);
            // The textures remember the path as the caller gave it, not the one found. When wall
            // leads to wall.png, the source path stays wall, and the log line above is where the
            // real file shows.
            CreateTextures(*this, mapping->GetView(), {name, srgb, address, mipmapping, pow2}, path, query,
                           frames, sizes, resolutions, metadata);
        });
}

FString UKelvorTextureService::LoadMetadata(EKelvorResult& result, TArray<FIntPoint>& sizes,
                                            TArray<FVector2D>& resolutions,
                                            const TArray<std::uint8_t>& source, FString query) const
{
    return Try(result, this,
               [&]
               {
                   sizes.clear();
                   resolutions.clear();
                   // An empty array gets an error of its own here before the loader sees it.
                   if (source.empty())
                       ORVAN_RAISE(diag::IoError, "image source is empty");
                   return GetMetadata(*this, AsText(source), query, sizes, resolutions);
               });
}

FString UKelvorTextureService::ReadMetadata(EKelvorResult& result, TArray<FIntPoint>& sizes,
                                            TArray<FVector2D>& resolutions, const FString& path,
                                            FString query) const
{
    return Try(result, this,
               [&]
               {
                   sizes.clear();
                   resolutions.clear();
                   // There is no search for other extensions here, unlike in ReadFrames with seek.
                   // The mapping is held until the metadata has been read from its view.
                   const auto mapping = bits::fs::CreateFileMapping(bits::fs::FindPath(ToConstString(path)));
                   return GetMetadata(*this, mapping->GetView(), query, sizes, resolutions);
               });
}

bool UKelvorTextureService::Inspect(std::int32_t& pixelFormat, bool& hasAlphaChannel,
                                    UTexture2D* texture) const
{
    // The outputs keep their old values in this case, so callers have to look at the return value
    // first.
    if (!IsLive(texture))
        return false;
    pixelFormat = texture->GetPixelFormat();
    hasAlphaChannel = texture->HasAlphaChannel();
    return true;
}

void UKelvorTextureService::PurgeCache(EKelvorResult& result, UTexture2D* texture) const
{
    // The reference is dropped; what counts is the error that GetPlatformData raises for an
    // invalid texture.
    Try(result, this, [&] { GetPlatformData(texture); });
}

UTexture2D* UKelvorTextureService::Readback(EKelvorResult& result, UTextureRenderTarget2D* renderTarget,
                                            bool mipmapping) const
{
    // Null is tolerated here because this runs outside of Try. ReadbackChannels then raises the
    // error where it can be reported through the result.
    const bool srgb = renderTarget && renderTarget->SRGB;
    // The horizontal mode stands for both axes, as MakeTexture knows just one.
    const auto address = static_cast<EKelvorTextureAddress>(renderTarget ? renderTarget->AddressX : TA_Wrap);
    // The same target in all four places takes the short way through ReadChannels, with a single
    // read and no reordering.
    return ReadbackChannels(result, renderTarget, renderTarget, renderTarget, renderTarget, srgb, address,
                            mipmapping);
}

UTexture2D* UKelvorTextureService::ReadbackChannels(EKelvorResult& result, UTextureRenderTarget2D* r,
                                                    UTextureRenderTarget2D* g, UTextureRenderTarget2D* b,
                                                    UTextureRenderTarget2D* a, bool srgb,
                                                    EKelvorTextureAddress address, bool mipmapping) const
{
    return Try(result, this,
               [&]
               {
                   const std::array targets = {r, g, b, a};
                   // All targets are checked before the next loop compares their sizes, which
                   // would otherwise follow null pointers.
                   for (const UTextureRenderTarget2D* const target : targets)
                       if (!target || !target->GameThread_GetRenderTargetResource())
                           ORVAN_RAISE(diag::ValueError, "render target object is invalid");
                   // Channels are combined pixel by pixel at the same index, which makes sense
                   // only for equal sides.
                   for (const UTextureRenderTarget2D* const target : targets)
                       if (target->SizeX != r->SizeX || target->SizeY != r->SizeY)
                           ORVAN_RAISE(diag::ValueError, "render targets are not compatible");
                   LogDebug(
                       "Render target readback (Width={}, Height={}, Srgb={}, Address={}, Mipmapping={}).",
                       r->SizeX, r->SizeY, srgb, static_cast<int>(address), mipmapping);
                   const TArray<FColor> colors = ReadChannels(targets);
                   orvan::codec::Image image = orvan::codec::MakeImage(orvan::codec::PixelFormat::Bgra8,
                                                                       static_cast<std::uint64_t>(r->SizeX),
                                                                       static_cast<std::uint64_t>(r->SizeY));
                   // FColor lies in memory as blue, green, red and alpha, which is the layout of
                   // Bgra8, so the pixels can be copied as a block. The length is taken from the
                   // image; ReadPixels has made sure that there is a colour for each of its
                   // pixels.
                   std::memcpy(image.pixels.data(), colors.data(), image.pixels.size());
                   // These textures have no name and no source path, and their sides are kept as
                   // they are.
                   return MakeTexture(orvan::kelvor::MakeLevels(std::move(image), mipmapping),
                                      {{}, srgb, address, mipmapping, false}, {});
               });
}

void UKelvorTextureService::Write(EKelvorResult& result, UTexture2D* texture, const FString& path) const
{
    // With no extension given, WriteFrames takes the one of the path.
    WriteFrames(result, {texture}, path, {}, {}, {});
}

void UKelvorTextureService::WriteFrames(EKelvorResult& result, const TArray<UTexture2D*>& frames,
                                        const FString& path, FString extension, const FString& metadata,
                                        FString query) const
{
    Try(result, this,
        [&]
        {
            // These pointers lead into the textures, which have to stay alive until the image is
            // saved. Collecting them first means that one invalid frame fails the call before any
            // file is written.
            std::vector<const FTexturePlatformData*> images;
            for (const UTexture2D* const frame : frames)
                images.push_back(&GetPlatformData(frame));
            // An extension that is given wins over that of the path, which is itself passed on
            // unchanged. Otherwise wall.png gives png, without the dot.
            if (extension.IsEmpty())
                extension = FPaths::GetExtension(path);
            if (query.IsEmpty())
                LogDebug("Saving Texture file (FramesNum={}, Path={}, Extension={}).", frames.size(), path,
                         extension);
            else
                LogDebug("Saving Texture file (FramesNum={}, Path={}, Extension={}, Query={}).",
                         frames.size(), path, extension, query);
            const orvan::const_string queryText = ToConstString(query), text = ToConstString(metadata);
            const char* const writer = orvan::kelvor::SaveImage(
                images, bits::fs::FindPath(ToConstString(path)), extension, {queryText, text});
            LogDebug("Texture file saved (Backend={})", writer);
        });
}

UTexture2D* UKelvorTextureService::WriteAsset(EKelvorResult& result, UTexture2D* texture,
                                              FString assetPath) const
{
    return Try(result, this,
               [&]
               {
                   const FTexturePlatformData& data = GetPlatformData(texture);
                   const FTexture2DMipMap& largest = data.Mips.front();
                   // Looked up before the asset is made, so that an unsupported format doesn't
                   // leave a half-filled asset behind.
                   const ETextureSourceFormat format = GetSourceFormat(data.PixelFormat);
                   auto* const asset = orvan::kelvor::MakeAsset<UTexture2D>(assetPath);
                   if (!asset)
                       ORVAN_RAISE(diag::ValueError, "package name is invalid",
                                   diag::NameInfo(ToConstString(assetPath)));
                   // Assigns the base class alone. This copies settings such as those for sampling
                   // but neither the pixels nor the source, which are set below.
                   static_cast<FTextureSettings&>(*asset) = *texture;
                   // The asset gets a single level, so the smaller ones of the texture are not
                   // carried over. The sides still fit, as they are those of the largest level.
                   asset->PlatformData = std::make_unique<FTexturePlatformData>(
                       FTexturePlatformData{data.SizeX, data.SizeY, data.PixelFormat, {largest}});
                   // The source holds the same bytes as the level above, labelled with the source
                   // format found for them.
                   asset->Source = {data.SizeX, data.SizeY, format, largest.BulkData};
                   asset->UpdateResource();
                   // Tells the engine that the properties have changed, so it has to come after
                   // the last of them is set.
                   asset->PostEditChange();
                   return asset;
               });
}

void UKelvorTextureService::AverageColor(EKelvorResult& result, FColor& color, UTexture2D* texture,
                                         FColor defaultColor) const
{
    Try(result, this,
        [&]
        {
            // Set before anything can raise an error, so the default survives each failure below.
            color = defaultColor;
            const FTexturePlatformData& data = GetPlatformData(texture);
            // With a full chain of levels this is a single pixel that already averages the
            // texture. Without smaller levels it is the whole image, and the resize below does the
            // averaging.
            const FTexture2DMipMap& smallest = data.Mips.back();
            const FPixelFormatInfo info = GetPixelFormatInfo(data.PixelFormat);
            TArray<FColor> colors = orvan::kelvor::UnpackColors(data.PixelFormat, smallest);
            // UnpackColors gives one colour per block, so the sides are counted in blocks and
            // rounded up. A level of 10 by 6 pixels in blocks of 4 by 4 has 3 by 2 colours;
            // rounding down would make it 2 by 1 and no longer match the array.
            if (colors.size() != 1)
                colors = FImageUtils::ImageResize((smallest.SizeX + info.blockSizeX - 1) / info.blockSizeX,
                                                  (smallest.SizeY + info.blockSizeY - 1) / info.blockSizeY,
                                                  colors, 1, 1);
            color = colors.front();
        });
}
