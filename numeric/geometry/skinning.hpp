#pragma once

#include "numeric/geometry/transform.hpp"
#include "runtime/bits/container/ttree/core.hpp"

#include <span>

// Meshes that follow their bones. A palette holds a transform for each bone, from the space in which the mesh
// was bound to the posed one.
//
// Streams that are too short, and indices of bones that aren't there, raise diag::LookupError "index is out
// of range" before anything is written.

namespace orvan::numeric::geometry
{

/// The skeleton, with an element for each bone.
struct Skeleton
{
    std::span<const Srt> inverseBindPoses;
    std::span<const Srt> poseAdjustments;
    std::span<const int> parents;
    std::span<const Srt> poses;
};

/// Four bones for each vertex, and the share that each of them has.
struct BoneInfluences
{
    std::span<const Bytes4> bones;
    std::span<const Vector4> weights;
};

/// Writes the transform of every bone that has a pose.
void ComposeBonePoses(std::span<Srt> transforms, const Skeleton& skeleton);

/// Where the vectors of a stream go, and where they come from.
struct SkinnedStream
{
    std::span<Vector3> target;
    std::span<const Vector3> source;
};

/// Writes the matrix that turns normals for every transform.
void ComputeNormalMatrices(std::span<Matrix33> normalMatrices, std::span<const Matrix34> palette);
void ComputeNormalMatrices(std::span<Matrix33> normalMatrices, std::span<const Matrix44> palette);

// These move every vertex that has influences. Normals don't keep their lengths. Normal matrices are computed
// when none are given.

void SkinPositions(const SkinnedStream& positions, const BoneInfluences& influences,
                   std::span<const Matrix34> palette);
void SkinPositions(const SkinnedStream& positions, const BoneInfluences& influences,
                   std::span<const Matrix44> palette);

void SkinPositionsNormals(const SkinnedStream& positions, const SkinnedStream& normals,
                          const BoneInfluences& influences, std::span<const Matrix34> palette,
                          std::span<const Matrix33> normalMatrices = {});
void SkinPositionsNormals(const SkinnedStream& positions, const SkinnedStream& normals,
                          const BoneInfluences& influences, std::span<const Matrix44> palette,
                          std::span<const Matrix33> normalMatrices = {});

void SkinPositionsFrames(const SkinnedStream& positions, const SkinnedStream& normals,
                         const SkinnedStream& tangents, const SkinnedStream& bitangents,
                         const BoneInfluences& influences, std::span<const Matrix34> palette,
                         std::span<const Matrix33> normalMatrices = {});
void SkinPositionsFrames(const SkinnedStream& positions, const SkinnedStream& normals,
                         const SkinnedStream& tangents, const SkinnedStream& bitangents,
                         const BoneInfluences& influences, std::span<const Matrix44> palette,
                         std::span<const Matrix33> normalMatrices = {});

/// Moves the source's positions, its normals if it has them, and its tangents and bitangents if it has both,
/// into the same streams of the target, which must be there.
void Skin(TagTree& target, const TagTree& source, std::span<const Matrix34> palette,
          std::span<const Matrix33> normalMatrices = {});
void Skin(TagTree& target, const TagTree& source, std::span<const Matrix44> palette,
          std::span<const Matrix33> normalMatrices = {});

/// Skins the source by its skeleton, in the given pose or in the one that it has.
void Pose(TagTree& target, const TagTree& source, std::span<const Srt> pose);
void Pose(TagTree& target, const TagTree& source);

} // namespace orvan::numeric::geometry
