#include "physics/solver/simulation.hpp"

#include "physics/solver/pleats.hpp"

namespace orvan::physics::solver
{

namespace
{

constexpr float kSubstepSeconds = 0.001f;

/// What a vertex slides along.
struct Obstacle
{
    Lanes normal;
    /// How far it has moved in the sub-step.
    Lanes motion;
    float dynamicFriction;
    float staticFriction;
    /// How much of the friction moves this vertex, and not the obstacle.
    float share;
};

struct Particle
{
    Lanes position;
    Lanes previous;
};

/// Pushes a vertex out of an obstacle. This doesn't make it any faster than the obstacle is, or cloth would
/// jump off what it has only come too near to.
void Push(Particle& particle, float distance, const Obstacle& obstacle)
{
    const auto& [normal, motion, dynamicFriction, staticFriction, share] = obstacle;
    const float leaving = Dot(particle.position - particle.previous - motion, normal);
    const float gained = leaving + distance - std::max(leaving, 0.0f);
    if (gained > 0)
        particle.previous += normal * gained;
    particle.position += normal * distance;

    Lanes slip = WithoutMass(particle.position - particle.previous - motion);
    slip -= normal * Dot(slip, normal);
    const float length = Length(slip);
    if (length < 1e-9f)
        return;
    const float held =
        length < staticFriction * distance ? 1 : std::min(1.0f, dynamicFriction * distance / length);
    particle.position -= slip * (held * share);
}

/// All positions before the contacts of this sub-step and of the last one. Other cloth gives way as well, so
/// each side goes half of the way from where both were.
struct Others
{
    std::span<const Lanes> positions;
    std::span<const Lanes> previous;
};

void MeetCloth(Particle& particle, const Contacts::OnCloth& contact, const Others& others,
               const Material& material)
{
    constexpr float kMostAtOnce = 0.1f;
    constexpr float kDeepest = 3;
    const auto& [corners, weights, side] = contact;
    const auto getPoint = [&, &corners = corners, &weights = weights](std::span<const Lanes> positions)
    {
        return positions[corners[0]] * weights[0] + positions[corners[1]] * weights[1] +
               positions[corners[2]] * weights[2];
    };
    const Lanes first = others.positions[corners[0]];
    const Lanes normal = Normalized(WithoutMass(
        Cross(others.positions[corners[1]] - first, others.positions[corners[2]] - first) * side));
    const Lanes point = getPoint(others.positions);
    const float missing = GetClothDistance(material) - Dot(particle.position - point, normal);
    if (missing > 0 && missing < kDeepest)
        Push(particle, std::min(missing / 2, kMostAtOnce),
             {normal, WithoutMass(point - getPoint(others.previous)), material.dynamicFriction / 2, 0, 0.5f});
}

void MeetNeighbour(Particle& particle, int neighbour, const Others& others, float ownDistance,
                   const Material& material)
{
    constexpr float kMostAtOnce = 0.05f;
    const Lanes way = WithoutMass(particle.position - others.positions[neighbour]);
    const float distance = Length(way);
    if (distance < ownDistance && distance > 1e-6f)
        Push(particle, std::min((ownDistance - distance) / 2, kMostAtOnce),
             {way / distance, WithoutMass(others.positions[neighbour] - others.previous[neighbour]),
              material.dynamicFriction, 0, 0.5f});
}

/// Returns how far the bodies have pushed, all in all.
float MeetBodies(Particle& particle, std::span<const Contacts::OnBody> bodies, float progress, float share,
                 float edgeDistance, const Material& material)
{
    constexpr float kOpposite = -0.9f;
    const auto measure = [&](const Contacts::OnBody& body)
    { return Dot(particle.position - body.point - body.motion * progress, body.normal); };
    float distance = GetBodyDistance(material);
    if (bodies.size() > 1 && !bodies[0].isEdge && !bodies[1].isEdge &&
        Dot(bodies[0].normal, bodies[1].normal) < kOpposite)
        distance = std::min(distance, (measure(bodies[0]) + measure(bodies[1])) / 2); // squeezed in between

    float pushed = 0;
    for (const Contacts::OnBody& body : bodies)
    {
        const float missing = (body.isEdge ? std::max(distance, edgeDistance) : distance) - measure(body);
        if (missing <= 0)
            continue;
        Push(particle, missing,
             {body.normal, body.motion * share, material.dynamicFriction, material.staticFriction, 1});
        pushed += missing;
    }
    return pushed;
}

void MeetFloor(Particle& particle, const Floor& floor, const Material& material)
{
    const Lanes normal = Normalized(ToLanes(floor.normal));
    const float missing = GetBodyDistance(material) - Dot(particle.position - ToLanes(floor.point), normal);
    if (missing > 0)
        Push(particle, missing, {normal, Lanes{}, material.dynamicFriction, material.staticFriction, 1});
}

/// The mean of what get(neighbour) returns, or of the vertex's own value if it has no neighbours.
template <typename Get>
Lanes MeanOfNeighbours(const ClothState& cloth, int vertex, const Get& get)
{
    const std::span<const int> neighbours = cloth.fabric.GetNeighbours()[vertex];
    if (neighbours.empty())
        return get(vertex);
    Lanes sum = {};
    for (const int neighbour : neighbours)
        sum += get(neighbour);
    return sum * (1 / static_cast<float>(neighbours.size()));
}

/// Draws two vertices together until they are this near.
void Fasten(Lanes& first, Lanes& second, float distance)
{
    constexpr float kMostAtOnce = 0.1f;
    const Lanes way = WithoutMass(second - first);
    const float length = Length(way);
    const float resistance = first[3] + second[3];
    if (length <= distance || resistance == 0)
        return;
    const Lanes shift = way * (std::min(length - distance, kMostAtOnce) / (length * resistance));
    first += shift * first[3];
    second -= shift * second[3];
}

} // namespace

struct Simulation::Substep
{
    Substep(float stepSeconds, const Parameters& parameters)
        : count(std::max(1, static_cast<int>(std::lround(stepSeconds / kSubstepSeconds)))),
          share(1 / static_cast<float>(count)),
          seconds(stepSeconds * share),
          passes(std::clamp(static_cast<int>(parameters.iterations * seconds * 100 + 0.5f), 1, kMostPasses)),
          gravity(ToLanes(parameters.gravity)),
          wind(ToLanes(parameters.wind)),
          airAlong(1 - std::exp(-parameters.drag * seconds)),
          airAcross(1 - std::exp(-kDragAcross * seconds)),
          velocityLimit(parameters.velocityLimit),
          floor(parameters.floor)
    {
    }

