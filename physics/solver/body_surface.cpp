#include "physics/solver/body_surface.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/sets.hpp"
#include "numeric/geometry/sides.hpp"
#include "physics/solver/tuning.hpp"

#include <array>
#include <numeric>

namespace orvan::physics::solver
{

using numeric::geometry::ApexOf;
using numeric::geometry::ForEachEdge;
using numeric::geometry::NextCorner;
using numeric::geometry::Sets;
using numeric::geometry::Side;
using numeric::geometry::SideRun;

namespace
{

using numeric::Triangle;
using numeric::Vector3;

/// Finds the vertices that are less than about a hundredth apart.
std::vector<int> NumberPlaces(std::span<const Vector3> positions)
{
    constexpr float kCell = 0.01f;
    using Cell = std::array<long long, 3>;
    Sets sets(positions.size());
    // Neighbours on two sides of a cell's border are in the same cell once the cells are shifted.
    for (const float shift : {0.0f, 0.5f})
    {
        std::vector<std::pair<Cell, std::size_t>> cells;
        cells.reserve(positions.size());
        for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
        {
            const auto& [x, y, z] = positions[vertex] / kCell;
            cells.push_back(
                {{std::llround(x + shift), std::llround(y + shift), std::llround(z + shift)}, vertex});
        }
        std::ranges::sort(cells);
        for (std::size_t index = 1; index < cells.size(); ++index)
            if (cells[index - 1].first == cells[index].first)
                sets.Join(cells[index - 1].second, cells[index].second);
    }
    return sets.Number();
}

// Of two triangles at an edge:

float GetCosine(const Side& first, const Side& second, const Faces& faces)
{
    const auto& [triangles, positions] = faces;
    const Lanes firstNormal = Normalized(ComputeNormal(triangles[first.triangle], positions));
    const Lanes secondNormal = Normalized(ComputeNormal(triangles[second.triangle], positions));
    return Dot(firstNormal, secondNormal);
}

/// Whether the edge stands out.
bool IsRidge(const Side& first, const Side& second, const Faces& faces)
{
    const auto& [triangles, positions] = faces;
    const Lanes normal = Normalized(ComputeNormal(triangles[first.triangle], positions));
    const int apex = triangles[second.triangle][ApexOf(second.corner)];
    return Dot(positions[apex] - positions[first.edge.x], normal) < 0;
}

void JoinCorners(const Side& first, const Side& second, std::span<const Triangle> triangles, Sets& corners)
{
    const bool isSameWay =
        triangles[first.triangle][first.corner] == triangles[second.triangle][second.corner];
    const int start = second.Index();
    const int end = NextCorner(start);
    corners.Join(first.Index(), isSameWay ? start : end);
    corners.Join(NextCorner(first.Index()), isSameWay ? end : start);
}

/// A triangle's own axes: along its first side, its normal, and across. None without an area.
std::optional<std::array<Lanes, 3>> FindAxes(const Triangle& triangle, std::span<const Lanes> positions)
{
    const Lanes along = Normalized(positions[triangle.y] - positions[triangle.x]);
    const Lanes normal = Normalized(ComputeNormal(triangle, positions));
    if (!(Length(normal) > 0.5f))
        return std::nullopt;
    return std::array{along, normal, Cross(along, normal)};
}

/// What the nearest point has of values at vertices.
Lanes InterpolateAt(const Nearest& nearest, const Triangle& triangle, std::span<const Lanes> values)
{
    return Interpolate(nearest.weights, values[triangle.x], values[triangle.y], values[triangle.z]);
}

} // namespace

BodySurface::BodySurface(std::span<const Vector3> positions, std::span<const Triangle> triangles)
{
    const std::vector<int> places = NumberPlaces(positions);
    for (std::size_t vertex = 0; vertex < places.size(); ++vertex)
        if (places[vertex] == static_cast<int>(sources_.size()))
            sources_.push_back(static_cast<int>(vertex));
    for (const Triangle& triangle : triangles)
    {
        if (!numeric::geometry::IsInside(triangle, positions.size()))
            continue;
        const Triangle welded = Map([&](int vertex) { return places[vertex]; }, triangle);
        if (welded.x != welded.y && welded.y != welded.z && welded.z != welded.x)
            triangles_.push_back(welded);
    }
    for (const int source : sources_)
        ends_.push_back(ToLanes(positions[source]));
    starts_ = ends_;
    FindCorners();
    FindParts();
    ComputeNormals();
    for (Part& part : parts_)
        part.tree.RefitNormals(faceNormals_);
    if (!sharpEdges_.empty())
    {
        std::vector<int> all(sharpEdges_.size());
        std::iota(all.begin(), all.end(), 0);
        sharpEdgesTree_.emplace(std::move(all), Faces{sharpEdges_, starts_});
    }
}

void BodySurface::FindCorners()
{
    const Faces faces = {triangles_, ends_};
    constexpr float kFlat = 0.999999f; // or finely meshed limbs would be flat, too
    Sets corners(3 * triangles_.size());
    Sets flatFaces(triangles_.size());
    borders_.resize(triangles_.size());
    faceNormals_.resize(triangles_.size());
    ForEachEdge(triangles_,
                [&](SideRun sides)
                {
                    const auto& [start, end] = sides[0].edge;
                    if (sides.size() == 1)
                        borders_[sides[0].triangle] |= 1 << sides[0].corner;
                    const bool isPair = sides.size() == 2;
                    const float cosine = isPair ? GetCosine(sides[0], sides[1], faces) : 0;
                    if (isPair && cosine > kFlat)
                        flatFaces.Join(sides[0].triangle, sides[1].triangle);
                    if (isPair && !(cosine < tuning::kSharpEdge))
                        JoinCorners(sides[0], sides[1], triangles_, corners);
                    else if (sides.size() == 1 || (isPair && IsRidge(sides[0], sides[1], faces)))
                    {
                        sharpEdges_.push_back({start, end, end});
                        trianglesAtSharpEdges_.push_back({sides.front().triangle, sides.back().triangle});
                    }
                });
    FindRims(flatFaces.Number());
    const std::vector<int> numbers = corners.Number();
    std::vector<numeric::Edge> pairs;
    for (int corner = 0; corner < static_cast<int>(numbers.size()); ++corner)
        pairs.push_back({numbers[corner], corner / 3});
    corners_.resize(triangles_.size());
    for (std::size_t triangle = 0; triangle < corners_.size(); ++triangle)
        corners_[triangle] = {numbers[3 * triangle], numbers[3 * triangle + 1], numbers[3 * triangle + 2]};
    normals_.resize(numbers.empty() ? 0 : std::ranges::max(numbers) + 1);
    trianglesAtCorners_ = Lists(normals_.size(), pairs);
}

void BodySurface::FindRims(std::span<const int> faceOf)
{
    std::vector<float> areas(triangles_.size());
    for (std::size_t triangle = 0; triangle < triangles_.size(); ++triangle)
        areas[faceOf[triangle]] += Length(ComputeNormal(triangles_[triangle], ends_)) / 2;
    for (const auto& [first, second] : trianglesAtSharpEdges_)
        isRim_.push_back(first != second &&
                         std::max(areas[faceOf[first]], areas[faceOf[second]]) > tuning::kLeastTable);
}

void BodySurface::FindParts()
{
    Sets vertices(starts_.size());
    for (const auto& [a, b, c] : triangles_)
    {
        vertices.Join(a, b);
        vertices.Join(a, c);
    }
    const std::vector<int> partOf = vertices.Number();
    std::vector<std::vector<int>> parts(partOf.empty() ? 0 : std::ranges::max(partOf) + 1);
    for (std::size_t triangle = 0; triangle < triangles_.size(); ++triangle)
        parts[partOf[triangles_[triangle].x]].push_back(static_cast<int>(triangle));
    std::erase_if(parts, [](const auto& part) { return part.empty(); });
    std::ranges::stable_sort(parts, std::greater(), &std::vector<int>::size);
    // A head of hair may have hundreds. Looking for the nearest place of all of them is good enough.
    constexpr std::size_t kMostParts = 8;
    while (parts.size() > kMostParts)
    {
        parts[kMostParts - 1].insert(parts[kMostParts - 1].end(), parts.back().begin(), parts.back().end());
        parts.pop_back();
    }
    for (std::vector<int>& part : parts)
    {
        const bool isClosed =
            std::ranges::all_of(part, [&](int triangle) { return borders_[triangle] == 0; });
        parts_.push_back({TriangleTree(std::move(part), GetStart()), isClosed});
    }
}

void BodySurface::ComputeNormals()
{
    ForBlocks(static_cast<int>(triangles_.size()), 1024,
              [&](int first, int last)
              {
                  for (int triangle = first; triangle < last; ++triangle)
                      faceNormals_[triangle] = Normalized(ComputeNormal(triangles_[triangle], starts_));
              });
    ForBlocks(static_cast<int>(normals_.size()), 1024,
              [&](int first, int last)
              {
                  for (int corner = first; corner < last; ++corner)
                  {
                      Lanes sum = {};
                      for (const int triangle : trianglesAtCorners_[corner])
                          sum += ComputeNormal(triangles_[triangle], ends_);
                      normals_[corner] = Normalized(sum);
                  }
              });
}

void BodySurface::Move(std::span<const Vector3> positions)
{
    starts_.swap(ends_);
    float longestSquaredWay = 0;
    for (std::size_t vertex = 0; vertex < sources_.size(); ++vertex)
    {
        ends_[vertex] = ToLanes(positions[sources_[vertex]]);
        const Lanes way = ends_[vertex] - starts_[vertex];
        longestSquaredWay = std::max(longestSquaredWay, Dot(way, way));
    }
    longestWay_ = std::sqrt(longestSquaredWay);
    ComputeNormals();
    for (Part& part : parts_)
    {
        part.tree.Refit(GetStart());
        part.tree.RefitNormals(faceNormals_);
    }
    if (sharpEdgesTree_)
        sharpEdgesTree_->Refit({sharpEdges_, starts_});
}

Carriage BodySurface::FindCarriage(Lanes point, Lanes origin) const
{
    Nearest nearest = {.squaredDistance = std::numeric_limits<float>::infinity()};
    for (const Part& part : parts_)
        part.tree.Improve(nearest, point, GetStart());
    if (nearest.triangle < 0)
        return {};

    const Triangle& triangle = triangles_[nearest.triangle];
    // What has shrunk to nothing, as limbs do that an animation hides, has no direction to turn to.
    constexpr std::array kUnturned = {Lanes{1, 0, 0, 0}, Lanes{0, 1, 0, 0}, Lanes{0, 0, 1, 0}};
    const auto start = FindAxes(triangle, starts_);
    const auto end = FindAxes(triangle, ends_);
    const auto& before = start && end ? *start : kUnturned;
    const auto& after = start && end ? *end : kUnturned;
    Carriage carriage = {.distance = std::sqrt(nearest.squaredDistance)};
    for (int column = 0; column < 3; ++column)
        carriage.columns[column] =
            after[0] * before[0][column] + after[1] * before[1][column] + after[2] * before[2][column];
    const Lanes toOrigin = origin - InterpolateAt(nearest, triangle, starts_);
    carriage.columns[3] =
        InterpolateAt(nearest, triangle, ends_) +
        Interpolate(toOrigin, carriage.columns[0], carriage.columns[1], carriage.columns[2]);
    return carriage;
}

std::optional<Touch> BodySurface::Find(std::size_t part, Lanes point, float reach, int likelyTriangle) const
{
    if (!parts_[part].isClosed)
        reach = std::min(reach, tuning::kDeepestInSheet);
    Nearest nearest = {.squaredDistance = reach * reach};
    if (numeric::geometry::IsInside(likelyTriangle, triangles_.size()))
        Try(likelyTriangle, nearest, point, GetStart());
    parts_[part].tree.Improve(nearest, point, GetStart());
    return MakeTouch(nearest, point);
}

std::optional<Touch> BodySurface::FindOpposite(std::size_t part, Lanes point, const Touch& touch) const
{
    constexpr float kReach = 2;
    Nearest nearest = {.squaredDistance = kReach * kReach};
    constexpr float kMostAlike = 0.5f;
    parts_[part].tree.ImproveTurned(nearest, point, touch.normal, kMostAlike, GetStart(), faceNormals_);
    return MakeTouch(nearest, point);
}

std::optional<Touch> BodySurface::FindEdge(Lanes point, float reach, const Touch* found) const
{
    constexpr float kMostAlike = 0.9f;
    if (!sharpEdgesTree_)
        return std::nullopt;
    Nearest nearest = {.squaredDistance = reach * reach};
    const Faces edges = {sharpEdges_, starts_};
    if (found)
        sharpEdgesTree_->ImproveBeside(nearest, point, found->normal, kMostAlike, edges);
    else
        sharpEdgesTree_->Improve(nearest, point, edges);
    if (nearest.triangle < 0)
        return std::nullopt;
    const Lanes start = InterpolateAt(nearest, sharpEdges_[nearest.triangle], starts_);
    const Lanes end = InterpolateAt(nearest, sharpEdges_[nearest.triangle], ends_);
    const Lanes turn = FindTurn(trianglesAtSharpEdges_[nearest.triangle].x);
    const Lanes way = point - start;
    return Touch{start, end - start, Normalized(way), turn, Length(way), nearest.triangle};
}

std::optional<Touch> BodySurface::MakeTouch(const Nearest& nearest, Lanes point) const
{
    if (nearest.triangle < 0)
        return std::nullopt;
    const Lanes start = InterpolateAt(nearest, triangles_[nearest.triangle], starts_);
    const Lanes end = InterpolateAt(nearest, triangles_[nearest.triangle], ends_);
    Lanes normal = Normalized(InterpolateAt(nearest, corners_[nearest.triangle], normals_));

    // Beyond the border of an open part, the nearest point says nothing about its inside.
    const int borders = borders_[nearest.triangle];
    const bool isOnBorder = (borders & 1 && nearest.weights[2] == 0) ||
                            (borders & 2 && nearest.weights[0] == 0) ||
                            (borders & 4 && nearest.weights[1] == 0);
    const Lanes way = point - start;
    const float distance = Length(way);
    const bool isInside = !isOnBorder && Dot(way, faceNormals_[nearest.triangle]) < 0;

    // Around a sharp edge, the surface has no normal of its own.
    constexpr float kShortestWay = 0.05f;
    constexpr float kSharpest = 0.9f;
    const bool isOnSide = nearest.weights[0] == 0 || nearest.weights[1] == 0 || nearest.weights[2] == 0;
    if (isOnSide && distance > kShortestWay)
    {
        const Lanes outwards = way * ((isInside ? -1 : 1) / distance);
        if (Dot(outwards, normal) < kSharpest)
            normal = outwards;
    }
    const Lanes turn = FindTurn(nearest.triangle);
    return Touch{start, end - start, normal, turn, isInside ? -distance : distance, nearest.triangle};
}

Lanes BodySurface::FindTurn(int triangle) const
{
    const Triangle& corners = triangles_[triangle];
    const Lanes normal = faceNormals_[triangle];
    const Lanes tilt = Cross(normal, Normalized(ComputeNormal(corners, ends_)));
    // A side tells how it turns within its plane.
    const Lanes before = starts_[corners.y] - starts_[corners.x];
    const Lanes after = ends_[corners.y] - ends_[corners.x];
    return tilt + normal * (Dot(Cross(before, after), normal) / (Dot(before, before) + 1e-9f));
}

} // namespace orvan::physics::solver
