#include "physics/solver/wearing.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/matrix.hpp"
#include "physics/solver/tuning.hpp"

namespace orvan::physics::solver
{

using numeric::Matrix33;
using numeric::Triangle;
using numeric::Vector3;
using Positions = std::vector<Vector3>;

namespace
{

constexpr int kBlockSize = 256;

/// What is worn touches the body in some places, and isn't far away in most.
bool IsWorn(std::span<const Carriage> carriages)
{
    const auto count = [&](float farthest)
    {
        return std::ranges::count_if(
            carriages, [&](float distance) { return distance < farthest; }, &Carriage::distance);
    };
    const auto all = static_cast<std::ptrdiff_t>(carriages.size());
    return 10 * count(tuning::kWornTouch) >= all && 2 * count(tuning::kWornReach) >= all;
}

/// Neighbours may follow different limbs. A mean of turns, unlike one of ways, doesn't bend straight sleeves.
void Smooth(std::vector<Carriage>& carriages, const Lists& neighbours)
{
    const std::vector<Carriage> before = carriages;
    ForBlocks(static_cast<int>(carriages.size()), kBlockSize,
              [&](int first, int last)
              {
                  for (int vertex = first; vertex < last; ++vertex)
                  {
                      if (neighbours[vertex].empty())
                          continue;
                      const float share = 1 / static_cast<float>(neighbours[vertex].size());
                      for (int column = 0; column < 4; ++column)
                      {
                          Lanes sum = {};
                          for (const int neighbour : neighbours[vertex])
                              sum += before[neighbour].columns[column];
                          carriages[vertex].columns[column] = sum * share;
                      }
                  }
              });
}

Vector3 FindCenter(std::span<const Vector3> positions)
{
    Vector3 sum = {};
    for (const Vector3& position : positions)
        sum += position;
    return sum / static_cast<float>(positions.size());
}

/// How a body turns as a whole: the rotation in what has become of its edges (Higham, "Computing the polar
/// decomposition", 1986). Limbs that change places would make it face backwards if positions counted.
Matrix33 FindTurn(std::span<const Triangle> triangles, std::span<const Vector3> start,
                  std::span<const Vector3> end)
{
    Matrix33 sums = {};
    for (const auto& [a, b, c] : triangles)
    {
        if (!numeric::geometry::IsInside(Triangle{a, b, c}, start.size()))
            continue;
        for (const auto& [from, to] : {numeric::Edge{a, b}, numeric::Edge{b, c}, numeric::Edge{c, a}})
        {
            const Vector3 before = start[to] - start[from];
            const Vector3 after = end[to] - end[from];
            sums.columns[0] += after * before.x;
            sums.columns[1] += after * before.y;
            sums.columns[2] += after * before.z;
        }
    }
    Matrix33 turn = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
    const float size = std::cbrt(Determinant(sums));
    if (!std::isnormal(size) || size < 0)
        return turn;
    for (int column = 0; column < 3; ++column)
        turn.columns[column] = sums.columns[column] / size;
    constexpr int kIterations = 30; // flat bodies need most of them
    for (int iteration = 0; iteration < kIterations; ++iteration)
    {
        const Matrix33 inverse = NormalMatrix(turn);
        for (int column = 0; column < 3; ++column)
            turn.columns[column] = (turn.columns[column] + inverse.columns[column]) / 2;
    }
    return turn;
}

float FindLongestWay(std::span<const Vector3> start, std::span<const Vector3> end)
{
    float longest = 0;
    for (std::size_t vertex = 0; vertex < start.size(); ++vertex)
        longest = std::max(longest, Length(end[vertex] - start[vertex]));
    return longest;
}

} // namespace

std::vector<Positions> FindStations(std::span<const Triangle> triangles, std::span<const Vector3> start,
                                    std::span<const Vector3> end)
{
    constexpr float kStride = 20;
    constexpr float kMostStrides = 5;
    if (FindLongestWay(start, end) <= kStride)
        return {Positions(end.begin(), end.end())};
    Positions turned(start.begin(), start.end());
    const Matrix33 turn = FindTurn(triangles, start, end);
    const Vector3 formerCenter = FindCenter(start);
    const Vector3 center = FindCenter(end);
    for (Vector3& position : turned)
        position = turn * (position - formerCenter) + center;

    std::vector<Positions> stations{turned};
    const float strides = std::min(std::ceil(FindLongestWay(turned, end) / kStride), kMostStrides);
    for (float stride = 1; stride < strides; ++stride)
    {
        Positions& station = stations.emplace_back(turned);
        for (std::size_t vertex = 0; vertex < station.size(); ++vertex)
            station[vertex] += (end[vertex] - turned[vertex]) * (stride / strides);
    }
    stations.emplace_back(end.begin(), end.end());
    return stations;
}

void TakeAlong(const BodySurface& body, const ClothMesh& cloth, std::span<Lanes> positions)
{
    if (positions.empty())
        return;
    const Lanes origin = WithoutMass(positions.front());
    std::vector<Carriage> carriages(positions.size());
    ForBlocks(static_cast<int>(positions.size()), kBlockSize,
              [&](int first, int last)
              {
                  for (int vertex = first; vertex < last; ++vertex)
                      carriages[vertex] = body.FindCarriage(WithoutMass(positions[vertex]), origin);
              });
    if (!IsWorn(carriages))
        return;

    constexpr int kSmoothings = 50;
    for (int smoothing = 0; smoothing < kSmoothings; ++smoothing)
        Smooth(carriages, cloth.neighbours);
    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        const auto& [x, y, z, translation] = carriages[vertex].columns;
        const Lanes position = positions[vertex];
        if (position[3] > 0)
            positions[vertex] +=
                WithoutMass(Interpolate(position - origin, x, y, z) + translation - position);
    }
}

} // namespace orvan::physics::solver
