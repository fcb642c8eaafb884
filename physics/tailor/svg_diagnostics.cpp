/*
 * Draws flat patterns as SVG, with the points of a sketch or of a garment's components. Both entry
 * points first gather and place the points of all patterns, because the drawing's bounds must be
 * known before its first element is written. Draw then opens the file and hands a writer to a
 * callback, which goes over the patterns again in the same order and pairs each with its points by
 * position.
 */
#include "physics/tailor/svg_diagnostics.hpp"

#include "physics/tailor/common.hpp"
#include "physics/tailor/svg_writer.hpp"
#include "runtime/bits/container/string/format.hpp"
#include "runtime/bits/storage/filesystem/file_stream.hpp"

#include <functional>
#include <ranges>

namespace orvan::physics
{

namespace
{

constexpr std::string_view kRegionStyle =
    "fill-opacity:0.1;fill:rgb(0,0,0);stroke:rgb(0,0,0);stroke-width:0.25";
// SVG fills a polygon with black unless told otherwise. The open style needs no such entry, as
// SvgWriter::Polyline adds it.
constexpr std::string_view kClosedMateStyle =
    "stroke:rgb(0,0,0);stroke-width:0.25;stroke-opacity:0.5;fill:none";
constexpr std::string_view kOpenMateStyle = "stroke:rgb(0,0,0);stroke-width:0.25;stroke-opacity:0.5";
// Without a stroke only the dots at the points show, not the line that joins them. The id must be
// the one that Draw defines.
constexpr std::string_view kMarkersStyle =
    "stroke:none;marker-start:url(#marker);marker-mid:url(#marker);marker-end:url(#marker)";

/// The points of one pattern, as they are drawn.
using Points = std::vector<Vector2>;

Points PlacePoints(std::span<const Vector2> points, const TagTree& sketch, std::int64_t pattern)
{
    // The frame is the sketch's even for a garment's points, so component n has to belong to
    // pattern n.
    const auto& frame = Fetch<const Matrix23&>(sketch, Tag("Patterns") / Nth(pattern) / "ReferenceFrame");
    Points placed;
    for (const Vector2& point : points)
        placed.push_back(TransformPoint(frame, point) * Vector2{1, -1}); // Drawings have Y downwards.
    return placed;
}

/// The indices are those of the array that the name is of.
Points PickPoints(const Points& points, std::span<const int> indices, const char* name)
{
    CheckIndices(indices, points.size(), name);
    Points picked;
    for (const int index : indices)
        picked.push_back(points[index]);
    return picked;
}

void Draw(const boost::filesystem::path& path, const std::vector<Points>& patterns,
          const std::function<void(SvgWriter&)>& draw)
{
    rt::bits::fs::ofstream file(path, std::ios_base::failbit | std::ios_base::badbit,
                                std::ios_base::trunc | std::ios_base::binary);
    // The file is open and truncated by now, so a document without patterns leaves an empty file
    // behind along with the error.
    if (patterns.empty())
        ORVAN_RAISE(rt::diag::LookupError, "range is empty");
    SvgWriter writer(file, sda::BoundsOf<2>(patterns | std::views::join), 0.1f);
    writer.Marker("marker", 0.33f, "stroke:none;fill:rgb(0,0,0)");
    draw(writer);
    writer.Finish();
    file.close(); // A full disk may show only now.
}

/// Adds a line to a region if it is the outline of one or of a hole in it.
void AddToRegion(SvgRegion& region, const TagTree& line, const char* indices, const Points& points)
{
    const std::string_view kind = Text(Resolve(line, "Kind"));
    if (kind != "Hull" && kind != "Hole")
        return;
    const Points picked = PickPoints(points, Fetch<Indices>(line, indices), indices);
    // Several hulls run on into one outline, while each hole stays a ring of its own, which the
    // even-odd rule in SvgWriter::Path cuts out.
    if (kind == "Hull")
        region.outline.insert(region.outline.end(), picked.begin(), picked.end());
    else
        region.holes.push_back(picked);
}

/// The style of a seam, whose colour is a share of the way around the circle of all hues.
std::string MakeSeamStyle(float hue)
{
    // The channels share one curve, shifted by thirds: it rises until 1/6, is full until 1/2, and
    // is zero from 2/3 on. Three seams have the hues 0, 1/3 and 2/3, which give red, green and
    // blue. For hue 0, red is at 1/3, where 1/3 * 6 is clamped to 1 and becomes 255; green at 0
    // and blue at -1/3, wrapped to 2/3, become 0.
    const auto channel = [](float place)
    {
        place -= std::floor(place);
        return static_cast<int>(std::clamp(std::min(place, 2 / 3.f - place) * 6, 0.f, 1.f) * 255 + 0.5f);
    };
    return rt::bits::str::CoerceFmt("stroke:rgb({},{},{});stroke-width:0.25", channel(hue + 1 / 3.f),
                                    channel(hue), channel(hue - 1 / 3.f));
}

/// The points that a seam's path has on its pattern. Two places on one primitive stand for all between them,
/// any other number for themselves.
std::vector<int> TracePath(const TagTree& trace, const TagTree& primitives)
{
    const auto referencesOf = [&](const TagTree& place) -> const Indices&
    { return Fetch<Indices>(primitives, Nth(Fetch<int>(place, "Primitive")) / "References"); };
    // 64 bits keep the distance between two places from overflowing, even for the extreme values
    // of int.
    const auto indexOf = [](const TagTree& place) { return std::int64_t{Fetch<int>(place, "RefIndex")}; };
    // Primitives are rings: their references go on from the beginning.
    const auto pick = [](const Indices& references, std::int64_t index)
    {
        const auto size = static_cast<std::int64_t>(references.size());
        // Must come before the remainder, which would divide by zero for an empty ring.
        CheckLength(references.size(), 1, "References");
        // A negative index has a negative remainder, hence the added size: in a ring of 5, -1
        // leads to 4 and 6 to 1.
        return references[(index % size + size) % size];
    };

    std::vector<int> points;
    if (trace.Size() != 2)
    {
        for (const auto& [_, place] : trace)
            points.push_back(pick(referencesOf(place), indexOf(place)));
        return points;
    }

    const TagTree& start = trace.at(0).tree;
    const TagTree& end = trace.at(1).tree;
    if (Fetch<int>(start, "Primitive") != Fetch<int>(end, "Primitive"))
        return points;
    const Indices& references = referencesOf(start);
    const std::int64_t first = indexOf(start);
    const std::int64_t last = indexOf(end);
    // Limits the walk before it starts. Indices may go around the ring, but two that are far apart
    // would collect a point for each step between them.
    CheckLength(2 * references.size(), std::abs(last - first) + 1, "References");
    const int step = first < last ? 1 : -1;
    // Both ends belong to the path. In a ring of 5, going from 3 to 6 picks the references 3, 4,
    // 0, 1, and from 1 to -1 picks 1, 0, 4. Equal places give a single point.
    for (std::int64_t index = first; index != last + step; index += step)
        points.push_back(pick(references, index));
    return points;
}

void DrawMates(SvgWriter& writer, const TagTree& primitives, const Points& points)
{
    for (const auto& [_, primitive] : primitives)
    {
        if (Text(Resolve(primitive, "Kind")) != "Mate")
            continue;
        const auto& references = Fetch<Indices>(primitive, "References");
        const Points line = PickPoints(points, references, "References");
        // A mate that ends with the reference it began with is a ring; one with a single reference
        // counts as such too.
        if (!references.empty() && references[0] == references[references.size() - 1])
            writer.Polygon(line, kClosedMateStyle);
        else
            writer.Polyline(line, kOpenMateStyle);
    }
}

void DrawSeams(SvgWriter& writer, const TagTree& seams, int pattern, const TagTree& primitives,
               const Points& points)
{
    float ordinal = 0;
    for (const auto& [_, seam] : seams)
    {
        // The ordinal advances for each seam, also for those that don't touch this pattern, so
        // that a seam has the same colour on all its patterns.
        const std::string style = MakeSeamStyle(ordinal++ / static_cast<float>(seams.Size()));
        for (const auto& [_, path] : Resolve(seam, "Paths"))
        {
            if (Fetch<int>(path, "Pattern") == pattern)
                writer.Polyline(PickPoints(points, TracePath(Resolve(path, "Trace"), primitives), "Trace"),
                                style);
        }
    }
}

} // namespace

void SaveSketchDiagnostics(const TagTree& sketch, const TagTree& replacement,
                           const boost::filesystem::path& path)
{
    std::vector<Points> points;
    for (const auto& [_, pattern] : Resolve(sketch, "Patterns"))
    {
        const auto ordinal = static_cast<std::int64_t>(points.size());
        // Replacements are matched by the pattern's position.
        const auto* const replaced =
            TryFetch<Array<Vector2>>(replacement, Tag("Patterns") / Nth(ordinal) / "Points");
        // Fetched even when there is a replacement, so a pattern must have points of its own.
        const auto& drawn = Fetch<Array<Vector2>>(pattern, "Points");
        points.push_back(PlacePoints(replaced ? *replaced : drawn, sketch, ordinal));
    }

    const auto drawPattern = [&](SvgWriter& writer, const TagTree& pattern, int ordinal)
    {
        const TagTree& primitives = Resolve(pattern, "Primitives");
        SvgRegion region;
        for (const auto& [_, primitive] : primitives)
            AddToRegion(region, primitive, "References", points[ordinal]);
        // Later elements cover earlier ones, so the region comes first and the markers last.
        writer.Path(region, kRegionStyle);
        DrawMates(writer, primitives, points[ordinal]);
        DrawSeams(writer, FindOr(sketch, "Seams"), ordinal, primitives, points[ordinal]);
        writer.Polyline(points[ordinal], kMarkersStyle);
    };
    Draw(path, points,
         [&](SvgWriter& writer)
         {
             int ordinal = 0;
             ForEachPart(Resolve(sketch, "Patterns"), "Patterns",
                         [&](const auto& pattern) { drawPattern(writer, pattern.tree, ordinal++); });
         });
}

void SaveGarmentDiagnostics(const TagTree& garment, const TagTree& sketch,
                            const boost::filesystem::path& path)
{
    const TagTree& components = Resolve(garment, kComponents);
    std::vector<Points> points;
    for (const auto& [_, component] : components)
        points.push_back(PlacePoints(Fetch(component, kPlanarPositions), sketch, points.size()));

    Draw(path, points,
         [&](SvgWriter& writer)
         {
             // Collected across all components and drawn as one invisible line at the end, so that
             // the dots lie on top of the regions.
             Points markers;
             auto componentPoints = points.begin();
             const auto drawComponent = [&](const auto& component)
             {
                 SvgRegion region;
                 for (const auto& [_, line] : FindOr(component.tree, kPatternsPolylines))
                 {
                     AddToRegion(region, line, "Indices", *componentPoints);
                     // Lines of every kind get markers, whereas AddToRegion takes only hulls and
                     // holes.
                     const Points picked =
                         PickPoints(*componentPoints, Fetch<Indices>(line, "Indices"), "Indices");
                     markers.insert(markers.end(), picked.begin(), picked.end());
                 }
                 writer.Path(region, kRegionStyle);
                 ++componentPoints;
             };
             ForEachPart(components, kComponents, drawComponent);
             writer.Polyline(markers, kMarkersStyle);
         });
}

} // namespace orvan::physics
