/*
 * Packs the largest level of each texture into an image file in memory and then writes it to the
 * target. The extension chooses the way: kinds listed in FindFileKind go through PackFrames to the
 * codec, which takes several frames and metadata, and others go to PackWithEngine, which takes one
 * frame and writes EXR. Each way has its own mapping from engine formats to those of its writer.
 * The target is opened only after packing, so an image that can't be packed leaves it untouched.
 */
#include "Source/Kelvor/services/texture_saving.hpp"

#include "codec/writer.hpp"
#include "engine/texture/image.hpp"
#include "runtime/bits/storage/filesystem/error.hpp"
#include "runtime/bits/storage/filesystem/file_writer.hpp"

#include <algorithm>

namespace orvan::kelvor
{

namespace
{

namespace diag = rt::diag;

// Raises for formats without a counterpart. PF_A8 is stored as gray, so its alpha values show up
// as brightness.
codec::PixelFormat ToStoredFormat(EPixelFormat format)
{
    switch (format)
    {
    case PF_B8G8R8A8:
        return codec::PixelFormat::Bgra8;
    case PF_G8:
    case PF_A8:
    case PF_R8_UINT:
    case PF_L8:
        return codec::PixelFormat::Gray8;
    case PF_G16:
    case PF_R16_UINT:
        return codec::PixelFormat::Gray16;
    case PF_FloatRGBA:
        return codec::PixelFormat::RgbaHalf;
    case PF_R32_FLOAT:
        return codec::PixelFormat::GrayFloat;
    case PF_R16F:
    case PF_R16F_FILTER:
        return codec::PixelFormat::GrayHalf;
    case PF_R8G8B8A8:
    case PF_R8G8B8A8_UINT:
        return codec::PixelFormat::Rgba8;
    default:
        ORVAN_RAISE(diag::NotImplementedError, "pixel format is not supported", diag::ValueInfo<int>(format));
    }
}

struct RawFormat
{
    ERGBFormat format = ERGBFormat::Invalid;
    int bitDepth = 0;
};

// Unlike ToStoredFormat this doesn't raise but returns Invalid, also for PF_A8 and 16-bit
// integers, which therefore can't go into an EXR file. The bit depth is that of one channel, so
// RGBA halves have 16, not 64.
RawFormat ToRawFormat(EPixelFormat format)
{
    switch (format)
    {
    case PF_B8G8R8A8:
        return {ERGBFormat::BGRA, 8};
    case PF_G8:
    case PF_R8_UINT:
    case PF_L8:
        return {ERGBFormat::Gray, 8};
    case PF_FloatRGBA:
        return {ERGBFormat::RGBA, 16};
    case PF_R32_FLOAT:
        return {ERGBFormat::Gray, 32};
    case PF_R16F:
    case PF_R16F_FILTER:
        return {ERGBFormat::Gray, 16};
    case PF_R8G8B8A8:
    case PF_R8G8B8A8_UINT:
        return {ERGBFormat::RGBA, 8};
    default:
        return {};
    }
}

/// The kind of file that an extension means, if the image library knows it.
struct FileKind
{
    const char* extension;
    /// None for one that it can't write.
    std::optional<codec::Container> container;
};

// There are three outcomes: a kind with a container, one without, such as wmp, which PackFrames
// refuses, and null, which sends the frame to the engine. The table is static, so the pointer
// stays valid after the return.
const FileKind* FindFileKind(const FString& extension)
{
    static constexpr FileKind kKinds[] = {
        {"bmp", codec::Container::Bmp},  {"dib", codec::Container::Bmp},
        {"png", codec::Container::Png},  {"ico", codec::Container::Ico},
        {"jpg", codec::Container::Jpeg}, {"jpeg", codec::Container::Jpeg},
        {"tif", codec::Container::Tiff}, {"tiff", codec::Container::Tiff},
        {"gif", codec::Container::Gif},  {"wmp", {}},
    };
    const auto* const kind = std::ranges::find(kKinds, extension, &FileKind::extension);
    return kind != std::end(kKinds) ? kind : nullptr;
}

std::string PackFrames(const std::vector<const FTexturePlatformData*>& frames, const FileKind& kind,
                       const codec::MetadataItem& item)
{
    if (!kind.container)
        ORVAN_RAISE(diag::OsError, "IWICImagingFactory::CreateEncoder",
                    diag::MakeDetailsInfo("there is no encoder for this kind of file"));
    std::vector<codec::Image> images;
    for (const FTexturePlatformData* const frame : frames)
    {
        const codec::PixelFormat format = ToStoredFormat(frame->PixelFormat);
        // Each frame must have at least one level.
        const FTexture2DMipMap& largest = frame->Mips.front();
        // Too many bytes are refused as well as too few, since the codec gets only the format and
        // the sides to read them by.
        if (largest.BulkData.size() != GetMipSize(frame->PixelFormat, largest.SizeX, largest.SizeY))
            ORVAN_RAISE(
                diag::OsError, "IWICBitmapFrameEncode::WritePixels",
                diag::MakeDetailsInfo("the texture has another number of pixels than its size tells"));
        images.push_back({format, largest.SizeX, largest.SizeY, largest.BulkData});
    }
    return codec::WriteFrames(*kind.container, std::move(images), item);
}

std::string PackWithEngine(const FTexturePlatformData& frame, const FString& extension)
{
    // Any extension but exr leaves the format Invalid, and so does a pixel format without a
    // counterpart; both end in the same error as a missing wrapper.
    const RawFormat raw = extension == "exr" ? ToRawFormat(frame.PixelFormat) : RawFormat();
    auto& module = FModuleManager::LoadModuleChecked<IImageWrapperModule>("ImageWrapper");
    const std::unique_ptr<IImageWrapper> wrapper =
        raw.format != ERGBFormat::Invalid ? module.CreateImageWrapper(EImageFormat::EXR) : nullptr;
    if (!wrapper)
        ORVAN_RAISE(diag::NotImplementedError, "format is not supported");
    const FTexture2DMipMap& largest = frame.Mips.front();
    if (!wrapper->SetRaw(largest.BulkData, largest.SizeX, largest.SizeY, raw.format, raw.bitDepth))
        ORVAN_RAISE(diag::LogicError, "raw image is invalid");
    std::string file = wrapper->GetCompressed();
    // An empty result counts as failure, so no empty file replaces the target.
    if (file.empty())
        ORVAN_RAISE(diag::RuntimeError, "image compression failed");
    return file;
}

/// The image library has a name of its own for a file that can't be opened.
rt::bits::fs::FileWriter OpenTarget(const boost::filesystem::path& target, bool isForLibrary)
{
    try
    {
        return rt::bits::fs::FileWriter(target);
    }
    catch (const diag::IoError& error)
    {
        const auto* const code = boost::get_error_info<diag::ErrorCodeInfo>(error);
        // Without a code there is nothing to pass on under the library's name, so the first error
        // goes out unchanged, as it does for engine files.
        if (!isForLibrary || !code)
            throw;
        ORVAN_RAISE(diag::OsError, "IWICStream::InitializeFromFilename", rt::bits::fs::PathInfo(target),
                    diag::ErrorCodeInfo(*code));
    }
}

} // namespace

const char* SaveImage(const std::vector<const FTexturePlatformData*>& frames,
                      const boost::filesystem::path& target, const FString& extension,
                      const codec::MetadataItem& item)
{
    const FileKind* const kind = FindFileKind(extension);
    // For kinds that the codec doesn't know, an empty list is refused here too, which keeps
    // front() below valid.
    if (!kind && (frames.size() != 1 || !item.text.empty()))
        ORVAN_RAISE(diag::NotImplementedError, "multi-frame images and metadata is not supported");
    const std::string file =
        kind ? PackFrames(frames, *kind, item) : PackWithEngine(*frames.front(), extension);
    rt::bits::fs::FileWriter writer = OpenTarget(target, kind != nullptr);
    writer.Write(file);
    // The target is replaced only here, so a Write that raises leaves the old file.
    writer.Commit();
    return kind ? "Wic" : "Unreal";
}

} // namespace orvan::kelvor
