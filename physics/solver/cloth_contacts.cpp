#include "physics/solver/cloth_contacts.hpp"

#include "physics/solver/triangle_tree.hpp"
#include "physics/solver/tuning.hpp"

#include <limits>

namespace orvan::physics::solver
{

namespace
{

constexpr int kBlockSize = 256;
/// How many cubes a phase has.
constexpr int kCubesNum = 1024;
/// What is farther apart than the distance to keep by this much now, and after a step, is no contact.
constexpr float kRoom = 0.2f;

/// The distance that a vertex keeps from another cloth, or from its own.
float GetDistance(const ClothState& cloth, const ClothState& other, const Material& material)
{
    const float distance = GetClothDistance(material);
    return &cloth == &other ? std::max(distance, tuning::kOwnDistance * cloth.GetMeanLength()) : distance;
}

/// How far away a cloth's nearest vertex may be when its nearest triangle is touched.
float GetReach(const ClothState& cloth)
{
    return 0.6f * cloth.GetMeanLength();
}

/// A vertex and a triangle that are near each other, as a contact has them.
struct Meeting
{
    std::array<int, 4> vertices;
    Lanes weights;
};

/// The weighted sum of four vertices.
Lanes Sum(const std::array<int, 4>& vertices, Lanes weights, std::span<const Lanes> values)
{
    return values[vertices[0]] * weights[0] + values[vertices[1]] * weights[1] +
           (values[vertices[2]] * weights[2] + values[vertices[3]] * weights[3]);
}

/// A vertex and the nearest triangle around another one, but for those that the vertex belongs to.
std::optional<Meeting> MeetTriangles(int vertex, int other, const ClothState& cloth,
                                     std::span<const Lanes> positions)
{
    const Lanes position = WithoutMass(positions[vertex]);
    Nearest nearest = {.squaredDistance = std::numeric_limits<float>::infinity()};
    std::array<int, 4> vertices = {vertex};
    for (const int triangle : cloth.GetMesh().trianglesAt[other - cloth.first])
    {
        const Triangle corners = cloth.GetCorners(triangle);
        if (HasCorner(corners, vertex))
            continue;
        const auto& [a, b, c] = corners;
        const Nearest candidate = FindNearest(position, positions[a], positions[b], positions[c]);
        if (!(candidate.squaredDistance < nearest.squaredDistance))
            continue;
        nearest = candidate;
        vertices = {vertex, a, b, c};
    }
    if (vertices[1] == vertices[2])
        return std::nullopt;
    return Meeting{vertices, {1, -nearest.weights[0], -nearest.weights[1], -nearest.weights[2]}};
}

/// The weights of two edges' ends in the way from the nearest point of the second edge to that of the first
/// one. Nothing if one of these is at an end.
std::optional<Lanes> MeetEdges(Lanes start, Lanes end, Lanes otherStart, Lanes otherEnd)
{
    const Lanes u = end - start;
    const Lanes v = otherEnd - otherStart;
    const Lanes w = start - otherStart;
    const float uu = Dot(u, u);
    const float uv = Dot(u, v);
    const float vv = Dot(v, v);
    const float uw = Dot(u, w);
    const float vw = Dot(v, w);
    const float area = uu * vv - uv * uv;
    if (!(area > 1e-3f * uu * vv))
        return std::nullopt;
    const float s = (uv * vw - vv * uw) / area;
    const float t = (uu * vw - uv * uw) / area;
    if (!(s > 0 && s < 1 && t > 0 && t < 1))
        return std::nullopt;
    return Lanes{1 - s, s, t - 1, -t};
}

/// The cube at a place, in lengths of one, numbered by phases. Places repeat themselves, so that there are
/// only so many.
int FindCube(Lanes place)
{
    const int x = static_cast<int>(std::floor(place[0]));
    const int y = static_cast<int>(std::floor(place[1]));
    const int z = static_cast<int>(std::floor(place[2]));
    const int phase = (x & 1) | (y & 1) << 1 | (z & 1) << 2;
    return phase * kCubesNum + ((x >> 1 & 7) | (y >> 1 & 15) << 3 | (z >> 1 & 7) << 7);
}

/// Whether a way leads to the wrong side of another cloth, whose normal this is.
bool IsWrongSide(Lanes way, Lanes normal, int side)
{
    return Dot(way, normal) * (side ? -1 : 1) < 0;
}

/// Whether the nearest point is on the border of the cloth.
bool IsOnBorder(const Meeting& meeting, const ClothState& cloth)
{
    bool isOnSide = false;
    for (int corner = 1; corner < 4; ++corner)
    {
        if (meeting.weights[corner] == 0)
            isOnSide = true;
        else if (!cloth.GetMesh().isOnBorder[meeting.vertices[corner] - cloth.first])
            return false;
    }
    return isOnSide;
}

/// Whether all normals are so close to each other that cloth can't be folded onto itself.
bool IsNearlyFlat(std::span<const Lanes> normals)
{
    const Lanes mean = Normalized(std::accumulate(normals.begin(), normals.end(), Lanes{}));
    return std::ranges::all_of(normals, [&](Lanes normal) { return Dot(normal, mean) > tuning::kFlat; });
}

} // namespace

struct ClothContacts::Search
{
    const Vertices& vertices;
    std::span<ClothState* const> cloths;
    bool withThemselves;
    bool isNewStep;
};

void ClothContacts::Clear()
{
    Keep();
    contacts_.clear();
    for (std::vector<Task>& phase : phases_)
        phase.clear();
    blocks_.clear();
    crossings_.Clear(0);
}

void ClothContacts::Keep() const
{
    for (const Contact& contact : contacts_)
        *contact.load = contact.force;
}

void ClothContacts::Find(const Vertices& vertices, std::span<ClothState* const> cloths, bool withThemselves,
                         bool isNewStep)
{
    if (blocks_.empty())
        Divide(cloths);
    Keep();
    const Search search = {vertices, cloths, withThemselves, isNewStep};
    const bool mayTouch = cloths.size() > 1 || !IsNearlyFlat(vertices.normals);
    if (mayTouch)
        FindNear(search);
    if (isNewStep && mayTouch)
        crossings_.Find({vertices.positions, clothAt_, near_}, cloths);
    else if (isNewStep)
        crossings_.Clear(clothAt_.size());
    ForBlocks(static_cast<int>(blocks_.size()), 1,
              [&](int first, int last)
              {
                  for (Block& block : std::span(blocks_).subspan(first, last - first))
                  {
                      block.contacts.clear();
                      block.squares = block.squaredExtent = 0;
                      if (mayTouch)
                          (this->*block.find)(search, block);
                  }
              });
    for (ClothState* const cloth : cloths)
        std::ranges::fill(cloth->loads, Lanes{});
    Arrange(vertices.positions);
}

void ClothContacts::Divide(std::span<ClothState* const> cloths)
{
    const auto divide = [&](ClothState& cloth, std::size_t count, auto find)
    {
        for (int first = 0, all = static_cast<int>(count); first < all; first += kBlockSize)
            blocks_.push_back({find, &cloth, first, std::min(first + kBlockSize, all), {}, 0, 0});
    };
    clothAt_.clear();
    for (ClothState* const cloth : cloths)
    {
        clothAt_.insert(clothAt_.end(), cloth->GetVerticesNum(), cloth);
        divide(*cloth, cloth->GetVerticesNum(), &ClothContacts::FindAtVertices);
    }
    for (ClothState* const cloth : cloths)
        divide(*cloth, cloth->GetMesh().edges.size(), &ClothContacts::FindAtEdges);
    near_.resize(clothAt_.size());
}

void ClothContacts::FindNear(const Search& search)
{
    constexpr float kMostWay = 0.9f; // enough for a speed of 90 in a step
    float farthest = 0;
    for (const ClothState* const cloth : search.cloths)
        farthest = std::max(farthest, GetReach(*cloth) + kMostWay);
    grid_.Build(search.vertices.positions, farthest);
    ForBlocks(static_cast<int>(near_.size()), kBlockSize,
              [&](int first, int last)
              {
                  for (int vertex = first; vertex < last; ++vertex)
                      near_[vertex] = FindNear(search, vertex, farthest);
              });
}

std::array<int, 2> ClothContacts::FindNear(const Search& search, int vertex, float farthest) const
{
    const auto& [positions, velocities, normals, turns] = search.vertices;
    const ClothState& cloth = *clothAt_[vertex];
    const Lanes position = positions[vertex];
    const Lanes normal = normals[vertex];
    const bool meetsItself = search.withThemselves && cloth.collidesWithItself;
    const auto surroundings = cloth.GetSurroundings(vertex - cloth.first);
    std::array<int, 2> nearest = {-1, -1};
    if (!cloth.collides && !meetsItself)
        return nearest;
    float distances[2] = {farthest * farthest, farthest * farthest};
    float limit = farthest * farthest;
    const auto visit = [&](int other, float squaredDistance)
    {
        const ClothState& otherCloth = *clothAt_[other];
        const bool isOwn = &otherCloth == &cloth;
        if (isOwn ? !meetsItself || std::ranges::count(surroundings, other - cloth.first) > 0
                  : !cloth.collides || !otherCloth.collides)
            return;
        const int side = isOwn ? Dot(positions[other] - position, normal) > 0 : otherCloth.LiesOver(cloth);
        if (squaredDistance >= distances[side])
            return;
        distances[side] = squaredDistance;
        limit = std::max(distances[0], distances[1]);
        nearest[side] = other;
    };
    grid_.VisitNear(position, limit, visit);
    for (const int side : {0, 1})
        if (nearest[side] >= 0 && !MayMeetSoon(vertex, nearest[side], distances[side], velocities))
            nearest[side] = -1;
    return nearest;
}

bool ClothContacts::MayMeetSoon(int vertex, int other, float squaredDistance,
                                std::span<const Lanes> velocities) const
{
    const ClothState& cloth = *clothAt_[vertex];
    const ClothState& otherCloth = *clothAt_[other];
    const float reach = GetReach(otherCloth) +
                        GetDistance(cloth, otherCloth, cloth.materials[vertex - cloth.first]) + kRoom +
                        tuning::kStep * Length(velocities[vertex] - velocities[other]);
    return !(squaredDistance > reach * reach);
}

void ClothContacts::FindAtVertices(const Search& search, Block& block) const
{
    for (int vertex = block.first; vertex < block.last; ++vertex)
        for (const int side : {0, 1})
            if (const auto contact = FindAtVertex(search.vertices, *block.cloth, vertex, side))
                Add(search, block, *contact);
}

std::optional<ClothContacts::Contact> ClothContacts::FindAtVertex(const Vertices& all, ClothState& cloth,
                                                                  int vertex, int side) const
{
    const std::span<const Lanes> positions = all.positions;
    const int other = near_[cloth.first + vertex][side];
    if (other < 0)
        return std::nullopt;
    const ClothState& otherCloth = *clothAt_[other];
    const auto meeting = MeetTriangles(cloth.first + vertex, other, otherCloth, positions);
    if (!meeting)
        return std::nullopt;

    const auto& [vertices, weights] = *meeting;
    const Lanes way = WithoutMass(Sum(vertices, weights, positions));
    const float distance = Length(way);
    const Lanes face = Normalized(
        WithoutMass(ComputeNormal(positions[vertices[1]], positions[vertices[2]], positions[vertices[3]])));
    Lanes normal = distance > 1e-3f ? way / distance : face;
    const int load = 2 * vertex + side;
    if (&cloth == &otherCloth)
    {
        if (std::abs(Dot(normal, all.normals[other])) < tuning::kUpright && !cloth.IsLoaded(load))
            return std::nullopt;
    }
    else if (IsWrongSide(normal, face, side))
    {
        // Beyond the border, it may as well go round.
        if (IsOnBorder(*meeting, otherCloth))
            return std::nullopt;
        normal = -normal;
    }
    const Material& material = cloth.materials[vertex];
    return Contact{vertices,  weights,           normal, GetDistance(cloth, otherCloth, material),
                   &material, &cloth.loads[load]};
}

void ClothContacts::FindAtEdges(const Search& search, Block& block) const
{
    for (int edge = block.first; edge < block.last; ++edge)
        for (const int side : {0, 1})
            if (const auto contact = FindAtEdge(search.vertices, *block.cloth, edge, side))
                Add(search, block, *contact);
}

std::optional<ClothContacts::Contact> ClothContacts::FindAtEdge(const Vertices& all, ClothState& cloth,
                                                                int edge, int side) const
{
    const auto& [start, end] = cloth.GetEnds(edge);
    if (near_[start][side] < 0 && near_[end][side] < 0)
        return std::nullopt;
    const Material& material = cloth.materials[start - cloth.first];
    const int load = 2 * (cloth.GetVerticesNum() + edge) + side;
    std::optional<Contact> nearest;
    float least = tuning::kEdgeReach * tuning::kEdgeReach;
    const auto visit = [&, start = start, end = end](int otherStart, int otherEnd)
    {
        const auto weights = MeetEdges(all.positions[start], all.positions[end], all.positions[otherStart],
                                       all.positions[otherEnd]);
        if (!weights)
            return;
        const std::array vertices = {start, end, otherStart, otherEnd};
        const Lanes way = WithoutMass(Sum(vertices, *weights, all.positions));
        const float squaredDistance = Dot(way, way);
        if (squaredDistance >= least || squaredDistance < 1e-8f)
            return;
        const ClothState& otherCloth = *clothAt_[otherStart];
        const bool isOwn = &otherCloth == &cloth;
        const Lanes surface = all.normals[otherStart];
        const Lanes normal = way / std::sqrt(squaredDistance);
        if (std::abs(Dot(normal, surface)) < (isOwn ? tuning::kUpright : tuning::kUprightEdges) &&
            !(isOwn && cloth.IsLoaded(load)))
            return;
        least = squaredDistance;
        nearest = {vertices,
                   *weights,
                   !isOwn && IsWrongSide(normal, surface, side) ? -normal : normal,
                   GetDistance(cloth, otherCloth, material),
                   &material,
                   &cloth.loads[load]};
    };
    VisitEdgesNear(cloth, edge, side, visit);
    return nearest;
}

template <typename Visit>
void ClothContacts::VisitEdgesNear(const ClothState& cloth, int edge, int side, const Visit& visit) const
{
    const auto& [start, end] = cloth.GetEnds(edge);
    const float distance = GetClothDistance(cloth.materials[start - cloth.first]);
    const bool meetsOthers = cloth.GetMeanLength() > tuning::kLongEdges * distance;
    for (const int own : {start, end})
    {
        const int other = near_[own][side];
        if (other < 0 || other == start || other == end || (own == end && other == near_[start][side]))
            continue;
        const ClothState& otherCloth = *clothAt_[other];
        if (&otherCloth != &cloth && !meetsOthers)
            continue;
        for (const int neighbour : otherCloth.GetMesh().neighbours[other - otherCloth.first])
            if (const int last = otherCloth.first + neighbour; last != start && last != end)
                visit(other, last);
    }
}

void ClothContacts::Add(const Search& search, Block& block, const Contact& contact) const
{
    const auto& [positions, velocities, normals, turns] = search.vertices;
    const Lanes velocity = WithoutMass(Sum(contact.vertices, contact.weights, velocities));
    const Lanes way = Sum(contact.vertices, contact.weights, positions);
    // What is too far away for now is found again later.
    if (Dot(way + velocity * tuning::kStep, contact.normal) > contact.distance + kRoom)
        return;
    block.squares += Dot(velocity, velocity);
    for (int corner = 1; corner < 4; ++corner)
    {
        const Lanes distance = positions[contact.vertices[corner]] - positions[contact.vertices[0]];
        block.squaredExtent = std::max(block.squaredExtent, Dot(distance, distance));
    }
    Contact& added = block.contacts.emplace_back(contact);
    const Lanes turn = turns[contact.vertices[0]];
    added.force = *contact.load;
    if (search.isNewStep) // a force that didn't turn with the body would push the outer side backwards
        added.force += Cross(turn, added.force);
    added.lead = Cross(turn, contact.normal) * contact.distance;
    added.limit = GetLimit(contact.vertices, velocities);
}

float ClothContacts::GetLimit(const std::array<int, 4>& vertices, std::span<const Lanes> velocities) const
{
    float squaredSpeed = 0;
    for (const int vertex : vertices)
    {
        if (crossings_.AreAt(vertex))
            return tuning::kCrossedPush;
        squaredSpeed = std::max(squaredSpeed, Dot(velocities[vertex], velocities[vertex]));
    }
    const float haste = std::min(1.0f, squaredSpeed / (tuning::kHasty * tuning::kHasty));
    return std::lerp(tuning::kRestingPush, tuning::kHastyPush, haste * haste);
}

void ClothContacts::Arrange(std::span<const Lanes> positions)
{
    float squares = 0;
    float squaredExtent = 1;
    std::size_t count = 0;
    for (const Block& block : blocks_)
    {
        squares += block.squares;
        squaredExtent = std::max(squaredExtent, block.squaredExtent);
        count += block.contacts.size();
    }
    speed_ = 3 * std::sqrt(squares / static_cast<float>(count + 1));

    const float scale = 0.49f / std::sqrt(squaredExtent);
    std::vector<int> cubes;
    cubes.reserve(count);
    std::vector<int> starts(kPhasesNum * kCubesNum + 1);
    const auto forAll = [&](const auto& visit)
    {
        for (const Block& block : blocks_)
            std::ranges::for_each(block.contacts, visit);
    };
    forAll(
        [&](const Contact& contact)
        {
            cubes.push_back(FindCube(positions[contact.vertices[0]] * scale));
            ++starts[cubes.back() + 1];
        });
    std::partial_sum(starts.begin(), starts.end(), starts.begin());
    for (int phase = 0; phase < kPhasesNum; ++phase)
    {
        phases_[phase].clear();
        for (int cube = phase * kCubesNum; cube < (phase + 1) * kCubesNum; ++cube)
            if (starts[cube] < starts[cube + 1])
                phases_[phase].push_back({starts[cube], starts[cube + 1]});
    }
    contacts_.resize(count);
    auto cube = cubes.begin();
    forAll([&](const Contact& contact) { contacts_[starts[*cube++]++] = contact; });
}

void ClothContacts::Push(const Motion& motion)
{
    crossings_.Shorten(motion.positions, motion.previous, motion.seconds);
    // What is soon done isn't worth waking other threads for.
    constexpr int kFewest = 300;
    for (const std::vector<Task>& phase : phases_)
    {
        if (phase.empty())
            continue;
        const int tasksNum = static_cast<int>(phase.size());
        ForBlocks(tasksNum, phase.back().last - phase.front().first < kFewest ? tasksNum : 1,
                  [&](int first, int last)
                  {
                      for (int contact = phase[first].first; contact < phase[last - 1].last; ++contact)
                          Push(contacts_[contact], motion);
                  });
    }
}

/// How one side of a contact moves against the other.
struct ClothContacts::Approach
{
    Lanes way;
    float inverseMass;
    /// How far apart they were before, beyond the distance to keep, as a number below 0.
    float gap;
    /// How much of an overlap is new, and is undone at once.
    float stopped;
    /// How much of the rest is to be undone.
    float parting;
};

/// The lasting force times the squared time of the sub-step: across the surface and along it.
struct ClothContacts::Hold
{
    float pressed;
    Lanes grip;
};

void ClothContacts::Push(Contact& contact, const Motion& motion)
{
    const auto& [vertices, weights, normal, distance, material, load, force, lead, limit] = contact;
    const auto& [positions, previous, pulls, seconds, stepShare, hasWeight] = motion;
    const Lanes place = Sum(vertices, weights, positions);
    const float missing = distance - Dot(place, normal);
    if (missing <= 0 && Dot(force, normal) <= 0)
        return;
    const Approach approach = Measure(contact, place, missing, motion);
    const auto& [way, inverseMass, gap, stopped, parting] = approach;
    const float squaredTime = seconds * seconds;
    const float friction = hasWeight ? material->dynamicFriction : 0;
    const auto [pressed, grip] = FindHold(contact, approach, squaredTime, friction);
    const Lanes pull = normal * pressed + grip;
    contact.force = pull / squaredTime;

    // What is sewn or put on has to find its place at once.
    const float shifted = hasWeight ? 0 : parting;
    const Lanes slip = way - normal * Dot(way, normal);
    const float left = friction * (pressed * inverseMass + stopped) - Length(grip) * inverseMass;
    const float held = std::clamp(left / (Length(slip) + 1e-9f), 0.0f, 1.0f);
    const Lanes shift = (normal * (stopped + shifted) - slip * held) / inverseMass;
    const Lanes shiftBefore = normal * (shifted / inverseMass); // so that it doesn't jump off
    for (int corner = 0; corner < 4; ++corner)
    {
        const int vertex = vertices[corner];
        const float share = positions[vertex][3] * weights[corner];
        positions[vertex] += shift * share;
        previous[vertex] += shiftBefore * share;
        pulls[vertex] += pull * weights[corner];
    }
}

ClothContacts::Approach ClothContacts::Measure(const Contact& contact, Lanes place, float missing,
                                               const Motion& motion)
{
    const Lanes normal = contact.normal;
    const Lanes before = Sum(contact.vertices, contact.weights, motion.previous);
    const Lanes way = WithoutMass(place - before) - contact.lead * motion.share;
    const float stopped = std::clamp(missing, 0.0f, std::max(0.0f, -Dot(way, normal)));
    const float parting = std::min((missing - stopped) * tuning::kUndone, tuning::kUndo * motion.seconds);
    return {way, SumInverseMass(contact.vertices, contact.weights, motion.positions),
            std::clamp(contact.distance - Dot(before, normal), -tuning::kMostGap, 0.0f), stopped,
            std::max(parting, 0.0f)};
}

/// Sides that overlap would part at their pace if the lasting force were right, and others would rest. It
/// ends where they have parted.
ClothContacts::Hold ClothContacts::FindHold(const Contact& contact, const Approach& approach,
                                            float squaredTime, float friction)
{
    const Lanes normal = contact.normal;
    // An overlap adds little to a force that is great already, or there would be no balance where there is no
    // room.
    const float room = std::clamp(1 - Dot(contact.force, normal) / contact.limit, 0.0f, 1.0f);
    const float change = approach.gap * tuning::kReleased + approach.parting * room * tuning::kForceShare;
    const Lanes wanted = contact.force * squaredTime +
                         (normal * change - approach.way * tuning::kForceShare) / approach.inverseMass;
    const float pressed = std::max(0.0f, Dot(wanted, normal));
    Lanes grip = wanted - normal * Dot(wanted, normal);
    grip *= std::min(1.0f, friction * pressed / (Length(grip) + 1e-9f));
    return {pressed, grip};
}

} // namespace orvan::physics::solver
