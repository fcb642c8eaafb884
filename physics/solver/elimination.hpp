#pragma once

#include "physics/solver/dissection.hpp"
#include "physics/solver/lanes.hpp"

namespace orvan::physics::solver
{

/// Solves equations between the vertices of a mesh and their neighbours, directly.
///
/// What is left when the mesh has been halved again and again is eliminated first, and the vertices between
/// two halves after them, so that all threads have something to do. Results don't depend on how many there
/// are.
///
/// Any mesh will do. Where one is so entangled that all would depend on all, neighbours in different parts
/// only slow each other down.
class Elimination
{
public:
    explicit Elimination(const Lists& neighbours);

    /// The vertices in the order of their elimination, in which neighbours are near each other.
    std::vector<int> GetOrder() const;
    void Renumber(std::span<const int> numbers);

    /// Takes for each vertex the inverse mass and how stiff it is anchored, and for each pair in the order of
    /// the lists, how stiff it is. What has no inverse mass doesn't move. To be called again, on all threads,
    /// when any of these has changed.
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

private:
    /// Vertices that are eliminated together.
    struct Node
    {
        /// The first one below it. All from there to it are its branch.
        int first = 0;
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

        int GetPlacesNum() const { return GetPlace(allNum); }

        int GetPlace(int index) const { return index < ownNum ? index : index - ownNum + GetPaddedNum(); }
    };

    struct Equations;
    struct Front;

    std::span<const int> GetOwn(const Node& node) const;
    std::span<const int> GetDependents(const Node& node) const;
    void AddNode(const Joint& joint, std::span<const int> dependents, std::vector<int>& placeAt);
    void Divide(std::span<const Joint> joints, std::size_t verticesNum);

    Front Enter(int number, const Equations& equations, std::vector<int>& placeAt);
    void TakeOver(const Node& child, Front from, Front& front) const;
    void Eliminate(const Node& node, Front& front);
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
};

} // namespace orvan::physics::solver
