/*
 * Checks how a garment is put into effect stage by stage for a simulation, and how the positions
 * of its components are merged into its own. MakeStagedGarment builds a garment in its final
 * state; PrepareDrapingStages takes that back to open fasteners and flat pleats, and
 * ApplyDrapingStage, called with rising stages, restores what has the precedence of the stage. The
 * last stage restores the rest. Its result tells whether it was the last one, and a mask tells the
 * caller what has changed.
 */
#include "physics/tailor/draping.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/physics/tailor/garment.hpp"

namespace orvan::physics
{

namespace
{

// A pleat whose stage hasn't come yet is held at this angle, which can't be mistaken for the
// angles 1 and 2 that the pleats have in the end.
constexpr float kFlat = std::numbers::pi_v<float>;

/// A row of three squares with the vertices 0 to 3 and 4 to 7. Its sides are 9 units long for the simulation;
/// the garment was arranged at 1. What is sewn at 0 has the precedence 1.
TagTree MakeStagedGarment(const char* stages)
{
    TagTree garment;
    TagTree& component = AddComponent(garment, MakePattern(3, 1));
    // The sides between these positions measure 1 or the square root of 2, so that a length of 9
    // shows that a side has got its final length.
    MergeAssign(component, kPositions, Fetch(garment, kPositions));
    if (stages)
        MergeAssign(garment, Tag("Properties") / "Physical" / "DrapingStages", stages);
    // Three squares of two triangles each, with three sides per triangle, make 18 lengths.
    MergeAssign(garment, kEdgesLengths, Array<float, EdgesLengthsTag>(18, 9));

    const auto addPath = [](TagTree& parent, const char* tag, std::initializer_list<int> indices)
    {
        TagTree& path = parent.Append(tag, MakePolyline(indices)).tree;
        MergeAssign(path, "Pattern", 0);
    };
    TagTree& seam = Merge(garment, kSeams).Append("", Tree("Precedence=1, Paths")).tree;
    addPath(Resolve(seam, "Paths"), "", {0, 4});
    addPath(Merge(garment, kElastics).Append("", Tree("Precedence=0")).tree, "Path", {3});

    // Both pleats have the same tag, so they can only be told apart by their order: the first one
    // folds in stage 0, the second in stage 1.
    for (const char* const precedence : {"0", "1"})
    {
        TagTree& pleat = Merge(garment, kPleatSets).Append("pleat").tree;
        MergeAssign(pleat, kPleatsAngles, {1, 2});
        MergeAssign(pleat, "Precedence", precedence);
    }
    Merge(garment, kPleats, Tree("pleat"));
    Merge(garment, kButtons,
          Tree("{Precedence=0, Fastened=true}, {Precedence=1, Fastened=true},"
               "{Precedence=0, Fastened=false}"));
    // Even the button that isn't fastened starts as closed, so that a 0 found later must have been
    // written by the staging.
    MergeAssign(garment, kButtonSets / kFastenersStates, Array<unsigned char>{1, 1, 1});
    Merge(garment, kZippers, Tree("{Precedence=1, Fastened='0.5'}"));
    MergeAssign(Merge(garment, kZipperSets).Append("").tree, kFastenersStates, {1, 1, 1, 1});
    return garment;
}

/// The sides of the triangles that have the length of the simulation.
std::vector<int> DrapedSides(const TagTree& garment)
{
    // Side i is side i % 3 of triangle i / 3, in the order ab, bc, ca. So 13 is the side from 3 to
    // 7 in the triangle 2, 3, 7.
    std::vector<int> draped;
    const auto& lengths = Fetch(garment, kEdgesLengths);
    for (int side = 0; side < static_cast<int>(lengths.size()); ++side)
    {
        if (lengths[side] == 9)
            draped.push_back(side);
    }
    return draped;
}

TEST(Draping, GathersWhatComponentsHave)
{
    TagTree garment;
    for (const Vector3& position : {Vector3{1, 0, 0}, Vector3{3, 2, 0}})
    {
        TagTree& component = Merge(garment, kComponents).Append("").tree;
        MergeAssign(component, kPositions, {position});
        MergeAssign(component, kVertexMapping, {1});
    }
    // Both components map their one vertex to 1, which gets the mean of (1, 0, 0) and (3, 2, 0).
    // No component maps to 0, so that vertex keeps its 7s.
    MergeAssign(garment, kPositions, {{7, 7, 7}, {7, 7, 7}});
    GatherComponentsPositions(garment);
    EXPECT_THAT(Fetch(garment, kPositions), ElementsAre(Vector3{7, 7, 7}, Vector3{2, 1, 0}));
}

TEST(Draping, PutsStagesIntoEffectOneByOne)
{
    TagTree garment = MakeStagedGarment("3");
    const TagTree before = garment;
    EXPECT_EQ(PrepareDrapingStages(garment), 3u);
    const TagTree& pleats = Resolve(garment, kPleatSets);
    const auto anglesOf = [&](int pleat) { return Fetch(pleats.FindNth(pleat)->tree, kPleatsAngles); };
    // These references are taken once and read again after each stage, so the stages have to write
    // into the same arrays.
    const auto& buttons = Fetch<Array<unsigned char>>(garment, kButtonSets / kFastenersStates);
    const auto& zipper = Fetch<Array<unsigned char>>(garment, kZipperSets / Nth(0) / kFastenersStates);
    EXPECT_THAT(anglesOf(0), ElementsAre(kFlat, kFlat));
    EXPECT_THAT(buttons, ElementsAre(0, 0, 0));
    EXPECT_THAT(zipper, ElementsAre(0, 0, 0, 0));

    const TagTree allChanges = MakeMask({kEdgesLengths, kStitches, kPleats, kButtons, kZippers});

    // The elastic ends at vertex 3.
    TagTree changes;
    EXPECT_FALSE(ApplyDrapingStage(garment, 0, changes));
    EXPECT_EQ(changes, allChanges);
    // Side 12 runs from 2 to 3 and side 13 from 3 to 7; no other side touches vertex 3. An elastic
    // changes lengths but sews nothing, so the stitches stay 0.
    EXPECT_THAT(DrapedSides(garment), ElementsAre(12, 13));
    EXPECT_THAT(Fetch(garment, kStitches), ElementsAre(0, 0, 0, 0, 0, 0, 0, 0));
    EXPECT_THAT(anglesOf(0), ElementsAre(1, 2));
    EXPECT_THAT(anglesOf(1), ElementsAre(kFlat, kFlat));
    EXPECT_THAT(buttons, ElementsAre(1, 0, 0));
    EXPECT_THAT(zipper, ElementsAre(0, 0, 0, 0));
    // Stage 0 is asked for again while the tree still holds the changes of the first call, and
    // this throws. Later stages are therefore handed an emptied tree.
    EXPECT_EQ(FailureOf<NavigationError>([&] { ApplyDrapingStage(garment, 0, changes); }),
              "fail to merge path: Topology.Faces.EdgesLengths");

    changes = TagTree();
    EXPECT_FALSE(ApplyDrapingStage(garment, 1, changes));
    // The seam's vertices 0 and 4 add the sides 0, 2, 3, 4 and 5. The sides 12 and 13 of the stage
    // before stay as they are.
    EXPECT_THAT(DrapedSides(garment), ElementsAre(0, 2, 3, 4, 5, 12, 13));
    EXPECT_THAT(Fetch(garment, kStitches), ElementsAre(1, 0, 0, 0, 1, 0, 0, 0));
    EXPECT_THAT(anglesOf(1), ElementsAre(1, 2));
    EXPECT_THAT(buttons, ElementsAre(1, 1, 0));
    // The zipper is half fastened, and 0.5 of its 4 states are the first 2.
    EXPECT_THAT(zipper, ElementsAre(1, 1, 0, 0));

    changes = TagTree();
    // Nothing has the precedence 2. The last stage still gives the final length to the sides that
    // no path touches, sews all vertices, and removes what was set aside for the staging.
    EXPECT_TRUE(ApplyDrapingStage(garment, 2, changes));
    EXPECT_EQ(changes, allChanges);
    EXPECT_EQ(DrapedSides(garment).size(), 18u);
    EXPECT_THAT(Fetch(garment, kStitches), ::testing::Each(1));
    EXPECT_EQ(Resolve(garment, kPleatSets), Resolve(before, kPleatSets));
    EXPECT_EQ(Find(garment, kDrapedEdgesLengths), nullptr);
    EXPECT_EQ(Find(garment, kUndrapedEdgesLengths), nullptr);
    EXPECT_EQ(Find(garment, kDrapedPleatSets), nullptr);
}

TEST(Draping, LeavesAGarmentWithoutStagesAsItIs)
{
    // No number, the number 1 and a word that is no number all lead to a single stage.
    for (const char* const stages : {static_cast<const char*>(nullptr), "1", "many"})
    {
        TagTree garment = MakeStagedGarment(stages);
        const TagTree before = garment;
        EXPECT_EQ(PrepareDrapingStages(garment), 1u);
        TagTree changes;
        EXPECT_TRUE(ApplyDrapingStage(garment, 0, changes));
        // The fasteners are reported as changed although the garment stays equal to its copy. Even
        // the third button keeps its state 1, though it isn't fastened.
        EXPECT_EQ(changes, MakeMask({kButtons, kZippers}));
        EXPECT_EQ(garment, before);
    }
}

TEST(Draping, RefusesVerticesThatAreNotThere)
{
    TagTree garment = MakeStagedGarment("2");
    PrepareDrapingStages(garment);
    // The paths of the garment name the vertices 0, 3 and 4, but the stitches now end at 2. The
    // stage has to throw rather than write past them.
    Fetch(garment, kStitches).Resize(3);
    TagTree changes;
    EXPECT_THROW(ApplyDrapingStage(garment, 0, changes), rt::diag::LookupError);
}

} // namespace

} // namespace orvan::physics
