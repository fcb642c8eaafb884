/*
 * Checks the tension algorithm on small cloths whose results can be worked out by hand. MakeCloth
 * builds separate triangles, each a component of its own, and TensionsOf runs the algorithm and
 * keeps one value per triangle, so each expected list has one number per pair of sizes. The tests
 * reuse one algorithm over several runs, and so also cover what it remembers between them.
 */
#include "physics/common/tension.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/numeric/mesh.hpp"
#include "tests/support/tree.hpp"

#include <gmock/gmock.h>

namespace orvan::physics
{

namespace geometry = numeric::geometry;
using numeric::Matrix23;
using numeric::Vector2;
using numeric::Vector3;
using ::testing::FloatNear;
using ::testing::Pointwise;

namespace
{

/// Components of one triangle each, with a right angle between its third edge, which runs along the first
/// axis of the cloth, and the height over it. At rest both are 1 long, in the mesh as given.
TagTree MakeCloth(std::initializer_list<Vector2> sizes)
{
    TagTree mesh;
    auto& positions = FetchResized(mesh, geometry::kPositions, 3 * sizes.size());
    auto& triangles = FetchResized(mesh, geometry::kTriangles, sizes.size());
    auto& lengths = FetchResized(mesh, geometry::kEdgesLengths, 3 * sizes.size());
    // Made here so that the node is there even when no sizes are given and the loop doesn't run.
    Merge(mesh, geometry::kComponents);
    for (int face = 0; const auto& [edge, height] : sizes)
    {
        const int first = 3 * face;
        std::ranges::copy(std::to_array<Vector3>({{edge, 0, 0}, {0, 0, height}, {}}), &positions[first]);
        // Rest lengths in the order of the edges: the slanted one from corner 0 to 1, the height
        // from 1 to 2, and the edge from 2 to 0.
        std::ranges::copy(std::to_array({std::sqrt(2.0f), 1.0f, 1.0f}), &lengths[first]);
        triangles[face] = {first, first + 1, first + 2};
        TagTree& component = Merge(mesh, geometry::kComponents / std::to_string(face));
        // The flat shape lies away from the origin, with corner 2 at the right angle: corner 0 is
        // one unit along the first axis from it, corner 1 one along the second.
        MergeAssign(component, geometry::kPlanarPositions, {{5, 3}, {4, 4}, {4, 3}});
        MergeAssign(component, geometry::kTriangles, {{0, 1, 2}});
        // Maps the component's only triangle to its face in the mesh. The increment must stay in
        // this last use, as the lines above need the old number.
        MergeAssign(component, geometry::kFaceMapping, {face++});
    }
    return mesh;
}

/// The tension at the first vertex of each triangle.
std::vector<float> TensionsOf(TensionAlgorithm& algorithm, const TagTree& mesh)
{
    // A vertex that the algorithm leaves out keeps -1, which none of the tests expects.
    std::vector<float> all(Fetch(mesh, geometry::kPositions).size(), -1);
    algorithm.Run(all, mesh);
    std::vector<float> tensions;
    for (std::size_t vertex = 0; vertex < all.size(); vertex += 3)
        tensions.push_back(all[vertex]);
    return tensions;
}

// Also fails if the two lists differ in length.
auto AreNear(std::vector<float> expected)
{
    return Pointwise(FloatNear(1e-5f), expected);
}

} // namespace

TEST(Tension, WeighsTheAxesOfTheCloth)
{
    TagTree mesh = MakeCloth({{1, 1}, {2, 2}, {2, 1}, {1, 2}});
    const auto algorithm = CreateTensionAlgorithm();
    // The numbers fit a factor of 1 + weight * (stretch - 1) per axis, with both weights at 0.5:
    // stretched twice both ways gives 1.5 * 1.5 = 2.25, and one way 1.5.
    EXPECT_THAT(TensionsOf(*algorithm, mesh), AreNear({1, 2.25f, 1.5f, 1.5f}));
    algorithm->SetAnisotropy({1, 0});
    EXPECT_THAT(TensionsOf(*algorithm, mesh), AreNear({1, 2, 2, 1}));

    // A quarter turn; where the cloth lies doesn't matter.
    const Matrix23 turned = {{{0, 1}, {-1, 0}, {100, 50}}};
    // Component 2 is stretched only along its edge. With the grain turned, the weight of 1 falls
    // on its unstretched height, and its tension drops from 2 to 1.
    MergeAssign(mesh, geometry::kComponents / "2" / geometry::kGrain, Array<Matrix23>{turned});
    algorithm->SetAnisotropy({1, 0});
    EXPECT_THAT(TensionsOf(*algorithm, mesh), AreNear({1, 2, 1, 1}));
}

TEST(Tension, ComponentsMayDiffer)
{
    const TagTree mesh = MakeCloth({{2, 1}, {2, 1}, {2, 1}, {2, 1}});
    const auto algorithm = CreateTensionAlgorithm();
    algorithm->SetAnisotropy({0, 0});
    // The weights are 1, 0.75, 0.5 and 0.25, so a stretch of 2 would give 1.25 for component 3.
    // Setting component 2 after it drops that, and it falls back to the common {0, 0}, which gives
    // 1.
    for (const unsigned component : {0, 1, 3, 2}) // which forgets the last one
        algorithm->SetAnisotropy(component, {1 - 0.25f * float(component), 0});
    EXPECT_THAT(TensionsOf(*algorithm, mesh), AreNear({2, 1.75f, 1.5f, 1}));
    // A number that fits no component changes nothing.
    algorithm->SetAnisotropy(~0u, {1, 1});
    EXPECT_THAT(TensionsOf(*algorithm, mesh), AreNear({2, 1.75f, 1.5f, 1}));
    // Drops the weights of the components but keeps the common {0, 0}; the initial ones would give
    // 1.5.
    algorithm->Reset();
    EXPECT_THAT(TensionsOf(*algorithm, mesh), AreNear({1, 1, 1, 1}));
}

TEST(Tension, LeavesOutWhatHasNoUsableShape)
{
    const auto algorithm = CreateTensionAlgorithm();
    TagTree mesh = MakeCloth({{2, 2}, {2, 2}, {2, 2}, {2, 2}});
    auto& lengths = Fetch(mesh, geometry::kEdgesLengths);
    std::ranges::copy(std::to_array({1.0f, 1.0f, 1.9999f}), &lengths[3]); // a sliver
    // There are only 12 vertices, so this triangle points outside the mesh, while the component
    // below maps to no face. Both come out as 1, like a triangle at rest.
    Fetch(mesh, geometry::kTriangles)[2].y = 99;
    Fetch(Resolve(mesh, geometry::kComponents / "3"), geometry::kFaceMapping)[0] = -1;
    EXPECT_THAT(TensionsOf(*algorithm, mesh), AreNear({2.25f, 1, 1, 1}));

    // Another mesh is measured anew.
    EXPECT_THAT(TensionsOf(*algorithm, MakeCloth({{1, 1}, {2, 2}})), AreNear({1, 2.25f}));
    EXPECT_TRUE(TensionsOf(*algorithm, MakeCloth({})).empty());
    // An output of no elements can't take the 12 vertices of the mesh.
    EXPECT_THROW(algorithm->Run({}, mesh), rt::diag::LookupError);
}

} // namespace orvan::physics
