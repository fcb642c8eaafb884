#include "physics/solver/crossings.hpp"

#include "physics/solver/tuning.hpp"

namespace orvan::physics::solver
{

namespace
{

constexpr int kBlockSize = 1024;

/// Where a segment goes through a triangle.
struct Piercing
{
    /// Of the segment's way.
    float share;
    /// Of the triangle's corners.
    std::array<float, 3> weights;
    /// Of the triangle.
    Lanes normal;
};

std::optional<Piercing> Pierce(Lanes start, Lanes end, Lanes a, Lanes b, Lanes c)
{
    const Lanes normal = ComputeNormal(a, b, c);
    const float before = Dot(start - a, normal);
    const float behind = Dot(end - a, normal);
    if (before * behind >= 0)
        return std::nullopt;
    const float share = before / (before - behind);
    const Lanes point = start + (end - start) * share;
    const float squaredArea = Dot(normal, normal);
    const auto getWeight = [&](Lanes from, Lanes to)
    { return Dot(Cross(to - from, point - from), normal) / squaredArea; };
    const std::array weights = {getWeight(b, c), getWeight(c, a), getWeight(a, b)};
    if (!(weights[0] > 0 && weights[1] > 0 && weights[2] > 0))
        return std::nullopt;
    return Piercing{share, weights, Normalized(WithoutMass(normal))};
}

/// Where an edge has to go, against a triangle with this normal that it pierces. With N the normal, E the
/// edge's direction, and R the direction of the line of crossing into each face at the edge, that is
///
///     S - N (E S) / (E N),   S = sum R
///
/// It is shorter than 1 where the line hardly bends at the edge, which says nothing about the way.
Lanes FindDirection(const ClothState& cloth, int edge, Lanes normal, std::span<const Lanes> positions)
{
    constexpr float kLeastCosine = 0.05f;
    const ClothMesh& mesh = cloth.GetMesh();
    const auto& [start, end] = mesh.edges[edge];
    const Lanes* const own = positions.data() + cloth.first;
    const Lanes along = Normalized(WithoutMass(own[end] - own[start]));
    Lanes inwards = {};
    for (const int face : mesh.trianglesAt[start])
    {
        const Triangle& corners = mesh.triangles[face];
        if (!HasCorner(corners, end))
            continue;
        const int apex = corners.x + corners.y + corners.z - start - end;
        const Lanes side = WithoutMass(own[apex] - own[start]);
        const Lanes line = Normalized(Cross(Cross(along, side), normal));
        inwards += Dot(line, side - along * Dot(side, along)) < 0 ? -line : line;
    }
    const float cosine = Dot(along, normal);
    const float divisor = std::copysign(std::max(std::abs(cosine), kLeastCosine), cosine);
    const Lanes direction = WithoutMass(inwards - normal * (Dot(along, inwards) / divisor));
    return direction / std::sqrt(Dot(direction, direction) + tuning::kBentCrossing * tuning::kBentCrossing);
}

} // namespace

struct Crossings::Crossing
{
    /// The ends of the edge and the corners of the triangle.
    std::array<int, 5> vertices;
    /// Of these in the way from the triangle to the edge, which is 0 where they meet.
    std::array<float, 5> weights;
    /// Where the edge has to go, against the triangle.
    Lanes direction;
};

void Crossings::Find(const Surroundings& surroundings, std::span<const ClothState* const> cloths)
{
    Clear(surroundings.positions.size());
    std::vector<Crossing> all;
    for (const ClothState* const cloth : cloths)
    {
        const int edgesNum = static_cast<int>(cloth->GetMesh().edges.size());
        std::vector<std::vector<Crossing>> blocks((edgesNum + kBlockSize - 1) / kBlockSize);
        ForBlocks(edgesNum, kBlockSize,
                  [&](int first, int last)
                  {
                      for (int edge = first; edge < last; ++edge)
                          if (const auto crossing = FindAt(surroundings, *cloth, edge))
                              blocks[first / kBlockSize].push_back(*crossing);
                  });
        for (const std::vector<Crossing>& block : blocks)
            all.insert(all.end(), block.begin(), block.end());
    }
    for (const Crossing& crossing : all)
        for (const int vertex : crossing.vertices)
            ++counts_[vertex];
    for (const Crossing& crossing : all)
        Add(crossing, surroundings.positions);
}

std::optional<Crossings::Crossing> Crossings::FindAt(const Surroundings& surroundings,
                                                     const ClothState& cloth, int edge)
{
    const auto& [start, end] = cloth.GetEnds(edge);
    const auto& near = surroundings.near;
    const std::array others = {near[start][0], near[start][1], near[end][0], near[end][1]};
    for (auto other = others.begin(); other != others.end(); ++other)
    {
        const bool isKnown = std::find(others.begin(), other, *other) != other;
        if (*other < 0 || isKnown)
            continue;
        if (const auto crossing = FindAround(*other, surroundings, cloth, edge))
            return crossing;
    }
    return std::nullopt;
}

std::optional<Crossings::Crossing> Crossings::FindAround(int other, const Surroundings& surroundings,
                                                         const ClothState& cloth, int edge)
{
    const std::span<const Lanes> positions = surroundings.positions;
    const auto& [start, end] = cloth.GetEnds(edge);
    const ClothState& otherCloth = *surroundings.clothAt[other];
    for (const int triangle : otherCloth.GetMesh().trianglesAt[other - otherCloth.first])
    {
        const Triangle corners = otherCloth.GetCorners(triangle);
        const auto& [a, b, c] = corners;
        const auto piercing =
            Pierce(positions[start], positions[end], positions[a], positions[b], positions[c]);
        if (!piercing || HasCorner(corners, start) || HasCorner(corners, end))
            continue;
        const auto& [share, weights, normal] = *piercing;
        return Crossing{{start, end, a, b, c},
                        {1 - share, share, -weights[0], -weights[1], -weights[2]},
                        FindDirection(cloth, edge, normal, positions)};
    }
    return std::nullopt;
}

void Crossings::Add(const Crossing& crossing, std::span<const Lanes> positions)
{
    const auto& [vertices, weights, direction] = crossing;
    int most = 0;
    for (const int vertex : vertices)
        most = std::max(most, counts_[vertex]);
    const float inverseMass = SumInverseMass(vertices, weights, positions);
    // Many at one vertex mostly want to go different ways.
    const Lanes push = direction * (tuning::kUncross / (std::sqrt(static_cast<float>(most)) * inverseMass));
    for (std::size_t corner = 0; corner < vertices.size(); ++corner)
        shifts_.push_back({vertices[corner], push * (positions[vertices[corner]][3] * weights[corner])});
}

void Crossings::Shorten(std::span<Lanes> positions, std::span<Lanes> previous, float seconds) const
{
    for (const auto& [vertex, velocity] : shifts_)
    {
        positions[vertex] += velocity * seconds;
        previous[vertex] += velocity * seconds;
    }
}

} // namespace orvan::physics::solver
