#include "physics/solver/simulation.hpp"

#include "physics/solver/pleats.hpp"
#include "physics/solver/tuning.hpp"
#include "physics/solver/wearing.hpp"

#include <tbb/parallel_for_each.h>

namespace orvan::physics::solver
{

namespace
{

/// Tells apart what time is spent on.
class Stopwatch
{
public:
    /// Adds the time since the last call.
    void Take(Timings::Duration& time)
    {
        const auto start = std::exchange(start_, Clock::now());
        time += start_ - start;
    }

private:
    using Clock = std::chrono::steady_clock;

    Clock::time_point start_ = Clock::now();
};

/// As many vertices as one thread works on at a time.
constexpr int kBlockSize = 512;

/// Where a tie draws its vertex to.
Lanes FindPlace(const ClothState::Tie& tie, const Lanes* corners)
{
    const auto& [a, b, c] = tie.triangle;
    const Lanes normal = Normalized(WithoutMass(ComputeNormal(corners[a], corners[b], corners[c])));
    return WithoutMass(Interpolate(tie.weights, corners[a], corners[b], corners[c])) + normal * tie.height;
}

} // namespace

struct Simulation::Substep
{
    Substep(float stepSeconds, const Parameters& parameters, float limit, float fastest)
        : count(CountSubsteps(stepSeconds, parameters.iterations)),
          share(1 / static_cast<float>(count)),
          seconds(stepSeconds * share),
          squaredTime(seconds * seconds / (tuning::kSubstep * tuning::kSubstep)),
          gravity(ToLanes(parameters.gravity)),
          wind(ToLanes(parameters.wind)),
          airAlong(1 - std::exp(-parameters.drag * seconds)),
          airAcross(1 - std::exp(-tuning::kDragAcross * seconds)),
          velocityLimit(limit),
          settlingSpeed(fastest),
          withSnaps(parameters.snapping),
          hasWeight(parameters.gravity != Vector3{}),
          floor(parameters.floor)
    {
    }

    /// More iterations than usual are shorter sub-steps, as it's they that contacts need.
    static int CountSubsteps(float seconds, int iterations)
    {
        constexpr int kMostIterations = 100;
        constexpr float kUsualIterations = 20;
        const float usual = seconds / tuning::kSubstep * 0.9999f;
        const float wanted =
            usual * static_cast<float>(std::min(iterations, kMostIterations)) / kUsualIterations;
        return static_cast<int>(std::ceil(std::max(usual, wanted)));
    }

