/*
 * Compares whole SVG files with expected text, which small helpers put together from one element
 * at a time. Sketches and garments are built as trees, saved into a temporary folder and read
 * back. The drawing turns y around, so the point (10, 10) is written as 10,-10. The last test
 * checks that references out of range, an empty sketch and a full disk end in exceptions.
 */
#include "physics/tailor/svg_diagnostics.hpp"

#include "runtime/bits/error/error.hpp"
#include "tests/physics/tailor/garment.hpp"
#include "tests/support/full_disk.hpp"
#include "tests/support/temporary_folder.hpp"

#include <ios>

namespace orvan::physics
{

namespace
{

// The view box fits content from 0 to 10 in both directions, with a margin of 1 at the left and
// the top. Tests that compare whole files with this header have to draw something of that size.
const std::string kHeader =
    "<?xml version=\"1.0\" standalone=\"no\"?>\n"
    "<!DOCTYPE svg PUBLIC \"-//W3C//DTD SVG 1.1//EN\" \"http://www.w3.org/Graphics/SVG/1.1/DTD/svg11.dtd\">\n"
    "<svg version=\"1.1\" xmlns=\"http://www.w3.org/2000/svg\" xmlns:xlink=\"http://www.w3.org/1999/xlink\" "
    "viewBox=\"-1 -11 12.1 12.1\">\n"
    "<defs><marker id=\"marker\" markerWidth=\"0.66\" markerHeight=\"0.66\" refX=\"0.33\" refY=\"0.33\">"
    "<circle cx=\"0.33\" cy=\"0.33\" r=\"0.33\" style=\"stroke:none;fill:rgb(0,0,0)\"/></marker></defs>\n";

// All rings of a pattern share one path. The even-odd rule then leaves a hole empty, whichever way
// its ring goes round. A pattern without rings still gets its element.
std::string RegionOf(const std::string& rings)
{
    return "<g fill-rule=\"evenodd\"><path d=\"" + rings +
           " z \" style=\"fill-opacity:0.1;fill:rgb(0,0,0);stroke:rgb(0,0,0);stroke-width:0.25\"/></g>\n";
}

std::string MarkersOf(const std::string& points)
{
    return "<polyline points=\"" + points +
           "\" style=\"stroke:none;marker-start:url(#marker);marker-mid:url(#marker);marker-end:url(#marker);"
           "fill:none\"/>\n";
}

std::string SeamOf(const std::string& points, const std::string& colour)
{
    return "<polyline points=\"" + points + "\" style=\"stroke:rgb(" + colour +
           ");stroke-width:0.25;fill:none\"/>\n";
}

TagTree MakeSketch(std::initializer_list<Vector2> points)
{
    TagTree sketch;
    TagTree& pattern = Merge(sketch, "Patterns").Append("").tree;
    MergeAssign(pattern, "Points", Array<Vector2>(points));
    MergeAssign(pattern, "ReferenceFrame", Array<Matrix23>{{{{1, 0}, {0, 1}, {0, 0}}}});
    // The empty list has to be there, because AddPrimitive resolves it and doesn't create it.
    Merge(pattern, "Primitives");
    return sketch;
}

void AddPrimitive(TagTree& sketch, const char* kind, std::initializer_list<int> references)
{
    TagTree& primitive = Resolve(sketch, Tag("Patterns") / Nth(0) / "Primitives").Append("").tree;
    MergeAssign(primitive, "Kind", kind);
    MergeAssign(primitive, "References", Array<int>(references));
}

/// A seam on the first pattern, with the places {RefIndex, Primitive}.
void AddSeam(TagTree& sketch, std::initializer_list<std::pair<int, int>> trace)
{
    // The second path has no trace, and the expected drawings have a single line for each seam.
    TagTree seam = Tree("Paths{{Pattern=0, Trace}, {Pattern=1}}");
    for (const auto& [index, primitive] : trace)
    {
        TagTree& place = Resolve(seam, Tag("Paths") / Nth(0) / "Trace").Append("").tree;
        MergeAssign(place, "RefIndex", index);
        MergeAssign(place, "Primitive", primitive);
    }
    Merge(sketch, "Seams").Append("", std::move(seam));
}

TEST(SvgDiagnostics, ShowASketch)
{
    // The first three points are a triangle and the others a smaller one inside it. All six get
    // markers, whichever primitives use them.
    TagTree sketch = MakeSketch({{0, 0}, {10, 0}, {10, 10}, {4, 4}, {5, 4}, {5, 5}});
    AddPrimitive(sketch, "Hull", {0, 1, 2});
    AddPrimitive(sketch, "Hole", {3, 4, 5});
    // A mate that ends where it began is drawn as a polygon, any other one as an open line.
    AddPrimitive(sketch, "Mate", {0, 3, 0});
    AddPrimitive(sketch, "Mate", {0, 3});
    // Nothing is drawn for this kind, so its reference to a point that doesn't exist does no harm
    // here.
    AddPrimitive(sketch, "Dart", {99});
    // Two places in one primitive stand for the run of points between them. Index -1 is the last
    // reference, so the run from 1 goes down through 0 to point 2.
    AddSeam(sketch, {{1, 0}, {-1, 0}});         // backwards through the beginning
    // With three places only the places themselves are drawn. Index 5 goes around the three
    // references once and means 5 - 3 = 2, the point (10, 10).
    AddSeam(sketch, {{5, 0}, {0, 1}, {-1, 1}}); // three places
    // The places are in different primitives, so there are no points between them. The line is
    // still written, but empty.
    AddSeam(sketch, {{0, 0}, {1, 1}});          // no run

    const testing::TemporaryFolder folder;
    SaveSketchDiagnostics(sketch, TagTree(), folder / "sketch.svg");
    const std::string points = "0,0 10,0 10,-10 4,-4 5,-4 5,-5";
    EXPECT_EQ(folder.Read("sketch.svg"),
              kHeader + RegionOf("M 0,0 L 10,0 L 10,-10M 4,-4 L 5,-4 L 5,-5") +
                  "<polygon points=\"0,0 4,-4 0,0\" "
                  "style=\"stroke:rgb(0,0,0);stroke-width:0.25;stroke-opacity:0.5;fill:none\"/>\n"
                  "<polyline points=\"0,0 4,-4\" "
                  "style=\"stroke:rgb(0,0,0);stroke-width:0.25;stroke-opacity:0.5;fill:none\"/>\n" +
                  SeamOf("10,0 0,0 10,-10", "255,0,0") + SeamOf("10,-10 4,-4 5,-5", "0,255,0") +
                  SeamOf("", "0,0,255") + MarkersOf(points) + "</svg>");

    // Other points for the pattern, as long as they are points.
    TagTree replacement;
    TagTree& other = Merge(replacement, Tag("Patterns")).Append("").tree;
    // Data of another type is ignored, and the sketch's own points are drawn.
    MergeAssign(other, "Points", Array<char>(12, 0));
    SaveSketchDiagnostics(sketch, replacement, folder / "again.svg");
    EXPECT_EQ(folder.Read("again.svg"), folder.Read("sketch.svg"));
    // The number of points may differ from the sketch. The references 0, 3 and 0 of the first mate
    // now all lead to (7, 7).
    MergeAssign(other, "Points", Array<Vector2>(100, {7, 7}));
    SaveSketchDiagnostics(sketch, replacement, folder / "other.svg");
    EXPECT_THAT(folder.Read("other.svg"), ::testing::HasSubstr("<polygon points=\"7,-7 7,-7 7,-7\""));
}

TEST(SvgDiagnostics, ShowAGarment)
{
    TagTree garment;
    TagTree pattern = MakePattern(1, 1);
    // Brings the pattern to the size that the header expects. Only the planar positions grow, so
    // the drawing must be made from them and not from the texture coordinates.
    for (Vector2& point : Fetch(pattern, kPlanarPositions))
        point = point * 10;
    TagTree& lines = Merge(pattern, kPatternsPolylines);
    // Only the hull becomes a region, but the points of both lines get markers, which is why they
    // appear twice below.
    for (const char* const kind : {"Hull", "Mate"})
        MergeAssign(lines.Append("", MakePolyline({0, 1, 3})).tree, "Kind", kind);
    AddComponent(garment, pattern);
    AddComponent(garment, MakePattern(1, 1));

    TagTree sketch = MakeSketch({});
    // Gives the sketch a second pattern, so that there is one for each component.
    Resolve(sketch, "Patterns").Append("", Resolve(sketch, Tag("Patterns") / Nth(0)));
    const testing::TemporaryFolder folder;
    SaveGarmentDiagnostics(garment, sketch, folder / "garment.svg");
    EXPECT_EQ(folder.Read("garment.svg"), kHeader + RegionOf("M 0,0 L 10,0 L 10,-10") + RegionOf("") +
                                              MarkersOf("0,0 10,0 10,-10 0,0 10,0 10,-10") + "</svg>");
}

TEST(SvgDiagnostics, RefuseWhatCantBeDrawn)
{
    const testing::TemporaryFolder folder;
    const auto path = folder / "sketch.svg";
    EXPECT_EQ(FailureOf<rt::diag::LookupError>([&] { SaveSketchDiagnostics(Tree("Patterns"), {}, path); }),
              "range is empty");

    // A primitive with three references takes indices from -3 to 5, so 6 is the first one too
    // many.
    const std::initializer_list<std::pair<int, int>> traces[] = {
        {{0, 0}, {6, 0}}, // more than twice around
        {{0, 1}, {0, 1}},
        {{0, 1}}, // without references
        {{0, 2}}, // a point that isn't there
    };
    for (const auto& trace : traces)
    {
        TagTree sketch = MakeSketch({{0, 0}, {10, 0}, {10, 10}});
        AddPrimitive(sketch, "Hull", {0, 1, 2});
        AddPrimitive(sketch, "Hull", {});
        AddPrimitive(sketch, "Dart", {3});
        AddSeam(sketch, trace);
        // A bad index into the references is reported at the references. A reference to a missing
        // point, as in primitive 2, is reported at the trace that led there.
        EXPECT_EQ(FailureOf<rt::diag::LookupError>([&] { SaveSketchDiagnostics(sketch, {}, path); }),
                  std::string("index is out of range: Patterns.*[0]: ") +
                      (trace.begin()->second == 2 ? "Trace" : "References"));
    }

    // The drawing is small enough to be written only at the end.
    const testing::FullDisk fullDisk(0);
    // Buffered text may reach the disk only when the file is flushed, so a failure at that point
    // has to be reported as well.
    EXPECT_THROW(SaveSketchDiagnostics(MakeSketch({{0, 0}}), {}, path), std::ios_base::failure);
}

} // namespace

} // namespace orvan::physics
