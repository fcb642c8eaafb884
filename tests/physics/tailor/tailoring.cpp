#include "physics/tailor/tailoring.hpp"

#include "tests/physics/tailor/garment.hpp"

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
    AddComponent(garment, pattern, {{0, 1}, {2, 3}});
    Erase(Resolve(garment, kComponents).FindNth(0)->tree, kPlanarPositions);
    Fetch(garment, kPositions)[3] = {7, 8, 9};
    TailorGarment(garment);

    const TagTree& first = Resolve(garment, kComponents / Nth(0));
    EXPECT_EQ(Resolve(first, kPlanarPositions), Resolve(first, kUv0s));
    const TagTree& second = Resolve(garment, kComponents / Nth(1));
    EXPECT_EQ(Fetch(second, kPlanarPositions)[3], (Vector2{1, 1}));
    EXPECT_EQ(Fetch(second, kUv1s)[3], (Vector2{0.5f, 0.5f}));
    EXPECT_THAT(Fetch(second, kPositions),
                ElementsAre(Vector3{1, 0, 0}, Vector3{1, 0, 0}, Vector3{7, 8, 9}, Vector3{1, 1, 0}));
    EXPECT_THAT(Fetch(second, kOrderedIndices), ElementsAre(1, 3, 4, 5));
    EXPECT_EQ(Fetch(second, kPlanarTransformation), (Matrix23{{{1, 0}, {0, 1}, {0, 0}}}));
    EXPECT_EQ(Fetch(second, kInverseReferenceFrame), Fetch(second, kPlanarTransformation));

    for (const rt::bits::ttree::Path& path :
         {rt::bits::ttree::Path(kUnwelded), rt::bits::ttree::Path(kOutline)})
        EXPECT_NE(Find(second, path), nullptr);
    for (const char* const path : {"Topology.Digest", "Topology.Faces.EdgesLengths", "Topology.Sets.Pleats"})
        EXPECT_NE(Find(garment, Dotted(path)), nullptr) << path;

    EXPECT_EQ(FailureOf<NavigationError>([&] { TailorGarment(garment); }),
              "fail to merge path: Streams.Vertices.Positions");
}

TEST(Tailoring, LeadsTrianglesThroughTheWeldingMapping)
{
    TagTree mesh = MakePattern(1, 1);
    MergeAssign(mesh, kWeldingMapping, {0, 1, 2, 1});
    MakeWeldedIndices(mesh);
    MakeWeldedIndices(mesh);
    EXPECT_THAT(Fetch(mesh, kWeldedIndices), ElementsAre(0, 1, 1, 0, 1, 2));

    MergeAssign(mesh, kWeldingMapping, {0, 1, 2});
    EXPECT_THROW(MakeWeldedIndices(mesh), rt::diag::LookupError);
}

} // namespace

} // namespace orvan::physics
