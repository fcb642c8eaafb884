/*
 * Reads back what has been drawn into a render target, and declares the class of such textures.
 */
#include "engine/texture/render_target.hpp"

#include "engine/object/declare.hpp"
#include "engine/render/command.hpp"

bool FRenderTarget::ReadPixels(TArray<FColor>& colors) const
{
    // Without this, the copy could meet the render thread still writing the pixels.
    FRenderThread::Flush();
    colors = Pixels;
    return !colors.empty();
}

const UClass& UTextureRenderTarget2D::StaticClass()
{
    static const UClass type = declare::Class<UTextureRenderTarget2D, UObject>(
        {"/Script/Engine", "texture/render_target"}, "TextureRenderTarget2D");
    return type;
}
