#include "samples/studio/garment.hpp"

#include "numeric/geometry/sets.hpp"
#include "samples/studio/design_check.hpp"

#include <algorithm>
#include <map>
#include <numeric>

namespace orvan::studio
{

namespace
{

/// Points at even distances along a path, with its ends.
Path Divide(const Path& path, int segmentsNum)
{
    const float step = Measure(path) / static_cast<float>(segmentsNum);
    Path points = {path.front()};
    float passed = 0;
    for (std::size_t index = 1; index < path.size(); ++index)
    {
        const float length = Measure({path[index - 1], path[index]});
        while (static_cast<int>(points.size()) < segmentsNum &&
               static_cast<float>(points.size()) * step <= passed + length)
            points.push_back(Blend(path[index], path[index - 1],
                                   (static_cast<float>(points.size()) * step - passed) / length));
        passed += length;
    }
    points.push_back(path.back());
    return points;
}

/// How many stitches each edge of each pattern has.
std::vector<std::vector<int>> CountSegments(const Design& design, float spacing)
{
    const auto count = [&](float length)
    { return std::max(2, static_cast<int>(std::lround(length / spacing))); };
    std::vector<std::vector<int>> counts;
    for (const Pattern& pattern : design.patterns)
    {
        std::vector<int>& ofPattern = counts.emplace_back();
        for (const Path& edge : pattern.edges)
            ofPattern.push_back(count(Measure(edge)));
    }
    for (const auto& [firstPattern, firstEdge, secondPattern, secondEdge] : design.seams)
        counts[firstPattern][firstEdge] = counts[secondPattern][secondEdge] =
            count((Measure(design.patterns[firstPattern].edges[firstEdge]) +
                   Measure(design.patterns[secondPattern].edges[secondEdge])) /
                  2);
    return counts;
}

/// For each edge of each pattern, its points. The points of all pieces are numbered through.
using EdgePoints = std::vector<std::vector<std::vector<int>>>;

/// Gives the garment its pieces and the places of its buttons.
EdgePoints Cut(Garment& garment, float spacing)
{
    const auto& [name, patterns, seams, waistbands, buttons, fabric] = garment.design;
    // Buttons and their holes need points of their own, which follow those of the outline.
    std::vector<std::vector<Vector2>> fixed(patterns.size());
    const auto fix = [&](int pattern, const Vector2& point)
    {
        fixed[pattern].push_back(point);
        return Place{pattern, static_cast<int>(fixed[pattern].size()) - 1};
    };
    for (const auto& [pattern, point, holePattern, hole] : buttons)
        garment.buttons.push_back({fix(pattern, point), fix(holePattern, hole)});

    const auto segments = CountSegments(garment.design, spacing);
    EdgePoints edges;
    int pointsNum = 0;
    for (std::size_t pattern = 0; pattern < patterns.size(); ++pattern)
    {
        Path outline;
        auto& edgesOfPattern = edges.emplace_back();
        for (std::size_t edge = 0; edge < patterns[pattern].edges.size(); ++edge)
        {
            const Path points = Divide(patterns[pattern].edges[edge], segments[pattern][edge]);
            std::vector<int>& numbers = edgesOfPattern.emplace_back(points.size());
            std::iota(numbers.begin(), numbers.end(), pointsNum + static_cast<int>(outline.size()));
            outline.insert(outline.end(), points.begin(), points.end() - 1);
        }
        edgesOfPattern.back().back() = pointsNum;
        garment.pieces.push_back({Triangulate(outline, spacing, fixed[pattern]), outline.size(), {}});
        pointsNum += static_cast<int>(garment.pieces.back().sheet.points.size());
    }
    for (auto& places : garment.buttons)
        for (Place& place : places)
            place.point += static_cast<int>(garment.pieces[place.piece].outlineSize);
    return edges;
}

/// Gives the pieces their vertices. What is sewn together has one in common.
void Join(Garment& garment, const EdgePoints& edges)
{
    std::size_t pointsNum = 0;
    for (const Piece& piece : garment.pieces)
        pointsNum += piece.sheet.points.size();
    numeric::geometry::Sets sewn(static_cast<int>(pointsNum));
    const std::span<const Pattern> patterns = garment.design.patterns;
    for (const auto& [firstPattern, firstEdge, secondPattern, secondEdge] : garment.design.seams)
    {
        // Seen from the same side of the cloth, two edges that meet run in opposite directions.
        const bool isCrossed = patterns[firstPattern].isTurned == patterns[secondPattern].isTurned;
        const std::vector<int>& first = edges[firstPattern][firstEdge];
        const std::vector<int>& second = edges[secondPattern][secondEdge];
        for (std::size_t stitch = 0; stitch < first.size(); ++stitch)
            sewn.Join(first[stitch], second[isCrossed ? second.size() - 1 - stitch : stitch]);
    }
    const std::vector<int> vertices = sewn.Number();
    for (auto next = vertices.begin(); Piece & piece : garment.pieces)
    {
        const auto first = std::exchange(next, next + static_cast<int>(piece.sheet.points.size()));
        piece.vertices.assign(first, next);
    }
    garment.positions.resize(std::ranges::max(vertices) + 1);
}

/// Puts each vertex into the middle of where its points are.
void Arrange(Garment& garment)
{
    std::vector<float> counts(garment.positions.size());
    for (std::size_t pattern = 0; pattern < garment.pieces.size(); ++pattern)
    {
        const auto& [sheet, outlineSize, vertices] = garment.pieces[pattern];
        for (std::size_t point = 0; point < vertices.size(); ++point)
        {
            garment.positions[vertices[point]] += garment.design.patterns[pattern].place(sheet.points[point]);
            ++counts[vertices[point]];
        }
    }
    for (std::size_t vertex = 0; vertex < counts.size(); ++vertex)
        garment.positions[vertex] = garment.positions[vertex] / counts[vertex];
}

/// Gives the garment its triangles, with sides as long as they were cut and shorter at waistbands.
void AddTriangles(Garment& garment, const EdgePoints& edges)
{
    int firstPoint = 0;
    for (int pattern = 0; const auto& [sheet, outlineSize, vertices] : garment.pieces)
    {
        std::vector<float> tightness(vertices.size(), 1);
        for (const Waistband& waistband : garment.design.waistbands)
            if (waistband.pattern == pattern)
                for (const int number : edges[pattern][waistband.edge])
                {
                    tightness[number - firstPoint] = waistband.tightness;
                    garment.held.push_back(vertices[number - firstPoint]);
                }
        for (auto [a, b, c] : sheet.triangles)
        {
            if (garment.design.patterns[pattern].isTurned)
                std::swap(b, c);
            garment.triangles.push_back({vertices[a], vertices[b], vertices[c]});
            for (const auto& [from, to] : {std::pair(a, b), std::pair(b, c), std::pair(c, a)})
                garment.edgeLengths.push_back(Measure({sheet.points[from], sheet.points[to]}) *
                                              (tightness[from] + tightness[to]) / 2);
        }
        firstPoint += static_cast<int>(vertices.size());
        ++pattern;
    }
    std::ranges::sort(garment.held);
    garment.held.erase(std::ranges::unique(garment.held).begin(), garment.held.end());
}

/// The triangles of a sheet, by the cells of a grid.
class Grid
{
public:
    struct Match
    {
        Triangle triangle;
        Vector3 weights;
    };

