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
          mesh_(points_, Fetch(component, kTriangles))
    {
        const auto addBorder = [&](EdgeRun sides)
        {
            if (sides.size() % 2 != 0)
                border_.push_back(
                    {points_[sides[0].edge.x], points_[sides[0].edge.y], sides.back().corner / 3});
        };
        ForEachEdge(MakeEdgeCorners(corners_), addBorder);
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

    struct BorderPoint
    {
        float distance;
        Vector2 point;
        int triangle;
    };

    Vector3 PositionAt(const PlanarPlace& place) const
    {
        const int* const corners = &corners_[3 * place.triangle];
        return Interpolate(place.weights, positions_[corners[0]], positions_[corners[1]],
                           positions_[corners[2]]);
    }

    /// Finds the point's mirror image at the border, and mirrors its position there.
    std::optional<Vector3> LocateOutside(const Vector2& point) const
    {
        for (const auto& [distance, borderPoint, triangle] : FindBorderPoints(point))
        {
            const Vector3 border = PositionAt({triangle, mesh_.WeightsIn(triangle, borderPoint)});
            const Vector2 image = borderPoint * 2 - point;
            std::optional<PlanarPlace> place = mesh_.Find(image);
            if (!place)
                place = mesh_.FindNearest(image);
            if (place && std::isfinite(Dot(border, border)))
                return border * 2 - PositionAt(*place);
        }
        return std::nullopt;
    }

    /// The point of each edge that is next to a given one; the nearest comes first.
    std::vector<BorderPoint> FindBorderPoints(const Vector2& point) const
    {
        constexpr float kLeastSquaredLength = 1e-5f;
        std::vector<BorderPoint> found;
        for (const auto& [start, end, triangle] : border_)
        {
            if (!(Dot(end - start, end - start) > kLeastSquaredLength))
                continue;
            const Vector2 nearest = NearestOnSegment(start, end, point);
            const float distance = Length(nearest - point);
            if (std::isfinite(distance))
                found.push_back({distance, nearest, triangle});
        }
        std::ranges::stable_sort(found, {}, &BorderPoint::distance);
        return found;
    }

    const Array<Vector3, PositionsTag> positions_;
    const std::vector<Vector2> points_;
    const Indices& corners_;
    const PlanarMesh mesh_;
    std::vector<BorderEdge> border_;
};

void Arrange(TagTree& garment, TagTree& component, const ArrangedComponent& arranged, const Matrix23& frame)
{
    const auto& mapping = Fetch(component, kVertexMapping);
    const auto& points = Fetch(component, kPlanarPositions);
    CheckLength(mapping.size(), points.size());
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
    for (auto& [_, component] : Resolve(garment, kComponents))
    {
        const TagTree& arranged = Resolve(arrangedGarment, kComponents / Nth(ordinal));
        const auto pattern = Tag("Patterns") / Nth(ordinal);
        Resolve(sketch, pattern);
        const auto& frame = Fetch<const Matrix23&>(arrangedSketch, pattern / "ReferenceFrame");
        Arrange(garment, component, ArrangedComponent(arrangedGarment, arranged, frame), frame);
        Merge(component, kTransformations, FindOr(arranged, kTransformations), Combiner::ReplaceRoot);
        ++ordinal;
    }
}

} // namespace orvan::physics
