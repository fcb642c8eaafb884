#include "samples/studio/figure.hpp"

#include "numeric/geometry/skinning.hpp"
#include "numeric/geometry/transform.hpp"
#include "samples/studio/body_shape.hpp"
#include "samples/studio/smooth_step.hpp"

#include <tbb/parallel_for.h>

#include <algorithm>
#include <numbers>
#include <numeric>

namespace orvan::studio
{

namespace
{

using numeric::Matrix34;
using numeric::Triangle;

constexpr float kPi = std::numbers::pi_v<float>;
constexpr float kDegree = kPi / 180;

/// The space around the figure as a grid of cubes.
struct Grid
{
    static constexpr float kSize = 1.45f;
    static constexpr Vector3 kOrigin = {-64, -2.3f, -19};
    static constexpr int kNums[] = {89, 125, 29};
    /// From a corner to the next one along each axis.
    static constexpr int kSteps[] = {1, kNums[0], kNums[0] * kNums[1]};
    static constexpr int kCount = kNums[0] * kNums[1] * kNums[2];

    static Vector3 GetCorner(int corner)
    {
        return Vector3{static_cast<float>(corner % kSteps[1]),
                       static_cast<float>(corner % kSteps[2] / kSteps[1]),
                       static_cast<float>(corner / kSteps[2])} *
                   kSize +
               kOrigin;
    }
};

/// Gives each cube that the surface passes through a vertex, and each edge of a cube that it crosses two
/// triangles.
void MakeSurface(Figure& figure)
{
    std::vector<float> distances(Grid::kCount);
    tbb::parallel_for(0, Grid::kCount,
                      [&](int corner) { distances[corner] = MeasureBody(Grid::GetCorner(corner)); });
    const auto isCrossed = [&](int first, int second)
    { return (distances[first] < 0) != (distances[second] < 0); };

    std::vector<int> vertices(Grid::kCount, -1);
    const int last = Grid::kCount - Grid::kSteps[0] - Grid::kSteps[1] - Grid::kSteps[2];
    for (int cube = 0; cube < last; ++cube)
    {
        Vector3 sum = {};
        int crossingsNum = 0;
        for (int axis = 0; axis < 3; ++axis)
            for (const int across : {0, Grid::kSteps[(axis + 1) % 3]})
                for (const int along : {0, Grid::kSteps[(axis + 2) % 3]})
                {
                    const int start = cube + across + along;
                    const int end = start + Grid::kSteps[axis];
                    if (!isCrossed(start, end))
                        continue;
                    sum += Blend(Grid::GetCorner(end), Grid::GetCorner(start),
                                 distances[start] / (distances[start] - distances[end]));
                    ++crossingsNum;
                }
        if (crossingsNum == 0)
            continue;
        vertices[cube] = static_cast<int>(figure.positions.size());
        figure.positions.push_back(sum / static_cast<float>(crossingsNum));
    }

    for (int corner = Grid::kSteps[1] + Grid::kSteps[2]; corner < last; ++corner)
        for (int axis = 0; axis < 3; ++axis)
        {
            if (!isCrossed(corner, corner + Grid::kSteps[axis]))
                continue;
            const int first = Grid::kSteps[(axis + 1) % 3];
            const int second = Grid::kSteps[(axis + 2) % 3];
            int corners[] = {vertices[corner - first - second], vertices[corner - second], vertices[corner],
                             vertices[corner - first]};
            if (distances[corner] >= 0)
                std::swap(corners[1], corners[3]);
            const auto& [a, b, c, d] = corners;
            const auto measure = [&](int from, int to)
            { return Length(figure.positions[from] - figure.positions[to]); };
            const bool isShorterFromA = measure(a, c) < measure(b, d);
            figure.triangles.push_back(isShorterFromA ? Triangle{a, b, c} : Triangle{a, b, d});
            figure.triangles.push_back(isShorterFromA ? Triangle{a, c, d} : Triangle{b, c, d});
        }
}

using Neighbours = std::vector<std::vector<int>>;

Neighbours FindNeighbours(const Figure& figure)
{
    Neighbours neighbours(figure.positions.size());
    for (const auto& [a, b, c] : figure.triangles)
    {
        neighbours[a].push_back(b);
        neighbours[b].push_back(c);
        neighbours[c].push_back(a);
    }
    return neighbours;
}

/// The direction in which a point leaves the body fastest.
Vector3 FindNormal(const Vector3& point)
{
    constexpr float kStep = 0.05f;
    const auto measure = [&](const Vector3& step)
    { return MeasureBody(point + step) - MeasureBody(point - step); };
    return Normalized(Vector3{measure({kStep, 0, 0}), measure({0, kStep, 0}), measure({0, 0, kStep})} * 100);
}

/// Spreads the vertices evenly over the skin.
void Smooth(Figure& figure, const Neighbours& neighbours)
{
    constexpr int kRounds = 12;
    for (int round = 0; round < kRounds; ++round)
    {
        std::vector<Vector3> smoothed(figure.positions.size());
        tbb::parallel_for(std::size_t{0}, smoothed.size(),
                          [&](std::size_t vertex)
                          {
                              Vector3 sum = {};
                              for (const int neighbour : neighbours[vertex])
                                  sum += figure.positions[neighbour];
                              const Vector3 mean = sum / static_cast<float>(neighbours[vertex].size());
                              Vector3 position = Blend(mean, figure.positions[vertex], 0.5f);
                              for (int step = 0; step < 2; ++step)
                                  position += FindNormal(position) * -MeasureBody(position);
                              smoothed[vertex] = position;
                          });
        figure.positions = std::move(smoothed);
    }
}

/// Each vertex belongs to the nearest bone at first. Then the borders are blurred.
void Bind(Figure& figure, const Neighbours& neighbours)
{
    using Shares = std::array<float, BonesNum>;
    constexpr int kRounds = 30;
    std::vector<Shares> shares(figure.positions.size());
    for (std::size_t vertex = 0; vertex < shares.size(); ++vertex)
    {
        const Vector3& position = figure.positions[vertex];
        shares[vertex][FindBone(position - FindNormal(position))] = 1;
    }
    for (int round = 0; round < kRounds; ++round)
    {
        const std::vector<Shares> before = shares;
        tbb::parallel_for(std::size_t{0}, shares.size(),
                          [&](std::size_t vertex)
                          {
                              for (int bone = 0; bone < BonesNum; ++bone)
                              {
                                  float sum = 0;
                                  for (const int neighbour : neighbours[vertex])
                                      sum += before[neighbour][bone];
                                  const float mean = sum / static_cast<float>(neighbours[vertex].size());
                                  shares[vertex][bone] = std::lerp(before[vertex][bone], mean, 0.6f);
                              }
                          });
    }

    for (const Shares& all : shares)
    {
        std::array<int, BonesNum> order;
        std::iota(order.begin(), order.end(), 0);
        std::ranges::stable_sort(order, std::greater(), [&](int bone) { return all[bone]; });
        const numeric::Vector4 weights = {all[order[0]], all[order[1]], all[order[2]], all[order[3]]};
        const auto toByte = [&](int place) { return static_cast<unsigned char>(order[place]); };
        figure.bones.push_back({toByte(0), toByte(1), toByte(2), toByte(3)});
        figure.weights.push_back(weights / (weights.x + weights.y + weights.z + weights.w));
    }
}

enum Axis
{
    X,
    Y,
    Z
};

Matrix34 Rotate(Axis axis, float angle)
{
    const float cosine = std::cos(angle);
    const float sine = std::sin(angle);
    switch (axis)
    {
    case X:
        return {{{1, 0, 0}, {0, cosine, sine}, {0, -sine, cosine}, {}}};
    case Y:
        return {{{cosine, 0, -sine}, {0, 1, 0}, {sine, 0, cosine}, {}}};
    default:
        return {{{cosine, sine, 0}, {-sine, cosine, 0}, {0, 0, 1}, {}}};
    }
}

/// 1 at a moment of the cycle, and near 0 when it is far away.
float Around(float phase, float moment, float width)
{
    const float distance = std::remainder(phase - moment * kPi, 2 * kPi);
    return std::exp(-distance * distance / width);
}

/// Turns the bones of one leg. Its foot is in front at phase 0.
void SetLeg(std::span<Matrix34> turns, Bone thigh, float phase, float strength)
{
    const float degrees = strength * kDegree;
    const float hip = (24 * std::cos(phase) + 3) * degrees;
    const float knee = (5 + 47 * Around(phase, 1.42f, 0.72f) + 9 * Around(phase, 0.3f, 0.3f)) * degrees;
    // The foot stays level, except while it swings.
    const float foot = (hip - knee) * (1 - 0.8f * Around(phase, 1.5f, 0.7f));
    const float toes = (14 * Around(phase, 0, 0.25f) - 22 * Around(phase, 1.08f, 0.35f)) * degrees;
    turns[thigh] = Rotate(X, -hip);
    turns[thigh + 1] = Rotate(X, knee);
    turns[thigh + 2] = Rotate(X, foot - toes);
}

void SetArm(std::span<Matrix34> turns, Bone arm, float side, float phase, float strength)
{
    const float degrees = strength * kDegree;
    turns[arm] = Compose(Rotate(X, (2 - 22 * std::cos(phase)) * degrees), Rotate(Z, -side * 11 * degrees));
    turns[arm + 1] = Rotate(X, -(14 + 10 * std::cos(phase)) * degrees);
}

} // namespace

Figure MakeFigure()
{
    Figure figure;
    MakeSurface(figure);
    const Neighbours neighbours = FindNeighbours(figure);
    Smooth(figure, neighbours);
    Bind(figure, neighbours);
    return figure;
}

std::vector<Matrix34> Walk(float seconds)
{
    constexpr float kCycle = 1.2f;
    constexpr float kBeginning = 0.7f;
    constexpr float kVelocity = 115;
    const float time = std::max(seconds, 0.0f);
    const float phase = 2 * kPi * time / kCycle;
    const float strength = SmoothStep(time / kBeginning);

    std::vector<Matrix34> turns(BonesNum, Rotate(X, 0));
    SetLeg(turns, LeftThigh, phase, strength);
    SetLeg(turns, RightThigh, phase + kPi, strength);
    SetArm(turns, LeftArm, 1, phase + kPi, strength);
    SetArm(turns, RightArm, -1, phase, strength);
    const float degrees = strength * kDegree;
    const float yaw = 6 * degrees * std::cos(phase);
    const float sway = degrees * std::sin(phase);
    turns[Pelvis] = Compose(Rotate(Y, -yaw), Rotate(Z, 2.5f * sway));
    turns[Spine] = Compose(Rotate(Y, yaw), Rotate(X, 1.5f * degrees));
    turns[Chest] = Compose(Rotate(Y, 0.9f * yaw), Rotate(Z, -2 * sway));
    turns[Head] = Rotate(Y, -0.9f * yaw);

    std::vector<Matrix34> bones(BonesNum);
    for (int bone = 0; bone < BonesNum; ++bone)
    {
        Matrix34 turn = turns[bone];
        turn.columns[3] = kJoints[bone] - TransformPoint(turn, kJoints[bone]);
        bones[bone] = kParents[bone] < 0 ? turn : Compose(bones[kParents[bone]], turn);
    }

    // The lower sole stands on the floor.
    float lowest = std::numeric_limits<float>::infinity();
    for (const auto& [foot, side] : {std::pair(LeftFoot, 1.0f), std::pair(RightFoot, -1.0f)})
        for (const Vector3& sole : {Vector3{9.8f * side, 0.1f, -6}, Vector3{11.3f * side, 0.1f, 10}})
            lowest = std::min(lowest, TransformPoint(bones[foot], sole).y);
    const float way = time < kBeginning ? time * time / (2 * kBeginning) : time - kBeginning / 2;
    for (Matrix34& bone : bones)
        bone.columns[3] += Vector3{0, -lowest, kVelocity * way};
    return bones;
}

std::vector<Vector3> Pose(const Figure& figure, float seconds)
{
    std::vector<Vector3> positions(figure.positions.size());
    numeric::geometry::SkinPositions({positions, figure.positions}, {figure.bones, figure.weights},
                                     Walk(seconds));
    return positions;
}

} // namespace orvan::studio
