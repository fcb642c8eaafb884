#include "physics/solver/dissection.hpp"

#include <algorithm>
#include <array>
#include <cmath>

namespace orvan::physics::solver
{

namespace
{

constexpr std::size_t kLeastHalved = 25;

/// A part of the mesh, whose vertices have numbers of their own here.
struct Part
{
    std::vector<int> vertices;
    Lists neighbours;
};

/// Fills in the distances of all vertices that can be reached, and returns these with the farthest at the
/// end.
std::vector<int> Walk(const Lists& neighbours, int start, std::vector<int>& distances)
{
    std::vector<int> found = {start};
    distances[start] = 0;
    for (std::size_t next = 0; next < found.size(); ++next)
        for (const int neighbour : neighbours[found[next]])
            if (distances[neighbour] < 0)
            {
                distances[neighbour] = distances[found[next]] + 1;
                found.push_back(neighbour);
            }
    return found;
}

/// Where each vertex is along the longest way through the part. What isn't connected comes one after the
/// other.
std::vector<double> FindPlaces(const Lists& neighbours)
{
    const int count = static_cast<int>(neighbours.size());
    std::vector<double> places(count);
    std::array<std::vector<int>, 3> distances;
    distances.fill(std::vector(count, -1));
    double middle = 0;
    for (int vertex = 0; vertex < count; ++vertex)
    {
        if (distances[0][vertex] >= 0)
            continue;
        std::vector<int> found = {vertex};
        for (std::vector<int>& each : distances)
            found = Walk(neighbours, found.back(), each);
        middle += static_cast<double>(found.size());
        for (const int reached : found)
            places[reached] = middle + distances[1][reached] - distances[2][reached];
        middle += static_cast<double>(found.size());
    }
    // Steps along edges have many ties, which would make a ragged border.
    constexpr int kSmoothings = 10;
    std::vector<double> smoothed(count);
    for (int smoothing = 0; smoothing < kSmoothings; ++smoothing)
    {
        for (int vertex = 0; vertex < count; ++vertex)
        {
            double sum = places[vertex];
            for (const int neighbour : neighbours[vertex])
                sum += places[neighbour];
            smoothed[vertex] = sum / static_cast<double>(neighbours[vertex].size() + 1);
        }
        places.swap(smoothed);
    }
    return places;
}

/// For each vertex its half, 0 or 1, or 2 where it is between them.
std::vector<int> Halve(const Lists& neighbours)
{
    const int count = static_cast<int>(neighbours.size());
    const std::vector<double> places = FindPlaces(neighbours);
    std::vector<int> sorted(count);
    std::iota(sorted.begin(), sorted.end(), 0);
    const auto middle = sorted.begin() + count / 2;
    std::ranges::nth_element(sorted, middle, {},
                             [&](int vertex) { return std::pair(places[vertex], vertex); });
    std::vector<int> sides(count);
    std::for_each(middle, sorted.end(), [&](int vertex) { sides[vertex] = 1; });

    const auto countAcross = [&](int vertex)
    {
        return std::ranges::count(neighbours[vertex], 1 - sides[vertex],
                                  [&](int other) { return sides[other]; });
    };
    int most = static_cast<int>(4 * std::sqrt(count));
    const auto take = [&](int vertex)
    {
        if (most-- > 0)
            sides[vertex] = 2;
    };
    // One vertex with very many neighbours would otherwise bring in all of them.
    constexpr int kMany = 8;
    std::vector<int> borders[2];
    for (int vertex = 0; vertex < count; ++vertex)
        if (countAcross(vertex) > kMany)
            take(vertex);
    for (int vertex = 0; vertex < count; ++vertex)
        if (sides[vertex] < 2 && countAcross(vertex) > 0)
            borders[sides[vertex]].push_back(vertex);
    std::ranges::for_each(borders[borders[1].size() < borders[0].size()], take);
    return sides;
}

Part Select(const Part& whole, std::span<const int> sides, int side)
{
    Part part;
    std::vector<int> numbers(sides.size());
    for (std::size_t vertex = 0; vertex < sides.size(); ++vertex)
        if (sides[vertex] == side)
        {
            numbers[vertex] = static_cast<int>(part.vertices.size());
            part.vertices.push_back(whole.vertices[vertex]);
        }
    std::vector<numeric::Edge> pairs;
    for (int vertex = 0; vertex < static_cast<int>(sides.size()); ++vertex)
        if (sides[vertex] == side)
            for (const int neighbour : whole.neighbours[vertex])
                if (sides[neighbour] == side)
                    pairs.push_back({numbers[vertex], numbers[neighbour]});
    part.neighbours = Lists(part.vertices.size(), pairs);
    return part;
}

/// Returns the part's joint.
int Dissect(Part part, std::vector<Joint>& joints)
{
    Joint joint;
    joint.first = static_cast<int>(joints.size());
    if (part.vertices.size() >= kLeastHalved)
    {
        const std::vector<int> sides = Halve(part.neighbours);
        for (const int side : {0, 1})
            joint.children[side] = Dissect(Select(part, sides, side), joints);
        part = Select(part, sides, 2);
    }
    joint.vertices = std::move(part.vertices);
    joints.push_back(std::move(joint));
    return static_cast<int>(joints.size()) - 1;
}

} // namespace

std::vector<Joint> Dissect(const Lists& neighbours)
{
    std::vector<Joint> joints;
    Part whole = {std::vector<int>(neighbours.size()), neighbours};
    std::iota(whole.vertices.begin(), whole.vertices.end(), 0);
    if (neighbours.size() > 0)
        Dissect(std::move(whole), joints);
    return joints;
}

} // namespace orvan::physics::solver