    static constexpr int kMostPasses = 50;
    /// Without it, a skirt would swing for ever.
    static constexpr float kDragAcross = 6;

    int count;
    /// The part of the step that one is, and the part that has passed when it ends.
    float share;
    float progress = 0;
    float seconds;
    int passes;
    Lanes gravity;
    Lanes wind;
    /// How much of the air's velocity is taken on along the cloth and across it.
    float airAlong;
    float airAcross;
    float velocityLimit;
    const std::optional<Floor>& floor;
};

void Simulation::Add(ClothState& cloth)
{
    cloths_.push_back(&cloth);
    cloth.first = static_cast<int>(positions.size());
    positions.resize(positions.size() + cloth.GetVerticesNum());
    velocities.resize(positions.size());
    contacts.resize(positions.size());
    pushes.resize(positions.size());
    Arrange();
}

void Simulation::Remove(const ClothState& cloth)
{
    const auto erase = [&](auto& array)
    { array.erase(array.begin() + cloth.first, array.begin() + cloth.first + cloth.GetVerticesNum()); };
    erase(positions);
    erase(velocities);
    erase(contacts);
    erase(pushes);
    std::erase(cloths_, &cloth);
    for (ClothState* const other : cloths_)
    {
        std::erase(other->under, &cloth);
        if (other->first > cloth.first)
            other->first -= cloth.GetVerticesNum();
    }
    Arrange();
}

void Simulation::Arrange()
{
    previous_.resize(positions.size());
    normals_.resize(positions.size());
    copies_.resize(positions.size());
    previousCopies_.resize(positions.size());
    blocks_.clear();
    phases_.clear();
    for (const ClothState* const cloth : cloths_)
    {
        const int end = cloth->first + cloth->GetVerticesNum();
        for (int first = cloth->first; first < end; first += static_cast<int>(kPatchSize))
            blocks_.push_back({cloth, first, std::min(first + static_cast<int>(kPatchSize), end)});
        const auto phases = cloth->fabric.GetPhases();
        phases_.resize(std::max(phases_.size(), phases.size()));
        for (std::size_t phase = 0; phase < phases.size(); ++phase)
            for (const Fabric::Task& task : phases[phase])
                phases_[phase].push_back({cloth, task});
    }
}

template <typename Function>
void Simulation::ForVertices(const Function& function)
{
    ForBlocks(static_cast<int>(blocks_.size()), 1,
              [&](int firstBlock, int lastBlock)
              {
                  for (int block = firstBlock; block < lastBlock; ++block)
                      for (int vertex = blocks_[block].first; vertex < blocks_[block].last; ++vertex)
                          function(*blocks_[block].cloth, vertex);
              });
}

void Simulation::Step(float seconds, const Parameters& parameters, std::span<const BodySurface* const> bodies)
{
    using Clock = std::chrono::steady_clock;
    const auto start = Clock::now();
    FindBodies(contacts, positions, bodies);
    for (const ClothState* const cloth : cloths_)
        for (int vertex = 0; vertex < cloth->GetVerticesNum() && !cloth->collides; ++vertex)
            contacts[cloth->first + vertex].bodiesNum = 0;
    const bool hasOthers = cloths_.size() > 1 || parameters.selfCollision;
    if (hasOthers)
        FindCloths(contacts, positions, cloths_, parameters.selfCollision, grid_);
    auto now = Clock::now();
    timings.findingContacts += now - start;

    Substep substep(seconds, parameters);
    ComputeNormals();
    std::ranges::fill(pushes, 0.0f);
    copies_ = positions;
    ForVertices([&](const ClothState& cloth, int vertex) { Predict(substep, cloth, vertex); });
    for (int index = 1; index <= substep.count; ++index)
    {
        const auto substepStart = Clock::now();
        timings.other += substepStart - now;
        substep.progress = static_cast<float>(index) * substep.share;
        Pull(substep, parameters.snapping);
        SolveFabric(substep);
        const auto solved = Clock::now();
        timings.cloth += solved - substepStart;

        if (hasOthers)
        {
            previousCopies_.swap(copies_);
            ForVertices([&](const ClothState&, int vertex) { copies_[vertex] = positions[vertex]; });
        }
        ForVertices(
            [&](const ClothState& cloth, int vertex)
            {
                if (positions[vertex][3] > 0)
                    Collide(substep, cloth, vertex);
                velocities[vertex] =
                    WithoutMass(positions[vertex] - previous_[vertex]) * (1 / substep.seconds);
                if (index < substep.count)
                    Predict(substep, cloth, vertex);
            });
        now = Clock::now();
        timings.contacts += now - solved;
    }
    Calm();
    timings.other += Clock::now() - now;
}

void Simulation::Follow(const BodySurface& body)
{
    for (const ClothState* const cloth : cloths_)
        Follow(body, *cloth);
    LookEverywhere();
}

void Simulation::Follow(const BodySurface& body, const ClothState& cloth)
{
    constexpr int kBlockSize = 256;
    const int verticesNum = cloth.GetVerticesNum();
    if (verticesNum == 0)
        return;
    const std::span<Lanes> own(positions.data() + cloth.first, verticesNum);
    const Lanes origin = WithoutMass(own.front());
    std::vector<Carriage> carriages(verticesNum);
    ForBlocks(verticesNum, kBlockSize,
              [&](int first, int last)
              {
                  for (int vertex = first; vertex < last; ++vertex)
                      carriages[vertex] = body.FindCarriage(WithoutMass(own[vertex]), origin);
              });

    // What is worn touches the body in some places, and isn't far away in most.
    constexpr float kTouch = 1;
    constexpr float kNear = 30;
    const auto count = [&](float farthest)
    {
        return std::ranges::count_if(
            carriages, [&](float distance) { return distance < farthest; }, &Carriage::distance);
    };
    if (10 * count(kTouch) < verticesNum || 2 * count(kNear) < verticesNum)
        return;

    // Neighbours may follow different limbs. A mean of turns, unlike one of ways, doesn't bend straight
    // sleeves.
    constexpr int kSmoothings = 50;
    std::vector<Carriage> before;
    for (int smoothing = 0; smoothing < kSmoothings; ++smoothing)
    {
        before = carriages;
        ForBlocks(verticesNum, kBlockSize,
                  [&](int first, int last)
                  {
                      for (int vertex = first; vertex < last; ++vertex)
                          for (int column = 0; column < 4; ++column)
                              carriages[vertex].columns[column] = MeanOfNeighbours(
                                  cloth, vertex,
                                  [&](int neighbour) { return before[neighbour].columns[column]; });
                  });
    }
    for (int vertex = 0; vertex < verticesNum; ++vertex)
    {
        const auto& [x, y, z, translation] = carriages[vertex].columns;
        const Lanes position = own[vertex];
        if (position[3] > 0)
            own[vertex] += WithoutMass(Interpolate(position - origin, x, y, z) + translation - position);
    }
}

void Simulation::LookEverywhere()
{
    for (Contacts& each : contacts)
        each.reach = std::numeric_limits<float>::infinity();
}

void Simulation::ComputeNormals()
{
    ForVertices(
        [&](const ClothState& cloth, int vertex)
        {
            const Lanes* const corners = positions.data() + cloth.first;
            Lanes sum = {};
            for (const int triangle : cloth.fabric.GetTrianglesAtVertices()[vertex - cloth.first])
            {
                const auto& [a, b, c] = cloth.fabric.GetTriangles()[triangle];
                sum += Cross(corners[b] - corners[a], corners[c] - corners[a]);
            }
            normals_[vertex] = Normalized(WithoutMass(sum));
        });
}

void Simulation::Predict(const Substep& substep, const ClothState& cloth, int vertex)
{
    Lanes& position = positions[vertex];
    previous_[vertex] = position;
    if (position[3] == 0)
        return;
    const Lanes normal = normals_[vertex];
    const Lanes relative = velocities[vertex] - substep.wind;
    const float air = cloth.materials[vertex - cloth.first].airFriction;
    Lanes velocity = velocities[vertex] + substep.gravity * substep.seconds -
                     relative * std::min(substep.airAlong * air, 1.0f) -
                     normal * (Dot(relative, normal) * std::min(substep.airAcross * air, 1.0f));
    const float speed = Length(velocity);
    if (speed > substep.velocityLimit)
        velocity *= substep.velocityLimit / speed;
    position += velocity * substep.seconds;
}

void Simulation::Pull(const Substep& substep, bool withTargets)
{
    for (ClothState* const cloth : cloths_)
    {
        Lanes* const vertices = positions.data() + cloth->first;
        if (withTargets)
            for (const auto& [vertex, start, end, strength, distance] : cloth->targets)
            {
                if (vertices[vertex][3] == 0)
                    continue;
                const Lanes way = WithoutMass(start + (end - start) * substep.progress - vertices[vertex]);
                const float length = Length(way);
                const float least = length > distance ? 1 - distance / length : 0;
                vertices[vertex] += way * std::max(strength, least);
            }
        if (cloth->grip)
            for (const auto& [vertex, offset, strength] : cloth->grip->held)
            {
                if (vertices[vertex][3] == 0)
                    continue;
                const Lanes target =
                    cloth->grip->start + (cloth->grip->end - cloth->grip->start) * substep.progress + offset;
                // The strength is that of a hundredth of a second.
                vertices[vertex] +=
                    WithoutMass(target - vertices[vertex]) * (1 - std::pow(1 - strength, 0.1f));
            }
    }
}

void Simulation::SolveFabric(const Substep& substep)
{
    for (ClothState* const cloth : cloths_)
    {
        Lanes* const vertices = positions.data() + cloth->first;
        if (cloth->coarse)
            cloth->coarse->Solve(vertices);
        for (const Pleat& pleat : cloth->pleats)
            Fold(pleat, vertices);
    }

    const float inverseSquaredTime = 1 / (substep.seconds * substep.seconds);
    for (int pass = 0; pass < substep.passes; ++pass)
    {
        for (const std::vector<ClothTask>& phase : phases_)
        {
            // What is soon done isn't worth waking other threads for.
            constexpr int kShortest = 800;
            const auto solve = [&](int first, int last)
            {
                for (int index = first; index < last; ++index)
                    phase[index].cloth->fabric.Solve(
                        phase[index].task, positions.data() + phase[index].cloth->first, inverseSquaredTime);
            };
            const int tasksNum = static_cast<int>(phase.size());
            ForBlocks(tasksNum, tasksNum * phase.front().task.GetSize() < kShortest ? tasksNum : 1, solve);
        }
        for (const ClothState* const cloth : cloths_)
            for (const auto& [first, second] : cloth->fasteners)
                Fasten(positions[cloth->first + first], positions[cloth->first + second], cloth->ownDistance);
    }
}

void Simulation::Collide(const Substep& substep, const ClothState& cloth, int vertex)
{
    const Contacts& found = contacts[vertex];
    const Material& material = cloth.materials[vertex - cloth.first];
    const Others others = {copies_, previousCopies_};
    Particle particle = {positions[vertex], previous_[vertex]};
    for (int index = 0; index < found.neighboursNum; ++index)
        MeetNeighbour(particle, found.neighbours[index], others, cloth.ownDistance, material);
    for (int index = 0; index < found.clothsNum; ++index)
        MeetCloth(particle, found.cloths[index], others, material);
    // Threads over a sharp edge are straight. They don't cut into it when their ends are this far away.
    const float edgeDistance = 0.75f * cloth.ownDistance;
    pushes[vertex] += MeetBodies(particle, {found.bodies, static_cast<std::size_t>(found.bodiesNum)},
                                 substep.progress, substep.share, edgeDistance, material) *
                      substep.share / (substep.seconds * substep.seconds);
    if (substep.floor)
        MeetFloor(particle, *substep.floor, material);
    positions[vertex] = particle.position;
    previous_[vertex] = particle.previous;
}

void Simulation::Calm()
{
    previous_ = velocities;
    ForVertices(
        [&](const ClothState& cloth, int vertex)
        {
            if (positions[vertex][3] > 0)
            {
                const Lanes mean =
                    MeanOfNeighbours(cloth, vertex - cloth.first,
                                     [&](int neighbour) { return previous_[cloth.first + neighbour]; });
                velocities[vertex] +=
                    (mean - previous_[vertex]) * cloth.materials[vertex - cloth.first].damping;
            }
        });
}

} // namespace orvan::physics::solver
