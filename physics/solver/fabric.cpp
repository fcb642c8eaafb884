#include "physics/solver/fabric.hpp"

#include "numeric/geometry/bounds.hpp"

#include <ranges>

namespace orvan::physics::solver
{

namespace
{

bool IsUsable(const Triangle& triangle, std::size_t verticesNum)
{
    return numeric::geometry::IsInside(triangle, verticesNum) && triangle.x != triangle.y &&
           triangle.y != triangle.z && triangle.z != triangle.x;
}

/// Numbers vertices so that those of a patch follow each other, and neighbouring patches, too.
std::vector<int> NumberVertices(std::span<const Triangle> triangles, std::size_t verticesNum)
{
    std::vector<Edge> pairs;
    pairs.reserve(6 * triangles.size());
    for (const auto& [a, b, c] : triangles)
        pairs.insert(pairs.end(), {{a, b}, {b, a}, {b, c}, {c, b}, {c, a}, {a, c}});
    const Lists neighbours(verticesNum, pairs);

    std::vector<int> seeds(verticesNum);
    std::iota(seeds.begin(), seeds.end(), 0);
    std::vector<int> numbers(verticesNum);
    int next = 0;
    // The first pass leads away from one vertex in each part of the mesh, and the second one follows it.
    const auto parts = GrowPatches(neighbours, seeds, verticesNum);
    for (const std::vector<int>& part : parts)
        for (const std::vector<int>& patch : GrowPatches(neighbours, part, kPatchSize))
            for (const int vertex : patch)
                numbers[vertex] = next++;
    return numbers;
}

/// The area of a triangle by its sides. Sides that don't meet have none.
float MeasureArea(float a, float b, float c)
{
    const float half = (a + b + c) / 2;
    return std::sqrt(std::max(0.0f, half * (half - a) * (half - b) * (half - c)));
}

float Mean(float first, float second)
{
    return (first + second) / 2;
}

} // namespace

Fabric::Fabric(std::span<const Triangle> triangles, std::size_t verticesNum) : areas_(verticesNum)
{
    for (std::size_t triangle = 0; triangle < triangles.size(); ++triangle)
    {
        if (!IsUsable(triangles[triangle], verticesNum))
            continue;
        triangles_.push_back(triangles[triangle]);
        sources_.push_back(static_cast<int>(triangle));
    }
    numbers_ = NumberVertices(triangles_, verticesNum);
    std::vector<Edge> corners;
    for (Triangle& triangle : triangles_)
    {
        triangle = Map([&](int vertex) { return numbers_[vertex]; }, triangle);
        const int number = static_cast<int>(&triangle - triangles_.data());
        corners.insert(corners.end(), {{triangle.x, number}, {triangle.y, number}, {triangle.z, number}});
    }
    trianglesAtVertices_ = Lists(verticesNum, corners);
    FindEdges();
    MakeTasks();
}

void Fabric::FindEdges()
{
    sides_.resize(triangles_.size());
    std::vector<Edge> pairs;
    ForEachEdge(triangles_,
                [&](std::span<const Side> sides)
                {
                    const int edge = static_cast<int>(edges_.size());
                    const auto& [start, end] = sides.front().edge;
                    edges_.push_back({start, end});
                    pairs.insert(pairs.end(), {{start, end}, {end, start}});
                    for (const Side& side : sides)
                        (&sides_[side.triangle].x)[side.corner] = edge;
                    if (sides.size() != 2)
                        return; // the cloth's border, or more than two pieces sewn together
                    const int firstApex = GetApex(sides[0]);
                    const int secondApex = GetApex(sides[1]);
                    if (firstApex != secondApex)
                        hinges_.push_back({edge, {start, end, firstApex, secondApex}, {sides[0], sides[1]}});
                });
    neighbours_ = Lists(areas_.size(), pairs);
}

void Fabric::MakeTasks()
{
    std::vector<Group> groups;
    for (const Hinge& hinge : hinges_)
        groups.push_back(hinge.vertices);
    for (const Edge& edge : edges_)
        groups.push_back({edge.x, edge.y, -1, -1});

    const int hingesNum = static_cast<int>(hinges_.size());
    for (const auto& tasks : Partition(groups, neighbours_))
    {
        std::vector<Task>& phase = phases_.emplace_back();
        for (const std::vector<int>& task : tasks)
        {
            const int firstBend = static_cast<int>(bentHinges_.size());
            const int firstStretch = static_cast<int>(stretchedEdges_.size());
            for (const int group : task)
            {
                if (group < hingesNum)
                    bentHinges_.push_back(group);
                else
                    stretchedEdges_.push_back(group - hingesNum);
            }
            phase.push_back({firstBend, static_cast<int>(bentHinges_.size()), firstStretch,
                             static_cast<int>(stretchedEdges_.size())});
        }
    }
}

void Fabric::SetRest(std::span<const float> lengths, std::span<const Material> materials,
                     std::span<const Edge> folded)
{
    // Where two triangles differ, their edge is as long as their mean.
    lengths_.assign(edges_.size(), 0);
    std::vector<float> counts(edges_.size());
    for (std::size_t triangle = 0; triangle < triangles_.size(); ++triangle)
        for (int corner = 0; corner < 3; ++corner)
        {
            const int edge = (&sides_[triangle].x)[corner];
            lengths_[edge] += lengths[3 * sources_[triangle] + corner];
            ++counts[edge];
        }
    std::ranges::transform(lengths_, counts, lengths_.begin(), std::divides());

    std::ranges::fill(areas_, 0.0f);
    for (std::size_t triangle = 0; triangle < triangles_.size(); ++triangle)
    {
        const auto& [a, b, c] = sides_[triangle];
        const float share = MeasureArea(lengths_[a], lengths_[b], lengths_[c]) / 3;
        for (const int vertex : {triangles_[triangle].x, triangles_[triangle].y, triangles_[triangle].z})
            areas_[vertex] += share;
    }

    stretches_.clear();
    for (const int edge : stretchedEdges_)
    {
        const auto& [first, second] = edges_[edge];
        const float stiffness = Mean(materials[first].stretchStiffness, materials[second].stretchStiffness);
        // Cloth that doesn't give at all starts to shake where it is tight.
        constexpr float kStiffest = 1e-5f;
        constexpr float kSoftest = 1e-2f;
        stretches_.push_back(
            {first, second, lengths_[edge], kStiffest * std::pow(kSoftest / kStiffest, 1 - stiffness)});
    }

    std::vector<Edge> sorted(folded.begin(), folded.end());
    std::ranges::sort(sorted);
    bends_.clear();
    for (const int hinge : bentHinges_)
    {
        const auto& [first, second] = edges_[hinges_[hinge].edge];
        bends_.push_back(MakeBend(
            hinges_[hinge], Mean(materials[first].bendingStiffness, materials[second].bendingStiffness)));
        if (std::ranges::binary_search(sorted, edges_[hinges_[hinge].edge]))
            std::ranges::fill(bends_.back().weights, 0.0f);
    }
}

Fabric::Wings Fabric::GetWings(const Hinge& hinge) const
{
    Wings wings = {.length = lengths_[hinge.edge], .fromStart = {}, .fromEnd = {}};
    for (int wing = 0; wing < 2; ++wing)
    {
        const auto& [edge, triangle, corner] = hinge.sides[wing];
        const int* const sides = &sides_[triangle].x;
        wings.fromEnd[wing] = lengths_[sides[(corner + 1) % 3]];
        wings.fromStart[wing] = lengths_[sides[(corner + 2) % 3]];
        if ((&triangles_[triangle].x)[corner] != hinge.vertices[0])
            std::swap(wings.fromStart[wing], wings.fromEnd[wing]);
    }
    return wings;
}

/// 0 when the straight line doesn't cross the edge.
float Fabric::MeasureDiagonal(const Hinge& hinge) const
{
    const auto& [length, fromStart, fromEnd] = GetWings(hinge);
    const Wing first = MeasureWing(length, fromStart[0], fromEnd[0]);
    const Wing second = MeasureWing(length, fromStart[1], fromEnd[1]);
    const float crossing =
        (first.along * second.across + second.along * first.across) / (first.across + second.across);
    return crossing >= 0 && crossing <= length ? MeasureDistance(first, second) : 0;
}

Fabric::Bend Fabric::MakeBend(const Hinge& hinge, float stiffness) const
{
    constexpr float kLeastArea = 1e-4f;
    constexpr float kStiffest = 400; // felt; the softest is silk with 1
    const auto& [length, fromStart, fromEnd] = GetWings(hinge);
    Bend bend = {.vertices = hinge.vertices, .weights = {}, .compliance = 1};
    float weights[4] = {};
    float areas = 0;
    for (int wing = 0; wing < 2; ++wing)
    {
        const float area = MeasureArea(length, fromStart[wing], fromEnd[wing]);
        if (area < kLeastArea)
            return bend;
        // The cotangents of the triangle's angles at the edge.
        const float difference = fromStart[wing] * fromStart[wing] - fromEnd[wing] * fromEnd[wing];
        const float atStart = (length * length + difference) / (4 * area);
        const float atEnd = (length * length - difference) / (4 * area);
        weights[0] += atEnd;
        weights[1] += atStart;
        weights[2 + wing] = -(atStart + atEnd);
        areas += area;
    }
    std::ranges::copy(weights, bend.weights);
    bend.compliance = areas / (3 * std::pow(kStiffest, stiffness));
    return bend;
}

void Fabric::Solve(const Task& task, Lanes* positions, float inverseSquaredTime) const
{
    for (int index = task.firstBend; index < task.lastBend; ++index)
    {
        const auto& [vertices, weights, compliance] = bends_[index];
        Lanes corners[4];
        Lanes sum = {};
        float resistance = compliance * inverseSquaredTime;
#pragma GCC unroll 4
        for (int corner = 0; corner < 4; ++corner)
        {
            corners[corner] = positions[vertices[corner]];
            sum += corners[corner] * weights[corner];
            resistance += corners[corner][3] * (weights[corner] * weights[corner]);
        }
        const Lanes shift = WithoutMass(sum) * (-1 / resistance);
#pragma GCC unroll 4
        for (int corner = 0; corner < 4; ++corner)
            positions[vertices[corner]] = corners[corner] + shift * (corners[corner][3] * weights[corner]);
    }

    for (int index = task.firstStretch; index < task.lastStretch; ++index)
    {
        const auto& [firstVertex, secondVertex, rest, compliance] = stretches_[index];
        const Lanes first = positions[firstVertex];
        const Lanes second = positions[secondVertex];
        const Lanes difference = WithoutMass(second - first);
        const float length = Length(difference) + 1e-9f;
        const float resistance = first[3] + second[3] + compliance * inverseSquaredTime;
        const Lanes shift = difference * ((length - rest) / (length * resistance));
        positions[firstVertex] = first + shift * first[3];
        positions[secondVertex] = second - shift * second[3];
    }
}

} // namespace orvan::physics::solver
