/*
 * Tests the writer and the reader of the Horde format byte by byte. Expected files are put
 * together from Bytes and File, and Saved gives what the writer makes of a mesh. The reader is
 * tried on files of its own writer, on unusual ones, on files cut off at each length and on wrong
 * counts and sizes. The writer has to refuse a bad mesh before it writes anything.
 */
#include "numeric/geometry/serialization/formats.hpp"
#include "tests/numeric/mesh.hpp"
#include "tests/numeric/near.hpp"
#include "tests/support/document.hpp"
#include "tests/support/failure.hpp"

#include <new>

namespace orvan::numeric::geometry
{

using rt::bits::ttree::ByteSink;
using ::testing::ElementsAre;
using testing::FailureOf;

namespace
{

std::string Saved(const TagTree& mesh)
{
    return Written([&](ByteSink& sink) { SaveHorde(sink, mesh); });
}

/// The bytes of values, one behind the other.
template <typename... Values>
std::string Bytes(const Values&... values)
{
    // The type of an argument decides its width: a plain number takes the four bytes of an int, so
    // shorts have to be named as such.
    std::string bytes;
    (bytes.append(reinterpret_cast<const char*>(&values), sizeof(values)), ...);
    return bytes;
}

/// A file with the version, no joints, and these streams and triangles.
std::string File(int streamsNum, int verticesNum, const std::string& rest)
{
    return "H3DG" + Bytes(5, 0, streamsNum, verticesNum) + rest;
}

TagTree MakeFullMesh()
{
    TagTree mesh = MakeMesh({{0, 0, 0}, {1, 0, 0}}, {{0, 1, 0}, {1, 1, 1}});
    // 1 and -1 survive the way through 16 bits exactly, 0.5 doesn't. The weight of 0.5 below is
    // likewise rounded, to a byte.
    MergeAssign(mesh, kNormals, {{1, -1, 0}, {0.5, 0, 0}});
    MergeAssign(mesh, kTangents, {{0, 1, 0}, {0, 1, 0}});
    MergeAssign(mesh, kBitangents, {{0, 0, 1}, {0, 0, 1}});
    MergeAssign(mesh, kBoneIndices, {{0, 3, 200, 0}, {3, 0, 0, 0}});
    MergeAssign(mesh, kBoneWeights, {{1, 0.5, 0, 0}, {1, 0, 0, 0}});
    MergeAssign(mesh, kUv0s, {{0.1f, 0.2f}, {0.3f, 0.4f}});
    return mesh;
}

} // namespace

TEST(Horde, WritesTheGroupsThatAreWhole)
{
    TagTree mesh = MakeMesh({{1, 2, 3}}, {{0, 0, 0}});
    // Three indices, the triangle itself and no morph targets.
    const std::string end = Bytes(3, Triangle{0, 0, 0}, 0);
    EXPECT_EQ(Saved(mesh), File(1, 1, Bytes(0, 12, Vector3{1, 2, 3}) + end));

    // None of these is written alone: tangents lack normals and bitangents, weights lack bone
    // indices, and the second texture lacks the first. The file stays the same.
    MergeAssign(mesh, kTangents, {{0, 1, 0}});
    MergeAssign(mesh, kBoneWeights, {{1, 0, 0, 0}});
    MergeAssign(mesh, kUv1s, {{1, 0}});
    EXPECT_EQ(Saved(mesh), File(1, 1, Bytes(0, 12, Vector3{1, 2, 3}) + end));

    // What is out of range loses its highest bits.
    MergeAssign(mesh, kNormals, {{0.5, 1.5, kNan}});
    // 0.5 * 32767 is cut to 16383. 1.5 * 32767 gives 49150, which as a short is 49150 - 65536 =
    // -16386. What isn't a number becomes 0.
    const std::string normals = Bytes<short, short, short>(16383, -16386, 0);
    EXPECT_EQ(Saved(mesh), File(2, 1, Bytes(0, 12, Vector3{1, 2, 3}, 1, 6) + normals + end));
}

TEST(Horde, ReadsWhatItWrites)
{
    const TagTree mesh = MakeFullMesh();
    const TagTree loaded = LoadHorde(Saved(mesh));
    EXPECT_EQ(Resolve(loaded, "Topology"), Resolve(mesh, "Topology"));
    // Normals and weights are missing from this list because they lose precision; they are
    // compared below.
    for (const rt::bits::ttree::Path& path :
         {rt::bits::ttree::Path(kPositions), {kTangents}, {kBitangents}, {kBoneIndices}, {kUv0s}})
        EXPECT_EQ(Resolve(loaded, path), Resolve(mesh, path)) << path.ToText();
    EXPECT_THAT(Fetch(loaded, kNormals)[0], Near(Vector3{1, -1, 0}, 0));
    EXPECT_THAT(Fetch(loaded, kNormals)[1], Near(Vector3{0.5, 0, 0}, 4e-5f));
    // 0.5 * 255 = 127.5 is cut to 127.
    EXPECT_EQ(Fetch(loaded, kBoneWeights)[0], (Vector4{1, 127 * (1 / 255.f), 0, 0}));
    // An identity for each bone that is used: 0, 3 and 200.
    EXPECT_THAT(Fetch(loaded, kInverseBindPose), ElementsAre(Srt(), Srt(), Srt()));
}

TEST(Horde, ReadsWhatOtherProgramsWrite)
{
    // The rows hold the axes, and their lengths 2, 1 and 1 are the scaling. The last row is the
    // translation, and the 9s in the last column have no effect.
    const Matrix44 joint = {{{0, 2, 0, 9}, {-1, 0, 0, 9}, {0, 0, 1, 9}, {5, 6, 7, 9}}};
    // The unknown stream is skipped by its element size. Stream 7 comes twice, and the later one
    // replaces the earlier. Of the seven indices the last makes no triangle and is dropped, and
    // what follows them isn't looked at.
    const TagTree mesh =
        LoadHorde("H3DG" + Bytes(5, 1, joint, 3, 1) + //
                  Bytes(9, 5) + "12345" +             // an unknown stream
                  Bytes(7, 8, Vector2{1, 2}, 7, 8, Vector2{3, 4}) + Bytes(7, 1, 2, 3, 4, 5, 6, 7) + "rest");
    EXPECT_THAT(Fetch(mesh, kInverseBindPose)[0],
                Near(Srt{{2, 1, 1}, {std::sqrt(0.5f), 0, 0, std::sqrt(0.5f)}, {5, 6, 7}}));
    EXPECT_THAT(Fetch(mesh, kUv1s), ElementsAre(Vector2{3, 4}));
    EXPECT_THAT(Fetch(mesh, kTriangles), ElementsAre(Triangle{1, 2, 3}, Triangle{4, 5, 6}));
    EXPECT_EQ(Resolve(mesh, kVertices).Size(), 1u);
}

TEST(Horde, RefusesWhatIsCutOff)
{
    const std::string bytes = Saved(MakeFullMesh());
    const std::size_t needed = bytes.size() - sizeof(int); // the number of morph targets isn't read
    // Each length is tried, so a read that isn't checked against the end shows up wherever it is.
    // Only the full length loads without a failure.
    for (std::size_t size = 0; size <= needed; ++size)
    {
        const char* const failure = size < 4        ? "horde signature mismatch"
                                    : size < needed ? "end of stream unexpected"
                                                    : "";
        ASSERT_EQ(FailureOf<rt::diag::ParseError>([&] { LoadHorde(bytes.substr(0, size)); }), failure)
            << size;
    }
}

TEST(Horde, RefusesWhatIsWrong)
{
    // Fits into an int, but 12 times as much doesn't, so sizes have to be multiplied in a wider
    // type to be found too large.
    constexpr int kMany = 2'000'000'000;
    const std::pair<std::string, const char*> cases[] = {
        {"H3DF", "horde signature mismatch"},
        {"H3DG" + Bytes(4), "unsupported horde geometry version"},
        {File(1, 1, Bytes(0, 16)), "invalid vertex element size"},
        {File(1, 1, Bytes(1, 12)), "invalid normal element size"},
        {File(1, 1, Bytes(2, 12)), "invalid tangent element size"},
        {File(1, 1, Bytes(3, 12)), "invalid bitangent element size"},
        {File(1, 1, Bytes(4, 3)), "invalid joint indices element size"},
        {File(1, 1, Bytes(5, 16)), "invalid joint weights element size"},
        {File(1, 1, Bytes(6, 12)), "invalid uv element size"},
        {File(1, 1, Bytes(7, 0)), "invalid uv element size"},
        // No room is made for what isn't there.
        {"H3DG" + Bytes(5, kMany, 0, 0), "end of stream unexpected"},
        {File(1, kMany, Bytes(0, 12, 0)), "end of stream unexpected"},
        {File(1, kMany, Bytes(8, kMany, 0)), "end of stream unexpected"},
        {File(1, 1, Bytes(8, -12, 0)), "end of stream unexpected"},
        {File(0, 0, Bytes(kMany)), "end of stream unexpected"},
        {File(-1, 0, Bytes(0, 12, 0, 12)), "end of stream unexpected"},
    };
    for (const auto& [bytes, failure] : cases)
        EXPECT_EQ(FailureOf<rt::diag::ParseError>([&] { LoadHorde(bytes); }), failure);

    // A negative count of joints, vertices or triangles ends as a failed allocation, not as a
    // ParseError.
    EXPECT_THROW(LoadHorde("H3DG" + Bytes(5, -1)), std::bad_alloc);
    EXPECT_THROW(LoadHorde(File(1, -1, Bytes(0, 12))), std::bad_alloc);
    EXPECT_THROW(LoadHorde(File(0, 0, Bytes(-3))), std::bad_alloc);
    // -2 / 3 is 0 in whole numbers, so this makes an empty list of triangles, while -3 above makes
    // -1.
    EXPECT_EQ(LoadHorde(File(0, 0, Bytes(-2))), Tree("Topology{Faces{Indices}}"));
}

TEST(Horde, WritesNothingThatDoesNotFit)
{
    // The failure is caught inside the writing function, so that the outer comparison still sees
    // the sink. It must be empty: the mesh has to be checked before the first byte goes out.
    const auto expectRefused = [](const TagTree& mesh, const char* failure)
    {
        EXPECT_EQ(
            Written([&](ByteSink& sink)
                    { EXPECT_EQ(FailureOf<rt::diag::LogicError>([&] { SaveHorde(sink, mesh); }), failure); }),
            "");
    };
    TagTree mesh = MakeFullMesh();
    // The mesh has the vertices 0 and 1, so 2 is the first index that is out of range.
    Fetch(mesh, kTriangles)[1].z = 2;
    expectRefused(mesh, "index is out of range");
    mesh = MakeFullMesh();
    Fetch(mesh, kUv0s).Resize(1);
    expectRefused(mesh, "array size is incompatible: Streams.Vertices.Uv0s");
    // The texture stream is still too short here, but the missing triangles are noticed first.
    Erase(mesh, "Topology");
    expectRefused(mesh, "path resolution failed: Topology.Faces.Indices");
}

} // namespace orvan::numeric::geometry
