#pragma once

#include "engine/render/scene.hpp"

#include <filesystem>

namespace orvan::studio
{

/// Paints what a frame has drawn, and nothing else. Materials are known by their names: "Skin", "Blouse" and
/// "Skirt". The target is what the camera looks at, in the editor's axes.
void SavePhoto(const FDrawnFrame& frame, const FVector& target, const std::filesystem::path& path);

} // namespace orvan::studio