    explicit Grid(const Sheet& sheet) : points_(sheet.points)
    {
        for (const Triangle& triangle : sheet.triangles)
        {
            const auto& [a, b, c] = triangle;
            const Vector2 corners[] = {points_[a], points_[b], points_[c]};
            const auto [left, right] = std::ranges::minmax(corners, {}, &Vector2::x);
            const auto [bottom, top] = std::ranges::minmax(corners, {}, &Vector2::y);
            // Points on a curved outline may be a little outside of a coarse triangle.
            const Vector2 margin = {1, 1};
            const auto [firstX, firstY] = CellOf(Vector2{left.x, bottom.y} - margin);
            const auto [lastX, lastY] = CellOf(Vector2{right.x, top.y} + margin);
            for (int x = firstX; x <= lastX; ++x)
                for (int y = firstY; y <= lastY; ++y)
                    triangles_[{x, y}].push_back(triangle);
        }
    }

    /// The triangle that holds a point, or the one that it is least outside of. The point must be on the
    /// sheet.
    Match Find(const Vector2& point) const
    {
        Match best = {};
        float greatest = -std::numeric_limits<float>::infinity();
        for (const Triangle& triangle : triangles_.at(CellOf(point)))
        {
            const Vector3 weights = WeightsOf(triangle, point);
            const float least = std::min({weights.x, weights.y, weights.z});
            if (least <= greatest)
                continue;
            greatest = least;
            best = {triangle, weights};
        }
        return best;
    }

private:
    using Cell = std::pair<int, int>;

    static Cell CellOf(const Vector2& point)
    {
        constexpr float kSize = 3;
        return {static_cast<int>(std::floor(point.x / kSize)), static_cast<int>(std::floor(point.y / kSize))};
    }

    Vector3 WeightsOf(const Triangle& triangle, const Vector2& point) const
    {
        const Vector2& a = points_[triangle.x];
        const Vector2 ab = points_[triangle.y] - a;
        const Vector2 ac = points_[triangle.z] - a;
        const Vector2 way = point - a;
        const float area = ab.x * ac.y - ab.y * ac.x;
        const float second = (way.x * ac.y - way.y * ac.x) / area;
        const float third = (ab.x * way.y - ab.y * way.x) / area;
        return {1 - second - third, second, third};
    }

    std::span<const Vector2> points_;
    std::map<Cell, std::vector<Triangle>> triangles_;
};

} // namespace

Garment Sew(const Design& design, float spacing)
{
    Check(design);
    Garment garment;
    garment.design = design;
    const EdgePoints edges = Cut(garment, spacing);
    Join(garment, edges);
    Arrange(garment);
    AddTriangles(garment, edges);
    return garment;
}

std::vector<Vector3> Transfer(const Garment& from, std::span<const Vector3> positions, const Garment& to)
{
    std::vector<Vector3> sums(to.positions.size());
    std::vector<float> counts(to.positions.size());
    for (std::size_t number = 0; number < from.pieces.size(); ++number)
    {
        const Grid grid(from.pieces[number].sheet);
        const std::vector<int>& vertices = from.pieces[number].vertices;
        const Piece& piece = to.pieces[number];
        for (std::size_t point = 0; point < piece.vertices.size(); ++point)
        {
            const auto [triangle, weights] = grid.Find(piece.sheet.points[point]);
            const int vertex = piece.vertices[point];
            sums[vertex] += Interpolate(weights, positions[vertices[triangle.x]],
                                        positions[vertices[triangle.y]], positions[vertices[triangle.z]]);
            ++counts[vertex];
        }
    }
    for (std::size_t vertex = 0; vertex < sums.size(); ++vertex)
        sums[vertex] = sums[vertex] / counts[vertex];
    return sums;
}

} // namespace orvan::studio
