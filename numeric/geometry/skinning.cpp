/*
 * Moves vertices by the weighted sum of four bone matrices each, and makes those matrices from a
 * skeleton's pose. Pose composes the bones' transforms into a palette and hands it to Skin, which
 * picks the streams to move by what the source holds. The functions for single streams check all
 * lengths and bone indices first, because the loop at the end of the path checks nothing. Palettes
 * of 4x4 matrices are cut down to affine ones and then take the same path.
 */
#include "numeric/geometry/skinning.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/lanes.hpp"
#include "numeric/geometry/schema.hpp"

namespace orvan::numeric::geometry
{

namespace
{

/// Those without a source take no part.
struct SkinnedStreams
{
    // Has no default, since the loop moves positions at each vertex without asking for a source.
    SkinnedStream positions;
    SkinnedStream normals = {};
    SkinnedStream tangents = {};
    SkinnedStream bitangents = {};
};

/// The images of the three axes. The places that they leave hold the translation.
struct LaneMatrix
{
    // The fourth lanes of columns 0, 1 and 2 hold the translation's x, y and z.
    Lanes columns[3];
};

// A palette entry in the form that the loop blends. Without normal matrices, normalTransform stays
// zero and must not be used.
struct Bone
{
    LaneMatrix transform;
    LaneMatrix normalTransform;
};

// Normal matrices leave the translation at its default, so their fourth lanes are zero.
LaneMatrix Widen(const Matrix33& linear, const Vector3& translation = {})
{
    const auto& [x, y, z] = linear.columns;
    return {ToLanes(x, translation.x), ToLanes(y, translation.y), ToLanes(z, translation.z)};
}

/// The bones of a vertex with their weights.
struct Influences
{
    // These point into the palette, which has to outlive them.
    const Bone* bones[4];
    Lanes weights[4];

