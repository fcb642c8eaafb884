/*
 * Works out a length for each side of a garment's triangles, in three passes over one array. Each
 * component first adds its flat lengths, scaled by its elastics, to the slots of the garment's
 * sides. The sums then become means, and slots that got nothing take the length in the garment. At
 * last, sides too long for their triangle are shortened, which needs all the means to be in place.
 */
#include "physics/tailor/edges_lengths.hpp"

#include "physics/tailor/common.hpp"
#include "runtime/bits/container/ttree/error.hpp"

#include <cmath>

namespace orvan::physics
{

namespace
{

/// A single length that isn't one would spread over the whole cloth once it moves.
void CheckNumber(bool isRight, const rt::bits::ttree::Path& path)
{
    if (!isRight)
        ORVAN_RAISE(rt::diag::ValueError, "number is out of range",
                    rt::bits::ttree::QueryInfo(path.ToText()));
}

/// The pattern that each elastic is on.
std::vector<int> FetchElasticsPatterns(const TagTree& garment)
{
    // The order is that of ForEachPart, and CollectRatios counts through the elastics in the same
    // order to look them up.
    std::vector<int> patterns;
    ForEachPart(FindOr(garment, kElastics), kElastics,
                [&](const auto& elastic)
                { patterns.push_back(Fetch<int>(elastic.tree, Tag("Path") / "Pattern")); });
    return patterns;
}

/// How much the elastics of a pattern stretch each of its vertices.
std::vector<float> CollectRatios(const TagTree& garment, std::span<const int> elasticsPatterns, int pattern,
                                 std::size_t verticesNum)
{
    std::vector<float> ratios(verticesNum, 1);
    std::size_t ordinal = 0;
    const auto stretch = [&](const auto& elastic)
    {
        constexpr auto kLine = Tag("Path") / "Indices";
        // The count moves on for skipped elastics too, or later ones would be matched with the
        // wrong pattern.
        if (elasticsPatterns[ordinal++] != pattern)
            return;
        const auto ratio = Fetch<float>(elastic.tree, "Ratio");
        // NaN fails the first comparison and infinity the second; a ratio of 0 is allowed.
        CheckNumber(ratio >= 0 && std::isfinite(ratio), "Ratio");
        const auto& line = Fetch<Indices>(elastic.tree, kLine);
        CheckIndices(line, verticesNum, kLine);
        // Ratios multiply where elastics meet: 0.8 and 0.5 make 0.4. A vertex on none of them
        // keeps 1.
        for (const int vertex : line)
            ratios[vertex] *= ratio;
    };
    ForEachPart(FindOr(garment, kElastics), kElastics, stretch);
    return ratios;
}

/// Averages what the patterns say about each side.
class Measurement
{
public:
    explicit Measurement(std::size_t sidesNum) : sums_(sidesNum, 0), counts_(sidesNum) {}

    // The face mapping leads from a triangle of the component to one of the garment, and the
    // corners of both are taken to come in the same order. Corner 7 is at place 1 of triangle 2;
    // if that maps to face 5, its side is added to slot 3 * 5 + 1 = 16.
    void AddPattern(const TagTree& component, std::span<const float> ratios)
    {
        const auto& points = Fetch(component, kPlanarPositions);
        const auto& mapping = Fetch(component, kFaceMapping);
        const Indices& corners = FetchCorners(component, points.size());
        // Comes before the mapping is cut, since first() needs at least that many entries.
        CheckLength(mapping.size(), corners.size() / 3, kFaceMapping);
        CheckIndices(std::span(mapping).first(corners.size() / 3), sums_.size() / 3, kFaceMapping);
        for (int corner = 0; corner < static_cast<int>(corners.size()); ++corner)
        {
            const int face = mapping[corner / 3];
            const int start = corners[corner];
            const int end = corners[NextCorner(corner)];
            const float length = Length(points[end] - points[start]);
            CheckNumber(std::isfinite(length), kPlanarPositions);
            // The stretch is the mean of the ratios at both ends: 0.8 and 1 turn a length of 10
            // into 9.
            sums_[3 * face + corner % 3] += (ratios[start] + ratios[end]) * length * 0.5f;
            ++counts_[3 * face + corner % 3];
        }
    }

