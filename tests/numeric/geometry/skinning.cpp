/*
 * Checks how bone poses are composed into one transform per bone and how vertices are blended
 * through a palette of such transforms. Skin takes its streams from documents, while SkinPositions
 * and its siblings take arrays with a destination for each stream. Both treat a stream by its
 * kind: positions get the whole matrix, normals its inverse transpose, tangents and bitangents the
 * matrix without the translation. Meshes of one vertex keep the expected numbers easy to work out
 * by hand.
 */
#include "numeric/geometry/skinning.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/numeric/mesh.hpp"
#include "tests/numeric/near.hpp"

namespace orvan::numeric::geometry
{

namespace
{

using rt::bits::ttree::Path;

constexpr Matrix34 kIdentity = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 0}}};
// The last of the four columns is the translation: x doubles and z moves by 5.
constexpr Matrix34 kStretch = {{{2, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 5}}};

/// One vertex that follows the second of two bones.
TagTree MakeSkin()
{
    TagTree mesh;
    MergeAssign(mesh, kPositions, {{1, 2, 3}});
    MergeAssign(mesh, kBoneIndices, {{1, 0, 0, 0}});
    // The whole weight is in the first slot, which names bone 1. The other slots name bone 0 with
    // weight 0.
    MergeAssign(mesh, kBoneWeights, {{1, 0, 0, 0}});
    return mesh;
}

} // namespace

TEST(Skinning, ChildrenAreMovedByTheirParentsScaleButDontInheritIt)
{
    const Srt identity;
    const Srt poses[] = {{.scaling = {2, 2, 2}}, {.translation = {1, 0, 0}}, {.scaling = {-1, 1, 1}}};
    const Srt adjustments[] = {{.translation = {0, 3, 0}}, identity, identity};
    const Srt inverseBindPoses[] = {identity, {.translation = {0, 0, 4}}, identity};
    const int parents[] = {-1, 0, -1};
    Srt bones[3];
    ComposeBonePoses(bones, {inverseBindPoses, adjustments, parents, poses});
    // The pose scales the adjustment as well: 3 * 2 = 6 along y.
    EXPECT_THAT(bones[0], Near(Srt{.scaling = {2, 2, 2}, .translation = {0, 6, 0}}));
    // The parent doubles the child's step of 1 along x and adds its own 6 along y. The 4 of the
    // inverse bind pose stays 4, because the child's scale is still 1.
    EXPECT_THAT(bones[1], Near(Srt{.translation = {2, 6, 4}}));
    // A mirroring scale of -1 comes out as 1.
    EXPECT_THAT(bones[2], Near(identity));

    // A parent has to come before its child, so bone 1 can name neither itself nor bone 2. -1
    // means no parent, but -2 is refused.
    for (const int wrong : {1, 2, -2})
    {
        const int wrongParents[] = {-1, wrong, -1};
        EXPECT_THROW(ComposeBonePoses(bones, {inverseBindPoses, adjustments, wrongParents, poses}),
                     rt::diag::LookupError);
    }
    EXPECT_THROW(ComposeBonePoses(bones, {inverseBindPoses, adjustments, {parents, 2}, poses}),
                 rt::diag::LookupError);
    EXPECT_THAT(bones[1], Near(Srt{.translation = {2, 6, 4}}));
}

