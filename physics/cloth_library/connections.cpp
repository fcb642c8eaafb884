/*
 * Derives a cloth's connections from its triangles, and carries changes to them back into what the
 * solver takes. Edges come first in the list, then the bonds across them. Lengths go back through
 * the triangles' sides, and stiffness through the vertices. Both ways back compare or fill lists
 * index by index, so these must have the same order.
 */
#include "physics/cloth_library/connections.hpp"

#include "numeric/geometry/sides.hpp"
#include "numeric/geometry/triangle.hpp"

#include <map>

namespace orvan::physics::rir
{

using namespace numeric::geometry;
using numeric::Edge;

namespace
{

// Reads both vertices unchecked, so callers first test them against the number of vertices.
float MeanStiffness(const SavedBody& body, const Edge& vertices, float MaterialProperties::*stiffness)
{
    return (body.materials[vertices.x].*stiffness + body.materials[vertices.y].*stiffness) / 2;
}

Connection MakeConnection(const Edge& vertices, float stiffness, float length, unsigned kind)
{
    return {static_cast<unsigned>(vertices.x), static_cast<unsigned>(vertices.y), stiffness, length, kind};
}

// Side c runs from corner c to the next one, and its length is at 3 * triangle + c. For corner 2,
// the side from the edge's end to the apex is 0, and the one from the apex to its start is 1. The
// swap makes fromStart belong to edge.x, so that both wings of an edge are measured from the same
// end.
Wing GetWing(const SavedBody& body, std::span<const Triangle> triangles, const Side& side)
{
    const auto lengthOf = [&](int corner) { return body.lengths[3 * side.triangle + corner % 3]; };
    float fromEnd = lengthOf(side.corner + 1);
    float fromStart = lengthOf(side.corner + 2);
    if (triangles[side.triangle][side.corner] != side.edge.x)
        std::swap(fromStart, fromEnd);
    return MeasureWing(lengthOf(side.corner), fromStart, fromEnd);
}

} // namespace

Connections FindConnections(const SavedBody& body)
{
    if (!body.IsCloth())
        return {};
    const std::size_t verticesNum = body.positions.size();
    Connections result;
    result.sides.assign(3 * body.triangles.size(), -1);
    ForEachEdge(body.triangles,
                [&](SideRun sides)
                {
                    const Edge edge = sides.front().edge;
                    // Sides of such an edge keep their -1.
                    if (edge.x == edge.y || !IsInside(edge.x, verticesNum) || !IsInside(edge.y, verticesNum))
                        return;
                    float length = 0;
                    for (const Side& side : sides)
                    {
                        // The connection is added after this loop, so the present size is its
                        // position.
                        result.sides[side.Index()] = static_cast<int>(result.all.size());
                        length += body.lengths[side.Index()];
                    }
                    // Triangles may give a shared edge different lengths; 2.0 and 2.2 become 2.1.
                    result.all.push_back(
                        MakeConnection(edge, MeanStiffness(body, edge, &MaterialProperties::stretchStiffness),
                                       length / static_cast<float>(sides.size()), Connection::kStretch));
                });

    const SewnVertices vertices(verticesNum, body.weldings);
    std::vector<Triangle> sewn;
    sewn.reserve(body.triangles.size());
    for (const Triangle& triangle : body.triangles)
        sewn.push_back(vertices(triangle));
    ForEachEdge(
        sewn,
        [&](SideRun sides)
        {
            // A border has one side, and where three triangles meet there is no single pair of
            // opposite corners.
            if (sides.size() != 2 || sides.front().edge.x == sides.front().edge.y)
                return;
            // The edge is found with sewn vertices, so that there are bonds across seams, but the
            // bond itself joins the body's own vertices.
            const Edge apexes = {body.triangles[sides[0].triangle][(sides[0].corner + 2) % 3],
                                 body.triangles[sides[1].triangle][(sides[1].corner + 2) % 3]};
            if (!IsInside(apexes.x, verticesNum) || !IsInside(apexes.y, verticesNum) || apexes.x == apexes.y)
                return;
            // The sides' edges have sewn numbers, so the wings need the sewn triangles to tell
            // their direction.
            const float length =
                MeasureDistance(GetWing(body, sewn, sides[0]), GetWing(body, sewn, sides[1]));
            result.all.push_back(
                MakeConnection(apexes, MeanStiffness(body, apexes, &MaterialProperties::bendingStiffness),
                               length, Connection::kBending));
        });
    return result;
}

void TakeStiffness(RestoredBody& body, std::span<const Connection> former,
                   std::span<const Connection> changed, unsigned firstVertex)
{
    for (const auto& [kind, stiffness] :
         {std::pair(Connection::kStretch, &MaterialProperties::stretchStiffness),
          std::pair(Connection::kBending, &MaterialProperties::bendingStiffness)})
    {
        std::map<float, std::vector<const Connection*>> byValue;
        for (std::size_t index = 0; index < changed.size(); ++index)
        {
            if (changed[index].kind == kind && changed[index].stiffness != former[index].stiffness)
                byValue[changed[index].stiffness].push_back(&changed[index]);
        }
        std::vector<const std::vector<const Connection*>*> groups;
        for (const auto& [value, group] : byValue)
            groups.push_back(&group);
        // Large groups are written first, and small ones overwrite them at shared vertices: if 100
        // connections went to 5 and 4 to 20, a vertex of both gets 20. Among groups of one size
        // the greater stiffness wins, as the map ascends and the sort is stable.
        std::ranges::stable_sort(groups, std::ranges::greater(),
                                 [](const auto* group) { return group->size(); });
        for (const auto* const group : groups)
            for (const Connection* const connection : *group)
                for (const unsigned vertex : {connection->vertexA, connection->vertexB})
                    body.SetProperty(vertex - firstVertex, stiffness, connection->stiffness);
    }
}

void TakeLengths(RestoredBody& body, std::span<Connection> connections, std::span<const int> sides)
{
    Array<float> lengths = body.GetState().lengths;
    for (std::size_t side = 0; side < sides.size(); ++side)
    {
        // A negative length leaves the sides as they were, so that the edge's length can be
        // computed from them below.
        if (sides[side] >= 0 && connections[sides[side]].length >= 0)
            lengths[side] = connections[sides[side]].length;
    }
    body.SetLengths(lengths);
    const Connections computed = FindConnections(body.GetState());
    for (std::size_t index = 0; index < connections.size(); ++index)
    {
        // Written this way, it also catches NaN. An edge that came as -1 with sides of 2.0 and 2.2
        // gets 2.1.
        if (!(connections[index].length >= 0))
            connections[index].length = computed.all[index].length;
    }
}

} // namespace orvan::physics::rir
