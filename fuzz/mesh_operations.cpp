/*
 * Builds two meshes from the input, a garment and a body, and runs geometry operations on them one
 * after another. The same mesh goes through them all, so each meets what the earlier ones left.
 * Each has a Try of its own, so one that refuses the mesh doesn't keep the rest from running.
 */
#include "fuzz/mesh.hpp"
#include "numeric/geometry/mesh.hpp"
#include "numeric/geometry/resnapping.hpp"
#include "numeric/geometry/schema.hpp"
#include "numeric/geometry/skinning.hpp"
#include "numeric/geometry/snapping.hpp"
#include "numeric/geometry/topology.hpp"
#include "runtime/bits/container/ttree/navigation.hpp"

#include <limits>

namespace orvan::numeric::geometry
{

namespace
{

// The order of these tables decides which bytes fill which stream, so changing it gives saved
// inputs another meaning.
constexpr rt::bits::ttree::PathExpr<3> kIntegerStreams[] = {
    kTriangles, kSnapIndices, kWeldingMapping, kVertexMapping, kBoneParents, kBoneIndices,
};
constexpr rt::bits::ttree::PathExpr<3> kFloatStreams[] = {
    kPositions,   kNormals, kTangents,        kBitangents,
    kUv0s,        kSnapUvs, kSnapHeights,     kSnapBarycentrics,
    kBoneWeights, kPose,    kPoseAdjustments, kInverseBindPose,
};

/// Numbers of few bits, so that indices often fit and triangles often meet.
float ToFloat(char byte)
{
    constexpr float kOdd[] = {std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity(),
                              std::numeric_limits<float>::max(), std::numeric_limits<float>::denorm_min()};
    // Where char is signed, -1 picks the first odd number, NaN, and -4 the last. Other bytes
    // become quarters: 5 gives 1.25.
    return byte < 0 && byte >= -4 ? kOdd[-1 - byte] : static_cast<float>(byte) / 4;
}

int ToInteger(char byte)
{
    // Gives 0 to 15 for other bytes from zero up, and -16 to -1 below: 18 becomes 2, -1 becomes -2
    // and -16 becomes -1.
    return byte == 127 ? std::numeric_limits<int>::max() : byte % 16 - (byte < 0);
}

template <typename Number, std::size_t Count>
void TakeStreams(TagTree& mesh, std::string_view& bytes, const rt::bits::ttree::PathExpr<3> (&streams)[Count],
                 Number (*convert)(char))
{
    for (const auto& stream : streams)
    {
        if (bytes.empty())
            return;
        // The first byte is a length, read as 0 to 255 and cut to what is left: a 5 with three
        // bytes after it takes three.
        const auto size = std::min<std::size_t>(static_cast<unsigned char>(bytes.front()), bytes.size() - 1);
        const std::string_view taken = bytes.substr(1, size);
        bytes.remove_prefix(1 + size);
        // A length of 0 uses up its byte but leaves the stream out of the mesh.
        if (size > 0)
            std::ranges::transform(taken, FetchResized<Array<Number>>(mesh, stream, size).begin(), convert);
    }
}

TagTree TakeMesh(std::string_view& bytes)
{
    TagTree mesh;
    TakeStreams(mesh, bytes, kIntegerStreams, ToInteger);
    TakeStreams(mesh, bytes, kFloatStreams, ToFloat);
    return mesh;
}

} // namespace

} // namespace orvan::numeric::geometry

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size)
{
    using namespace orvan;
    using namespace orvan::numeric::geometry;
    std::string_view rest(bytes, size);
    const TagTree garment = TakeMesh(rest);
    // TakeMesh has moved rest past the garment's bytes; if none are left, the body is empty.
    const TagTree body = TakeMesh(rest);
    TagTree mesh = garment;
    for (const bool force : {false, true})
    {
        Try([&] { SnapByUvs(mesh, body, force); });
        Try([&] { Resnap(mesh, body, SmoothResnapping()); });
    }
    Try([&] { Pose(mesh, body); });
    Try([&] { Transform(mesh, body, true); });
    Try(
        [&]
        {
            GetTopologyComplexity(mesh,
                                  MakeMask({"VerticesConnectivity", "OrphanVerticesNum", "EdgesTriangulation",
                                            "ComponentsNum", "NonManifoldVerticesNum"}));
        });
    Try([&] { CompleteStreams(mesh, MakeMask({kTangents, kBitangents, kUv1s, kComponents})); });
    Try([&] { AverageComponentsPositions(mesh); });
    SaveAll(mesh);
    return 0;
}
