#include "physics/tailor/arrangement.hpp"

#include "physics/tailor/planar_mesh.hpp"

namespace orvan::physics
{

namespace
{

std::vector<Vector2> FramePoints(const TagTree& component, const Matrix23& frame)
{
    std::vector<Vector2> points;
    for (const Vector2& point : Fetch(component, kPlanarPositions))
        points.push_back(TransformPoint(frame, point));
    return points;
}

/// A component of the garment that hangs already, with its flat pattern.
class ArrangedComponent
{
public:
    ArrangedComponent(const TagTree& garment, const TagTree& component, const Matrix23& frame)
        : positions_(GatherPositions(garment, component)),
          points_(FramePoints(component, frame)),
          corners_(FetchCorners(component, std::min(points_.size(), positions_.size()))),
          mesh_(points_, Fetch(component, kTriangles)),
          border_(FindBorder()),
          borderTree_(BoundsOfEach(border_))
    {
    }

    /// Where a point of the pattern is in space; nothing for a component without triangles.
    std::optional<Vector3> Locate(const Vector2& point) const
    {
        const std::optional<PlanarPlace> place = mesh_.Find(point);
        return place ? PositionAt(*place) : LocateOutside(point);
    }

private:
    struct BorderEdge
    {
        Vector2 start;
        Vector2 end;
        int triangle;
    };

    /// Leaves out edges that are too short, and those that aren't anywhere in space.
    std::vector<BorderEdge> FindBorder() const
    {
        constexpr float kLeastSquaredLength = 1e-5f;
        std::vector<BorderEdge> border;
        const auto addEdge = [&](SideRun sides)
        {
            const Vector2& start = points_[sides[0].edge.x];
            const Vector2& end = points_[sides[0].edge.y];
            const int triangle = sides.back().triangle;
            const Vector3 position = PositionAt({triangle, mesh_.WeightsIn(triangle, start)});
            if (sides.size() % 2 != 0 && Dot(end - start, end - start) > kLeastSquaredLength &&
                std::isfinite(Dot(position, position)))
                border.push_back({start, end, triangle});
        };
        ForEachEdge(MakeSides(corners_), addEdge);
        return border;
    }

    static std::vector<Cuboid2> BoundsOfEach(std::span<const BorderEdge> edges)
    {
        std::vector<Cuboid2> boxes;
        for (const BorderEdge& edge : edges)
            boxes.push_back(sda::BoundsOf<2>(std::array{edge.start, edge.end}));
        return boxes;
    }

    Vector3 PositionAt(const PlanarPlace& place) const
    {
        const int* const corners = &corners_[3 * place.triangle];
        return Interpolate(place.weights, positions_[corners[0]], positions_[corners[1]],
                           positions_[corners[2]]);
    }

    /// Finds the point's mirror image at the border, and mirrors its position there.
    std::optional<Vector3> LocateOutside(const Vector2& point) const
    {
        const auto nearestOn = [&](int edge)
        { return NearestOnSegment(border_[edge].start, border_[edge].end, point); };
        const std::optional<int> edge =
            borderTree_.FindLeast([&](const Cuboid2& box) { return SquaredDistance(box, point); },
                                  [&](int candidate)
                                  {
                                      const Vector2 way = nearestOn(candidate) - point;
                                      return Dot(way, way);
                                  });
        if (!edge)
            return std::nullopt;
        const Vector2 borderPoint = nearestOn(*edge);
        const Vector2 image = borderPoint * 2 - point;
        std::optional<PlanarPlace> place = mesh_.Find(image);
        if (!place)
            place = mesh_.FindNearest(image);
        if (!place)
            return std::nullopt;
        const int triangle = border_[*edge].triangle;
        return PositionAt({triangle, mesh_.WeightsIn(triangle, borderPoint)}) * 2 - PositionAt(*place);
    }

    const Array<Vector3, PositionsTag> positions_;
    const std::vector<Vector2> points_;
    const Indices& corners_;
    const PlanarMesh mesh_;
    const std::vector<BorderEdge> border_;
    const PlanarTree borderTree_;
};

void Arrange(TagTree& garment, TagTree& component, const ArrangedComponent& arranged, const Matrix23& frame)
{
    const auto& mapping = Fetch(component, kVertexMapping);
    const auto& points = Fetch(component, kPlanarPositions);
    CheckLength(mapping.size(), points.size(), kVertexMapping);
    auto positions = GatherPositions(garment, component);
    for (std::size_t vertex = 0; vertex < points.size(); ++vertex)
        positions[vertex] =
            arranged.Locate(TransformPoint(frame, points[vertex])).value_or(positions[vertex]);

    auto& garmentPositions = Fetch(garment, kPositions);
    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
        garmentPositions[mapping[vertex]] = positions[vertex];
    MergeAssign(component, kPositions, std::move(positions));
}

} // namespace

void ArrangePatterns(const TagTree& sketch, TagTree& garment, const TagTree& arrangedSketch,
                     const TagTree& arrangedGarment)
{
    int ordinal = 0;
    const auto arrange = [&](auto& component)
    {
        const TagTree& arranged = Resolve(arrangedGarment, kComponents / Nth(ordinal));
        const auto pattern = Tag("Patterns") / Nth(ordinal);
        Resolve(sketch, pattern);
        const auto& frame = Fetch<const Matrix23&>(arrangedSketch, pattern / "ReferenceFrame");
        Arrange(garment, component.tree, ArrangedComponent(arrangedGarment, arranged, frame), frame);
        Merge(component.tree, kTransformations, FindOr(arranged, kTransformations), Combiner::ReplaceRoot);
        ++ordinal;
    };
    ForEachPart(Resolve(garment, kComponents), kComponents, arrange);
}

} // namespace orvan::physics
