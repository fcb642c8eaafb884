/*
 * Reads and checks the index lists and fold angles that the tailoring operations have in common. A
 * component's own indices lead to the garment's vertices through its vertex mapping. Angles are
 * read from the tree once, when a FoldAngles is made, and are then blended for any segment of the
 * line.
 */
#include "physics/tailor/common.hpp"

#include "runtime/bits/container/ttree/error.hpp"

#include <cmath>

namespace orvan::physics
{

std::vector<int> SortUnique(std::vector<int> indices)
{
    std::ranges::sort(indices);
    const auto rest = std::ranges::unique(indices);
    indices.erase(rest.begin(), rest.end());
    return indices;
}

Array<Vector3, PositionsTag> GatherPositions(const TagTree& garment, const TagTree& component)
{
    const auto& mapping = Fetch(component, kVertexMapping);
    const auto& positions = Fetch(garment, kPositions);
    CheckIndices(mapping, positions.size(), kVertexMapping);
    Array<Vector3, PositionsTag> gathered(mapping.size());
    std::ranges::transform(mapping, gathered.begin(), [&](int vertex) { return positions[vertex]; });
    return gathered;
}

const Indices& FetchPathMapping(const TagTree& garment, const TagTree& path)
{
    return Fetch<Indices>(garment, kComponents / Nth(Fetch<int>(path, "Pattern")) / kVertexMapping);
}

// The line is checked against the mapping alone. Whoever indexes an array of the garment with the
// result has to check it against that array.
std::vector<int> MapPath(const TagTree& garment, const TagTree& path)
{
    const Indices& mapping = FetchPathMapping(garment, path);
    const Indices& line = Fetch<Indices>(path, "Indices");
    CheckIndices(line, mapping.size(), "Indices");
    std::vector<int> vertices;
    for (const int vertex : line)
        vertices.push_back(mapping[vertex]);
    return vertices;
}

const Indices& FetchCorners(const TagTree& mesh)
{
    Fetch(mesh, kTriangles); // Only whole triangles will do.
    return Fetch(mesh, kIndices);
}

const Indices& FetchCorners(const TagTree& mesh, std::size_t verticesNum)
{
    const Indices& corners = FetchCorners(mesh);
    CheckIndices(corners, verticesNum, kIndices);
    return corners;
}

void CheckEdge(SideRun sides)
{
    constexpr std::size_t kMostSides = 100;
    // Exactly 100 triangles still pass. The run can't be empty here, so its first side can be read
    // for the message.
    if (sides.size() > kMostSides)
        ORVAN_RAISE(rt::diag::ValueError, "edge has too many triangles", rt::diag::SizeInfo(sides.size()),
                    rt::diag::MakeSourceInfo(std::to_string(sides[0].edge.x) + " to " +
                                             std::to_string(sides[0].edge.y)),
                    rt::bits::ttree::QueryInfo(rt::bits::ttree::Path(kIndices).ToText()));
}

float InterpolateFoldAngle(float start, float end, float share)
{
    if (start * end >= 0)
        return (1 - share) * start + share * end;
    // Angles of different signs are blended by their distance from flat. In degrees, from 90 to
    // -90 the way is 90 up to flat and 90 down the other side; a share of 0.75 goes 135 along it,
    // past flat, and gives -135.
    const float toFlat = kFlatAngle - std::abs(start);
    const float way = (toFlat + kFlatAngle - std::abs(end)) * share;
    return way > toFlat ? std::copysign(toFlat + kFlatAngle - way, end)
                        : std::copysign(std::abs(start) + way, start);
}

FoldAngles::FoldAngles(const TagTree& fold)
{
    const auto fetchAngle = [](const TagTree& node, const rt::bits::ttree::Path& path)
    {
        // An angle that isn't finite counts as missing.
        const std::optional<float> angle = rt::bits::ttree::FetchOptional<float>(node, path);
        return angle && std::isfinite(*angle) ? angle : std::nullopt;
    };
    start_ =
        fetchAngle(fold, Tag("Angles") / Nth(0)).value_or(fetchAngle(fold, "Angle").value_or(kFlatAngle));
    // A single "Angle" leaves this empty, and At then gives the same angle everywhere.
    end_ = fetchAngle(fold, Tag("Angles") / Nth(-1));
}

float FoldAngles::At(std::size_t segment, std::size_t segmentsNum) const
{
    // Fewer than two segments would make the divisor below 0. With 5 segments, segment 1 is at a
    // share of 0.25.
    if (!end_ || segmentsNum < 2)
        return start_;
    return InterpolateFoldAngle(start_, *end_,
                                static_cast<float>(segment) / static_cast<float>(segmentsNum - 1));
}

} // namespace orvan::physics
