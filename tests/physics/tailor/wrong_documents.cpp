// Every operation on garments with a wrong index, a wrong length or only zeros in one of their arrays. The
// sanitizers watch the memory; here it is checked that no operation stores anything undefined.

#include "physics/tailor/arrangement.hpp"
#include "physics/tailor/bending.hpp"
#include "physics/tailor/boundary_properties.hpp"
#include "physics/tailor/boundary_strip.hpp"
#include "physics/tailor/draping.hpp"
#include "physics/tailor/fasteners.hpp"
#include "physics/tailor/frames.hpp"
#include "physics/tailor/grading.hpp"
#include "physics/tailor/measures.hpp"
#include "physics/tailor/pleats.hpp"
#include "physics/tailor/svg_diagnostics.hpp"
#include "physics/tailor/tailoring.hpp"
#include "tests/physics/tailor/garment.hpp"

#include <climits>

#include <functional>

namespace orvan::physics
{

namespace
{

TagTree MakePath(int pattern, std::initializer_list<int> indices)
{
    TagTree path = MakePolyline(indices);
    MergeAssign(path, "Pattern", pattern);
    return path;
}

// Gives two equal patterns, one for each component of MakeGarment. The hull refers to the four
// points in order, as a square with sides of length 2.
TagTree MakeSketch()
{
    TagTree pattern;
    MergeAssign(pattern, "Points", Array<Vector2>{{0, 0}, {2, 0}, {2, 2}, {0, 2}});
    MergeAssign(pattern, "ReferenceFrame", Array<Matrix23>{{{{1, 0}, {0, 1}, {2, 3}}}});
    TagTree& primitive = Merge(pattern, "Primitives").Append("", Tree("Kind=Hull")).tree;
    MergeAssign(primitive, "References", Array<int>{0, 1, 2, 3});
    TagTree sketch;
    for (int ordinal = 0; ordinal < 2; ++ordinal)
        Merge(sketch, "Patterns").Append("", pattern);
    return sketch;
}

/// Two patterns of two by two squares, sewn together, with all details that there are.
TagTree MakeGarment()
{
    TagTree garment;
    AddComponent(garment, MakePattern(2, 2));
    // Each pattern has three rows of three vertices, 0 to 8. The pairs join the left column of the
    // second pattern, 0, 3 and 6, to the right column of the first, 2, 5 and 8. The two seam paths
    // below must list the same vertices in the same order.
    AddComponent(garment, MakePattern(2, 2), {{0, 2}, {3, 5}, {6, 8}});
    TagTree& seam = Merge(garment, kSeams).Append("", MakePolyline({2, 5, 8})).tree;
    MergeAssign(seam, "Precedence", 0);
    MergeAssign(seam, "Angle", 2);
    Merge(seam, "Paths").Append("", MakePath(0, {2, 5, 8}));
    Merge(seam, "Paths").Append("", MakePath(1, {0, 3, 6}));
    TagTree& pleat = Merge(garment, kPleats).Append("", Tree("Precedence=1, Angle=1")).tree;
    pleat.Append("Path", MakePath(0, {3, 4, 5}));
    TagTree& elastic = Merge(garment, kElastics).Append("", Tree("Precedence=0, Ratio=2")).tree;
    elastic.Append("Path", MakePath(1, {1, 2}));
    Merge(garment, kButtons, Tree("{Points{{Pattern=0, Index=4}}, Fastened=true, Precedence=0}"));
    TagTree& zipper = Merge(garment, kZippers).Append("", Tree("Fastened=1, Precedence=1, Paths")).tree;
    Resolve(zipper, "Paths").Append("", MakePath(0, {0, 1, 2}));
    MergeAssign(garment, kDrapingStages, 3);

    for (auto& [_, component] : Resolve(garment, kComponents))
    {
        // The cut follows the middle row, where 4 is the only vertex between its ends.
        Merge(component, kUnweldings).Append("", MakePolyline({3, 4, 5}));
        Merge(component, kVisualProperties, Tree("Thickness='0.2', Bias='0.1'"));
        MergeAssign(component, kUngradedPlanarPositions, Fetch(component, kPlanarPositions));
        // These are the corners of the grid in the order around it, with one entry in Segments for
        // each of the four sides.
        TagTree& outline = Merge(component, kPatternsPolylines).Append("", MakePolyline({0, 2, 8, 6})).tree;
        MergeAssign(outline, "Segments", Array<int>{0, 1, 2, 3});
        MergeAssign(outline, "Kind", "Hull");
    }
    return garment;
}

// Turns the plain garment into the state on which kOperations work. It is also under test itself:
// it runs on every spoiled garment before its result on a good one is spoiled in turn.
void Build(TagTree& garment)
{
    TailorGarment(garment);
    for (auto& [_, component] : Resolve(garment, kComponents))
    {
        LieFlat(component);
        MergeAssign(component, kBendingFactor, 0.5f);
        Merge(component, kPleats)
            .Append("", Tree("Bending=Uniform, Angle=1"))
            .tree.Append("Indices", Resolve(MakePolyline({1, 4, 7}), "Indices"));
        Merge(component, kEdgeProfile, MakeBoundaryProfile(0.2f, 1, true, 0.1f));
    }
}

using Visit = std::function<void(const std::string& path, TagTree& node)>;

// Calls visit for each node below the root with a payload, parents before children. The visitor
// may change the payload but must leave the nodes in place, because the loops here are still
// walking over them. Paths begin with a dot, as the root has no tag.
void ForEachPayload(TagTree& tree, const std::string& path, const Visit& visit)
{
    for (auto& [tag, child] : tree)
    {
        const std::string childPath = path + "." + std::string(tag);
        if (!child.payload.empty())
            visit(childPath, child);
        ForEachPayload(child, childPath, visit);
    }
}

using Operation = void (*)(TagTree& garment, const TagTree& other);

// The lambdas capture nothing, which lets them convert to plain function pointers in a constant
// table. Each one works on the garment it is given, since that is what ExpectDefined looks at
// afterwards.
constexpr std::pair<const char*, Operation> kOperations[] = {
    {"fold", [](TagTree& garment, const TagTree&) { MakePleatsAndConnections(garment); }},
    {"apply properties", [](TagTree& garment, const TagTree&) { ApplyBoundaryProperties(garment, 0.01f); }},
    {"make strips",
     [](TagTree& garment, const TagTree&)
     {
         const TagTree& component = Resolve(garment, kComponents / Nth(0));
         MakeBoundaryWings(component, Fetch(component, kPlanarPositions), true, {1, 1});
         MakeBoundaryTriangles(Fetch(component, kOutlineEdges), 3);
     }},
    {"fasten", [](TagTree& garment, const TagTree&) { UpdateFastenersStates(garment); }},
    {"drape",
     [](TagTree& garment, const TagTree&)
     {
         UpdateFastenersStates(garment);
         PrepareDrapingStages(garment);
         // The count matches the 3 that MakeGarment stores under kDrapingStages. Fasteners and
         // stages are prepared first, and each stage gets an empty tree for its changes.
         for (std::uint32_t stage = 0; stage < 3; ++stage)
         {
             TagTree changes;
             ApplyDrapingStage(garment, stage, changes);
         }
     }},
    {"bend",
     [](TagTree& garment, const TagTree&)
     {
         SetDefaultArrangements(garment);
         for (auto& [_, component] : Resolve(garment, kComponents))
             BendPattern(component);
     }},
    {"arrange", [](TagTree& garment, const TagTree& other)
     { ArrangePatterns(MakeSketch(), garment, MakeSketch(), other); }},
    {"arrange another",
     [](TagTree& garment, const TagTree& other)
     {
         // Here the roles are swapped: a copy of the good garment is arranged after the spoiled
         // one. The result is moved into garment so that the check for undefined values sees it.
         TagTree arranged = other;
         ArrangePatterns(MakeSketch(), arranged, MakeSketch(), garment);
         garment = std::move(arranged);
     }},
    {"grade",
     [](TagTree& garment, const TagTree&)
     {
         // The sketch needs a name of its own, because pattern refers into it until the call is
         // over.
         const TagTree sketch = MakeSketch();
         const TagTree& pattern = Resolve(sketch, Tag("Patterns") / Nth(0));
         GradePositions(pattern, Resolve(garment, kComponents / Nth(0)), pattern, true);
     }},
    {"measure",
     [](TagTree& garment, const TagTree&)
     {
         GetSeamsSamplingDeviation(garment);
         GetGarmentTopologyComplexity(garment, Tree("VerticesRelationsApproximation"));
     }},
    {"draw",
     [](TagTree& garment, const TagTree&) { SaveGarmentDiagnostics(garment, MakeSketch(), "/dev/null"); }},
};

/// What operations write. None of it may be undefined unless it was before.
void ExpectDefined(TagTree& garment, const std::string& name)
{
    const auto check = [&](const std::string& path, TagTree& node)
    {
        // Only the end of the path is compared, so one word covers all arrays whose tags end with
        // it, in whichever component they are.
        for (const char* const ending : {"Positions", "Lengths", "Thicknesses", "Biases", "Uv1s", "Angles"})
        {
            // A null pointer stands for a node with another name or without floats, and passes.
            // Otherwise a single infinity or NaN fails the check, and the message names the fault,
            // the operation and the array.
            const auto* const floats = path.ends_with(ending) ? TryFetch<Array<float>>(node) : nullptr;
            EXPECT_TRUE(!floats ||
                        std::ranges::all_of(*floats, [](float value) { return std::isfinite(value); }))
                << name << ": " << path;
        }
    };
    ForEachPayload(garment, "", check);
}

// Takes the garment by value, so that whatever an operation does to it is gone before the next one
// starts.
void Try(TagTree garment, const TagTree& other, const std::string& name, Operation operation)
{
    try
    {
        operation(garment, other);
    }
    catch (const std::exception&)
    {
        // Raising one is fine.
    }
    // This also runs after an exception, so an operation that gives up halfway must not leave
    // undefined values behind either.
    ExpectDefined(garment, name);
}

/// Spoils each payload in several ways, and calls a function for each.
void ForEachFault(TagTree garment, const Visit& visit)
{
    const auto spoil = [&](const std::string& path, TagTree& node)
    {
        // The copy is what every fault starts from and what is put back after it. Without it,
        // faults would pile up and a failure could not be traced to one of them.
        const Array<char> payload = node.payload;
        for (const std::size_t size :
             {std::size_t{0}, payload.size() / 2, payload.size() - 1, payload.size() * 2})
        {
            // Three indices take 12 bytes and are tried with 0, 6, 11 and 24 bytes. The 6 and 11
            // end within an index, and the longer one is filled up with zeros. Taking one byte
            // away cannot wrap around, because ForEachPayload skips empty payloads.
            node.payload.Resize(size, 0);
            visit(path + " of " + std::to_string(size) + " bytes", garment);
            node.payload = payload;
        }
        std::ranges::fill(node.payload, 0);
        visit(path + " of zeros", garment);
        // As floats, these are zero but for rounding.
        for (const int wrong : {INT_MIN, 3, 9, 1000})
        {
            // Restores the length as well as the values, since the payload is all zeros or holds
            // the previous wrong index at this point.
            node.payload = payload;
            if (auto* const indices = TryFetch<Array<int>>(node))
            {
                (*indices)[indices->size() / 2] = wrong;
                // Of the path 2, 5, 8 the 5 is replaced. A 3 is a vertex of each pattern but
                // exceeds the two patterns, while 9 is the first index after the nine vertices
                // that a pattern has before it is cut.
                visit(path + " with " + std::to_string(wrong), garment);
            }
        }
        node.payload = payload;
    };
    ForEachPayload(garment, "", spoil);
}

} // namespace

TEST(WrongDocuments, PassThroughEveryOperation)
{
    // Faults in the input of Build come first. The other garment is empty here, as Build does not
    // use it.
    ForEachFault(MakeGarment(),
                 [](const std::string& fault, TagTree& garment) {
                     Try(garment, TagTree(), fault + ", build",
                         [](TagTree& wrong, const TagTree&) { Build(wrong); });
                 });

    TagTree good = MakeGarment();
    Build(good);
    const auto tryAll = [&](const std::string& fault, TagTree& garment)
    {
        for (const auto& [name, operation] : kOperations)
            Try(garment, good, fault + ", " + name, operation);
    };
    // Try swallows exceptions, so an operation that always threw would pass unnoticed. Running
    // each one on an intact garment shows that it gets to its end when nothing is wrong.
    for (const auto& [name, operation] : kOperations)
    {
        TagTree garment = good;
        EXPECT_NO_THROW(operation(garment, good)) << name;
    }
    // ForEachFault spoils its own copy, so good remains intact as the other garment that tryAll
    // hands to the operations.
    ForEachFault(good, tryAll);
}

} // namespace orvan::physics
