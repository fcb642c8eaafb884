#pragma once

#include "engine/core/color.hpp"
#include "engine/core/containers.hpp"
#include "engine/texture/texture.hpp"

namespace orvan::kelvor
{

/// The pixels of a level as colours, without regard to colour spaces. Of a compressed block there is one
/// colour, the mean of the two that it mixes. Raises NotImplementedError "pixel format is not supported", and
/// ValueError "texture object is invalid" for fewer pixels than the size tells.
TArray<FColor> UnpackColors(EPixelFormat format, const FTexture2DMipMap& mip);

} // namespace orvan::kelvor
