#include "physics/solver/cloth_state.hpp"

namespace orvan::physics::solver
{

namespace
{

/// The vertices that are up to this many edges away, with the vertex itself.
Lists FindSurroundings(const Lists& neighbours, int rings)
{
    std::vector<Edge> pairs;
    std::vector<int> found;
    for (int vertex = 0; vertex < static_cast<int>(neighbours.size()); ++vertex)
    {
        found.assign(1, vertex);
        std::size_t next = 0;
        for (int ring = 0; ring < rings; ++ring)
            for (const std::size_t end = found.size(); next < end; ++next)
                for (const int neighbour : neighbours[found[next]])
                    if (std::ranges::find(found, neighbour) == found.end())
                        found.push_back(neighbour);
        std::ranges::sort(found);
        for (const int other : found)
            pairs.push_back({vertex, other});
    }
    return {neighbours.size(), pairs};
}

} // namespace

void ClothState::SetRest(std::span<const float> lengths)
{
    std::vector<Edge> folded;
    for (const Pleat& pleat : pleats)
        folded.push_back(numeric::geometry::MakeEdgeKey(pleat.start, pleat.end));
    fabric.SetRest(lengths, materials, folded);

    // Passes over the edges alone take too long to reach across more vertices than this.
    constexpr int kMostVertices = 25'000;
    if (GetVerticesNum() > kMostVertices)
        coarse.emplace(fabric);

    const std::span<const float> rest = fabric.GetLengths();
    const float meanLength =
        std::accumulate(rest.begin(), rest.end(), 0.0f) / std::max<std::size_t>(rest.size(), 1);
    // Threads between the vertices of coarse cloth may slip through, but it mustn't be as thick as it is
    // coarse.
    ownDistance = std::clamp(0.8f * meanLength, 0.5f, 2.0f);
    constexpr float kFreeDistance = 2.5f;
    constexpr float kMostRings = 6;
    const int rings =
        static_cast<int>(std::min(std::ceil(kFreeDistance * ownDistance / meanLength), kMostRings));
    if (rings != std::exchange(surroundingRings, rings))
        surroundings = FindSurroundings(fabric.GetNeighbours(), rings);
}

void ClothState::AddPleat(const Pleat& pleat)
{
    // Of the two ways to go along the edge, the first triangle's own tells where its front is.
    const auto isReversed = [&](int triangle)
    {
        const auto& [a, b, c] = fabric.GetTriangles()[triangle];
        const auto is = [&](int first, int second, int third)
        { return pleat.end == first && pleat.start == second && pleat.firstApex == third; };
        return is(a, b, c) || is(b, c, a) || is(c, a, b);
    };
    Pleat& added = pleats.emplace_back(pleat);
    if (std::ranges::any_of(fabric.GetTrianglesAtVertices()[pleat.start], isReversed))
        std::swap(added.start, added.end);
}

void ClothState::Grip(int vertex, const GripSettings& settings, const Lanes* positions)
{
    constexpr int kMostRings = 100;
    const int rings = std::clamp(settings.rings, 0, kMostRings);
    const Lanes caught = WithoutMass(positions[vertex]);
    grip = {.held = {}, .target = caught, .start = caught, .end = caught};

    std::vector<bool> isHeld(materials.size());
    std::vector<int> ring = {vertex};
    isHeld[vertex] = true;
    for (int number = 0; number <= rings; ++number)
    {
        const float share = rings > 0 ? static_cast<float>(number) / static_cast<float>(rings) : 0;
        const float strength = std::lerp(settings.maximumStrength, settings.minimumStrength, share);
        std::vector<int> next;
        for (const int held : ring)
        {
            grip->held.push_back(
                {held, WithoutMass(positions[held]) - caught, std::clamp(strength, 0.0f, 1.0f)});
            for (const int neighbour : fabric.GetNeighbours()[held])
            {
                if (!isHeld[neighbour])
                    next.push_back(neighbour);
                isHeld[neighbour] = true;
            }
        }
        ring = std::move(next);
    }
}

void ClothState::GripState::Advance(float seconds)
{
    constexpr float kGreatestVelocity = 500;
    start = end;
    const Lanes way = target - start;
    const float length = Length(way);
    end += way * std::min(1.0f, kGreatestVelocity * seconds / std::max(length, 1e-6f));
}

std::vector<float> ClothState::ComputeTensions(const Lanes* positions) const
{
    std::vector<float> sums(materials.size());
    std::vector<float> counts(materials.size());
    for (std::size_t edge = 0; edge < fabric.GetLengths().size(); ++edge)
    {
        const auto& [first, second] = fabric.GetEdges()[edge];
        const float rest = fabric.GetLengths()[edge];
        if (rest == 0)
            continue;
        const float stretch = Length(positions[second] - positions[first]) / rest;
        for (const int vertex : {first, second})
        {
            sums[vertex] += stretch;
            ++counts[vertex];
        }
    }
    std::ranges::transform(sums, counts, sums.begin(),
                           [](float sum, float count) { return count > 0 ? sum / count : 1; });
    return sums;
}

float ClothState::GetInverseMass(int vertex) const
{
    // A vertex without triangles belongs to no cloth that could hold it.
    constexpr float kLeastArea = 1e-4f;
    const bool isFree = !fabric.GetTrianglesAtVertices()[vertex].empty();
    return isFree ? materials[vertex].inverseMass /
                        (kSurfaceDensity * std::max(fabric.GetAreas()[vertex], kLeastArea))
                  : 0;
}

float ClothState::GetLeastHeight(int vertex) const
{
    constexpr float kRoom = 0.05f;
    const Material& material = materials[vertex];
    return GetBodyDistance(material) + GetClothDistance(material) * static_cast<float>(under.size()) + kRoom;
}

} // namespace orvan::physics::solver
