#pragma once

#include "engine/core/color.hpp"
#include "engine/core/containers.hpp"
#include "engine/texture/texture.hpp"

/// What has been drawn into a render target.
class FRenderTarget
{
public:
    /// Waits until all that is queued has been drawn. False when there is nothing to be read.
    bool ReadPixels(TArray<FColor>& colors) const;

    /// For the render thread, row by row.
    TArray<FColor> Pixels;
};

/// A texture that the render thread draws into.
class UTextureRenderTarget2D : public UObject, public FTextureSettings
{
public:
    static const UClass& StaticClass();

    /// Null before it is first drawn into.
    FRenderTarget* GameThread_GetRenderTargetResource() const { return Resource.get(); }

    std::int32_t SizeX = 0;
    std::int32_t SizeY = 0;
    std::unique_ptr<FRenderTarget> Resource;
};
