#pragma once

#include "physics/solver/dissection.hpp"
#include "physics/solver/lanes.hpp"

#include <tbb/parallel_invoke.h>

namespace orvan::physics::solver
{

/// Solves equations between the vertices of a mesh and their neighbours, directly: a sparse Cholesky
/// factorization L D L^T = M + A + K, with masses M, anchors A, and K the graph Laplacian of the stiffness.
///
/// It is multifrontal (Duff and Reid, "The multifrontal solution of indefinite sparse symmetric linear
/// equations", 1983), over a nested dissection: what is left when the mesh has been halved again and again is
/// eliminated first, and the vertices between two halves after them, so that all threads have something to
/// do. Results don't depend on how many there are. With n vertices of a surface, factoring takes O(n^1.5)
/// steps, and solving as many as there are factors, O(n log n).
///
/// Any mesh will do. Where one is so entangled that all would depend on all, the factors are only those of a
/// stiffer matrix: neighbours in different parts slow each other down.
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

    /// Turns what get(vertex) returns, masses times ways, into ways, and calls put(vertex, way) on all
    /// threads.
    template <typename Get, typename Put>
    void Solve(const Get& get, const Put& put)
    {
        const int last = static_cast<int>(nodes_.size()) - 1;
        if (last < 0)
            return;
        Climb(last,
              [&](const Node& node)
              {
                  for (int place = 0; place < node.ownNum; ++place)
                      places_[node.firstPlace + place] = get(vertices_[node.firstVertex + place]);
                  ReduceNode(node);
              });
        Descend(last,
                [&](const Node& node)
                {
                    ExpandNode(node);
                    for (int place = 0; place < node.ownNum; ++place)
                        put(vertices_[node.firstVertex + place], places_[node.firstPlace + place]);
                });
    }

private:
    /// Vertices that are eliminated together, a supernode.
    struct Node
    {
        /// The first one below it. All from there to it are its branch.
        int first = 0;
        /// How many vertices that has.
        int branchSize = 0;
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

    /// A branch with fewer vertices isn't worth waking another thread for.
    static constexpr int kLeastShared = 600;

    /// Calls work(node) for a node's branch, for children before their parents.
    template <typename Work>
    void Climb(int number, const Work& work) const
    {
        const Node& node = nodes_[number];
        if (node.branchSize < kLeastShared)
        {
            for (int next = node.first; next <= number; ++next)
                work(nodes_[next]);
            return;
        }
        tbb::parallel_invoke([&] { Climb(node.children[0], work); }, [&] { Climb(node.children[1], work); });
        work(node);
    }

    /// The same for parents before their children.
    template <typename Work>
    void Descend(int number, const Work& work) const
    {
        const Node& node = nodes_[number];
        if (node.branchSize < kLeastShared)
        {
            for (int next = number; next >= node.first; --next)
                work(nodes_[next]);
            return;
        }
        work(node);
        tbb::parallel_invoke([&] { Descend(node.children[0], work); },
                             [&] { Descend(node.children[1], work); });
    }

    std::span<const int> GetOwn(const Node& node) const;
    std::span<const int> GetDependents(const Node& node) const;
    void AddNode(const Joint& joint, std::span<const int> dependents, std::vector<int>& placeAt);

    Front Enter(const Node& node, const Equations& equations, std::vector<int>& placeAt);
    void TakeOver(const Node& child, Front from, Front& front) const;
    void Eliminate(const Node& node, Front& front);
    /// Calls visit(place, value) for all dependents of a node's children: their places here, and what the
    /// children have there.
    template <typename Visit>
    void ForTargets(const Node& node, const Visit& visit);
    /// Forward substitution: L z = b.
    void ReduceNode(const Node& node);
    /// Back substitution: D L^T x = z.
    void ExpandNode(const Node& node);

    std::vector<Node> nodes_;
    std::vector<int> vertices_;
    std::vector<int> targets_;
    std::vector<Lanes> factors_;
    /// The inverse of the diagonal, for each place.
    std::vector<float> inverses_;
    std::vector<Lanes> places_;
};

} // namespace orvan::physics::solver
