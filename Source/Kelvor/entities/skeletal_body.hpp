#pragma once

#include "engine/world/mesh_asset.hpp"
#include "numeric/geometry/matrix.hpp"
#include "runtime/bits/container/ttree/core.hpp"

#include <vector>

namespace orvan::kelvor
{

/// Adds a skeletal mesh to a body: its vertices behind those that are there, and a component with its
/// triangles. Bones are known by the names that they have in the leader's mesh.
void AddToBody(TagTree& body, const FSkeletalMeshLOD& part, const TArray<FBone>& bones,
               const TArray<FBone>& leaderBones);

/// How each bone moves the vertices that were bound to it, in the axes of documents. Bones without a pose
/// stay where they were bound.
std::vector<numeric::Matrix34> MakePalette(const TArray<FBone>& bones, const TArray<FTransform>& pose);

} // namespace orvan::kelvor
