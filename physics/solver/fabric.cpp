#include "physics/solver/fabric.hpp"

#include "numeric/geometry/triangle.hpp"
#include "physics/solver/tuning.hpp"

namespace orvan::physics::solver
{

using numeric::geometry::ApexOf;
using numeric::geometry::MeasureArea;
using numeric::geometry::NextCorner;

namespace
{

/// What a force becomes in the longest sub-step.
constexpr float kSquaredSubstep = tuning::kSubstep * tuning::kSubstep;

/// Triangles with less have no angles that one could compute with.
constexpr float kLeastArea = 1e-4f;

/// The property of an edge, whose ends may differ.
float GetMean(std::span<const Material> materials, const Edge& edge, float Material::*property)
{
    return (materials[edge.x].*property + materials[edge.y].*property) / 2;
}

} // namespace

void Fabric::SetRest(const ClothMesh& mesh, const Rest& rest)
{
    MeasureRest(mesh, rest.lengths);
    links_.assign(areas_.size(), {});
    Stretch(mesh, rest.materials);
    for (const auto& [first, second] : rest.fasteners)
        Connect(first, second, {.stiffness = tuning::kFastened * kSquaredSubstep});

    std::vector<Edge> folded(rest.folded.begin(), rest.folded.end());
    std::ranges::sort(folded);
    for (const Hinge& hinge : mesh.hinges)
        if (const Edge& edge = mesh.edges[hinge.edge]; !std::ranges::binary_search(folded, edge))
            Bend(mesh, hinge, GetMean(rest.materials, edge, &Material::bendingStiffness));
    Pack();
}

void Fabric::MeasureRest(const ClothMesh& mesh, std::span<const float> lengths)
{
    // Where two triangles differ, their edge is as long as their mean.
    lengths_.assign(mesh.edges.size(), 0);
    std::vector<float> counts(mesh.edges.size());
    for (std::size_t triangle = 0; triangle < mesh.triangles.size(); ++triangle)
        for (int corner = 0; corner < 3; ++corner)
        {
            const int edge = mesh.sides[triangle][corner];
            lengths_[edge] += lengths[3 * triangle + corner];
            ++counts[edge];
        }
    std::ranges::transform(lengths_, counts, lengths_.begin(), std::divides());

    areas_.assign(mesh.trianglesAt.size(), 0);
    edgeAreas_.assign(mesh.edges.size(), 0);
    for (std::size_t triangle = 0; triangle < mesh.triangles.size(); ++triangle)
    {
        const auto& [first, second, third] = mesh.sides[triangle];
        const auto& [a, b, c] = mesh.triangles[triangle];
        const float area = MeasureArea(lengths_[first], lengths_[second], lengths_[third]);
        for (const int vertex : {a, b, c})
            areas_[vertex] += area / 3;
        for (const int edge : {first, second, third})
            edgeAreas_[edge] += area;
    }
}

void Fabric::Connect(int first, int second, const Link& link)
{
    const auto add = [&](int vertex, int other)
    {
        std::vector<Link>& links = links_[vertex];
        auto own = std::ranges::find(links, other, &Link::other);
        if (own == links.end())
            own = links.insert(own, Link{.other = other});
        own->length += link.length;
        own->stretch += link.stretch;
        own->bend += link.bend;
        own->stiffness += link.stiffness;
    };
    add(first, second);
    add(second, first);
}

void Fabric::Stretch(const ClothMesh& mesh, std::span<const Material> materials)
{
    // How much cloth an edge stands for, against one in a square grid. Without this, finer triangles would be
    // stiffer, and tear at the coarser ones beside them.
    constexpr float kLeastShare = 0.1f;
    constexpr float kMostShare = 10;
    for (std::size_t edge = 0; edge < mesh.edges.size(); ++edge)
    {
        const float stiffness = GetMean(materials, mesh.edges[edge], &Material::stretchStiffness);
        const float length = lengths_[edge];
        const float share =
            std::clamp(edgeAreas_[edge] / std::max(length * length, 1e-8f), kLeastShare, kMostShare);
        const float stretch = share * kSquaredSubstep * tuning::kStiffest *
                              std::pow(tuning::kSoftest / tuning::kStiffest, 1 - stiffness);
        Connect(mesh.edges[edge].x, mesh.edges[edge].y,
                {.length = length, .stretch = stretch, .stiffness = stretch});
    }
}

void Fabric::Bend(const ClothMesh& mesh, const Hinge& hinge, float stiffness)
{
    const std::optional<Wing> wings[] = {MeasureWing(mesh, hinge, 0), MeasureWing(mesh, hinge, 1)};
    if (!wings[0] || !wings[1])
        return;
    // Where cloth is flat, the sum of the vertices with these weights is 0. What is left pulls at them with
    // the same weights.
    const auto& [first, second] = wings;
    const float weights[] = {first->atEnd + second->atEnd, first->atStart + second->atStart,
                             -(first->atStart + first->atEnd), -(second->atStart + second->atEnd)};
    const float scale =
        kSquaredSubstep * 6 * std::pow(tuning::kStiffestBend, stiffness) / (first->area + second->area);
    for (int corner = 0; corner < 4; ++corner)
        for (int other = corner + 1; other < 4; ++other)
            Connect(hinge.vertices[corner], hinge.vertices[other],
                    {.bend = -scale * weights[corner] * weights[other]});

    // No sum of four ways is larger than that of their lengths.
    const float all = std::abs(first->atEnd) + std::abs(first->atStart) + std::abs(second->atEnd) +
                      std::abs(second->atStart);
    for (int wing = 0; wing < 2; ++wing)
        for (const auto& [end, cotangent] : {std::pair(0, wings[wing]->atEnd), {1, wings[wing]->atStart}})
            Connect(hinge.vertices[end], hinge.vertices[2 + wing],
                    {.stiffness = scale * all * std::abs(cotangent)});
}

std::optional<Fabric::Wing> Fabric::MeasureWing(const ClothMesh& mesh, const Hinge& hinge, int wing) const
{
    const auto& [_, triangle, corner] = hinge.sides[wing];
    const Triangle& sides = mesh.sides[triangle];
    const float length = lengths_[hinge.edge];
    float fromEnd = lengths_[sides[NextCorner(corner)]];
    float fromStart = lengths_[sides[ApexOf(corner)]];
    if (mesh.triangles[triangle][corner] != hinge.vertices[0])
        std::swap(fromStart, fromEnd);
    const float area = MeasureArea(length, fromStart, fromEnd);
    if (area < kLeastArea)
        return std::nullopt;
    const float difference = fromStart * fromStart - fromEnd * fromEnd;
    return Wing{(length * length + difference) / (4 * area), (length * length - difference) / (4 * area),
                area};
}

void Fabric::Pack()
{
    packed_.clear();
    firsts_.clear();
    for (int vertex = 0; vertex < static_cast<int>(links_.size()); ++vertex)
    {
        // Those that stretch were added first.
        const std::vector<Link>& links = links_[vertex];
        const auto stretchNum =
            std::ranges::count_if(links, [](const Link& link) { return link.stretch > 0; });
        const int first = static_cast<int>(packed_.size());
        firsts_.push_back({first, first + static_cast<int>(stretchNum + 3) / 4});
        for (std::size_t index = 0; index < links.size(); index += 4)
        {
            Links& four = packed_.emplace_back();
            for (std::size_t lane = 0; lane < 4; ++lane)
            {
                const Link link = index + lane < links.size() ? links[index + lane] : Link{.other = vertex};
                four.others[lane] = link.other;
                four.lengths[lane] = link.length;
                four.stretch[lane] = link.stretch;
                four.bend[lane] = link.bend;
            }
        }
    }
    firsts_.push_back({static_cast<int>(packed_.size()), 0});
}

Lanes Fabric::ComputePull(int vertex, const Lanes* positions) const
{
    const Lanes position = positions[vertex];
    const auto& [first, others] = firsts_[vertex];
    const int last = firsts_[vertex + 1].stretch;
    Lanes sum = {};
    for (int index = first; index < last; ++index)
    {
        const auto& [ends, rest, stretch, bend] = packed_[index];
        const Lanes ways[] = {positions[ends[0]] - position, positions[ends[1]] - position,
                              positions[ends[2]] - position, positions[ends[3]] - position};
        Lanes factor = bend;
        if (index < others)
        {
            Lanes x = ways[0] * ways[0];
            Lanes y = ways[1] * ways[1];
            Lanes z = ways[2] * ways[2];
            Lanes w = ways[3] * ways[3];
            _MM_TRANSPOSE4_PS(x, y, z, w);
            const Lanes strain = 1 - rest / _mm_sqrt_ps(x + y + z + 1e-12f);
            factor += stretch * _mm_max_ps(strain, strain * tuning::kPressed);
        }
        sum += ways[0] * factor[0] + ways[1] * factor[1] + (ways[2] * factor[2] + ways[3] * factor[3]);
    }
    return WithoutMass(sum);
}

std::vector<float> Fabric::GetStiffness(const Lists& neighbours) const
{
    std::vector<float> stiffness;
    for (int vertex = 0; vertex < static_cast<int>(neighbours.size()); ++vertex)
        for (const int other : neighbours[vertex])
        {
            const auto link = std::ranges::find(links_[vertex], other, &Link::other);
            stiffness.push_back(link != links_[vertex].end() ? link->stiffness : 0);
        }
    return stiffness;
}

} // namespace orvan::physics::solver
