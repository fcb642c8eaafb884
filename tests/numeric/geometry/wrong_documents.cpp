// Every operation on documents with a wrong index or a wrong length in one of their streams. The sanitizers
// watch the memory; here it is checked that no operation stores anything undefined.

#include "numeric/geometry/mesh.hpp"
#include "numeric/geometry/resnapping.hpp"
#include "numeric/geometry/skinning.hpp"
#include "numeric/geometry/snapping.hpp"
#include "numeric/geometry/topology.hpp"
#include "runtime/bits/container/ttree/rewrite.hpp"
#include "runtime/bits/error/error.hpp"
#include "tests/numeric/mesh.hpp"
#include "tests/support/tree.hpp"

#include <climits>
#include <gtest/gtest.h>

#include <cmath>

namespace orvan::numeric::geometry
{

namespace
{

using rt::bits::ttree::PathExpr;

// Streams that can be read as 32-bit integers. In kBoneIndices one such integer covers the four
// byte indices of a vertex.
constexpr PathExpr<3> kIntegerStreams[] = {
    kTriangles, kSnapIndices, kWeldingMapping, kVertexMapping, kFaceMapping, kBoneParents, kBoneIndices,
};
// These consist of floats throughout, Srt values included, so ExpectDefined can read each as a
// flat array.
constexpr PathExpr<3> kFloatStreams[] = {
    kPositions,   kNormals, kTangents,        kBitangents,
    kUv0s,        kSnapUvs, kSnapHeights,     kSnapBarycentrics,
    kBoneWeights, kPose,    kPoseAdjustments, kInverseBindPose,
};

/// A square of two triangles with every stream; as a garment it is on itself.
TagTree MakeCompleteMesh()
{
    // Every count is small and known: four vertices, two triangles, two bones. The wrong values in
    // MakeWrongMeshes are chosen to fall just past these.
    TagTree mesh = MakeMesh({{0, 0, 0}, {2, 0, 0}, {0, 2, 0}, {2, 2, 0}}, {{0, 1, 2}, {1, 3, 2}});
    MergeAssign(mesh, kUv0s, {{0, 0}, {1, 0}, {0, 1}, {1, 1}});
    // The body is a copy, because the mesh is written to while the body is read.
    SnapByUvs(mesh, TagTree(mesh), true);
    MergeAssign(mesh, kBoneIndices, Array<Bytes4, PaletteIndicesTag>(4, {0, 1, 0, 1}));
    MergeAssign(mesh, kBoneWeights, Array<Vector4, PaletteWeightsTag>(4, {0.5f, 0.5f, 0, 0}));
    // Bone 1 hangs on bone 0, so a spoiled parent also affects a chain.
    MergeAssign(mesh, kBoneParents, {-1, 0});
    MergeAssign(mesh, kPose, {Srt(), Srt()});
    MergeAssign(mesh, kPoseAdjustments, {Srt(), Srt()});
    MergeAssign(mesh, kInverseBindPose, {Srt(), Srt()});
    // Needs the positions, triangles and texture coordinates from above to derive the rest.
    CompleteStreams(mesh, MakeMask({kWeldingMapping, kNormals, kTangents, kBitangents, kComponents}));
    MergeAssign(mesh, kVertexMapping, {0, 1, 2, 3});
    MergeAssign(mesh, kFaceMapping, {0, 1});
    return mesh;
}

/// The mesh with each of its streams spoiled in each way.
std::vector<std::pair<std::string, TagTree>> MakeWrongMeshes()
{
    // Seven integer streams with eleven faults each and twelve float streams with six each make
    // 149 meshes. Each one differs from the complete mesh in a single stream, so a failure points
    // to its cause.
    const TagTree mesh = MakeCompleteMesh();
    std::vector<std::pair<std::string, TagTree>> meshes;
    const auto add = [&](const PathExpr<3>& stream, const std::string& fault, const Array<char>& payload)
    {
        const rt::bits::ttree::Path path(stream);
        meshes.emplace_back(std::string(path.ToText()) + " " + fault, mesh);
        // Replaces just the bytes and leaves the rest of the node as it was.
        Resolve(meshes.back().second, path).payload = payload;
    };

    const auto addLengths = [&](const PathExpr<3>& stream)
    {
        const std::size_t size = Resolve(mesh, stream).payload.size();
        // Empty, half, one byte short and double. One byte less leaves no whole number of
        // elements: the positions take 48 bytes, so the lengths are 0, 24, 47 and 96.
        for (const std::size_t wrong : {std::size_t{0}, size / 2, size - 1, size * 2})
        {
            Array<char> payload = Resolve(mesh, stream).payload;
            // Bytes added at the end are zeros, so the longer stream has defined contents.
            payload.Resize(wrong, 0);
            add(stream, "of " + std::to_string(wrong) + " bytes", payload);
        }
        meshes.emplace_back("missing", mesh);
        // A stream that is absent takes another path than one that is there but empty.
        Erase(meshes.back().second, stream);
    };
    for (const PathExpr<3>& stream : kIntegerStreams)
    {
        addLengths(stream);
        // 2 is the first index past the triangles and bones, 4 the first past the vertices. -1 is
        // a legal value in some streams, where it means none, and -2 is not. The extremes would
        // overflow if an operation added to or multiplied them unchecked.
        for (const int wrong : {-1, -2, INT_MIN, INT_MAX, 2, 4})
        {
            TagTree node = Resolve(mesh, stream);
            // The second integer exists in each of these streams, as even the shortest have two.
            // The node is a copy, so the complete mesh stays as it is for the next fault.
            Fetch<Array<int>>(node)[1] = wrong;
            add(stream, "with " + std::to_string(wrong), node.payload);
        }
    }
    for (const PathExpr<3>& stream : kFloatStreams)
    {
        addLengths(stream);
        // Zeros are finite but degenerate: triangles without an area, scales of 0 and quaternions
        // of length 0, all of which invite a division by zero.
        add(stream, "of zeros", Array<char>(Resolve(mesh, stream).payload.size(), 0));
    }
    return meshes;
}

void ExpectDefined(const TagTree& mesh, const std::string& name)
{
    for (const PathExpr<3>& stream : kFloatStreams)
    {
        // A stream that can't be fetched as floats is passed over, since an operation may leave it
        // missing or at its wrong length. Integers aren't checked, as no bit pattern of theirs is
        // undefined.
        const auto* const floats = TryFetch<Array<float>>(mesh, stream);
        EXPECT_TRUE(!floats || std::ranges::all_of(*floats, [](float value) { return std::isfinite(value); }))
            << name << ": " << std::string(rt::bits::ttree::Path(stream).ToText());
    }
}

using Operation = void (*)(TagTree& mesh, const TagTree& other);

// Each operation changes its first mesh in place and only reads the other. The lambdas capture
// nothing, so they convert to plain function pointers and the table can be constexpr.
constexpr std::pair<const char*, Operation> kOperations[] = {
    {"snap", [](TagTree& mesh, const TagTree& other) { SnapByUvs(mesh, other, true); }},
    {"complete places", [](TagTree& mesh, const TagTree& other) { SnapByUvs(mesh, other, false); }},
    {"resnap", [](TagTree& mesh, const TagTree& other)
     { Resnap(mesh, other, Tree("Smooth{HeightLimits{=1, =1}}, UpdateNormals")); }},
    {"pose", [](TagTree& mesh, const TagTree& other) { Pose(mesh, other); }},
    {"complete",
     [](TagTree& mesh, const TagTree&)
     {
         // Keeps just the sources, so that CompleteStreams has to derive the other streams instead
         // of finding them in place.
         TagTree bare;
         CopyFiltered(bare, MakeMask({kPositions, kTriangles, kUv0s}), mesh);
         mesh = std::move(bare);
         CompleteStreams(mesh, MakeMask({kNormals, kTangents, kBitangents, kUv1s, kPlanarPositions}));
     }},
    {"transform",
     [](TagTree& mesh, const TagTree&) { Transform(mesh, Tree("Scaling{y=1}, Rotation{first=9}"), true); }},
    {"average",
     [](TagTree& mesh, const TagTree& other)
     {
         // The other mesh becomes a component, so that a spoiled one is also averaged from below.
         Merge(mesh, kComponents).Append("", other);
         AverageComponentsPositions(mesh);
     }},
    {"measure",
     [](TagTree& mesh, const TagTree&)
     {
         GetTopologyComplexity(mesh,
                               MakeMask({"VerticesConnectivity", "VerticesTriangulation", "OrphanVerticesNum",
                                         "EdgesTriangulation", "ComponentsNum", "NonManifoldVerticesNum"}));
     }},
    {"digest", [](TagTree& mesh, const TagTree&) { FetchTopologyDigest(mesh, true); }},
};

} // namespace

TEST(WrongDocuments, PassThroughEveryOperation)
{
    const TagTree good = MakeCompleteMesh();
    for (const auto& [fault, wrong] : MakeWrongMeshes())
    {
        for (const auto& [operationName, operation] : kOperations)
        {
            // The wrong mesh is the one that is read, then the one that is changed, then both at
            // once.
            for (const auto& [first, second] : {std::pair(&good, &wrong), {&wrong, &good}, {&wrong, &wrong}})
            {
                // A fresh copy for each run, or the damage done by one operation would carry over
                // to the next.
                TagTree mesh = *first;
                try
                {
                    operation(mesh, *second);
                }
                catch (const rt::diag::Error&)
                {
                    // Raising one is fine.
                }
                // Runs after an error as well: an operation that gives up half way mustn't leave
                // NaN or infinity behind either.
                ExpectDefined(mesh, fault + ", " + operationName);
            }
        }
    }
}

} // namespace orvan::numeric::geometry
