#include "physics/solver/contacts.hpp"

#include <array>
#include <ranges>

namespace orvan::physics::solver
{

namespace
{

constexpr int kBlockSize = 256;
constexpr float kBodyReach = 3;
/// Where there may be a second side of the same body to meet.
constexpr float kCloseReach = 1;
constexpr float kClothReach = 1.2f;
/// In the distances that vertices keep from each other.
constexpr float kOwnReach = 1.35f;

void FindBodies(Contacts& contacts, Lanes position, std::span<const BodySurface* const> bodies)
{
    const auto previous = std::to_array(contacts.bodies);
    const int previousNum = std::exchange(contacts.bodiesNum, 0);
    constexpr std::size_t kEdges = -1;
    const auto add = [&](const Touch& touch, const BodySurface* body, std::size_t part)
    {
        // The deepest ones count.
        int place = contacts.bodiesNum;
        while (place > 0 && touch.height < contacts.bodies[place - 1].height)
            --place;
        if (place == Contacts::kMostBodies)
            return;
        contacts.bodiesNum = std::min(contacts.bodiesNum + 1, Contacts::kMostBodies);
        std::copy_backward(contacts.bodies + place, contacts.bodies + contacts.bodiesNum - 1,
                           contacts.bodies + contacts.bodiesNum);
        contacts.bodies[place] = {touch.point,    touch.motion, touch.normal, touch.height,
                                  part == kEdges, body,         part,         touch.triangle};
    };
    for (const BodySurface* const body : bodies)
    {
        for (std::size_t part = 0; part < body->GetPartsNum(); ++part)
        {
            int likelyTriangle = -1;
            for (int index = previousNum - 1; index >= 0; --index)
                if (previous[index].body == body && previous[index].part == part)
                    likelyTriangle = previous[index].triangle;
            const float reach = std::max(contacts.reach, body->GetLongestWay());
            const auto touch = body->Find(part, position, reach, likelyTriangle);
            if (!touch)
                continue;
            add(*touch, body, part);
            if (touch->height > kCloseReach)
                continue;
            if (const auto opposite = body->FindOpposite(part, position, *touch))
                add(*opposite, body, part);
        }
        const auto edge = body->FindEdge(position, kBodyReach);
        if (edge && contacts.bodiesNum > 0 && contacts.bodies[0].height >= 0)
            add(*edge, body, kEdges);
    }
    contacts.reach = kBodyReach;
    if (contacts.bodiesNum > 0)
        contacts.reach -= std::min(contacts.bodies[0].height, 0.0f);
}

/// The point of a cloth that is next to a position, around one of its vertices. Without an area there, none.
std::optional<Contacts::OnCloth> FindPlace(Lanes position, const ClothState& cloth, int vertex,
                                           std::span<const Lanes> positions)
{
    Nearest nearest = {.squaredDistance = std::numeric_limits<float>::infinity()};
    for (const int triangle : cloth.fabric.GetTrianglesAtVertices()[vertex])
    {
        const auto& [a, b, c] = cloth.fabric.GetTriangles()[triangle];
        const Nearest candidate = FindNearest(position, positions[cloth.first + a],
                                              positions[cloth.first + b], positions[cloth.first + c]);
        if (candidate.squaredDistance < nearest.squaredDistance)
            nearest = {triangle, candidate.weights, candidate.squaredDistance};
    }
    if (nearest.triangle < 0)
        return std::nullopt;
    const auto& [a, b, c] = cloth.fabric.GetTriangles()[nearest.triangle];
    return Contacts::OnCloth{.corners = {cloth.first + a, cloth.first + b, cloth.first + c},
                             .weights = {nearest.weights[0], nearest.weights[1], nearest.weights[2]},
                             .side = 1};
}

} // namespace

void FindBodies(std::span<Contacts> contacts, std::span<const Lanes> positions,
                std::span<const BodySurface* const> bodies)
{
    ForBlocks(static_cast<int>(positions.size()), kBlockSize,
              [&](int first, int last)
              {
                  for (int vertex = first; vertex < last; ++vertex)
                      FindBodies(contacts[vertex], WithoutMass(positions[vertex]), bodies);
              });
}

void FindCloths(std::span<Contacts> contacts, std::span<const Lanes> positions,
                std::span<const ClothState* const> cloths, bool withThemselves, PointGrid& grid)
{
    const std::size_t clothsNum = cloths.size();
    std::vector<unsigned short> clothAt(positions.size());
    std::vector<unsigned char> isOver(clothsNum * clothsNum);
    float farthest = kClothReach;
    for (std::size_t cloth = 0; cloth < clothsNum; ++cloth)
    {
        std::ranges::fill(clothAt | std::views::drop(cloths[cloth]->first), cloth);
        for (std::size_t other = 0; other < clothsNum; ++other)
            isOver[clothsNum * cloth + other] = cloths[cloth]->LiesOver(*cloths[other]);
        farthest = std::max(farthest, kOwnReach * cloths[cloth]->ownDistance);
    }
    grid.Build(positions, 2 * farthest);

    const auto find = [&](int vertex)
    {
        const int number = clothAt[vertex];
        const ClothState& cloth = *cloths[number];
        const Lanes position = positions[vertex];
        const float ownReach = withThemselves && cloth.collidesWithItself ? kOwnReach * cloth.ownDistance : 0;
        const auto surroundings = cloth.surroundings[vertex - cloth.first];
        Contacts& found = contacts[vertex];
        found.neighboursNum = 0;
        struct
        {
            int vertex;
            float squaredDistance;
        } nearest[2] = {{-1, farthest * farthest}, {-1, farthest * farthest}}; // under and over the vertex

        grid.VisitNear(position,
                       [&](int other, Lanes place)
                       {
                           const Lanes way = place - position;
                           const float squaredDistance = Dot(way, way);
                           const int otherNumber = clothAt[other];
                           if (otherNumber != number)
                           {
                               if (!cloth.collides || !cloths[otherNumber]->collides)
                                   return;
                               auto& best = nearest[isOver[clothsNum * otherNumber + number]];
                               if (squaredDistance < best.squaredDistance)
                                   best = {other, squaredDistance};
                           }
                           else if (squaredDistance < ownReach * ownReach &&
                                    found.neighboursNum < Contacts::kMostNeighbours &&
                                    !std::ranges::binary_search(surroundings, other - cloth.first))
                               found.neighbours[found.neighboursNum++] = other;
                       });

        found.clothsNum = 0;
        for (const int side : {0, 1})
        {
            if (nearest[side].vertex < 0)
                continue;
            const ClothState& other = *cloths[clothAt[nearest[side].vertex]];
            auto place = FindPlace(position, other, nearest[side].vertex - other.first, positions);
            if (!place)
                continue;
            place->side = side ? -1 : 1;
            found.cloths[found.clothsNum++] = *place;
        }
    };
    ForBlocks(static_cast<int>(positions.size()), kBlockSize,
              [&](int first, int last)
              {
                  for (int vertex = first; vertex < last; ++vertex)
                      find(vertex);
              });
}

} // namespace orvan::physics::solver
