/*
 * Tests how masks and streams look in a tree, and how transforms are read from text. The cases are
 * mainly about nodes that are missing, doubled or badly filled.
 */
#include "numeric/geometry/schema.hpp"

#include "numeric/geometry/coerce.hpp"
#include "tests/numeric/near.hpp"
#include "tests/support/tree.hpp"

namespace orvan::numeric::geometry
{

TEST(Schema, MasksHoldEmptyNodesAtTheirPaths)
{
    EXPECT_EQ(MakeMask({kPositions}), Tree("Streams{Vertices{Positions}}"));
    EXPECT_EQ(MakeMask({kButtons, kZippers}), Tree("Details{Buttons, Zippers}"));
    EXPECT_EQ(SimulationDurations(), Tree("AdvanceDuration, SimulateDuration, SolverDuration, CdDuration, "
                                          "CrDuration, OtherDuration"));
}

TEST(Schema, AStreamIsAbsentWhenItIsMissingAmbiguousOrOdd)
{
    TagTree mesh;
    EXPECT_EQ(TryFetch(mesh, kPositions), nullptr);
    // An empty node is a stream with no elements, which is different from no stream.
    Merge(mesh, kPositions);
    ASSERT_NE(TryFetch(mesh, kPositions), nullptr);
    EXPECT_TRUE(TryFetch(mesh, kPositions)->empty());
    // A position takes 12 bytes, so 40 bytes are no whole number of them, while 36 are three.
    Resolve(mesh, kPositions).payload.Resize(40, 0);
    EXPECT_EQ(TryFetch(mesh, kPositions), nullptr);
    Resolve(mesh, kPositions).payload.Resize(36, 0);
    EXPECT_EQ(TryFetch(mesh, kPositions)->size(), 3u);
    // With two nodes of this name the path is ambiguous.
    Resolve(mesh, "Streams").Append("Vertices");
    EXPECT_EQ(TryFetch(mesh, kPositions), nullptr);
}

TEST(Coerce, TransformsAreReadFromText)
{
    // A node's own value fills the axes and its children replace single ones; 7a is no number, so
    // z keeps the 1. Without an own value the missing axes are 0, even for a scaling. A doubled
    // Rotation counts as none, but an empty one gives zeros, not the identity.
    const struct
    {
        const char* node;
        Srt expected;
    } cases[] = {
        {"", {}},
        {"Rotation{second=90}", {.rotation = {std::sqrt(0.5f), std::sqrt(0.5f), 0, 0}}},
        {"Rotation{a=1, b=2}", {.rotation = {1, 2, 0, 0}}},
        {"Rotation", {.rotation = {0, 0, 0, 0}}},
        {"Rotation{a=1}, Rotation", {}},
        {"Scaling=2, Translation=1{y=5, z=7a}", {.scaling = {2, 2, 2}, .translation = {1, 5, 1}}},
        {"Scaling{y=3}", {.scaling = {0, 3, 0}}},
    };

    for (const auto& [node, expected] : cases)
        EXPECT_THAT(CoerceSrt(Tree(node)), Near(expected)) << node;
}

} // namespace orvan::numeric::geometry
