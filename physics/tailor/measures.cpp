/*
 * Measures how evenly the seams of a garment are sampled and how crowded its vertices are. For
 * seams, each segment is measured on the flat pattern of each path, and the ratio of the longest
 * to the shortest goes into one Deviation that is shared by all seams. The vertex count is added
 * to what GetTopologyComplexity returns, and only if the filter asks for it. Both functions leave
 * their input as it is and return a new tree.
 */
#include "physics/tailor/measures.hpp"

#include "physics/tailor/common.hpp"

#include <limits>

namespace orvan::physics
{

namespace
{

/// A path of a seam on its flat pattern.
struct SeamPath
{
    // Both members refer to arrays in the garment's tree, so a path mustn't outlive it.
    const Array<Vector2, PositionsTag>& points;
    const Indices& line;

    float MeasureSegment(std::size_t segment) const
    {
        // Segment 3 runs from entry 3 to entry 4 and so needs five entries. A path that is shorter
        // than the seam's first one is caught here.
        CheckLength(line.size(), segment + 2, "Indices");
        const std::array ends = {line[segment], line[segment + 1]};
        CheckIndices(ends, points.size(), "Indices");
        return Length(points[ends[1]] - points[ends[0]]);
    }
};

struct Deviation
{
    float maximum = std::numeric_limits<float>::lowest();
    float sum = 0;
    std::uint64_t count = 0;

    void Add(const TagTree& garment, const TagTree& seamPaths)
    {
        // The first path sets how many segments are compared; what a longer path has beyond them
        // isn't measured.
        const std::size_t pointsNum = Fetch<Indices>(seamPaths, Nth(0) / "Indices").size();
        if (pointsNum < 2)
            return;
        std::vector<SeamPath> paths;
        for (const auto& [_, path] : seamPaths)
        {
            const auto component = kComponents / Nth(Fetch<std::uint32_t>(path, "Pattern"));
            paths.push_back({Fetch<Array<Vector2, PositionsTag>>(garment, component / kPlanarPositions),
                             Fetch<Indices>(path, "Indices")});
        }
        for (std::size_t segment = 0; segment + 1 < pointsNum; ++segment)
        {
            std::vector<float> lengths;
            for (const SeamPath& path : paths)
                lengths.push_back(path.MeasureSegment(segment));
            // Lengths of 2, 2.5 and 2 give a ratio of 1.25. Paths that match exactly give 1.
            const auto [shortest, longest] = std::ranges::minmax(lengths);
            const float ratio = longest / shortest;
            maximum = ratio > maximum ? ratio : maximum;
            sum += ratio;
            ++count;
        }
    }
};

} // namespace

TagTree GetSeamsSamplingDeviation(const TagTree& garment)
{
    TagTree result;
    const TagTree& seams = FindOr(garment, kSeams);
    std::size_t mostPaths = 0;
    ForEachPart(seams, kSeams,
                [&](const auto& seam)
                { mostPaths = std::max(mostPaths, Resolve(seam.tree, "Paths").Size()); });
    MergeAssign(result, "SeamsPaths", mostPaths);
    // Without seams there is no ratio to average, and 1 stands for a perfect match.
    if (seams.Size() == 0)
    {
        MergeAssign(result, "MaximumSegmentDeviation", 1.f);
        MergeAssign(result, "MeanSegmentDeviation", 1.f);
        return result;
    }

    Deviation deviation;
    ForEachPart(seams, kSeams,
                [&](const auto& seam) { deviation.Add(garment, Resolve(seam.tree, "Paths")); });
    MergeAssign(result, "MaximumSegmentDeviation", deviation.maximum);
    // The mean is taken over segments, so a seam of many segments weighs more than one of few.
    MergeAssign(result, "MeanSegmentDeviation", deviation.sum / static_cast<float>(deviation.count));
    return result;
}

TagTree GetGarmentTopologyComplexity(const TagTree& mesh, const TagTree& filter)
{
    constexpr const char* kRelations = "VerticesRelationsApproximation";
    TagTree complexity = GetTopologyComplexity(mesh, filter);
    std::vector<std::uint32_t> relations(Fetch(mesh, kPositions).size());
    const Indices& corners = FetchCorners(mesh, relations.size());
    if (!Find(filter, kRelations))
        return complexity;
    for (const int vertex : corners)
        ++relations[vertex];
    // Takes all sides on one edge at once, so that an edge between two triangles counts once. A
    // vertex in the middle of six triangles gets 6 for them and 6 for its edges, 12 in all.
    const auto addEdge = [&](SideRun sides)
    {
        ++relations[sides[0].edge.x];
        ++relations[sides[0].edge.y];
    };
    ForEachEdge(MakeSides(corners), addEdge);
    MergeAssign(complexity, kRelations, relations.empty() ? 0 : std::ranges::max(relations));
    return complexity;
}

} // namespace orvan::physics