TEST(Skinning, SkinsTheStreamsThatTheSourceHas)
{
    const Matrix34 palette[] = {kIdentity, kStretch};
    const Vector3 slanted = {1, 1, 0};
    const Vector3 untouched = {7, 7, 7};

    TagTree source = MakeSkin();
    TagTree target;
    // The marker (7, 7, 7) survives where a call writes nothing.
    for (const auto& stream : {Path(kPositions), Path(kNormals), Path(kTangents), Path(kBitangents)})
        MergeAssign(target, stream, Array<Vector3>{untouched});
    const auto skin = [&]
    {
        Skin(target, source, palette);
        return std::array{Fetch(target, kPositions)[0], Fetch(target, kNormals)[0],
                          Fetch(target, kTangents)[0], Fetch(target, kBitangents)[0]};
    };

    const Vector3 position = {2, 2, 8};
    EXPECT_THAT(skin(), testing::ElementsAre(position, untouched, untouched, untouched));
    MergeAssign(source, kNormals, {slanted});
    // The inverse transpose halves x where the matrix doubles it, and the result isn't normalized.
    const Vector3 normal = {0.5f, 1, 0};
    EXPECT_THAT(skin(), testing::ElementsAre(position, normal, untouched, untouched));
    MergeAssign(source, kTangents, {slanted});
    // Tangents wait for bitangents: with one of the two missing, neither is written.
    EXPECT_THAT(skin(), testing::ElementsAre(position, normal, untouched, untouched));
    MergeAssign(source, kBitangents, {slanted});
    const Vector3 direction = {2, 1, 0};
    EXPECT_THAT(skin(), testing::ElementsAre(position, normal, direction, direction));

    // Given normal matrices are used as they are; weights needn't sum up to 1.
    Fetch(source, kBoneWeights)[0] = {1, 1, 0, 0};
    const Matrix33 normalMatrices[] = {sda::Diagonal({0, 0, 0}), sda::Diagonal({3, 3, 3})};
    const Matrix44 homogeneous[] = {ToMatrix(Srt()), ToMatrix(Srt{.translation = {0, 0, 5}})};
    Skin(target, source, homogeneous, normalMatrices);
    // Both bones count in full: (1, 2, 3) + (1, 2, 8).
    EXPECT_EQ(Fetch(target, kPositions)[0], (Vector3{2, 4, 11}));
    EXPECT_EQ(Fetch(target, kNormals)[0], slanted * 3);
}

TEST(Skinning, ArraysAreSkinnedWithoutADocument)
{
    const Bytes4 bones[] = {{1, 0, 0, 0}};
    const Vector4 weights[] = {{1, 0, 0, 0}};
    const Vector3 source[] = {{1, 1, 0}};
    const auto skin = [&](const auto& palette)
    {
        std::array<Vector3, 4> moved;
        const auto stream = [&](std::size_t index) { return SkinnedStream{{&moved[index], 1}, source}; };
        SkinPositionsFrames(stream(0), stream(1), stream(2), stream(3), {bones, weights}, palette);

        std::array<Vector3, 3> fewer;
        SkinPositions({{&fewer[0], 1}, source}, {bones, weights}, palette);
        // The narrower functions must give exactly the same numbers, hence no tolerance.
        EXPECT_EQ(fewer[0], moved[0]);
        SkinPositionsNormals({{&fewer[1], 1}, source}, {{&fewer[2], 1}, source}, {bones, weights}, palette);
        EXPECT_EQ(fewer[1], moved[0]);
        EXPECT_EQ(fewer[2], moved[1]);
        return moved;
    };
    const auto expected =
        testing::ElementsAre(Vector3{2, 1, 5}, Vector3{0.5f, 1, 0}, Vector3{2, 1, 0}, Vector3{2, 1, 0});
    EXPECT_THAT(skin(std::array{kIdentity, kStretch}), expected);
    const Srt stretch = {.scaling = {2, 1, 1}, .translation = {0, 0, 5}};
    EXPECT_THAT(skin(std::array{ToMatrix(Srt()), ToMatrix(stretch)}), expected);

    Vector3 position = {7, 7, 7};
    const Matrix34 palette[] = {kIdentity, kStretch};
    // The normals have a source but no room in the destination. This is found before the position
    // is written.
    EXPECT_THROW(SkinPositionsNormals({{&position, 1}, source}, {{}, source}, {bones, weights}, palette),
                 rt::diag::LookupError);
    EXPECT_EQ(position, (Vector3{7, 7, 7}));
}

TEST(Skinning, AFlattenedBoneSpoilsNoNormals)
{
    // Bone 0 has no inverse, yet the vertex names it in its slots of weight 0. An infinite normal
    // matrix there would turn the sum into NaN, as 0 * inf does.
    const Matrix34 palette[] = {Affine(ToMatrix(Srt{.scaling = {0, 0, 0}})), kIdentity};
    TagTree source = MakeSkin();
    MergeAssign(source, kNormals, {{0, 1, 0}});
    TagTree target = source;
    Skin(target, source, palette);
    EXPECT_EQ(Fetch(target, kNormals)[0], (Vector3{0, 1, 0}));
}

} // namespace orvan::numeric::geometry
