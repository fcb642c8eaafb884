#include "physics/solver/cloth_state.hpp"

#include "numeric/geometry/bounds.hpp"
#include "physics/solver/surroundings.hpp"

#include <set>

namespace orvan::physics::solver
{

namespace
{

/// The triangles that cloth can consist of, by their places.
std::vector<int> SelectTriangles(std::span<const Triangle> triangles, std::size_t verticesNum)
{
    std::vector<int> selected;
    std::set<std::array<int, 3>> known;
    for (std::size_t triangle = 0; triangle < triangles.size(); ++triangle)
    {
        const auto& [a, b, c] = triangles[triangle];
        std::array<int, 3> corners = {a, b, c};
        std::ranges::sort(corners);
        if (numeric::geometry::IsInside(triangles[triangle], verticesNum) && corners[0] != corners[1] &&
            corners[1] != corners[2] && known.insert(corners).second)
            selected.push_back(static_cast<int>(triangle));
    }
    return selected;
}

/// The lists with the other end of each pair at both ends.
Lists Connect(const Lists& neighbours, std::span<const Edge> pairs)
{
    std::vector<Edge> all;
    for (int vertex = 0; vertex < static_cast<int>(neighbours.size()); ++vertex)
        for (const int neighbour : neighbours[vertex])
            all.push_back({vertex, neighbour});
    for (const auto& [first, second] : pairs)
        if (first != second)
            all.insert(all.end(), {{first, second}, {second, first}});
    std::ranges::sort(all);
    all.erase(std::ranges::unique(all).begin(), all.end());
    return {neighbours.size(), all};
}

} // namespace

ClothState::ClothState(std::span<const Triangle> triangles, std::size_t verticesNum)
    : elimination(Lists()),
      materials(verticesNum),
      numbers_(verticesNum),
      sources_(SelectTriangles(triangles, verticesNum))
{
    std::vector<Triangle> selected;
    for (const int source : sources_)
        selected.push_back(triangles[source]);
    // The order of elimination is that of the vertices, too.
    elimination = Elimination(ClothMesh(selected, verticesNum).neighbours);
    for (int number = 0; const int vertex : elimination.GetOrder())
        numbers_[vertex] = number++;
    elimination.Renumber(numbers_);
    for (Triangle& triangle : selected)
        triangle = Map([&](int vertex) { return numbers_[vertex]; }, triangle);
    mesh_ = ClothMesh(std::move(selected), verticesNum);
    calming.emplace(mesh_);
    connected_ = mesh_.neighbours;
    loads.resize(2 * (verticesNum + mesh_.edges.size()));
}

void ClothState::SetRest(std::span<const float> lengths)
{
    std::vector<float> selected;
    for (const int source : sources_)
        selected.insert(selected.end(), lengths.begin() + 3 * source, lengths.begin() + 3 * source + 3);
    std::vector<Edge> folded;
    for (const Pleat& pleat : pleats)
        folded.push_back(numeric::geometry::MakeEdgeKey(pleat.start, pleat.end));
    fabric_.SetRest(mesh_, {selected, materials, folded, fasteners});

    if (connectedFasteners_ != fasteners)
    {
        connectedFasteners_ = fasteners;
        connected_ = Connect(mesh_.neighbours, fasteners);
        elimination = Elimination(connected_);
    }
    isFactored_ = false;

    const std::span<const float> rest = fabric_.GetLengths();
    meanLength_ = std::accumulate(rest.begin(), rest.end(), 0.0f) / std::max<float>(rest.size(), 1);
    surroundings_ = FindSurroundings(mesh_, rest, fasteners,
                                     tuning::kFreeEdges * std::max(tuning::kShortestFreeEdge, meanLength_));
}

void ClothState::SetAnchors(std::span<const float> anchors)
{
    if (isFactored_ && std::ranges::equal(anchors, anchors_))
        return;
    anchors_.assign(anchors.begin(), anchors.end());
    isFactored_ = true;
    std::vector<float> inverseMasses(materials.size());
    for (int vertex = 0; vertex < GetVerticesNum(); ++vertex)
    {
        const float inverseMass = GetInverseMass(vertex);
        inverseMasses[vertex] = inverseMass > 0 ? inverseMass : 1 / kPinnedMass;
    }
    elimination.Factor(connected_, inverseMasses, anchors_, fabric_.GetStiffness(connected_));
}

void ClothState::AddPleat(const Pleat& pleat)
{
    // Of the two ways to go along the edge, the first triangle's own tells where its front is.
    const auto isReversed = [&](int triangle)
    {
        const auto& [a, b, c] = mesh_.triangles[triangle];
        const auto is = [&](int first, int second, int third)
        { return pleat.end == first && pleat.start == second && pleat.firstApex == third; };
        return is(a, b, c) || is(b, c, a) || is(c, a, b);
    };
    Pleat& added = pleats.emplace_back(pleat);
    if (std::ranges::any_of(mesh_.trianglesAt[pleat.start], isReversed))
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
            grip->held.push_back({held, WithoutMass(positions[held]) - caught, strength});
            for (const int neighbour : mesh_.neighbours[held])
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
    start = end;
    const Lanes way = target - start;
    const float length = Length(way);
    end += way * std::min(1.0f, tuning::kGripSpeed * seconds / std::max(length, 1e-6f));
}

std::vector<float> ClothState::ComputeTensions(const Lanes* positions) const
{
    std::vector<float> sums(materials.size());
    std::vector<float> counts(materials.size());
    for (std::size_t edge = 0; edge < fabric_.GetLengths().size(); ++edge)
    {
        const auto& [first, second] = mesh_.edges[edge];
        const float rest = fabric_.GetLengths()[edge];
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
    const bool isFree = !mesh_.trianglesAt[vertex].empty();
    return isFree ? materials[vertex].inverseMass /
                        (tuning::kSurfaceDensity * std::max(fabric_.GetAreas()[vertex], kLeastArea))
                  : 0;
}

std::vector<int> ClothState::GetLoadPlaces() const
{
    std::vector<int> places(loads.size());
    for (std::size_t vertex = 0; vertex < numbers_.size(); ++vertex)
        for (const int side : {0, 1})
            places[2 * numbers_[vertex] + side] = static_cast<int>(2 * vertex + side);
    // Of the triangles at an edge, one tells its place.
    const std::size_t verticesNum = numbers_.size();
    for (std::size_t triangle = 0; triangle < sources_.size(); ++triangle)
        for (int corner = 0; corner < 3; ++corner)
            for (const int side : {0, 1})
            {
                const int edge = mesh_.sides[triangle][corner];
                places[2 * (verticesNum + edge) + side] =
                    static_cast<int>(2 * (verticesNum + 3 * sources_[triangle] + corner) + side);
            }
    return places;
}

float ClothState::GetLeastHeight(int vertex) const
{
    const Material& material = materials[vertex];
    return GetBodyDistance(material) + GetClothDistance(material) * static_cast<float>(under.size()) +
           tuning::kLayerRoom;
}

} // namespace orvan::physics::solver
