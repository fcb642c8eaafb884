/*
 * Measures how the triangles of a mesh hang together, and condenses its indices into a 32-bit
 * digest. GetTopologyComplexity checks the indices, sets up a Topology over the triangles and runs
 * those measures from a table that the filter names. The measures share sorted lists of vertices
 * and edges with their counts, and a graph built from both, each made at the first request and
 * then kept. The digest is independent of all this and can be stored in the mesh.
 */
#include "numeric/geometry/topology.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/schema.hpp"

#include <boost/graph/adjacency_list.hpp>
#include <boost/graph/biconnected_components.hpp>
#include <boost/graph/connected_components.hpp>

#include <optional>
#include <vector>

namespace orvan::numeric::geometry
{

namespace
{

template <typename T>
struct Counted
{
    T value;
    std::uint32_t count;
};

/// The different values in ascending order.
template <typename T>
std::vector<Counted<T>> CountEach(std::vector<T> values)
{
    // The vector is the function's own, so callers' data keeps its order. Once equal values stand
    // together, comparing with the last entry is enough: 3, 1, 3 becomes 1 once and 3 twice.
    std::ranges::sort(values);
    std::vector<Counted<T>> counted;
    for (const T value : values)
    {
        if (counted.empty() || counted.back().value != value)
            counted.push_back({value, 0});
        ++counted.back().count;
    }
    return counted;
}

template <typename T>
std::uint64_t LargestCount(const std::vector<Counted<T>>& counted)
{
    // Stays 0 for an empty list, so a mesh without triangles measures 0.
    std::uint32_t largest = 0;
    for (const Counted<T>& each : counted)
        largest = std::max(largest, each.count);
    return largest;
}

/// Takes the measures of a mesh. What several of them need is made once, for the first one that asks for it.
///
/// Memory is in proportion to the triangles, however large their indices are.
class Topology
{
public:
    // Keeps only a view of the triangles, which must outlive the object and not change, as the
    // kept lists aren't made anew.
    Topology(std::span<const Triangle> triangles, std::uint64_t verticesNum)
        : triangles_(triangles), verticesNum_(verticesNum)
    {
    }

    /// The edges at the vertex that has the most; one that leads back to its vertex counts twice.
    std::uint64_t VerticesConnectivity()
    {
        // Edges() has each edge once, however many triangles share it, so a vertex occurs here
        // once per edge. For triangles (0, 1, 2) and (0, 2, 3), vertices 0 and 2 have three edges
        // each, and the result is 3.
        std::vector<int> ends;
        for (const auto& [edge, count] : Edges())
            ends.insert(ends.end(), {edge.x, edge.y});
        return LargestCount(CountEach(std::move(ends)));
    }

    // Counts corners, so a triangle that names a vertex twice counts twice there.
    std::uint64_t VerticesTriangulation() { return LargestCount(Vertices()); }

    std::uint64_t OrphanVerticesNum()
    {
        // Indices may lie past the last vertex. Those are left out, or the unsigned difference
        // could wrap: with 5 vertices and 0, 1, 2 and 9 in use, 5 - 3 = 2 are orphans.
        return verticesNum_ - std::ranges::count_if(Vertices(), [&](const Counted<int>& vertex)
                                                    { return IsInside(vertex.value, verticesNum_); });
    }

    std::uint64_t EdgesTriangulation() { return LargestCount(Edges()); }

    std::uint64_t NonManifoldEdgesNum()
    {
        return std::ranges::count_if(Edges(), [](const Counted<Edge>& edge) { return edge.count >= 3; });
    }

    std::uint64_t BoundaryEdgesNum()
    {
        return std::ranges::count_if(Edges(), [](const Counted<Edge>& edge) { return edge.count == 1; });
    }

    /// A vertex without triangles is a component of its own, unless all vertices above it are such ones too.
    std::uint64_t ComponentsNum()
    {
        // back() below needs at least one vertex.
        if (Vertices().empty())
            return 0;
        // Counts the gaps below the highest used vertex: for 0, 1, 2 and 5 it is 5 + 1 - 4 = 2.
        // The sum is made in 64 bits, so the largest int doesn't overflow.
        const std::uint64_t unusedNum = Vertices().back().value + std::uint64_t{1} - Vertices().size();
        // Boost writes a component's number for each vertex here and needs the room, though only
        // the returned count is used.
        std::vector<int> components(Vertices().size());
        return unusedNum + boost::connected_components(GetGraph(), components.data());
    }

    /// The vertices that alone hold together what would be several components without them.
    std::uint64_t NonManifoldVerticesNum()
    {
        std::vector<std::size_t> vertices;
        // What comes out are positions in Vertices(), not the mesh's indices, which is enough for
        // counting. Triangles (0, 1, 2) and (2, 3, 4) give one, the shared vertex 2.
        boost::articulation_points(GetGraph(), std::back_inserter(vertices));
        return vertices.size();
    }

    std::uint64_t DegenerateTrianglesNum()
    {
        // Goes by indices alone: corners at the same place under different indices don't count.
        return std::ranges::count_if(
            triangles_, [](const Triangle& triangle)
            { return triangle.x == triangle.y || triangle.x == triangle.z || triangle.y == triangle.z; });
    }

private:
    using Graph = boost::adjacency_list<boost::vecS, boost::vecS, boost::undirectedS>;

