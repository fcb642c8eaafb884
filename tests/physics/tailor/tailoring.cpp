/*
 * Runs the whole tailoring on small garments and checks what it adds, what it refuses and what it
 * leaves behind after a failure. The garments are patterns of unit squares that share vertices, so
 * the expected indices can be followed by hand. A garment can be tailored once: the results are
 * merged into new places, and a second run fails on the first that exists. A failed run has to
 * leave the garment as it was, so that it can be corrected and run again. The last test covers the
 * welded indices, which may be made repeatedly.
 */
#include "physics/tailor/tailoring.hpp"

#include "tests/physics/tailor/garment.hpp"

#include <utility>

namespace orvan::physics
{

namespace
{

TEST(Tailoring, BuildsAGarmentOnce)
{
    TagTree garment;
    AddComponent(garment, MakePattern(1, 1));
    // The second pattern's flat shape isn't its texture.
    TagTree pattern = MakePattern(1, 1);
    Fetch(pattern, kUv0s)[3] = {0.5f, 0.5f};
    // Corners 0 and 2 of this pattern become vertices 1 and 3 of the garment, and corners 1 and 3
    // get the new vertices 4 and 5.
    AddComponent(garment, pattern, {{0, 1}, {2, 3}});
    // Without planar positions of its own, the first pattern has to take its texture coordinates
    // for them.
    Erase(Resolve(garment, kComponents).FindNth(0)->tree, kPlanarPositions);
    // Vertex 3 is corner 2 of the second pattern, so this odd position shows that positions are
    // collected through the mapping.
    Fetch(garment, kPositions)[3] = {7, 8, 9};
    TailorGarment(garment);

    const TagTree& first = Resolve(garment, kComponents / Nth(0));
    EXPECT_EQ(Resolve(first, kPlanarPositions), Resolve(first, kUv0s));
    const TagTree& second = Resolve(garment, kComponents / Nth(1));
    // The flat shape stays as it was given, and the texture coordinates that differ from it move
    // to the second set.
    EXPECT_EQ(Fetch(second, kPlanarPositions)[3], (Vector2{1, 1}));
    EXPECT_EQ(Fetch(second, kUv1s)[3], (Vector2{0.5f, 0.5f}));
    EXPECT_THAT(Fetch(second, kPositions),
                ElementsAre(Vector3{1, 0, 0}, Vector3{1, 0, 0}, Vector3{7, 8, 9}, Vector3{1, 1, 0}));
    // The mapping 1, 4, 3, 5 in ascending order.
    EXPECT_THAT(Fetch(second, kOrderedIndices), ElementsAre(1, 3, 4, 5));
    EXPECT_EQ(Fetch(second, kPlanarTransformation), (Matrix23{{{1, 0}, {0, 1}, {0, 0}}}));
    EXPECT_EQ(Fetch(second, kInverseReferenceFrame), Fetch(second, kPlanarTransformation));

    for (const rt::bits::ttree::Path& path :
         {rt::bits::ttree::Path(kUnwelded), rt::bits::ttree::Path(kOutline)})
        EXPECT_NE(Find(second, path), nullptr);
    for (const char* const path : {"Topology.Digest", "Topology.Faces.EdgesLengths", "Topology.Sets.Pleats"})
        EXPECT_NE(Find(garment, Dotted(path)), nullptr) << path;

    EXPECT_EQ(FailureOf<NavigationError>([&] { TailorGarment(garment); }),
              "fail to merge path: Components.*[0]: Streams.Vertices.Positions");
}

TEST(Tailoring, AMistakeIsNamedAndCanBeCorrected)
{
    TagTree good;
    AddComponent(good, MakePattern(1, 1));
    AddComponent(good, MakePattern(2, 1), {{0, 1}, {3, 3}});
    const auto addPath = [&](const rt::bits::ttree::Path& details, const char* item)
    {
        // Corners 0 and 3 are the left side of the second pattern. They are vertices 1 and 3 of
        // the garment, the same ones that the seam joins.
        TagTree path = MakePolyline({0, 3});
        MergeAssign(path, "Pattern", 1);
        Merge(good, details).Append("", Tree(item)).tree.Append("Path", std::move(path));
    };
    addPath(kPleats, "Precedence=0");
    addPath(kElastics, "Ratio=2");
    TagTree& seam = Merge(good, kSeams).Append("", MakePolyline({1, 3})).tree;
    Merge(seam, "Paths").Append("", Resolve(good, kElastics / Nth(0) / "Path"));
    Merge(Resolve(good, kComponents / Nth(0)), kUnweldings).Append("", MakePolyline({0, 3}));

    // Each case has the array to damage, the place in it, and where the failure has to be
    // reported. Triangles are read as a flat run of corners, so place 11 is the last corner of the
    // fourth one. A bad index in the path of a seam or a pleat is reported at the indices of the
    // seam or pleat itself.
    const std::tuple<const char*, int, const char*> cases[] = {
        {"Components.*[1].Streams.Vertices.Mapping", 5, "Components.*[1]: Streams.Vertices.Mapping"},
        {"Components.*[1].Topology.Faces.Indices", 11, "Components.*[1]: Topology.Faces.Indices"},
        {"Components.*[1].Topology.Faces.Mapping", 3, "Components.*[1]: Topology.Faces.Mapping"},
        {"Components.*[0].Details.Unweldings.*[0].Indices", 1, "Components.*[0]: Details.Unweldings"},
        {"Details.Seams.*[0].Indices", 1, "Details.Seams.*[0]: Indices"},
        {"Details.Seams.*[0].Paths.*[0].Indices", 0, "Details.Seams.*[0]: Indices"},
        {"Details.Pleats.*[0].Path.Indices", 1, "Details.Pleats.*[0]: Indices"},
        {"Details.Elastics.*[0].Path.Indices", 0, "Details.Elastics.*[0]: Path.Indices"},
    };
    for (const auto& [path, place, where] : cases)
    {
        TagTree garment = good;
        int& index = Fetch<Array<int>>(garment, Query(path))[place];
        // 999 is beyond every count in this garment, and the right value is kept for the repair
        // below.
        const int right = std::exchange(index, 999);
        // The copy is made after the damage, so the comparison shows that the failed run added
        // nothing.
        const TagTree before = garment;
        EXPECT_EQ(FailureOf<rt::diag::LookupError>([&] { TailorGarment(garment); }),
                  "index is out of range: " + std::string(where));
        EXPECT_EQ(garment, before);
        Fetch<Array<int>>(garment, Query(path))[place] = right;
        // The same tree is used again without cleaning up. Results left by the failed run would
        // make this one fail, as a second tailoring does.
        EXPECT_NO_THROW(TailorGarment(garment)) << path;
    }
}

TEST(Tailoring, ManyTrianglesAtOneEdgeTakeNoRoom)
{
    // All corners of thousands of triangles in one vertex, then all triangles in one place.
    for (const Triangle& triangle : {Triangle{0, 0, 0}, Triangle{0, 1, 2}})
    {
        TagTree pattern = MakePattern(40, 40);
        // All 3200 triangles become the same one. With a single vertex they have no real edge and
        // are accepted. In one place they all share the edge from 0 to 1, which is refused.
        std::ranges::fill(Fetch(pattern, kTriangles), triangle);
        TagTree garment;
        AddComponent(garment, pattern);
        EXPECT_EQ(FailureOf<rt::diag::ValueError>([&] { TailorGarment(garment); }),
                  triangle.y == 0 ? "" : "edge has too many triangles: 0 to 1: Topology.Faces.Indices");
    }
}

TEST(Tailoring, LeadsTrianglesThroughTheWeldingMapping)
{
    TagTree mesh = MakePattern(1, 1);
    MergeAssign(mesh, kWeldingMapping, {0, 1, 2, 1});
    MakeWeldedIndices(mesh);
    // The second call has to replace the indices that are there, unlike a second tailoring.
    MakeWeldedIndices(mesh);
    // The triangles 0, 1, 3 and 0, 3, 2 have vertex 3 replaced by vertex 1.
    EXPECT_THAT(Fetch(mesh, kWeldedIndices), ElementsAre(0, 1, 1, 0, 1, 2));

    // Vertex 3 has no entry now, though the triangles still use it.
    MergeAssign(mesh, kWeldingMapping, {0, 1, 2});
    EXPECT_THROW(MakeWeldedIndices(mesh), rt::diag::LookupError);
}

} // namespace

} // namespace orvan::physics
