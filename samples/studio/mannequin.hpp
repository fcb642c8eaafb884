#pragma once

#include "engine/world/mesh_asset.hpp"
#include "samples/studio/figure.hpp"

namespace orvan::studio
{

/// The figure as an asset of the editor. Its bones are bound at the origin.
USkeletalMesh* MakeSkeletalMesh(const Figure& figure);

/// The transforms of its bones at a time after the first step of a walk.
TArray<FTransform> MakePose(float seconds);

} // namespace orvan::studio
