#pragma once

#include "physics/solver/lanes.hpp"
#include "physics/solver/lists.hpp"

#include <functional>

namespace orvan::physics::solver
{

/// Solves equations between the vertices of a mesh and their neighbours, directly.
///
/// The mesh is halved again and again. What is left of it in the end is eliminated first, and the vertices
/// between two halves after them, so that all threads have something to do.
class Elimination
{
public:
    explicit Elimination(const Lists& neighbours);

    /// The vertices in the order of their elimination, in which neighbours are near each other.
    std::vector<int> GetOrder() const;
    void Renumber(std::span<const int> numbers);

    /// Takes for each vertex the inverse mass and how stiff it is anchored, and for each pair in the order of
    /// the lists, how stiff it is. What has no inverse mass doesn't move.
    void Factor(const Lists& neighbours, std::span<const float> inverseMasses, std::span<const float> anchors,
                std::span<const float> stiffness);

    /// Tasks of one phase can be worked on at once, in phases from the first to the last.
    int GetPhasesNum() const { return static_cast<int>(phases_.size()); }

    int GetTasksNum(int phase) const { return static_cast<int>(phases_[phase].size()); }

    /// Takes in what get(vertex) returns, a mass times a way, phases from the first to the last.
    template <typename Get>
    void Reduce(int phase, int task, const Get& get)
    {
        for (const int number : phases_[phase][task])
        {
            const Node& node = nodes_[number];
            Lanes* const places = places_.data() + node.firstPlace;
            for (int place = 0; place < node.ownNum; ++place)
                places[place] = get(vertices_[node.firstVertex + place]);
            ReduceNode(node);
        }
    }

    /// Calls put(vertex, way), phases from the last to the first.
    template <typename Put>
    void Expand(int phase, int task, const Put& put)
    {
        const std::vector<int>& numbers = phases_[phase][task];
        for (auto number = numbers.rbegin(); number != numbers.rend(); ++number)
        {
            const Node& node = nodes_[*number];
            ExpandNode(node);
            const Lanes* const places = places_.data() + node.firstPlace;
            for (int place = 0; place < node.ownNum; ++place)
                put(vertices_[node.firstVertex + place], places[place]);
        }
    }

    std::size_t GetSize() const { return factors_.size() * 4; }

private:
    /// Vertices that are eliminated together.
    struct Node
    {
        int depth = 0;
        /// Its vertices, with the later ones that they depend on behind them.
        int firstVertex = 0;
        int ownNum = 0;
        int allNum = 0;
        /// Own ones take up a multiple of four places.
        int firstPlace = 0;
        int children[2] = {-1, -1};
        /// The places of the dependents at the parent.
        int firstTarget = 0;
        std::size_t firstFactor = 0;

        int GetPaddedNum() const { return (ownNum + 3) & ~3; }

        int GetPlacesNum() const { return GetPaddedNum() + allNum - ownNum; }
    };

    int Dissect(const Lists& neighbours, std::vector<int> vertices, int depth);
    void ReduceNode(const Node& node);
    void ExpandNode(const Node& node);

    std::vector<Node> nodes_;
    std::vector<int> vertices_;
    std::vector<int> targets_;
    /// The nodes of each task of each phase.
    std::vector<std::vector<std::vector<int>>> phases_;
    std::vector<Lanes> factors_;
    /// The inverse of the diagonal, for each place.
    std::vector<float> inverses_;
    std::vector<Lanes> places_;
    // room to work in
    std::vector<int> marks_;
    std::vector<int> distances_[2];
    int marksNum_ = 0;
};

} // namespace orvan::physics::solver
