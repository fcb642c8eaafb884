#include "numeric/geometry/skinning.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/lanes.hpp"
#include "numeric/geometry/schema.hpp"

namespace orvan::numeric::geometry
{

namespace
{

/// A stream of both meshes. It takes no part when it is empty.
struct SkinnedStream
{
    std::span<const Vector3> source;
    std::span<Vector3> target;
};

struct SkinnedStreams
{
    SkinnedStream positions;
    SkinnedStream normals = {};
    SkinnedStream tangents = {};
    SkinnedStream bitangents = {};
};

template <int C>
struct LaneMatrix
{
    Lanes columns[C];
};

template <int C>
Array<LaneMatrix<C>> Widen(std::span<const sda::Matrix<3, C>> matrices)
{
    Array<LaneMatrix<C>> result(matrices.size());
    for (std::size_t matrix = 0; matrix < matrices.size(); ++matrix)
    {
        for (int column = 0; column < C; ++column)
            result[matrix].columns[column] = ToLanes(matrices[matrix].columns[column]);
    }
    return result;
}

template <int C>
inline LaneMatrix<C> BlendMatrices(const LaneMatrix<C>* matrices, const Bytes4& bones, const Vector4& weights)
{
    LaneMatrix<C> blend;
#pragma GCC unroll 4
    for (int column = 0; column < C; ++column)
    {
        blend.columns[column] =
            matrices[bones.x].columns[column] * weights.x + matrices[bones.y].columns[column] * weights.y +
            matrices[bones.z].columns[column] * weights.z + matrices[bones.w].columns[column] * weights.w;
    }
    return blend;
}

template <int C>
inline Lanes TransformDirection(const LaneMatrix<C>& matrix, const Vector3& vector)
{
    return matrix.columns[0] * vector.x + matrix.columns[1] * vector.y + matrix.columns[2] * vector.z;
}

void CheckInfluences(const BoneInfluences& influences, std::size_t bonesNum)
{
    CheckLength(influences.weights.size(), influences.bones.size());
    Bytes4 highest = {};
    for (const Bytes4& bones : influences.bones)
        highest = Map([](auto a, auto b) { return std::max(a, b); }, highest, bones);
    if (!influences.bones.empty())
        rt::bits::CheckIndex(std::max({highest.x, highest.y, highest.z, highest.w}), bonesNum);
}

void SkinVertices(const SkinnedStreams& streams, const BoneInfluences& influences,
                  std::span<const Matrix34> palette, std::span<const Matrix33> normalMatrices)
{
    const auto [positions, normals, tangents, bitangents] = streams;
    const auto [bones, weights] = influences;
    const auto transforms = Widen(palette);
    const auto normalTransforms = Widen(normalMatrices);
    for (std::size_t vertex = 0; vertex < bones.size(); ++vertex)
    {
        const auto transform = BlendMatrices(transforms.data(), bones[vertex], weights[vertex]);
        positions.target[vertex] =
            ToVector(TransformDirection(transform, positions.source[vertex]) + transform.columns[3]);
        if (!normals.source.empty())
        {
            const auto normalTransform =
                BlendMatrices(normalTransforms.data(), bones[vertex], weights[vertex]);
            normals.target[vertex] = ToVector(TransformDirection(normalTransform, normals.source[vertex]));
        }
        if (!tangents.source.empty())
        {
            tangents.target[vertex] = ToVector(TransformDirection(transform, tangents.source[vertex]));
            bitangents.target[vertex] = ToVector(TransformDirection(transform, bitangents.source[vertex]));
        }
    }
}

} // namespace

void ComposeBonePoses(std::span<Srt> transforms, const Skeleton& skeleton)
{
    const auto& [inverseBindPoses, poseAdjustments, parents, poses] = skeleton;
    for (const std::size_t size :
         {transforms.size(), inverseBindPoses.size(), poseAdjustments.size(), parents.size()})
        CheckLength(size, poses.size());
    for (std::size_t bone = 0; bone < poses.size(); ++bone)
    {
        if (parents[bone] != -1)
            rt::bits::CheckIndex(static_cast<std::size_t>(parents[bone]), bone);
    }

    // A parent's transform is complete when its children need it. They inherit everything but its scale,
    // which only moves them.
    for (std::size_t bone = 0; bone < poses.size(); ++bone)
    {
        const Srt parent = parents[bone] == -1 ? Srt() : transforms[parents[bone]];
        Srt posed = Compose({.rotation = parent.rotation}, poses[bone]);
        posed.translation = TransformPoint(parent, poses[bone].translation);
        transforms[bone] = Compose(posed, poseAdjustments[bone]);
    }
    for (std::size_t bone = 0; bone < poses.size(); ++bone)
        transforms[bone] = Compose(transforms[bone], inverseBindPoses[bone]);
}

void ComputeNormalMatrices(std::span<Matrix33> normalMatrices, std::span<const Matrix34> palette)
{
    CheckLength(normalMatrices.size(), palette.size());
    std::ranges::transform(palette, normalMatrices.begin(),
                           [](const Matrix34& transform) { return NormalMatrix(Linear(transform)); });
}

void SkinPositions(std::span<Vector3> target, std::span<const Vector3> positions,
                   const BoneInfluences& influences, std::span<const Matrix34> palette)
{
    CheckInfluences(influences, palette.size());
    CheckLength(positions.size(), influences.bones.size());
    CheckLength(target.size(), influences.bones.size());
    SkinVertices({{positions, target}}, influences, palette, {});
}

void Skin(TagTree& target, const TagTree& source, std::span<const Matrix34> palette,
          std::span<const Matrix33> normalMatrices)
{
    const BoneInfluences influences = {Fetch(source, kBoneIndices), Fetch(source, kBoneWeights)};
    CheckInfluences(influences, palette.size());
    const auto fetch = [&](const auto& stream)
    {
        const SkinnedStream skinned = {Fetch(source, stream), Fetch(target, stream)};
        CheckLength(skinned.source.size(), influences.bones.size());
        CheckLength(skinned.target.size(), influences.bones.size());
        return skinned;
    };

    SkinnedStreams streams = {fetch(kPositions)};
    const bool hasFrames = Find(source, kTangents) && Find(source, kBitangents);
    if (hasFrames)
    {
        streams.tangents = fetch(kTangents);
        streams.bitangents = fetch(kBitangents);
    }
    Array<Matrix33> ownNormalMatrices;
    if (hasFrames || Find(source, kNormals))
    {
        streams.normals = fetch(kNormals);
        if (normalMatrices.empty())
        {
            ownNormalMatrices.Resize(palette.size());
            ComputeNormalMatrices(ownNormalMatrices, palette);
            normalMatrices = ownNormalMatrices;
        }
        CheckLength(normalMatrices.size(), palette.size());
    }
    SkinVertices(streams, influences, palette, normalMatrices);
}

void Skin(TagTree& target, const TagTree& source, std::span<const Matrix44> palette,
          std::span<const Matrix33> normalMatrices)
{
    Array<Matrix34> affine(palette.size());
    std::ranges::transform(palette, affine.begin(), sda::Affine);
    Skin(target, source, affine, normalMatrices);
}

void Pose(TagTree& target, const TagTree& source, std::span<const Srt> pose)
{
    Array<Srt> transforms(pose.size());
    ComposeBonePoses(transforms, {Fetch(source, kInverseBindPose), Fetch(source, kPoseAdjustments),
                                  Fetch(source, kBoneParents), pose});

    Array<Matrix34> palette(pose.size());
    std::ranges::transform(transforms, palette.begin(),
                           [](const Srt& transform) { return Affine(ToMatrix(transform)); });
    Skin(target, source, palette);
}

void Pose(TagTree& target, const TagTree& source)
{
    Pose(target, source, Fetch(source, kPose));
}

} // namespace orvan::numeric::geometry
