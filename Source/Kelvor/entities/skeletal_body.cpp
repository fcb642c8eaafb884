/*
 * Joins skinned mesh parts into one body document and calculates the matrices that move its bones.
 * AddToBody is called once for each part: it appends the part's streams behind those already
 * there, shifts its triangles by the number of earlier vertices and records it as a component.
 * Bone indices are rewritten to the leader's numbering, so that parts with different skeletons can
 * share one palette from MakePalette.
 */
#include "Source/Kelvor/entities/skeletal_body.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/normals.hpp"
#include "numeric/geometry/schema.hpp"

#include <algorithm>
#include <numeric>

namespace orvan::kelvor
{

using namespace numeric::geometry;
using numeric::Bytes4;
using numeric::Triangle;
using numeric::Vector2;
using numeric::Vector3;

namespace
{

/// Appends elements to a stream, which then has `count` of them. Missing ones are zero.
template <typename Path, typename Elements, typename Convert>
void Append(TagTree& body, const Path& path, std::size_t count, const Elements& elements,
            const Convert& convert)
{
    // The former length has to be read before the resize, as it marks where the new elements
    // begin. `count` must not be less than it. If a stream of 100 grows to 150 with 30 elements
    // given, 100 to 129 are converted and 130 to 149 are zero.
    auto* const former = TryFetch(body, path);
    const std::size_t start = former ? former->size() : 0;
    auto& stream = FetchResized(body, path, count);
    std::fill(stream.begin() + start, stream.end(), std::remove_cvref_t<decltype(stream[0])>{});
    std::transform(elements.begin(), elements.begin() + std::min(elements.size(), count - start),
                   stream.begin() + start, convert);
}

/// The leader's number for each bone. Bones that it hasn't, or whose number takes more than a byte, follow
/// their parent.
std::vector<std::uint8_t> MapBones(const TArray<FBone>& bones, const TArray<FBone>& leaderBones)
{
    // A search without success yields the number of leader bones, which is never below this limit,
    // so one comparison covers both missing bones and numbers above 255.
    const auto countable = std::min<std::ptrdiff_t>(std::ssize(leaderBones), 256);
    std::vector<std::uint8_t> mapping;
    for (const FBone& bone : bones)
    {
        const auto number = std::ranges::find(leaderBones, bone.name, &FBone::name) - leaderBones.begin();
        // A parent counts only if it stands earlier in the list, since its number has to be known
        // by now. If the leader has root and arm, then root, arm and a finger below arm map to 0,
        // 1 and 1. A bone with neither a number nor such a parent gets 0.
        const bool hasParent = IsInside(bone.parent, mapping.size());
        mapping.push_back(number < countable ? static_cast<std::uint8_t>(number)
                          : hasParent        ? mapping[static_cast<std::size_t>(bone.parent)]
                                             : 0);
    }
    return mapping;
}

} // namespace

void AddToBody(TagTree& body, const FSkeletalMeshLOD& part, const TArray<FBone>& bones,
               const TArray<FBone>& leaderBones)
{
    // Taken before the positions are appended, because the triangles and the component's mapping
    // below need the number of earlier vertices.
    const auto* const former = TryFetch(body, kPositions);
    const int start = former ? static_cast<int>(former->size()) : 0;
    const std::size_t count = static_cast<std::size_t>(start) + part.positions.size();
    const std::vector<std::uint8_t> mapping = MapBones(bones, leaderBones);
    const auto mapBone = [&](std::uint8_t bone) { return bone < mapping.size() ? mapping[bone] : bone; };

    Append(body, kPositions, count, part.positions, SwapAxes);
    Append(body, kNormals, count, part.normals, SwapAxes);
    // A texture without any area would be taken for one, and no garment could find its place in it.
    if (!part.uvs.empty() || Find(body, kUv0s))
        Append(body, kUv0s, count, part.uvs, [](const Vector2& uv) { return Vector2{uv.x, 1 - uv.y}; });
    Append(body, kBoneIndices, count, part.boneIndices,
           [&](const Bytes4& four) {
               return Bytes4{mapBone(four.x), mapBone(four.y), mapBone(four.z), mapBone(four.w)};
           });
    Append(body, kBoneWeights, count, part.boneWeights, std::identity());

    const auto* const formerTriangles = TryFetch(body, kTriangles);
    const std::size_t triangles = (formerTriangles ? formerTriangles->size() : 0) + part.triangles.size();
    Append(body, kTriangles, triangles, part.triangles,
           [start](const Triangle& triangle) {
               // A part counts its vertices from 0: behind 100 earlier ones, its triangle 0, 1, 2
               // becomes 100, 101, 102.
               return Triangle{triangle.x + start, triangle.y + start, triangle.z + start};
           });

    // The component keeps the part's own numbering in its triangles, and its mapping leads from
    // there to the body's vertices.
    TagTree& component = Merge(body, kComponents).Append("").tree;
    std::ranges::copy(part.triangles, FetchResized(component, kTriangles, part.triangles.size()).begin());
    auto& vertices = FetchResized(component, kVertexMapping, part.positions.size());
    std::iota(vertices.begin(), vertices.end(), start);

    // Calculated anew for the whole body with each part, from the joined triangles and positions,
    // so these must be appended first.
    auto& tangents = FetchResized(body, kTangents, count);
    auto& bitangents = FetchResized(body, kBitangents, count);
    const auto* const uvs = TryFetch(std::as_const(body), kUv0s);
    AccumulateTriangleFrames({.tangents = tangents, .bitangents = bitangents},
                             Fetch(std::as_const(body), kTriangles), Fetch(std::as_const(body), kPositions),
                             uvs ? std::span<const Vector2>(*uvs) : std::span<const Vector2>());
    for (const auto stream : {std::span<Vector3>(tangents), std::span<Vector3>(bitangents)})
        std::ranges::transform(stream, stream.begin(),
                               [](const Vector3& vector) { return Normalized(vector); });
}

// Entry n belongs to bones[n]. For a body from AddToBody, that fits only with the leader's bones,
// whose numbers it stores.
std::vector<numeric::Matrix34> MakePalette(const TArray<FBone>& bones, const TArray<FTransform>& pose)
{
    const auto toDocument = [](const FVector& vector) { return SwapAxes(Convert<float>(vector)); };
    std::vector<numeric::Matrix34> palette;
    for (std::size_t bone = 0; bone < bones.size(); ++bone)
    {
        const FTransform& bound = bones[bone].bindPose;
        // Undoes the bind pose, then applies the present one. A bone without a pose uses its bind
        // pose for both and so stays where it is.
        const FTransform move = (bone < pose.size() ? pose[bone] : bound) * bound.Inverse();
        // The columns are the images of the x, z and y axes, in this order, because the document
        // has the last two exchanged. Each image is converted as well, so the matrix both takes
        // and gives document vectors.
        palette.push_back(
            {{toDocument(move.TransformVector({1, 0, 0})), toDocument(move.TransformVector({0, 0, 1})),
              toDocument(move.TransformVector({0, 1, 0})), toDocument(move.translation)}});
    }
    return palette;
}

} // namespace orvan::kelvor
