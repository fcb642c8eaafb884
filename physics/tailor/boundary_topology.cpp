#include "physics/tailor/boundary_topology.hpp"

#include "physics/tailor/common.hpp"
#include "physics/tailor/unwelding.hpp"

#include <utility>

namespace orvan::physics
{

namespace
{

/// The edges along the garment's welded seams, sorted.
std::vector<Edge> CollectWeldedEdges(const TagTree& garment)
{
    std::vector<Edge> edges;
    const auto addSeam = [&](const auto& seam)
    {
        const TagTree* const unwelding = Find(seam.tree, "Unwelding");
        if (unwelding && Text(*unwelding) != "None")
            return;
        const std::span<const int> line = Fetch<Indices>(seam.tree, "Indices");
        for (std::size_t place = 1; place < line.size(); ++place)
            edges.push_back(MakeEdgeKey(line[place - 1], line[place]));
    };
    ForEachPart(FindOr(garment, kSeams), kSeams, addSeam);
    std::ranges::sort(edges);
    return edges;
}

/// Free sides of triangles, to be joined to rings and chains. None of these meets itself: where outlines
/// touch in a vertex, each of them goes its own way.
class FreeSides
{
public:
    explicit FreeSides(std::size_t verticesNum)
        : newest_(verticesNum, -1), surplus_(verticesNum), places_(verticesNum, -1)
    {
    }

    void Add(int start, int end)
    {
        sides_.push_back({end, newest_[start]});
        newest_[start] = static_cast<int>(sides_.size()) - 1;
        ++surplus_[start];
        --surplus_[end];
    }

    /// Calls a function with the vertices of each ring or chain, and whether it is a ring.
    template <typename Function>
    void Join(Function function)
    {
        for (std::size_t vertex = 0; vertex < surplus_.size(); ++vertex)
        {
            for (; surplus_[vertex] > 0; --surplus_[vertex])
                function(Walk(static_cast<int>(vertex), function), false);
        }
        // As many sides lead to each vertex now as go on from it, so that every walk comes back.
        for (std::size_t vertex = 0; vertex < surplus_.size(); ++vertex)
        {
            if (newest_[vertex] >= 0)
                Walk(static_cast<int>(vertex), function);
        }
    }

private:
    struct Side
    {
        int end;
        int older; ///< the one with the same start that was added before; -1 for none
    };

    /// Goes on as long as there are sides, and hands over each ring that it closes. Returns the rest.
    template <typename Function>
    std::vector<int> Walk(int start, Function function)
    {
        std::vector<int> chain;
        for (int vertex = start;;)
        {
            if (places_[vertex] >= 0)
            {
                const std::span<const int> ring = std::span(chain).subspan(places_[vertex]);
                function(ring, true);
                for (const int passed : ring)
                    places_[passed] = -1;
                chain.resize(chain.size() - ring.size());
            }
            places_[vertex] = static_cast<int>(chain.size());
            chain.push_back(vertex);
            if (newest_[vertex] < 0)
                break;
            const Side& side = sides_[newest_[vertex]];
            newest_[vertex] = side.older;
            vertex = side.end;
        }
        for (const int passed : chain)
            places_[passed] = -1;
        return chain;
    }

    std::vector<Side> sides_;
    std::vector<int> newest_;
    std::vector<int> surplus_; ///< of sides that start at a vertex over those that end there
    std::vector<int> places_;  ///< of vertices in the chain that is being walked; -1 for others
};

/// What becomes of a component's outline.
class Outline
{
public:
    void AddWelding(int start, int end) { weldings_.insert(weldings_.end(), {start, end}); }

    void AddChain(std::span<const int> vertices, bool isRing)
    {
        const auto first = static_cast<int>(wings_.size());
        for (std::size_t place = 0; place < vertices.size(); ++place)
        {
            const int vertex = vertices[place];
            const bool isLast = place + 1 == vertices.size();
            const int previous = place > 0 ? vertices[place - 1] : vertex;
            const int next = !isLast ? vertices[place + 1] : isRing ? vertices.front() : vertex;
            const auto wing = static_cast<int>(wings_.size());
            wings_.push_back({previous, vertex, next});
            if (!isLast || isRing)
                edges_.push_back({wing, isLast ? first : wing + 1});
        }
    }

    /// Adds a ring around a cut: there on its left side, back on the right one.
    void AddCut(const TagTree& cut)
    {
        const auto& line = Fetch<Indices>(cut, "Indices");
        const std::span<const int> split = GetSplitVertices(line);
        if (split.empty())
            return;
        const auto fetchSide = [&](int ordinal) -> const Indices&
        {
            const auto& side = Fetch<Indices>(cut, Tag("Paths") / Nth(ordinal) / "Indices");
            CheckLength(side.size(), split.size(), "Paths");
            CheckLength(split.size(), side.size(), "Paths");
            return side;
        };
        const Indices& left = fetchSide(0);
        const Indices& right = fetchSide(1);
        unweldings_.insert(unweldings_.end(), left.begin(), left.end());
        unweldings_.insert(unweldings_.end(), right.begin(), right.end());

        std::vector<int> ring = {line[0]};
        ring.insert(ring.end(), left.begin(), left.end());
        ring.push_back(line[line.size() - 1]);
        ring.insert(ring.end(), std::reverse_iterator(right.end()), std::reverse_iterator(right.begin()));
        const std::size_t first = wings_.size();
        AddChain(ring, true);
        wings_[first].x = ring.back();
        // The first two wings of a closed cut stand at the same point, and its ring leads past them.
        if (split.data() == line.data())
            edges_.back().y += 2;
    }

    /// Puts the outline where the component has none yet.
    void StoreIn(TagTree& component) const
    {
        Merge(component, kOutline, ExtendEmptySource());
        Store(component, kOutlineWeldings, weldings_);
        Store(component, kOutlineUnweldings, unweldings_);
        Store(component, kOutlineBiases, std::vector<float>(unweldings_.size()));
        Store(component, kOutlineWings, wings_);
        Store(component, kOutlineEdges, edges_);
    }

private:
    std::vector<int> weldings_;
    std::vector<int> unweldings_;
    std::vector<sda::Vector<3, int>> wings_; ///< a vertex between its neighbours
    std::vector<Edge> edges_;                ///< of wings
};

Outline MakeOutline(const TagTree& component, std::span<const Edge> weldedEdges)
{
    const auto& mapping = Fetch(component, kVertexMapping);
    const Indices& corners = FetchCorners(component, mapping.size());

    Outline outline;
    FreeSides freeSides(mapping.size());
    const auto classify = [&](SideRun sides)
    {
        const int start = corners[sides[0].Index()];
        const int end = corners[NextCorner(sides[0].Index())];
        if (sides.size() > 1 || start == end)
            return;
        if (std::ranges::binary_search(weldedEdges, MakeEdgeKey(mapping[start], mapping[end])))
            outline.AddWelding(start, end);
        else
            freeSides.Add(start, end);
    };
    ForEachEdge(MakeSides(corners), classify);
    freeSides.Join([&](std::span<const int> chain, bool isRing) { outline.AddChain(chain, isRing); });
    for (const auto& [_, cut] : FindOr(component, kUnweldings))
        outline.AddCut(cut);
    return outline;
}

} // namespace

void MakeBoundaryTopology(TagTree& garment)
{
    const std::vector<Edge> weldedEdges = CollectWeldedEdges(garment);
    ForEachPart(Resolve(garment, kComponents), kComponents,
                [&](auto& component) { MakeOutline(component.tree, weldedEdges).StoreIn(component.tree); });
}

} // namespace orvan::physics
