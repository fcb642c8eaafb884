#include "physics/tailor/grading.hpp"

#include "physics/tailor/planar_tree.hpp"
#include "runtime/bits/error/error.hpp"

namespace orvan::physics
{

namespace
{

using Points = Array<Vector2, PositionsTag>;

/// Moves the vertices on the outline with its segments. Returns which those are.
std::vector<bool> PlaceOutline(Points& positions, const TagTree& pattern, const TagTree& component,
                               const Points& points, const Points& gradedPoints)
{
    std::vector<bool> isPlaced(positions.size());
    std::int64_t ordinal = 0;
    const auto placeLine = [&](const auto& primitive)
    {
        const TagTree& polyline = Resolve(component, kPatternsPolylines / Nth(ordinal++));
        const std::span<const int> segments = Fetch<Indices>(polyline, "Segments");
        const std::span<const int> vertices = Fetch<Indices>(polyline, "Indices");
        if (segments.empty())
            return;
        const std::span<const int> references = Fetch<Indices>(primitive.tree, "References");
        CheckIndices(references, points.size(), "References");
        CheckIndices(segments, references.size(), "Segments");
        CheckLength(vertices.size(), segments.size(), "Indices");
        CheckIndices(vertices.first(segments.size()), positions.size(), "Indices");
        for (std::size_t place = 0; place < segments.size(); ++place)
        {
            const int vertex = vertices[place];
            if (isPlaced[vertex])
                continue;
            const int start = references[segments[place]];
            const int end = references[(segments[place] + 1) % references.size()];
            const float length = Length(points[end] - points[start]);
            const float share = Length(positions[vertex] - points[start]) / length;
            if (!std::isfinite(share))
                continue; // A segment of no length leads nowhere.
            positions[vertex] = Blend(gradedPoints[end], gradedPoints[start], share);
            isPlaced[vertex] = true;
        }
    };
    ForEachPart(Resolve(pattern, "Primitives"), "Primitives", placeLine);
    return isPlaced;
}

/// The affine map from where a vertex was drawn to how far it moves, if it does as those on the outline do.
Matrix23 FitMoves(const Points& drawn, const Points& positions, const std::vector<bool>& isPlaced)
{
    using Wide = sda::Vector<2, double>;
    const auto forEachPlaced = [&](auto function)
    {
        for (std::size_t vertex = 0; vertex < drawn.size(); ++vertex)
        {
            if (isPlaced[vertex])
                function(Convert<double>(drawn[vertex]), Convert<double>(positions[vertex] - drawn[vertex]));
        }
    };

    double count = 0;
    Wide middle{}, meanMove{};
    forEachPlaced(
        [&](const Wide& place, const Wide& move)
        {
            ++count;
            middle += place;
            meanMove += move;
        });
    if (count == 0)
        return {};
    middle = middle / count;
    meanMove = meanMove / count;

    // Least squares.
    Wide squares{}, alongX{}, alongY{};
    double product = 0;
    forEachPlaced(
        [&](const Wide& place, const Wide& move)
        {
            const Wide way = place - middle;
            squares += way * way;
            product += way.x * way.y;
            alongX += (move - meanMove) * way.x;
            alongY += (move - meanMove) * way.y;
        });
    const double least = (squares.x + squares.y) * 1e-9; // as a line doesn't tell what is beside it
    squares += Wide{least, least};
    const double determinant = squares.x * squares.y - product * product;
    if (!(determinant > 0))
        return {{{}, {}, Convert<float>(meanMove)}};
    const Wide x = (alongX * squares.y - alongY * product) / determinant;
    const Wide y = (alongY * squares.x - alongX * product) / determinant;
    return {{Convert<float>(x), Convert<float>(y), Convert<float>(meanMove - x * middle.x - y * middle.y)}};
}

/// Makes the values of the other vertices the means of their neighbours' ones, again and again.
void Smooth(std::vector<Vector2>& values, std::span<const Triangle> triangles,
            const std::vector<bool>& isPlaced)
{
    constexpr int kIterations = 100;

    struct Sum
    {
        Vector2 values;
        std::uint32_t count;
    };

    std::vector<Sum> sums(values.size());
    for (int iteration = 0; iteration < kIterations; ++iteration)
    {
        std::ranges::fill(sums, Sum{});
        const auto add = [&](int vertex, int neighbour)
        {
            sums[vertex].values += values[neighbour];
            ++sums[vertex].count;
        };
        for (const auto& [a, b, c] : triangles)
        {
            add(a, b);
            add(b, a);
            add(b, c);
            add(c, b);
            add(c, a);
            add(a, c);
        }
        for (std::size_t vertex = 0; vertex < values.size(); ++vertex)
        {
            const auto& [sum, count] = sums[vertex];
            if (count > 0 && !isPlaced[vertex])
                values[vertex] = sum * (1 / static_cast<float>(count));
        }
    }
}

/// Moves the other vertices of triangles as the outline does on the whole, and by what is left of its moves
/// next to them. To even out their positions would take far more steps than there are where they are many:
/// the middle would stay as it is, and its triangles would be pushed together or turned over.
void MoveInside(Points& positions, const Points& drawn, std::span<const Triangle> triangles,
                const std::vector<bool>& isPlaced)
{
    const Matrix23 moves = FitMoves(drawn, positions, isPlaced);
    std::vector<Vector2> rest(positions.size());
    for (std::size_t vertex = 0; vertex < rest.size(); ++vertex)
    {
        if (isPlaced[vertex])
            rest[vertex] = positions[vertex] - drawn[vertex] - TransformPoint(moves, drawn[vertex]);
    }
    Smooth(rest, triangles, isPlaced);
    for (const auto& [a, b, c] : triangles)
    {
        for (const int vertex : {a, b, c})
        {
            if (!isPlaced[vertex])
                positions[vertex] = drawn[vertex] + TransformPoint(moves, drawn[vertex]) + rest[vertex];
        }
    }
}

/// Gives each of the other vertices the texture between three on the outline that are around it.
void StretchTexture(std::span<Vector2> uvs, const Points& positions, const std::vector<bool>& isPlaced)
{
    std::vector<int> outline;
    std::vector<Cuboid2> boxes;
    for (int vertex = 0; vertex < static_cast<int>(positions.size()); ++vertex)
    {
        if (!isPlaced[vertex])
            continue;
        outline.push_back(vertex);
        boxes.push_back({positions[vertex], positions[vertex]});
    }
    const PlanarTree tree(boxes);

    // The vertex next to a point among those that are neither behind it nor on the other side.
    const auto findNearest = [&](const Vector2& point, const Vector2& ahead, const Vector2& aside)
    {
        constexpr float kInfinity = std::numeric_limits<float>::infinity();
        const auto reach = [&](const Cuboid2& box, const Vector2& direction)
        {
            const Vector2 corner = {direction.x > 0 ? box.maximum.x : box.minimum.x,
                                    direction.y > 0 ? box.maximum.y : box.minimum.y};
            return Dot(corner - point, direction);
        };
        const auto bound = [&](const Cuboid2& box) {
            return reach(box, ahead) >= 0 && reach(box, aside) >= 0 ? SquaredDistance(box, point) : kInfinity;
        };
        const std::optional<int> found =
            tree.FindLeast(bound, [&](int candidate) { return bound(boxes[candidate]); });
        return found ? outline[*found] : -1;
    };

    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        if (isPlaced[vertex])
            continue;
        const Vector2& point = positions[vertex];
        // One next to the vertex, and one on each side of the way on from there.
        const int first = findNearest(point, {}, {});
        if (first < 0)
            continue;
        const Vector2 on = point - positions[first];
        const Vector2 left = {-on.y, on.x};
        const int second = findNearest(point, on, left);
        const int third = findNearest(point, on, left * -1);
        if (second < 0 || third < 0)
            continue;
        const Vector3 weights = WeightsAt(point, positions[first], positions[second], positions[third]);
        if (std::isfinite(Dot(weights, weights)))
            uvs[vertex] = Interpolate(weights, uvs[first], uvs[second], uvs[third]);
    }
}

} // namespace

