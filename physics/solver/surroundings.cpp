/*
 * Lists, for each cloth vertex, the vertices near it along edges and fasteners. FindSurroundings
 * turns both into ways that lead from vertex to vertex, then splits the vertices into blocks. Each
 * block has a Walker of its own, which searches the shortest paths from one vertex after another
 * and keeps its arrays in between. The blocks' pairs are joined in order, so the result doesn't
 * depend on which block is done first.
 */
#include "physics/solver/surroundings.hpp"

#include "physics/solver/lanes.hpp"

#include <functional>
#include <limits>

namespace orvan::physics::solver
{

namespace
{

constexpr float kInfinity = std::numeric_limits<float>::infinity();

/// Where a path goes on, and how long that is.
struct Way
{
    // Compared before the vertex, so the heap yields the shortest way first.
    float length;
    int vertex;

    auto operator<=>(const Way&) const = default;
};

class Walker
{
public:
    Walker(std::span<const std::vector<Way>> ways, float distance)
        : ways_(ways), distance_(distance), lengths_(ways.size(), kInfinity)
    {
    }

    /// The vertices that it gets to.
    const std::vector<int>& Walk(int start)
    {
        // Only what the last walk reached is put back, which is far less than the whole cloth. The
        // list returned by that walk is lost here.
        for (const int vertex : reached_)
            lengths_[vertex] = kInfinity;
        reached_.clear();
        // Direct neighbours are reached whatever their distance. With a limit of 1, one that is 3
        // away is listed, but the walk doesn't go on from it, as 3 plus a step isn't below 1.
        Reach({0, start});
        for (const Way& way : ways_[start])
            Reach(way);
        while (!next_.empty())
        {
            std::ranges::pop_heap(next_, std::greater());
            const auto [length, vertex] = next_.back();
            next_.pop_back();
            // A shorter way was found after this entry had been pushed, and the vertex has been
            // dealt with from there.
            if (length > lengths_[vertex])
                continue;
            for (const auto& [step, neighbour] : ways_[vertex])
                if (length + step < distance_)
                    Reach({length + step, neighbour});
        }
        std::ranges::sort(reached_);
        return reached_;
    }

private:
    void Reach(const Way& way)
    {
        float& length = lengths_[way.vertex];
        if (way.length >= length)
            return;
        // Infinity means not reached in this walk, so a vertex is listed once, however often its
        // way gets shorter.
        if (length == kInfinity)
            reached_.push_back(way.vertex);
        length = way.length;
        next_.push_back(way);
        std::ranges::push_heap(next_, std::greater());
    }

    std::span<const std::vector<Way>> ways_;
    float distance_;
    std::vector<float> lengths_;
    std::vector<int> reached_;
    std::vector<Way> next_;
};

} // namespace

Lists FindSurroundings(const ClothMesh& mesh, std::span<const float> lengths, std::span<const Edge> fasteners,
                       float distance)
{
    constexpr int kBlockSize = 512;
    const std::size_t verticesNum = mesh.neighbours.size();
    std::vector<std::vector<Way>> ways(verticesNum);
    const auto connect = [&](const Edge& edge, float length)
    {
        ways[edge.x].push_back({length, edge.y});
        ways[edge.y].push_back({length, edge.x});
    };
    for (std::size_t edge = 0; edge < mesh.edges.size(); ++edge)
        connect(mesh.edges[edge], lengths[edge]);
    for (const Edge& pair : fasteners)
        connect(pair, 0);

    // 1000 vertices make (1000 + 511) / 512 = 2 blocks. Each block adds to its own list only, so
    // no lock is needed.
    std::vector<std::vector<Edge>> blocks((verticesNum + kBlockSize - 1) / kBlockSize);
    ForBlocks(static_cast<int>(verticesNum), kBlockSize,
              [&](int first, int last)
              {
                  Walker walker(ways, distance);
                  for (int vertex = first; vertex < last; ++vertex)
                      for (const int other : walker.Walk(vertex))
                          blocks[first / kBlockSize].push_back({vertex, other});
              });
    std::vector<Edge> pairs;
    for (const std::vector<Edge>& block : blocks)
        pairs.insert(pairs.end(), block.begin(), block.end());
    return {verticesNum, pairs};
}

} // namespace orvan::physics::solver
