#pragma once

#include "engine/render/scene.hpp"
#include "samples/studio/paint.hpp"

#include <map>
#include <string>

namespace orvan::studio
{

/// By the names of materials.
using Paints = std::map<std::string, Paint>;

/// Paints what a frame has drawn, and nothing else, to a PNG file. The target is what the camera looks at, in
/// the editor's axes.
void SavePhoto(const FDrawnFrame& frame, const FVector& target, const Paints& paints, int width,
               const std::string& path);

} // namespace orvan::studio