    // Moves the sums out, so it can be called just once, after the last pattern.
    Array<float, EdgesLengthsTag> Finish(const TagTree& garment, std::span<const int> corners) &&
    {
        for (int corner = 0; corner < static_cast<int>(corners.size()); ++corner)
        {
            if (counts_[corner] > 0)
            {
                sums_[corner] /= static_cast<float>(counts_[corner]);
                continue;
            }
            // At a length of 0 the side would be pulled together.
            const auto& positions = Fetch(garment, kPositions);
            // The corners haven't been checked against the positions before this, hence at().
            sums_[corner] = Length(positions.at(corners[NextCorner(corner)]) - positions.at(corners[corner]));
        }
        return std::move(sums_);
    }

private:
    Array<float, EdgesLengthsTag> sums_;
    std::vector<int> counts_;
};

/// Shortens sides that are longer than the other two of their triangle together.
void RepairTriangles(std::span<float> lengths, std::span<const int> corners)
{
    const std::vector<Side> sides = MakeSides(corners);
    for (std::size_t first = 0; first < lengths.size(); first += 3)
    {
        // A triangle that isn't one has nothing to repair, and may have an edge in common with all like it.
        const Triangle triangle = {corners[first], corners[first + 1], corners[first + 2]};
        if (triangle.x == triangle.y || triangle.y == triangle.z || triangle.z == triangle.x)
            continue;
        SideRun edges[3];
        float means[3] = {};
        for (int side = 0; side < 3; ++side)
        {
            const auto corner = static_cast<int>(first) + side;
            // The mean is over all triangles at the edge. It takes in what was shortened for
            // earlier triangles, so the result depends on their order.
            edges[side] = FindEdge(sides, corners[corner], corners[NextCorner(corner)]);
            CheckEdge(edges[side]);
            for (const Side& each : edges[side])
                means[side] += lengths[each.Index()];
            means[side] /= static_cast<float>(edges[side].size());
        }
        const float halfPerimeter = (means[0] + means[1] + means[2]) * 0.5f;
        for (int side = 0; side < 3; ++side)
        {
            // A side is longer than the other two together exactly when it exceeds half the
            // perimeter. Means of 2, 2 and 6 have a half of 5, so the third side becomes 3.75, in
            // the other triangles at that edge as well.
            if (halfPerimeter < means[side])
            {
                for (const Side& each : edges[side])
                    lengths[each.Index()] = halfPerimeter * 0.75f;
            }
        }
    }
}

} // namespace

void MakeEdgesLengths(TagTree& garment)
{
    const Indices& corners = FetchCorners(garment);
    const std::vector<int> elasticsPatterns = FetchElasticsPatterns(garment);
    Measurement measurement(corners.size());
    // A component's place among the components is the pattern number by which elastics refer to
    // it.
    int pattern = 0;
    const auto measure = [&](const auto& component)
    {
        const std::size_t verticesNum = Fetch(component.tree, kPlanarPositions).size();
        measurement.AddPattern(component.tree,
                               CollectRatios(garment, elasticsPatterns, pattern, verticesNum));
        ++pattern;
    };
    ForEachPart(Resolve(garment, kComponents), kComponents, measure);
    Array<float, EdgesLengthsTag> lengths = std::move(measurement).Finish(garment, corners);
    RepairTriangles(lengths, corners);

    // Stages take the cloth's own lengths from this copy, and would bring old ones back if it
    // weren't renewed. It is assigned before the lengths are moved away.
    if (TagTree* const draped = Find(garment, kDrapedEdgesLengths))
        Assign(*draped, lengths);
    MergeAssign(garment, kEdgesLengths, std::move(lengths));
}

} // namespace orvan::physics