void GradePositions(const TagTree& pattern, TagTree& component, const TagTree& gradedPattern,
                    bool stretchTexture)
{
    const auto* const gradedPoints = TryFetch<Points>(gradedPattern, "Points");
    const Points* const points = gradedPoints ? &Fetch<Points>(pattern, "Points") : nullptr;
    Points& positions = Fetch(component, kPlanarPositions);
    const Points& drawn = Fetch(component, kUngradedPlanarPositions);
    positions = drawn;
    auto& uvs = Fetch(component, kUv1s);
    if (gradedPoints)
    {
        if (gradedPoints->size() != points->size())
            ORVAN_RAISE(rt::diag::ValueError, "Graded pattern has different number of points",
                        rt::diag::ValueInfo<std::uint64_t>(gradedPoints->size()));
        const std::vector<bool> isPlaced =
            PlaceOutline(positions, pattern, component, *points, *gradedPoints);
        FetchCorners(component, positions.size());
        MoveInside(positions, drawn, Fetch(component, kTriangles), isPlaced);
        if (stretchTexture)
        {
            CheckLength(uvs.size(), positions.size());
            StretchTexture(uvs, positions, isPlaced);
            return;
        }
    }
    Resolve(component, kUv1s).payload = Resolve(component, kPlanarPositions).payload;
}

} // namespace orvan::physics
