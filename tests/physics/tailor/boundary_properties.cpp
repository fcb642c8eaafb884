/*
 * Checks how ApplyBoundaryProperties turns each pattern's thickness and bias into values per
 * vertex, counted in steps of its second argument. The patterns' values meet in the garment at
 * shared vertices and return to the components, where the outline's lists decide which vertices
 * take them. Components are unwelded first, since the biases are read from their unwelded part.
 */
#include "physics/tailor/boundary_properties.hpp"

#include "physics/tailor/unwelding.hpp"
#include "runtime/bits/error/error.hpp"
#include "tests/physics/tailor/garment.hpp"

namespace orvan::physics
{

namespace
{

void SetProperties(TagTree& component, const char* properties)
{
    // Replacing the whole subtree lets an empty text clear earlier properties.
    Merge(component, kVisualProperties, Tree(properties), Combiner::ReplaceRoot);
}

const Array<float>& UnweldedBiases(const TagTree& component)
{
    return Fetch<Array<float>>(component, kUnwelded / kBiases);
}

TEST(BoundaryProperties, AreSharedOnWeldedSeams)
{
    // The garment's vertices 1 and 3 belong to both patterns, its last one to none.
    TagTree garment;
    TagTree& first = AddComponent(garment, MakePattern(1, 1));
    TagTree& second = AddComponent(garment, MakePattern(1, 1), {{0, 1}, {2, 3}});
    FetchResized(garment, kPositions, 7)[6] = {};
    UnweldComponents(first);
    UnweldComponents(second);
    SetProperties(first, "Thickness='0.2', Bias='-0.015'");
    SetProperties(second, "Thickness='0.25', Bias=none");
    MergeAssign(first, kOutlineWeldings, {3}); // the other vertices keep what is the pattern's
    // Old values, too few for four vertices, must not reach the results.
    MergeAssign(first, kBiases, {9, 9});

    // The second run must not average the results of the first.
    for (int run = 0; run < 2; ++run)
    {
        ApplyBoundaryProperties(garment, 0.01f);
        // Shared vertices lie between 20 and 25 steps, stored as 22.
        EXPECT_THAT(Fetch(garment, kThicknesses), ElementsAre(20, 22, 20, 22, 25, 25, 0));
        EXPECT_THAT(Fetch(garment, kBiases), ElementsAre(-2, -1, -2, -1, 0, 0, 0));
        // Vertex 1 is on the seam too but not in the list, so it keeps 20. The second pattern has
        // no list and follows the garment throughout.
        EXPECT_THAT(Fetch(first, kThicknesses), ElementsAre(20, 20, 20, 22));
        EXPECT_THAT(UnweldedBiases(first), ElementsAre(-2, -2, -2, -1));
        EXPECT_THAT(Fetch(second, kThicknesses), ElementsAre(22, 25, 22, 25));
    }

    // A seam with cloth that has no thickness has none.
    SetProperties(second, "");
    ApplyBoundaryProperties(garment, 0.01f);
    EXPECT_THAT(Fetch(garment, kThicknesses), ElementsAre(20, 0, 20, 0, 0, 0, 0));
}

TEST(BoundaryProperties, AddWhatVerticesOnCutsHave)
{
    TagTree garment;
    TagTree& component = AddComponent(garment, MakePattern(1, 1));
    UnweldComponents(component);
    SetProperties(component, "Thickness=1, Bias='0.03'");
    MergeAssign(component, kOutlineUnweldings, {2, 0, 1});
    EXPECT_EQ(FailureOf<NavigationError>([&] { ApplyBoundaryProperties(garment, 0.01f); }),
              "path resolution failed: Components.*[0]: Topology.Boundary.Biases");
    MergeAssign(component, kOutlineBiases, {0.025f, -0.01f});
    ApplyBoundaryProperties(garment, 0.01f);
    // Vertex 0 gets 3 - 1 = 2 and vertex 2 gets 3 + 2.5, stored as 5. Vertex 1 is third in the
    // list, has no bias there, and stays at 3.
    EXPECT_THAT(UnweldedBiases(component), ElementsAre(2, 3, 5, 3));

    for (const auto& path : {kOutlineWeldings, kOutlineUnweldings})
    {
        // A fresh copy keeps the two bad lists apart; 4 is one past the last vertex.
        TagTree wrong = garment;
        MergeAssign(Resolve(wrong, kComponents / Nth(0)), path, {4});
        EXPECT_THROW(ApplyBoundaryProperties(wrong, 0.01f), rt::diag::LookupError);
    }
}

} // namespace

} // namespace orvan::physics
