#include "physics/solver/cloth_contacts.hpp"

#include "physics/solver/triangle_tree.hpp"
#include "physics/solver/tuning.hpp"

#include <limits>

namespace orvan::physics::solver
{

namespace
{

constexpr int kBlockSize = 256;
/// What is farther apart than the distance to keep by this much now, and after a step, is no contact.
constexpr float kRoom = 0.2f;
/// How far apart edges are that may meet.
constexpr float kEdgeReach = 0.8f;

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

/// The nearest points of two edges, as shares of them. Nothing if one of them is at an end.
std::optional<std::pair<float, float>> FindNearestOnEdges(Lanes a, Lanes b, Lanes c, Lanes d)
{
    const Lanes u = b - a;
    const Lanes v = d - c;
    const Lanes w = a - c;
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
    return std::pair(s, t);
}

/// The weighted sum of a contact's vertices.
Lanes Sum(const std::array<int, 4>& vertices, Lanes weights, std::span<const Lanes> values)
{
    return values[vertices[0]] * weights[0] + values[vertices[1]] * weights[1] +
           (values[vertices[2]] * weights[2] + values[vertices[3]] * weights[3]);
}

/// A vertex with the corners of the triangle that is next to it, and their weights in the way from there.
struct Meeting
{
    std::array<int, 4> vertices;
    Lanes weights;
};

/// Looks at the triangles around another vertex, but for those that the vertex belongs to.
std::optional<Meeting> FindTriangle(int vertex, int other, const ClothState& cloth,
                                    std::span<const Lanes> positions)
{
    const Lanes position = WithoutMass(positions[vertex]);
    Nearest nearest = {.squaredDistance = std::numeric_limits<float>::infinity()};
    std::array<int, 4> vertices = {vertex};
    for (const int triangle : cloth.GetMesh().trianglesAt[other - cloth.first])
    {
        const auto [a, b, c] =
            Map([&](int corner) { return cloth.first + corner; }, cloth.GetMesh().triangles[triangle]);
        if (a == vertex || b == vertex || c == vertex)
            continue;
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
    constexpr float kLeastCosine = 0.75f;
    const Lanes mean = Normalized(std::accumulate(normals.begin(), normals.end(), Lanes{}));
    return std::ranges::all_of(normals, [&](Lanes normal) { return Dot(normal, mean) > kLeastCosine; });
}

} // namespace

struct ClothContacts::Search
{
    const Vertices& vertices;
    std::span<ClothState* const> cloths;
    bool withThemselves;
};

void ClothContacts::Clear()
{
    Keep();
    contacts_.clear();
    for (std::vector<Task>& phase : phases_)
        phase.clear();
    blocks_.clear();
    crossings_.Clear();
}

void ClothContacts::Keep() const
{
    for (const Contact& contact : contacts_)
        *contact.load = contact.force;
}

void ClothContacts::Find(const Vertices& vertices, std::span<ClothState* const> cloths, bool withThemselves)
{
    if (blocks_.empty())
        Divide(cloths);
    Keep();
    const Search search = {vertices, cloths, withThemselves};
    const bool mayTouch = cloths.size() > 1 || !IsNearlyFlat(vertices.normals);
    crossings_.Clear();
    if (mayTouch)
    {
        FindNear(search);
        crossings_.Find({vertices.positions, clothAt_, near_}, cloths);
    }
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
    float farthest = 0;
    for (const ClothState* const cloth : search.cloths)
        farthest = std::max(farthest, GetReach(*cloth) + 0.9f); // enough for a speed of 90 in a step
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
    const auto& [positions, velocities, normals] = search.vertices;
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
        if (const int other = nearest[side]; other >= 0)
        {
            const ClothState& otherCloth = *clothAt_[other];
            const float soon = GetReach(otherCloth) +
                               GetDistance(cloth, otherCloth, cloth.materials[vertex - cloth.first]) + kRoom +
                               tuning::kStep * Length(velocities[vertex] - velocities[other]);
            if (distances[side] > soon * soon)
                nearest[side] = -1;
        }
    return nearest;
}

void ClothContacts::FindAtVertices(const Search& search, Block& block) const
{
    const auto& [positions, velocities, normals] = search.vertices;
    ClothState& cloth = *block.cloth;
    const auto find = [&](int vertex, int side)
    {
        const int other = near_[vertex][side];
        if (other < 0)
            return;
        const ClothState& otherCloth = *clothAt_[other];
        const auto meeting = FindTriangle(vertex, other, otherCloth, positions);
        if (!meeting)
            return;
        const auto& [vertices, weights] = *meeting;
        const Lanes way = WithoutMass(Sum(vertices, weights, positions));
        const float distance = Length(way);
        const Lanes first = positions[vertices[1]];
        const Lanes face =
            Normalized(WithoutMass(Cross(positions[vertices[2]] - first, positions[vertices[3]] - first)));
        Lanes normal = distance > 1e-3f ? way / distance : face;
        const int own = vertex - cloth.first;
        const int load = 2 * own + side;
        if (&cloth == &otherCloth)
        {
            if (std::abs(Dot(normal, normals[other])) < tuning::kUpright && !cloth.IsLoaded(load))
                return;
        }
        else if (Dot(normal, face) * (side ? -1 : 1) < 0)
        {
            // On the wrong side. Beyond the border, it may as well go round.
            if (IsOnBorder(*meeting, otherCloth))
                return;
            normal = -normal;
        }
        const Material& material = cloth.materials[own];
        Add(search, block,
            {vertices, weights, normal, GetDistance(cloth, otherCloth, material), &material, Lanes{},
             &cloth.loads[load], 0});
    };
    for (int vertex = block.first; vertex < block.last; ++vertex)
        for (const int side : {0, 1})
            find(cloth.first + vertex, side);
}

void ClothContacts::FindAtEdges(const Search& search, Block& block) const
{
    const auto& [positions, velocities, normals] = search.vertices;
    ClothState& cloth = *block.cloth;
    const auto find = [&](int edge, int side)
    {
        const int start = cloth.first + cloth.GetMesh().edges[edge].x;
        const int end = cloth.first + cloth.GetMesh().edges[edge].y;
        if (near_[start][side] < 0 && near_[end][side] < 0)
            return;
        const Material& material = cloth.materials[start - cloth.first];
        const int load = 2 * (cloth.GetVerticesNum() + edge) + side;
        Contact best = {{}, {}, {}, 0, &material, {}, nullptr, 0};
        float least = kEdgeReach * kEdgeReach;
        for (const int own : {start, end})
        {
            const int other = near_[own][side];
            if (other < 0 || other == start || other == end || (own == end && other == near_[start][side]))
                continue;
            const ClothState& otherCloth = *clothAt_[other];
            const bool isOwn = &otherCloth == &cloth;
            if (!isOwn && cloth.GetMeanLength() <= tuning::kLongEdges * GetClothDistance(material))
                continue;
            for (const int neighbour : otherCloth.GetMesh().neighbours[other - otherCloth.first])
            {
                const int last = otherCloth.first + neighbour;
                if (last == start || last == end)
                    continue;
                const auto shares =
                    FindNearestOnEdges(positions[start], positions[end], positions[other], positions[last]);
                if (!shares)
                    continue;
                const auto& [s, t] = *shares;
                const std::array<int, 4> vertices = {start, end, other, last};
                const Lanes weights = {1 - s, s, t - 1, -t};
                const Lanes way = WithoutMass(Sum(vertices, weights, positions));
                const float squaredDistance = Dot(way, way);
                if (squaredDistance >= least || squaredDistance < 1e-8f)
                    continue;
                Lanes normal = way / std::sqrt(squaredDistance);
                const float upright = Dot(normal, normals[other]);
                if (std::abs(upright) < (isOwn ? tuning::kUpright : tuning::kUprightEdges) &&
                    !(isOwn && cloth.IsLoaded(load)))
                    continue;
                if (!isOwn && upright * (side ? -1 : 1) < 0)
                    normal = -normal;
                least = squaredDistance;
                best = {
                    vertices, weights,           normal, GetDistance(cloth, otherCloth, material), &material,
                    Lanes{},  &cloth.loads[load], 0};
            }
        }
        if (best.load)
            Add(search, block, best);
    };
    for (int edge = block.first; edge < block.last; ++edge)
        for (const int side : {0, 1})
            find(edge, side);
}

void ClothContacts::Add(const Search& search, Block& block, const Contact& contact) const
{
    const auto& [positions, velocities, normals] = search.vertices;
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
    added.force = *contact.load;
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

/// Sorts contacts by cubes of space that are wider than any of them. Of cubes whose places are both even or
/// both odd in each direction, no two have a vertex in common.
void ClothContacts::Arrange(std::span<const Lanes> positions)
{
    constexpr int kCubesNum = 1024;
    constexpr int kPhasesNum = 8;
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
            const Lanes place = positions[contact.vertices[0]] * scale;
            const int x = static_cast<int>(std::floor(place[0]));
            const int y = static_cast<int>(std::floor(place[1]));
            const int z = static_cast<int>(std::floor(place[2]));
            const int phase = (x & 1) | (y & 1) << 1 | (z & 1) << 2;
            // Places repeat themselves, so that there are only so many.
            const int cube = (x >> 1 & 7) | (y >> 1 & 15) << 3 | (z >> 1 & 7) << 7;
            cubes.push_back(phase * kCubesNum + cube);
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

void ClothContacts::Push(std::span<Lanes> positions, std::span<Lanes> previous, std::span<Lanes> pulls,
                         float seconds, bool hasWeight)
{
    crossings_.Shorten(positions, previous, seconds);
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
                          Push(contacts_[contact], positions, previous, pulls, seconds, hasWeight);
                  });
    }
}

void ClothContacts::Push(Contact& contact, std::span<Lanes> positions, std::span<Lanes> previous,
                         std::span<Lanes> pulls, float seconds, bool hasWeight) const
{
    const auto& [vertices, weights, normal, distance, material, force, load, limit] = contact;
    const Lanes way = Sum(vertices, weights, positions);
    const float missing = distance - Dot(way, normal);
    if (missing <= 0 && Dot(force, normal) <= 0)
        return;
    const Lanes before = Sum(vertices, weights, previous);
    float resistance = 1e-9f;
    for (int corner = 0; corner < 4; ++corner)
        resistance += positions[vertices[corner]][3] * weights[corner] * weights[corner];

    const Lanes motion = WithoutMass(way - before);
    const float leaving = Dot(motion, normal);
    const Lanes slip = motion - normal * leaving;
    const float stopped = std::clamp(missing, 0.0f, std::max(0.0f, -leaving));
    const float parting = std::min((missing - stopped) * tuning::kUndone, tuning::kUndo * seconds);

    // Sides that overlap would part at this pace if the lasting force were right, and others would rest. It
    // ends where they have parted. An overlap adds little to a force that is great already, or there would be
    // no balance where there is no room.
    const float squaredTime = seconds * seconds;
    const float gap = std::clamp(distance - Dot(before, normal), -tuning::kMostGap, 0.0f);
    const float room = std::clamp(1 - Dot(force, normal) / limit, 0.0f, 1.0f);
    const float change = gap * tuning::kReleased + std::max(parting, 0.0f) * room * tuning::kForceShare;
    const Lanes wanted =
        force * squaredTime + (normal * change - motion * tuning::kForceShare) / resistance;
    const float pressed = std::max(0.0f, Dot(wanted, normal));
    const float friction = hasWeight ? material->dynamicFriction : 0;
    Lanes grip = wanted - normal * Dot(wanted, normal);
    grip *= std::min(1.0f, friction * pressed / (Length(grip) + 1e-9f));
    const Lanes pull = normal * pressed + grip;
    contact.force = pull / squaredTime;

    // What is sewn or put on has to find its place at once.
    const float shifted = hasWeight ? 0 : std::max(parting, 0.0f);
    const float left = friction * (pressed * resistance + stopped) - Length(grip) * resistance;
    const float held = std::clamp(left / (Length(slip) + 1e-9f), 0.0f, 1.0f);
    const Lanes shift = (normal * (stopped + shifted) - slip * held) / resistance;
    const Lanes shiftBefore = normal * (shifted / resistance); // so that it doesn't jump off
    for (int corner = 0; corner < 4; ++corner)
    {
        const int vertex = vertices[corner];
        const float share = positions[vertex][3] * weights[corner];
        positions[vertex] += shift * share;
        previous[vertex] += shiftBefore * share;
        pulls[vertex] += pull * weights[corner];
    }
}

} // namespace orvan::physics::solver
