#include "samples/studio/mannequin.hpp"

#include "numeric/geometry/normals.hpp"
#include "numeric/geometry/schema.hpp"

#include <algorithm>

namespace orvan::studio
{

USkeletalMesh* MakeSkeletalMesh(const Figure& figure)
{
    using numeric::geometry::SwapAxes;
    auto* const mesh = NewObject<USkeletalMesh>();
    for (std::size_t bone = 0; bone < Walk(0).size(); ++bone)
        mesh->bones.push_back({FName("Bone", static_cast<std::int32_t>(bone + 1)), -1, {}});
    FSkeletalMeshLOD& lod = mesh->lods.emplace_back();
    std::ranges::transform(figure.positions, std::back_inserter(lod.positions), SwapAxes);
    std::vector<numeric::Vector3> normals(figure.positions.size());
    numeric::geometry::AccumulateTriangleNormals(normals, figure.triangles, figure.positions);
    std::ranges::transform(normals, std::back_inserter(lod.normals), SwapAxes);
    lod.boneIndices = figure.bones;
    lod.boneWeights = figure.weights;
    lod.triangles = figure.triangles;
    return mesh;
}

TArray<FTransform> MakePose(float seconds)
{
    TArray<FTransform> pose;
    for (const numeric::Matrix34& bone : Walk(seconds))
    {
        const auto& [x, y, z, translation] = bone.columns;
        const numeric::Quaternion rotation = numeric::sda::RotationQuaternion(x, y, z);
        // Documents have two axes the other way round, which also turns the sense of rotations.
        pose.push_back({{-rotation.w, rotation.x, rotation.z, rotation.y},
                        {translation.x, translation.z, translation.y},
                        {1, 1, 1}});
    }
    return pose;
}

} // namespace orvan::studio
