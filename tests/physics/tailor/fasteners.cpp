/*
 * Checks how buttons and zippers become sets of garment vertices with a state of 0 or 1.
 * UpdateFastenersStates reads the fasteners under the details, follows each pattern's vertex
 * mapping to the garment, and writes the sets and states into the topology. It is called
 * repeatedly on one garment, since the states have to follow later changes of how far a zipper is
 * fastened.
 */
#include "physics/tailor/fasteners.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/physics/tailor/garment.hpp"

namespace orvan::physics
{

namespace
{

TEST(Fasteners, AreClosedAsFarAsTheyAreFastened)
{
    // The second pattern's vertices are the garment's 1, 12, 13 and so on.
    TagTree garment;
    // With no rows of squares, the pattern is a line of 12 vertices without triangles.
    AddComponent(garment, MakePattern(11, 0));
    AddComponent(garment, MakePattern(11, 0), {{0, 1}});
    Merge(garment, kButtons,
          Tree("a{Points{x{Pattern=1, Index=2}, y}, Fastened=true},"
               "b{Points{x{Pattern=0, Index=1}}, Fastened=false},"
               "c{Points{x{Pattern=1, Index=0}}, Fastened=true}"));
    TagTree& path =
        Merge(garment, kZippers, Tree("zipper{Paths{x{Pattern=1}}, Fastened='0.5'}")).FindNth(0)->tree;
    // Vertex 5 occurs twice in this path of ten places.
    Merge(path, Tag("Paths") / "x" / "Indices",
          MakePolyline({5, 4, 3, 2, 1, 0, 5, 6, 7, 8}).FindNth(0)->tree);

    UpdateFastenersStates(garment);
    const TagTree& buttons = Resolve(garment, kButtonSets);
    // Button a is at 13, and b and c meet at 1 because of the weld. The vertices are sorted and
    // named once, while the states stay one per button, in the order of the buttons.
    EXPECT_THAT(Fetch(buttons, kSetVertices), ElementsAre(1, 13));
    EXPECT_THAT(Fetch(buttons, kFastenersStates), ElementsAre(1, 0, 1));
    const TagTree& zipper = Resolve(garment, kZipperSets / "zipper");
    // Vertex 0 of the path is welded to 1, and the repeated vertex is listed once: nine vertices
    // for ten places.
    EXPECT_THAT(Fetch(zipper, kSetVertices), ElementsAre(1, 12, 13, 14, 15, 16, 17, 18, 19));

    // The states follow the places of the path. The fraction is held between 0 and 1 and the
    // product is rounded down: 0.99 * 10 closes 9. What is no number closes nothing.
    for (const auto& [fastened, count] :
         {std::pair("0.5", 5), {"1.7", 10}, {"-0.2", 0}, {"0.99", 9}, {"nan", 0}})
    {
        MergeAssign(garment, kZippers / "zipper" / "Fastened", fastened);
        UpdateFastenersStates(garment);
        const auto& states = Fetch(zipper, kFastenersStates);
        EXPECT_EQ(states.size(), 10u);
        EXPECT_EQ(std::ranges::count(std::span(states).first(count), 1), count) << fastened;
        // Together with the line before, this shows that no state after the closed ones is set.
        EXPECT_EQ(std::ranges::count(states, 1), count) << fastened;
    }

    // A button more than there are states.
    Resolve(garment, kButtons).Append("", Resolve(garment, kButtons / "a"));
    // The fourth button finds the three states that the first call made, and the update throws
    // instead of adding one.
    EXPECT_THROW(UpdateFastenersStates(garment), rt::diag::LookupError);
}

TEST(Fasteners, OfAGarmentWithoutAnyAreNone)
{
    TagTree garment;
    UpdateFastenersStates(garment);
    // The sets are created even without fasteners, as empty nodes.
    EXPECT_EQ(garment, Tree("Topology{Sets{Buttons{Topology{Sets{Vertices}}, States}, Zippers}}"));
}

TEST(Fasteners, RefuseWhatIsNoFastener)
{
    // A button is open or closed, so a fraction is refused for it though a zipper takes one. Index
    // 9 is past the four vertices of the square, and there is no second component for pattern 1.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"Buttons", "x{Points{x{Pattern=0, Index=0}}, Fastened='0.5'}", "payload coercion failed"},
        {"Buttons", "x{Points{x{Pattern=0, Index=9}}, Fastened=true}",
         "index is out of range: Details.Buttons.*[0]: Index"},
        {"Buttons", "x{Points, Fastened=true}", "path resolution failed: Details.Buttons.*[0]: Points.*[0]"},
        {"Buttons", "x{Points{x{Pattern=1, Index=0}}}",
         "path resolution failed: Details.Buttons.*[0]: Components.*[1].Streams.Vertices.Mapping"},
        {"Zippers", "x{Paths{x{Pattern=0, Indices}}, Fastened=true}", "coercion failed"},
    };
    for (const auto& [kind, fastener, failure] : cases)
    {
        TagTree garment;
        AddComponent(garment, MakePattern(1, 1));
        Merge(garment, Tag("Details") / kind, Tree(fastener));
        // Only the start is compared, so that a message may go on with more detail.
        EXPECT_THAT(FailureOf<rt::diag::LogicError>([&] { UpdateFastenersStates(garment); }),
                    ::testing::StartsWith(failure));
    }
}

} // namespace

} // namespace orvan::physics