    /// The vertices that have triangles, with the number of corners there.
    const std::vector<Counted<int>>& Vertices()
    {
        if (!vertices_)
        {
            std::vector<int> corners;
            corners.reserve(3 * triangles_.size());
            for (const auto& [a, b, c] : triangles_)
                corners.insert(corners.end(), {a, b, c});
            vertices_ = CountEach(std::move(corners));
        }
        return *vertices_;
    }

    /// The edges with the number of times that triangles have them.
    const std::vector<Counted<Edge>>& Edges()
    {
        if (!edges_)
        {
            std::vector<Edge> edges;
            edges.reserve(3 * triangles_.size());
            // A degenerate triangle adds three edges too: (4, 4, 7) gives 4-4 once and 4-7 twice.
            for (const auto& [a, b, c] : triangles_)
                edges.insert(edges.end(), {MakeEdgeKey(a, b), MakeEdgeKey(a, c), MakeEdgeKey(b, c)});
            edges_ = CountEach(std::move(edges));
        }
        return *edges_;
    }

    /// The edges between the positions of their ends among Vertices().
    const Graph& GetGraph()
    {
        if (!graph_)
        {
            // The graph numbers its vertices from 0 without gaps: among used vertices 10, 20 and
            // 30, vertex 20 becomes 1. The search always finds its vertex, because edges and
            // vertices come from the same triangles.
            const auto positionOf = [&](int vertex) {
                return std::ranges::lower_bound(Vertices(), vertex, {}, &Counted<int>::value) -
                       Vertices().begin();
            };
            graph_.emplace(Vertices().size());
            for (const auto& [edge, count] : Edges())
                add_edge(positionOf(edge.x), positionOf(edge.y), *graph_);
        }
        return *graph_;
    }

    const std::span<const Triangle> triangles_;
    const std::uint64_t verticesNum_;
    // Being optional tells a list that isn't made yet from one that is made but empty.
    std::optional<std::vector<Counted<int>>> vertices_;
    std::optional<std::vector<Counted<Edge>>> edges_;
    std::optional<Graph> graph_;
};

// The names serve both as keys in the filter and as keys of the results.
constexpr struct
{
    const char* name;
    std::uint64_t (Topology::*take)();
} kMeasures[] = {
    {"VerticesConnectivity", &Topology::VerticesConnectivity},
    {"VerticesTriangulation", &Topology::VerticesTriangulation},
    {"OrphanVerticesNum", &Topology::OrphanVerticesNum},
    {"EdgesTriangulation", &Topology::EdgesTriangulation},
    {"NonManifoldEdgesNum", &Topology::NonManifoldEdgesNum},
    {"BoundaryEdgesNum", &Topology::BoundaryEdgesNum},
    {"ComponentsNum", &Topology::ComponentsNum},
    {"NonManifoldVerticesNum", &Topology::NonManifoldVerticesNum},
    {"DegenerateTrianglesNum", &Topology::DegenerateTrianglesNum},
};

} // namespace

TagTree GetTopologyComplexity(const TagTree& mesh, const TagTree& filter)
{
    const auto& triangles = Fetch(mesh, kTriangles);
    const auto& indices = Fetch(mesh, kIndices);
    // An index past the positions is let through here, as the measures cope with it.
    CheckIndices(indices, std::size_t{1} << 31); // any but a negative one
    const auto* const positions = TryFetch(mesh, kPositions);
    // Without positions the highest index decides, so indices up to 7 mean 8 vertices; without
    // indices as well, it stays 0.
    std::uint64_t verticesNum = 0;
    if (positions)
        verticesNum = positions->size();
    else if (!indices.empty())
        verticesNum = std::uint64_t{1} + std::ranges::max(indices);

    TagTree complexity;
    // These two are given whatever the filter holds.
    MergeAssign(complexity, "TrianglesNum", triangles.size());
    MergeAssign(complexity, "PositionsNum", verticesNum);
    Topology topology(triangles, verticesNum);
    for (const auto& [name, take] : kMeasures)
    {
        // What isn't asked for isn't computed, nor are the lists that only it would need.
        if (Find(filter, name))
            MergeAssign(complexity, name, (topology.*take)());
    }
    return complexity;
}

std::uint32_t ComputeTopologyDigest(const TagTree& mesh)
{
    // Each step mixes in the digest so far, so the order of the indices matters. The added
    // constant makes even an index of 0 count: alone it gives 0x9e3779b9, while no indices give 0.
    // Unsigned sums wrap, as intended for a digest.
    std::uint32_t digest = 0;
    for (const int index : Fetch(mesh, kIndices))
        digest ^= (digest << 6) + (digest >> 2) + static_cast<std::uint32_t>(index) + 0x9e3779b9;
    return digest;
}

TagTree& FetchTopologyDigest(TagTree& mesh, bool recompute)
{
    // A stored digest is returned without comparing it with the indices, so whoever has changed
    // them must ask to recompute.
    TagTree* const stored = Find(mesh, kDigest);
    if (stored && !recompute)
        return *stored;
    TagTree digest;
    Assign(digest, ComputeTopologyDigest(mesh));
    return Merge(mesh, kDigest, std::move(digest), Combiner::ReplaceRoot);
}

} // namespace orvan::numeric::geometry
