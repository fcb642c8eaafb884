#include "samples/studio/triangulation.hpp"

#include <boost/polygon/voronoi.hpp>

#include <algorithm>
#include <limits>

namespace orvan::studio
{

namespace
{

using numeric::Triangle;
using numeric::Vector2;

float Length(const Vector2& vector)
{
    return std::hypot(vector.x, vector.y);
}

/// Twice the area of the triangle, below 0 for a clockwise one.
float MeasureArea(const Vector2& a, const Vector2& b, const Vector2& c)
{
    return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

/// How much of the way from the start to the end is behind the point of that line which is nearest.
float FindShare(const Vector2& start, const Vector2& end, const Vector2& point)
{
    const Vector2 side = end - start;
    const Vector2 way = point - start;
    return std::clamp((side.x * way.x + side.y * way.y) / (side.x * side.x + side.y * side.y), 0.0f, 1.0f);
}

/// Adds the points of a hexagonal grid that are well inside the outline, and not next to a fixed one.
void AddGrid(std::vector<Vector2>& points, const Path& outline, float spacing, std::span<const Vector2> fixed)
{
    constexpr float kRowHeight = 0.8660254f;
    constexpr float kClearance = 0.62f;
    const auto [left, right] = std::ranges::minmax(outline, {}, &Vector2::x);
    const auto [bottom, top] = std::ranges::minmax(outline, {}, &Vector2::y);
    // Off the outline, so that straight sides don't run along it.
    const Vector2 first = Vector2{left.x, bottom.y} + Vector2{0.13f, 0.31f * kRowHeight} * spacing;
    for (int row = 0; first.y + row * kRowHeight * spacing < top.y; ++row)
        for (int column = 0; first.x + column * spacing < right.x; ++column)
        {
            const Vector2 point = first + Vector2{column + (row % 2) / 2.0f, row * kRowHeight} * spacing;
            const auto isNear = [&](const Vector2& other)
            { return Length(point - other) < kClearance * spacing; };
            if (MeasureDepth(outline, point) > kClearance * spacing && std::ranges::none_of(fixed, isNear))
                points.push_back(point);
        }
}

} // namespace

float Measure(const Path& path)
{
    float length = 0;
    for (std::size_t index = 1; index < path.size(); ++index)
        length += Length(path[index] - path[index - 1]);
    return length;
}

float MeasureDepth(const Path& outline, const Vector2& point)
{
    float nearest = std::numeric_limits<float>::infinity();
    bool isInside = false;
    Vector2 start = outline.back();
    for (const Vector2& end : outline)
    {
        const Vector2 side = end - start;
        const Vector2 way = point - start;
        nearest = std::min(nearest, Length(way - side * FindShare(start, end, point)));
        if ((start.y > point.y) != (end.y > point.y) && way.x < side.x * way.y / side.y)
            isInside = !isInside;
        start = end;
    }
    return isInside ? nearest : -nearest;
}

std::optional<Vector2> FindCrossing(const Path& outline)
{
    constexpr float kTouch = 0.001f;
    constexpr float kShortestLoop = 1;
    Path points = outline;
    points.push_back(outline.front());
    std::vector<float> ways = {0}; // from the first point to each
    for (std::size_t index = 1; index < points.size(); ++index)
        ways.push_back(ways.back() + Length(points[index] - points[index - 1]));

    for (std::size_t first = 1; first < points.size(); ++first)
        for (std::size_t second = 1; second < points.size(); ++second)
        {
            const Vector2& start = points[second - 1];
            const Vector2& end = points[second];
            // Where the first side comes nearest to the line through the second one.
            const float before = MeasureArea(start, end, points[first - 1]);
            const float after = MeasureArea(start, end, points[first]);
            const float share = before == after ? 0 : std::clamp(before / (before - after), 0.0f, 1.0f);
            const Vector2 point = Blend(points[first], points[first - 1], share);
            const float otherShare = FindShare(start, end, point);
            if (!(Length(point - Blend(end, start, otherShare)) < kTouch))
                continue;
            const float loop = std::abs(std::lerp(ways[first - 1], ways[first], share) -
                                        std::lerp(ways[second - 1], ways[second], otherShare));
            if (std::min(loop, ways.back() - loop) > kShortestLoop)
                return point;
        }
    return std::nullopt;
}

Sheet Triangulate(const Path& outline, float spacing, std::span<const Vector2> fixed)
{
    Sheet sheet = {.points = outline, .triangles = {}};
    sheet.points.insert(sheet.points.end(), fixed.begin(), fixed.end());
    AddGrid(sheet.points, outline, spacing, fixed);

    // Each vertex of the Voronoi diagram is the middle of the circle through a triangle's corners.
    constexpr float kPrecision = 10'000;
    std::vector<boost::polygon::point_data<int>> sites;
    for (const Vector2& point : sheet.points)
        sites.emplace_back(static_cast<int>(std::lround(point.x * kPrecision)),
                           static_cast<int>(std::lround(point.y * kPrecision)));
    boost::polygon::voronoi_diagram<double> diagram;
    construct_voronoi(sites.begin(), sites.end(), &diagram);

    const auto add = [&](int a, int b, int c)
    {
        const Vector2 corners[] = {sheet.points[a], sheet.points[b], sheet.points[c]};
        const float area = MeasureArea(corners[0], corners[1], corners[2]);
        if (std::max({a, b, c}) < static_cast<int>(outline.size()))
        {
            // Slivers along a side of the outline, and what fills its bays.
            constexpr float kLeastHeight = 0.1f;
            const float longest = std::max({Length(corners[1] - corners[0]), Length(corners[2] - corners[1]),
                                            Length(corners[0] - corners[2])});
            if (std::abs(area) < kLeastHeight * spacing * longest ||
                MeasureDepth(outline, (corners[0] + corners[1] + corners[2]) / 3) < 0)
                return;
        }
        sheet.triangles.push_back(area > 0 ? Triangle{a, b, c} : Triangle{a, c, b});
    };
    for (const auto& vertex : diagram.vertices())
    {
        // More than three points may be on one circle.
        std::vector<int> fan;
        const auto* edge = vertex.incident_edge();
        do
        {
            fan.push_back(static_cast<int>(edge->cell()->source_index()));
            edge = edge->rot_next();
        } while (edge != vertex.incident_edge());
        for (std::size_t index = 2; index < fan.size(); ++index)
            add(fan[0], fan[index - 1], fan[index]);
    }
    return sheet;
}

} // namespace orvan::studio
