/*
 * Declares the class of textures and tells from the pixel format whether one can be transparent.
 */
#include "engine/texture/texture.hpp"

#include "engine/object/declare.hpp"

const UClass& UTexture2D::StaticClass()
{
    static const UClass type =
        declare::Class<UTexture2D, UObject>({"/Script/Engine", "texture/texture"}, "Texture2D");
    return type;
}

// Goes by the format, not by the pixels, so an opaque picture in PF_DXT1 counts too. Without
// platform data the format is PF_Unknown, which gives false.
bool UTexture2D::HasAlphaChannel() const
{
    switch (GetPixelFormat())
    {
    case PF_A32B32G32R32F:
    case PF_B8G8R8A8:
    case PF_DXT1:
    case PF_DXT3:
    case PF_DXT5:
    case PF_FloatRGBA:
    case PF_A16B16G16R16:
    case PF_A8:
    case PF_R16G16B16A16_UINT:
    case PF_R16G16B16A16_SINT:
    case PF_R8G8B8A8:
    case PF_A8R8G8B8:
    case PF_BC7:
    case PF_R8G8B8A8_UINT:
    case PF_R8G8B8A8_SNORM:
    case PF_R16G16B16A16_UNORM:
    case PF_R16G16B16A16_SNORM:
        return true;
    default:
        return false;
    }
}