    // The member pointer selects which of the bones' two matrices is blended. Translations are
    // blended along with the axes, as they share the lanes: weights 0.75 and 0.25 on x
    // translations of 4 and 8 give 5. The weights are taken as they are, so a sum other than 1
    // scales the result.
    LaneMatrix Blend(LaneMatrix Bone::*matrix) const
    {
        const auto blend = [&](int column)
        {
            return (bones[0]->*matrix).columns[column] * weights[0] +
                   (bones[1]->*matrix).columns[column] * weights[1] +
                   (bones[2]->*matrix).columns[column] * weights[2] +
                   (bones[3]->*matrix).columns[column] * weights[3];
        };
        return {blend(0), blend(1), blend(2)};
    }
};

// Ignores the translation. The result's fourth lane holds only a mix of the translation's parts
// and is no part of the vector.
inline Lanes TransformDirection(const LaneMatrix& matrix, const Vector3& vector)
{
    return matrix.columns[0] * vector.x + matrix.columns[1] * vector.y + matrix.columns[2] * vector.z;
}

inline Lanes TransformPoint(const LaneMatrix& matrix, const Vector3& vector)
{
    const auto& [x, y, z] = matrix.columns;
    // Gathers the translation from the fourth lanes. The first shuffle gives {x[2], y[2], x[3],
    // y[3]}; the second takes the last two of these and z[3], which fills the unused fourth lane
    // as well.
    const Lanes xy = __builtin_shufflevector(x, y, 2, 6, 3, 7);
    return TransformDirection(matrix, vector) + __builtin_shufflevector(xy, z, 2, 3, 7, 7);
}

/// Looks for what would reach beyond an end, before anything is written.
void CheckBounds(std::initializer_list<SkinnedStream> streams, const BoneInfluences& influences,
                 std::size_t bonesNum)
{
    // The number of influences decides how many vertices are moved. Longer streams pass, and their
    // further elements stay untouched.
    const std::size_t count = influences.bones.size();
    CheckLength(influences.weights.size(), count);
    for (const auto& [target, source] : streams)
    {
        CheckLength(target.size(), count);
        CheckLength(source.size(), count);
    }

    // Keeps the maximum of each of the four places, so that one check at the end covers all
    // vertices: bones (1, 5, 0, 0) and (3, 2, 0, 0) give (3, 5, 0, 0), and only 5 is compared with
    // the palette's size.
    Bytes4 highest = {};
    for (const Bytes4& bones : influences.bones)
        highest = Map([](auto a, auto b) { return std::max(a, b); }, highest, bones);
    // Without vertices, highest is still zero, which an empty palette would wrongly fail on.
    if (count > 0)
        rt::bits::CheckIndex(std::max({highest.x, highest.y, highest.z, highest.w}), bonesNum);
}

/// Owns nothing: what has to be freed after a fault keeps the compiler from reordering the loop.
void SkinVertices(const SkinnedStreams& streams, const BoneInfluences& influences, const Bone* palette)
{
    // Requires that CheckBounds has passed for these streams and the palette's size, as nothing
    // below looks at a length.
    const auto [positions, normals, tangents, bitangents] = streams;
    const auto [bones, weights] = influences;
    for (std::size_t vertex = 0; vertex < bones.size(); ++vertex)
    {
        const auto& [b0, b1, b2, b3] = bones[vertex];
        const auto& [w0, w1, w2, w3] = weights[vertex];
        // Adding a number to a zero vector spreads it over all lanes, so that a weight scales a
        // whole column at once.
        const Influences own = {{palette + b0, palette + b1, palette + b2, palette + b3},
                                {Lanes{} + w0, Lanes{} + w1, Lanes{} + w2, Lanes{} + w3}};
        const LaneMatrix transform = own.Blend(&Bone::transform);
        // Each vector is read before its own place is written and isn't read again, so a stream
        // can be moved in place.
        Store(positions.target[vertex], TransformPoint(transform, positions.source[vertex]));
        if (!normals.source.empty())
            Store(normals.target[vertex],
                  TransformDirection(own.Blend(&Bone::normalTransform), normals.source[vertex]));
        if (!tangents.source.empty())
        {
            // Tangents and bitangents lie along the surface and follow the same matrix as
            // positions, while normals need their own. Only the tangents are asked for, so whoever
            // passes them must pass bitangents too.
            Store(tangents.target[vertex], TransformDirection(transform, tangents.source[vertex]));
            Store(bitangents.target[vertex], TransformDirection(transform, bitangents.source[vertex]));
        }
    }
}

// Converts the palette once, so that the loop over vertices needn't widen matrices again for each
// influence. The normal matrices must be empty or reach as far as the palette.
void SkinVertices(const SkinnedStreams& streams, const BoneInfluences& influences,
                  std::span<const Matrix34> palette, std::span<const Matrix33> normalMatrices)
{
    Array<Bone> bones(palette.size(), Bone{});
    for (std::size_t bone = 0; bone < bones.size(); ++bone)
    {
        bones[bone].transform = Widen(Linear(palette[bone]), palette[bone].columns[3]);
        if (!normalMatrices.empty())
            bones[bone].normalTransform = Widen(normalMatrices[bone]);
    }
    SkinVertices(streams, influences, bones.data());
}

void SkinWithNormals(const SkinnedStreams& streams, const BoneInfluences& influences,
                     std::span<const Matrix34> palette, std::span<const Matrix33> normalMatrices)
{
    // Declared outside the branch because normalMatrices may become a view of it, which is used
    // until the end.
    Array<Matrix33> ownNormalMatrices;
    if (normalMatrices.empty())
    {
        ownNormalMatrices.Resize(palette.size());
        ComputeNormalMatrices(ownNormalMatrices, palette);
        normalMatrices = ownNormalMatrices;
    }
    // Matters for matrices that the caller gave: they are read for each bone of the palette, used
    // by a vertex or not.
    CheckLength(normalMatrices.size(), palette.size());
    SkinVertices(streams, influences, palette, normalMatrices);
}

// Callers pass the result on as a temporary, which lives until the call that views it has
// returned.
Array<Matrix34> ToAffine(std::span<const Matrix44> palette)
{
    Array<Matrix34> affine(palette.size());
    std::ranges::transform(palette, affine.begin(), sda::Affine);
    return affine;
}

} // namespace

void ComposeBonePoses(std::span<Srt> transforms, const Skeleton& skeleton)
{
    const auto& [inverseBindPoses, poseAdjustments, parents, poses] = skeleton;
    // The poses set the number of bones; the other arrays may be longer, but not shorter.
    for (const std::size_t size :
         {transforms.size(), inverseBindPoses.size(), poseAdjustments.size(), parents.size()})
        CheckLength(size, poses.size());
    // A parent has to stand before its children: bone 2 may have parent 0 or 1, or -1 for none.
    // Other negative numbers turn into huge ones in the cast and fail as well. This runs to the
    // end before any transform is written.
    for (std::size_t bone = 0; bone < poses.size(); ++bone)
    {
        if (parents[bone] != -1)
            rt::bits::CheckIndex(static_cast<std::size_t>(parents[bone]), bone);
    }

    // A parent's transform is complete when its children need it. They inherit everything but its scale,
    // which only moves them.
    for (std::size_t bone = 0; bone < poses.size(); ++bone)
    {
        // The parent's transform already contains its pose adjustment, so children inherit that
        // too.
        const Srt parent = parents[bone] == -1 ? Srt() : transforms[parents[bone]];
        Srt posed = Compose({.rotation = parent.rotation}, poses[bone]);
        // Replaces the translation, since the line above knows only the parent's rotation. Here
        // the parent's scale counts: under one of 2, a child's offset of 1 becomes 2, but the
        // child's own size stays.
        posed.translation = TransformPoint(parent, poses[bone].translation);
        transforms[bone] = Compose(posed, poseAdjustments[bone]);
    }
    // Needs a loop of its own: with the inverse bind pose already applied, a parent's transform
    // would no longer be the one that its children build on.
    for (std::size_t bone = 0; bone < poses.size(); ++bone)
        transforms[bone] = Compose(transforms[bone], inverseBindPoses[bone]);
}

void ComputeNormalMatrices(std::span<Matrix33> normalMatrices, std::span<const Matrix34> palette)
{
    // The transform below writes through a bare iterator, so the target's length has to be settled
    // here.
    CheckLength(normalMatrices.size(), palette.size());
    std::ranges::transform(palette, normalMatrices.begin(),
                           [](const Matrix34& transform) { return NormalMatrix(Linear(transform)); });
}

void ComputeNormalMatrices(std::span<Matrix33> normalMatrices, std::span<const Matrix44> palette)
{
    ComputeNormalMatrices(normalMatrices, ToAffine(palette));
}

void SkinPositions(const SkinnedStream& positions, const BoneInfluences& influences,
                   std::span<const Matrix34> palette)
{
    CheckBounds({positions}, influences, palette.size());
    // The normals' source stays empty, so the loop never reads the normal transforms that are
    // missing here.
    SkinVertices({positions}, influences, palette, {});
}

void SkinPositions(const SkinnedStream& positions, const BoneInfluences& influences,
                   std::span<const Matrix44> palette)
{
    SkinPositions(positions, influences, ToAffine(palette));
}

void SkinPositionsNormals(const SkinnedStream& positions, const SkinnedStream& normals,
                          const BoneInfluences& influences, std::span<const Matrix34> palette,
                          std::span<const Matrix33> normalMatrices)
{
    // Comes before SkinWithNormals so that a bad stream fails before normal matrices are computed.
    CheckBounds({positions, normals}, influences, palette.size());
    SkinWithNormals({positions, normals}, influences, palette, normalMatrices);
}

void SkinPositionsNormals(const SkinnedStream& positions, const SkinnedStream& normals,
                          const BoneInfluences& influences, std::span<const Matrix44> palette,
                          std::span<const Matrix33> normalMatrices)
{
    SkinPositionsNormals(positions, normals, influences, ToAffine(palette), normalMatrices);
}

void SkinPositionsFrames(const SkinnedStream& positions, const SkinnedStream& normals,
                         const SkinnedStream& tangents, const SkinnedStream& bitangents,
                         const BoneInfluences& influences, std::span<const Matrix34> palette,
                         std::span<const Matrix33> normalMatrices)
{
    CheckBounds({positions, normals, tangents, bitangents}, influences, palette.size());
    SkinWithNormals({positions, normals, tangents, bitangents}, influences, palette, normalMatrices);
}

void SkinPositionsFrames(const SkinnedStream& positions, const SkinnedStream& normals,
                         const SkinnedStream& tangents, const SkinnedStream& bitangents,
                         const BoneInfluences& influences, std::span<const Matrix44> palette,
                         std::span<const Matrix33> normalMatrices)
{
    SkinPositionsFrames(positions, normals, tangents, bitangents, influences, ToAffine(palette),
                        normalMatrices);
}

void Skin(TagTree& target, const TagTree& source, std::span<const Matrix34> palette,
          std::span<const Matrix33> normalMatrices)
{
    // The influences come from the source alone; the target only receives vectors.
    const BoneInfluences influences = {Fetch(source, kBoneIndices), Fetch(source, kBoneWeights)};
    const auto fetch = [&](const auto& stream) {
        return SkinnedStream{Fetch(target, stream), Fetch(source, stream)};
    };

    // Tangents without bitangents, or the reverse, are passed over, and the target's streams of
    // that kind keep what they hold.
    if (Find(source, kTangents) && Find(source, kBitangents))
        SkinPositionsFrames(fetch(kPositions), fetch(kNormals), fetch(kTangents), fetch(kBitangents),
                            influences, palette, normalMatrices);
    else if (Find(source, kNormals))
        SkinPositionsNormals(fetch(kPositions), fetch(kNormals), influences, palette, normalMatrices);
    else
        SkinPositions(fetch(kPositions), influences, palette);
}

void Skin(TagTree& target, const TagTree& source, std::span<const Matrix44> palette,
          std::span<const Matrix33> normalMatrices)
{
    Skin(target, source, ToAffine(palette), normalMatrices);
}

void Pose(TagTree& target, const TagTree& source, std::span<const Srt> pose)
{
    // The pose's length decides the number of bones. A vertex that refers to a bone beyond it
    // fails in the bounds check of the skinning functions.
    Array<Srt> transforms(pose.size());
    ComposeBonePoses(transforms, {Fetch(source, kInverseBindPose), Fetch(source, kPoseAdjustments),
                                  Fetch(source, kBoneParents), pose});

    Array<Matrix34> palette(pose.size());
    std::ranges::transform(transforms, palette.begin(),
                           [](const Srt& transform) { return Affine(ToMatrix(transform)); });
    // No normal matrices are given, so they are derived from this palette if the source's normals
    // are moved.
    Skin(target, source, palette);
}

void Pose(TagTree& target, const TagTree& source)
{
    Pose(target, source, Fetch(source, kPose));
}

} // namespace orvan::numeric::geometry
