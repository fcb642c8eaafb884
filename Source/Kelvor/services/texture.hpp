#pragma once

#include "Source/Kelvor/system/tarsk.hpp"
#include "engine/core/color.hpp"
#include "engine/texture/render_target.hpp"

/// What is drawn beyond a texture's edge. The numbers are those of TextureAddress.
enum class EKelvorTextureAddress : std::uint8_t
{
    wrap,
    clamp,
    mirror
};

const UEnum& StaticEnum(EKelvorTextureAddress);

/// Makes textures of images.
///
/// A texture belongs to whoever asked for it: the service keeps none. `mipmapping` asks for all smaller
/// levels, `pow2` shrinks the sides to powers of two where the kind of image allows it, and `query` asks for
/// one text about the image.
class UKelvorTextureService : public UKelvorTarskBase
{
public:
    static const UClass& StaticClass();

    void Setup(EKelvorResult& result, UKelvorTarsk* tarsk);

    /// The first frame, or null for an image without any. Not every kind of image tells size and resolution;
    /// these are zero then.
    UTexture2D* Load(EKelvorResult& result, FIntPoint& size, FVector2D& resolution,
                     const TArray<std::uint8_t>& source, FName name, bool srgb, EKelvorTextureAddress address,
                     bool mipmapping, bool pow2) const;
    void LoadFrames(EKelvorResult& result, TArray<UTexture2D*>& frames, TArray<FIntPoint>& sizes,
                    TArray<FVector2D>& resolutions, FString& metadata, const TArray<std::uint8_t>& source,
                    FName name, FString query, bool srgb, EKelvorTextureAddress address, bool mipmapping,
                    bool pow2) const;

    /// The same for files. With `seek`, one that isn't there is looked for under the extensions of images.
    UTexture2D* Read(EKelvorResult& result, FIntPoint& size, FVector2D& resolution, const FString& path,
                     bool seek, FName name, bool srgb, EKelvorTextureAddress address, bool mipmapping,
                     bool pow2) const;
    void ReadFrames(EKelvorResult& result, TArray<UTexture2D*>& frames, TArray<FIntPoint>& sizes,
                    TArray<FVector2D>& resolutions, FString& metadata, const FString& path, bool seek,
                    FName name, FString query, bool srgb, EKelvorTextureAddress address, bool mipmapping,
                    bool pow2) const;

    /// What is known of an image without looking at its pixels.
    FString LoadMetadata(EKelvorResult& result, TArray<FIntPoint>& sizes, TArray<FVector2D>& resolutions,
                         const TArray<std::uint8_t>& source, FString query) const;
    FString ReadMetadata(EKelvorResult& result, TArray<FIntPoint>& sizes, TArray<FVector2D>& resolutions,
                         const FString& path, FString query) const;

    /// False for no live texture.
    bool Inspect(std::int32_t& pixelFormat, bool& hasAlphaChannel, UTexture2D* texture) const;

    /// Only checks the texture: there is no cache.
    void PurgeCache(EKelvorResult& result, UTexture2D* texture) const;

    /// Makes a texture of what has been drawn, once all that is queued has been.
    UTexture2D* Readback(EKelvorResult& result, UTextureRenderTarget2D* renderTarget, bool mipmapping) const;
    /// Takes each channel from a render target of its own. One that is given for several channels fills them
    /// with its red, green, blue and alpha, in this order.
    UTexture2D* ReadbackChannels(EKelvorResult& result, UTextureRenderTarget2D* r, UTextureRenderTarget2D* g,
                                 UTextureRenderTarget2D* b, UTextureRenderTarget2D* a, bool srgb,
                                 EKelvorTextureAddress address, bool mipmapping) const;

    /// Writes the largest level into an image file, whose extension tells its kind.
    void Write(EKelvorResult& result, UTexture2D* texture, const FString& path) const;
    /// The same with several frames, another extension than the path's, or one text about the image, which is
    /// found again by the query.
    void WriteFrames(EKelvorResult& result, const TArray<UTexture2D*>& frames, const FString& path,
                     FString extension, const FString& metadata, FString query) const;

    /// Makes an asset of the largest level, for the editor to save. A format of four bytes is stored as if it
    /// were in the order of blue, green, red and alpha.
    UTexture2D* WriteAsset(EKelvorResult& result, UTexture2D* texture, FString assetPath) const;

    /// One colour for the whole texture, made of its smallest level. The default when it fails.
    void AverageColor(EKelvorResult& result, FColor& color, UTexture2D* texture, FColor defaultColor) const;
};