    int count;
    /// The part of the step that one is, and the part that has passed when it ends.
    float share;
    float progress = 0;
    float seconds;
    /// Of a sub-step, as against that of the longest one.
    float squaredTime;
    Lanes gravity;
    Lanes wind;
    /// How much of the air's velocity is taken on along the cloth and across it.
    float airAlong;
    float airAcross;
    float velocityLimit;
    /// How fast cloth may be that comes to rest.
    float settlingSpeed;
    bool withSnaps;
    /// Without weight, cloth is sewn or put on, and has to find its place without friction.
    bool hasWeight;
    const std::optional<Floor>& floor;
};

void Simulation::Add(ClothState& cloth)
{
    settling_.Wake();
    clothContacts_.Clear();
    cloths_.push_back(&cloth);
    cloth.first = static_cast<int>(positions.size());
    const int end = cloth.first + cloth.GetVerticesNum();
    for (std::vector<Lanes>* const each : {&positions, &velocities, &previous_, &normals_, &turns_, &pulls_})
        each->resize(end);
    contacts.resize(end);
    pushes.resize(end);
    isNearBodies_.resize(end);
    for (int first = cloth.first; first < end; first += kBlockSize)
        blocks_.push_back({&cloth, first, std::min(first + kBlockSize, end)});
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

void Simulation::Step(float seconds, const Parameters& parameters, float velocityLimit,
                      std::span<const BodySurface* const> bodies)
{
    if (parameters != std::exchange(parameters_, parameters))
        settling_.Wake();
    if (settling_.IsAtRest())
        return;

    Stopwatch watch;
    PrepareFabric(parameters.snapping);
    ComputeNormals();
    std::ranges::fill(pushes, 0.0f);
    watch.Take(timings.other);
    FindBodies(seconds, bodies);
    FindCloth(positions, true);
    watch.Take(timings.findingContacts);

    Substep substep(seconds, parameters, velocityLimit, settling_.GetSpeedLimit());
    int nextFind = 1 + CountUntilSlid(substep.seconds);
    ForVertices([&](const ClothState& cloth, int vertex) { Predict(substep, cloth, vertex); });
    for (int index = 1; index <= substep.count; ++index)
    {
        substep.progress = static_cast<float>(index) * substep.share;
        if (index == nextFind)
        {
            FindCloth(previous_, false);
            nextFind += CountUntilSlid(substep.seconds);
            watch.Take(timings.findingContacts);
        }
        MeetCloth(substep);
        watch.Take(timings.contacts);
        Pull(substep);
        SolveFabric(substep);
        watch.Take(timings.cloth);
        ForVertices(
            [&](const ClothState& cloth, int vertex)
            {
                Arrive(substep, cloth, vertex);
                if (index < substep.count)
                    Predict(substep, cloth, vertex);
            });
        watch.Take(timings.contacts);
    }
    Finish(seconds, substep.count);
    watch.Take(timings.other);
}

void Simulation::Finish(float seconds, int substepsNum)
{
    for (float& push : pushes)
        push /= static_cast<float>(substepsNum);
    clothContacts_.Keep();
    for (ClothState* const cloth : cloths_)
    {
        const std::size_t count = cloth->GetVerticesNum();
        cloth->calming->Apply(cloth->GetMesh(), cloth->materials,
                              std::span(positions).subspan(cloth->first, count),
                              std::span(velocities).subspan(cloth->first, count), seconds);
    }
    settling_.Watch(positions, seconds);
    if (settling_.IsAtRest())
        std::ranges::fill(velocities, Lanes{});
}

void Simulation::Follow(const BodySurface& body)
{
    for (const ClothState* const cloth : cloths_)
        TakeAlong(body, cloth->GetMesh(),
                  std::span(positions).subspan(cloth->first, cloth->GetVerticesNum()));
    LookEverywhere();
}

void Simulation::LookEverywhere()
{
    for (BodyContacts& each : contacts)
        each.LookEverywhere();
    settling_.Wake();
}

void Simulation::FindBodies(float seconds, std::span<const BodySurface* const> bodies)
{
    ForVertices(
        [&](const ClothState& cloth, int vertex)
        {
            if (cloth.collides && !bodies.empty())
                contacts[vertex].Find(WithoutMass(positions[vertex]), Length(velocities[vertex]) * seconds,
                                      bodies);
            else
                contacts[vertex].Clear();
            isNearBodies_[vertex] = !contacts[vertex].IsEmpty();
            turns_[vertex] = contacts[vertex].GetTurn();
        });
}

void Simulation::FindCloth(std::span<const Lanes> places, bool isNewStep)
{
    if (cloths_.size() > 1 || parameters_.selfCollision)
        clothContacts_.Find({places, velocities, normals_, turns_}, cloths_, parameters_.selfCollision,
                            isNewStep);
    else
        clothContacts_.Clear();
}

int Simulation::CountUntilSlid(float substepSeconds) const
{
    constexpr float kFewest = 2;
    constexpr float kMost = 1000;
    const float way = clothContacts_.GetSpeed() * substepSeconds;
    return static_cast<int>(std::clamp(tuning::kSlide / (way + 1e-6f), kFewest, kMost));
}

void Simulation::ComputeNormals()
{
    ForVertices(
        [&](const ClothState& cloth, int vertex)
        {
            const Lanes* const corners = positions.data() + cloth.first;
            Lanes sum = {};
            for (const int triangle : cloth.GetMesh().trianglesAt[vertex - cloth.first])
            {
                const auto& [a, b, c] = cloth.GetMesh().triangles[triangle];
                sum += ComputeNormal(corners[a], corners[b], corners[c]);
            }
            normals_[vertex] = Normalized(WithoutMass(sum));
        });
}

void Simulation::PrepareFabric(bool withSnaps)
{
    std::vector<float> anchors(positions.size());
    const auto getAnchor = [&](const ClothState& cloth, int vertex, float strength)
    { return GetAnchor(strength, positions[cloth.first + vertex][3]); };
    for (const ClothState* const cloth : cloths_)
    {
        if (cloth->grip)
            for (const auto& [vertex, offset, strength] : cloth->grip->held)
                anchors[cloth->first + vertex] += getAnchor(*cloth, vertex, strength);
        if (!withSnaps)
            continue;
        for (const ClothState::Target& target : cloth->targets)
            anchors[cloth->first + target.vertex] += getAnchor(*cloth, target.vertex, target.strength);
        for (const ClothState::Tie& tie : cloth->ties)
        {
            // Neither side knows how far the other one goes, so each has to expect that it is as far.
            const float anchor = 2 * getAnchor(*cloth, tie.vertex, tie.strength);
            anchors[cloth->first + tie.vertex] += anchor;
            for (int corner = 0; corner < 3; ++corner)
                anchors[tie.cloth->first + tie.triangle[corner]] += anchor * std::abs(tie.weights[corner]);
        }
    }
    for (ClothState* const cloth : cloths_)
        cloth->SetAnchors(std::span(anchors).subspan(cloth->first, cloth->GetVerticesNum()));
}

void Simulation::Predict(const Substep& substep, const ClothState& cloth, int vertex)
{
    Lanes& position = positions[vertex];
    previous_[vertex] = position;
    const Lanes fall = substep.gravity * substep.seconds;
    if (position[3] == 0)
    {
        // It falls, too, and the fabric brings it back. Or its neighbours would hang from where it isn't.
        position += fall * substep.seconds;
        return;
    }
    const Lanes normal = normals_[vertex];
    const Lanes relative = velocities[vertex] - substep.wind;
    const float air = cloth.materials[vertex - cloth.first].airFriction;
    const float stopped = tuning::kDryDrag * substep.seconds / std::max(Length(relative), 1e-9f);
    Lanes velocity = velocities[vertex] + fall -
                     relative * std::min((substep.airAlong + stopped) * air, 1.0f) -
                     normal * (Dot(relative, normal) * std::min(substep.airAcross * air, 1.0f));
    const float speed = Length(velocity);
    if (speed > substep.velocityLimit)
        velocity *= substep.velocityLimit / speed;
    position += velocity * substep.seconds;
}

void Simulation::MeetCloth(const Substep& substep)
{
    std::ranges::fill(pulls_, Lanes{});
    clothContacts_.Push({positions, previous_, pulls_, substep.seconds, substep.share, substep.hasWeight});
}

void Simulation::Pull(const Substep& substep)
{
    for (const ClothState* const cloth : cloths_)
    {
        if (substep.withSnaps)
            PullSnaps(substep, *cloth);
        if (cloth->grip)
            PullGrip(substep, *cloth);
        PullFasteners(substep, *cloth);
        for (const Pleat& pleat : cloth->pleats)
            Fold(pleat, positions.data() + cloth->first);
    }
}

Lanes Simulation::Draw(const Substep& substep, int vertex, Lanes place, float strength, float distance)
{
    Lanes& position = positions[vertex];
    if (position[3] == 0)
        return Lanes{};
    Lanes way = WithoutMass(place - position);
    const float length = Length(way);
    if (length > distance)
    {
        position += way * (1 - distance / length);
        way *= distance / length;
    }
    const Lanes pull = way * (GetAnchor(strength, position[3]) * substep.squaredTime);
    pulls_[vertex] += pull;
    return pull;
}

void Simulation::PullSnaps(const Substep& substep, const ClothState& cloth)
{
    for (const auto& [vertex, start, end, strength, distance] : cloth.targets)
        Draw(substep, cloth.first + vertex, start + (end - start) * substep.progress, strength, distance);
    for (const ClothState::Tie& tie : cloth.ties)
    {
        const int first = tie.cloth->first;
        const Lanes place = FindPlace(tie, positions.data() + first);
        const Lanes pull = Draw(substep, cloth.first + tie.vertex, place, tie.strength, tie.distance);
        for (int corner = 0; corner < 3; ++corner)
            pulls_[first + tie.triangle[corner]] -= pull * tie.weights[corner];
    }
}

void Simulation::PullGrip(const Substep& substep, const ClothState& cloth)
{
    const auto& [held, target, start, end] = *cloth.grip;
    for (const auto& [vertex, offset, strength] : held)
        Draw(substep, cloth.first + vertex, start + (end - start) * substep.progress + offset, strength,
             std::numeric_limits<float>::infinity());
}

void Simulation::PullFasteners(const Substep& substep, const ClothState& cloth)
{
    for (const auto& [first, second] : cloth.fasteners)
    {
        const Lanes way = WithoutMass(positions[cloth.first + second] - positions[cloth.first + first]);
        const float counted = std::min(1.0f, tuning::kFastenedWay / (Length(way) + 1e-9f));
        const Lanes pull = way * (counted * tuning::kFastened * substep.seconds * substep.seconds);
        pulls_[cloth.first + first] += pull;
        pulls_[cloth.first + second] -= pull;
    }
}

void Simulation::SolveFabric(const Substep& substep)
{
    const auto solve = [&](ClothState& cloth)
    {
        Lanes* const vertices = positions.data() + cloth.first;
        const Lanes* const previous = previous_.data() + cloth.first;
        const Lanes* const pulls = pulls_.data() + cloth.first;
        cloth.elimination.Solve(
            [=, &fabric = cloth.GetFabric(), share = substep.squaredTime](int vertex)
            {
                if (vertices[vertex][3] == 0)
                    return (previous[vertex] - vertices[vertex]) * kPinnedMass;
                return fabric.ComputePull(vertex, vertices) * share + pulls[vertex];
            },
            [=](int vertex, Lanes way)
            {
                Lanes& position = vertices[vertex];
                position = position[3] == 0 ? previous[vertex] : position + way;
            });
    };
    tbb::parallel_for_each(cloths_, [&](ClothState* cloth) { solve(*cloth); });
}

void Simulation::Arrive(const Substep& substep, const ClothState& cloth, int vertex)
{
    if (positions[vertex][3] > 0)
        MeetBodies(substep, cloth, vertex);
    Lanes way = WithoutMass(positions[vertex] - previous_[vertex]);
    const float longest = substep.settlingSpeed * substep.seconds;
    if (const float length = Length(way); length > longest)
    {
        positions[vertex] -= way * (1 - longest / length);
        way *= longest / length;
    }
    velocities[vertex] = way * (1 / substep.seconds);
}

void Simulation::MeetBodies(const Substep& substep, const ClothState& cloth, int vertex)
{
    if (!isNearBodies_[vertex] && !substep.floor)
        return;
    const float edgeDistance = std::clamp(tuning::kEdgeDistance * cloth.GetMeanLength(),
                                          tuning::kLeastEdgeDistance, tuning::kMostEdgeDistance);
    Material material = cloth.materials[vertex - cloth.first];
    if (!substep.hasWeight)
        material.dynamicFriction = material.staticFriction = 0;
    Particle particle = {positions[vertex], previous_[vertex]};
    if (isNearBodies_[vertex])
        pushes[vertex] +=
            contacts[vertex].Push(particle, substep.progress, substep.share, edgeDistance, material) /
            (substep.seconds * substep.seconds);
    if (substep.floor)
        PushOffFloor(particle, *substep.floor, material);
    positions[vertex] = particle.position;
    previous_[vertex] = particle.previous;
}

} // namespace orvan::physics::solver
