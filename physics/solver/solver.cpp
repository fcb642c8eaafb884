#include "physics/solver/solver.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/projection.hpp"
#include "physics/solver/simulation.hpp"
#include "physics/solver/tuning.hpp"
#include "physics/solver/wearing.hpp"
#include "runtime/bits/error/error.hpp"

#include <unordered_map>

namespace orvan::physics::solver
{

namespace
{

using numeric::geometry::IsInside;

/// Lengths and speeds beyond this have no precision left, and their squares might not be finite.
constexpr float kGreatest = 1e7f;

void CheckRange(float value, float least = -kGreatest)
{
    if (!(value >= least && value <= kGreatest)) // nor is it a number otherwise
        ORVAN_RAISE(rt::diag::ArgumentError, "number is out of range", rt::diag::ValueInfo<float>(value));
}

void CheckRange(const Vector3& vector)
{
    CheckRange(vector.x);
    CheckRange(vector.y);
    CheckRange(vector.z);
}

void CheckRange(std::span<const Vector3> vectors)
{
    for (const Vector3& vector : vectors)
        CheckRange(vector);
}

void CheckCount(std::size_t count, std::size_t expected)
{
    if (count != expected)
        ORVAN_RAISE(rt::diag::ArgumentError, "number of elements is invalid", rt::diag::SizeInfo(count));
}

std::optional<RayHit> CastRay(const Vector3& origin, const Vector3& direction,
                              std::span<const Triangle> triangles, std::span<const Vector3> positions)
{
    CheckRange(origin);
    CheckRange(direction);
    std::optional<RayHit> nearest;
    for (const Triangle& triangle : triangles)
    {
        if (!IsInside(triangle, positions.size()))
            continue;
        const Vector3 a = positions[triangle.x] - origin;
        const Vector3 b = positions[triangle.y] - origin;
        const Vector3 c = positions[triangle.z] - origin;
        // The weights of the corners where the ray crosses the plane, times some number.
        const float weights[] = {Dot(direction, Cross(b, c)), Dot(direction, Cross(c, a)),
                                 Dot(direction, Cross(a, b))};
        const auto [least, greatest] = std::ranges::minmax(weights);
        if (least < 0 && greatest > 0)
            continue;
        const Vector3 normal = Cross(b - a, c - a);
        const float distance = Dot(a, normal) / Dot(direction, normal);
        if (!(distance >= 0) || distance >= (nearest ? nearest->distance : kGreatest))
            continue;
        const auto heaviest =
            std::ranges::max_element(weights, {}, [](float weight) { return std::abs(weight); });
        nearest =
            RayHit{triangle[heaviest - weights], static_cast<int>(&triangle - triangles.data()), distance};
    }
    return nearest;
}

class ColliderImpl : public Collider
{
public:
    ColliderImpl(Simulation& simulation, std::span<const Vector3> positions,
                 std::span<const Triangle> triangles)
        : simulation_(simulation),
          triangles_(triangles.begin(), triangles.end()),
          positions_(positions.begin(), positions.end()),
          previous_(positions_),
          target_(positions_),
          surface_(positions, triangles)
    {
        simulation_.LookEverywhere();
    }

    std::size_t GetVerticesNum() const override { return positions_.size(); }

    void GetPositions(std::span<Vector3> positions) const override
    {
        CheckCount(positions.size(), GetVerticesNum());
        std::ranges::copy(positions_, positions.begin());
    }

    void GetVelocities(std::span<Vector3> velocities) const override
    {
        CheckCount(velocities.size(), GetVerticesNum());
        const float scale = remaining_ > 0 ? 1 / remaining_ : 0;
        std::ranges::transform(target_, positions_, velocities.begin(),
                               [&](const Vector3& target, const Vector3& position)
                               { return (target - position) * scale; });
    }

    std::optional<RayHit> CastRay(const Vector3& origin, const Vector3& direction) const override
    {
        return solver::CastRay(origin, direction, triangles_, positions_);
    }

    void Stop() override { remaining_ = 0; }

    void EnableCollisions(bool areOn) override
    {
        if (std::exchange(collides_, areOn) != areOn)
            simulation_.LookEverywhere();
    }

    bool Collides() const { return collides_; }

    void Move(std::span<const Vector3> positions, float seconds) override
    {
        CheckCount(positions.size(), GetVerticesNum());
        CheckRange(positions);
        CheckRange(seconds, 0);
        target_.assign(positions.begin(), positions.end());
        remaining_ = seconds;
        if (seconds == 0 && positions_ != target_)
        {
            if (!std::exchange(isPutElsewhere_, true))
                previous_ = positions_;
            positions_ = target_;
        }
    }

    void Put(std::span<const Vector3> positions) override
    {
        Move(positions, 0);
        isPutElsewhere_ = false;
        Rest();
        simulation_.LookEverywhere();
    }

    /// Takes along what it wears, if it has been put elsewhere.
    void FinishJump()
    {
        if (!std::exchange(isPutElsewhere_, false))
            return;
        if (std::ranges::none_of(positions_, HasLeft))
            for (const std::vector<Vector3>& station : FindStations(triangles_, previous_, positions_))
            {
                surface_.Move(station);
                simulation_.Follow(surface_);
            }
        Rest();
        simulation_.LookEverywhere();
    }

    /// Goes on by a short time. Returns whether the body has jumped, and would tear up what it wears.
    bool Advance(float seconds)
    {
        FinishJump();
        previous_ = positions_;
        if (remaining_ > 0)
        {
            const float share = std::min(1.0f, seconds / remaining_);
            for (std::size_t vertex = 0; vertex < positions_.size(); ++vertex)
                positions_[vertex] += (target_[vertex] - positions_[vertex]) * share;
            remaining_ = share < 1 ? remaining_ - seconds : 0;
        }
        else if (surface_.GetLongestWay() == 0)
        {
            jumps_ = {};
            return false;
        }
        surface_.Move(positions_);
        return jumps_.Detect(previous_, positions_, seconds);
    }

    /// Is where it is, without having moved there.
    void Rest()
    {
        previous_ = positions_;
        surface_.Move(positions_);
    }

    const BodySurface& GetSurface() const { return surface_; }

    /// The place of a snapped vertex at the beginning and the end of the last advance.
    std::optional<std::pair<Vector3, Vector3>> FindPlace(const Snap& snap, float height) const
    {
        const Triangle* const triangle =
            numeric::geometry::FindTriangle(triangles_, snap.triangle, positions_.size());
        if (!triangle)
            return std::nullopt;
        const auto& [a, b, c] = *triangle;
        const numeric::geometry::Projection projection = {snap.weights, height};
        return std::pair(UnprojectFromTriangle(projection, previous_[a], previous_[b], previous_[c]),
                         UnprojectFromTriangle(projection, positions_[a], positions_[b], positions_[c]));
    }

private:
    Simulation& simulation_;
    std::vector<Triangle> triangles_;
    std::vector<Vector3> positions_;
    std::vector<Vector3> previous_;
    std::vector<Vector3> target_;
    float remaining_ = 0;
    bool isPutElsewhere_ = false;
    bool collides_ = true;
    JumpDetector jumps_;
    BodySurface surface_;
};

using Bodies = std::vector<std::unique_ptr<ColliderImpl>>;

class ClothImpl : public Cloth
{
public:
    ClothImpl(Simulation& simulation, const Bodies& bodies, std::span<const Vector3> positions,
              std::span<const Triangle> triangles)
        : simulation_(simulation),
          bodies_(bodies),
          triangles_(triangles.begin(), triangles.end()),
          state_(triangles, positions.size())
    {
        for (const auto& [a, b, c] : triangles_)
        {
            const bool isInside = IsInside(Triangle{a, b, c}, positions.size());
            for (const Edge& side : {Edge{a, b}, Edge{b, c}, Edge{c, a}})
                lengths_.push_back(isInside ? Length(positions[side.y] - positions[side.x]) : 0);
        }
        simulation_.Add(state_);
        SetPositions(positions);
    }

    std::size_t GetVerticesNum() const override { return state_.materials.size(); }

    void GetPositions(std::span<Vector3> positions) const override
    {
        Fill(positions, [own = simulation_.positions.data() + state_.first](int vertex)
             { return ToVector(own[vertex]); });
    }

    void GetVelocities(std::span<Vector3> velocities) const override
    {
        Fill(velocities, [&](int vertex) { return ToVector(simulation_.velocities[state_.first + vertex]); });
    }

    std::optional<RayHit> CastRay(const Vector3& origin, const Vector3& direction) const override
    {
        std::vector<Vector3> positions(GetVerticesNum());
        GetPositions(positions);
        return solver::CastRay(origin, direction, triangles_, positions);
    }

    void Stop() override
    {
        std::fill_n(simulation_.velocities.begin() + state_.first, GetVerticesNum(), Lanes{});
    }

    void EnableCollisions(bool areOn) override
    {
        if (std::exchange(state_.collides, areOn) != areOn)
            simulation_.LookEverywhere();
    }

    void EnableSelfCollisions(bool areOn) override { Change().collidesWithItself = areOn; }

    void SetMaterials(std::span<const Material> materials) override
    {
        CheckCount(materials.size(), GetVerticesNum());
        for (const auto& [inverseMass, stretch, bending, thickness, dynamicFriction, staticFriction, air,
                          damping] : materials)
            for (const float value :
                 {inverseMass, stretch, bending, thickness, dynamicFriction, staticFriction, air, damping})
                CheckRange(value, 0);
        for (std::size_t vertex = 0; vertex < materials.size(); ++vertex)
        {
            Material material = materials[vertex];
            for (float* const share :
                 {&material.stretchStiffness, &material.bendingStiffness, &material.damping})
                *share = std::min(*share, 1.0f);
            const Material before = std::exchange(Change().materials[Number(vertex)], material);
            // The others are read in each step.
            for (float Material::*const property :
                 {&Material::inverseMass, &Material::stretchStiffness, &Material::bendingStiffness})
                isRestStale_ |= before.*property != material.*property;
        }
    }

    void SetEdgeLengths(std::span<const float> lengths) override
    {
        CheckCount(lengths.size(), lengths_.size());
        for (const float length : lengths)
            CheckRange(length, 0);
        lengths_.assign(lengths.begin(), lengths.end());
        simulation_.Wake();
        isRestStale_ = true;
    }

    void SetPleats(std::span<const Pleat> pleats) override
    {
        for (const Pleat& pleat : pleats)
            CheckRange(pleat.angle);
        Change().pleats.clear();
        for (const auto& [start, end, firstApex, secondApex, angle] : pleats)
            if (AreVertices({start, end, firstApex, secondApex}))
                state_.AddPleat({Number(start), Number(end), Number(firstApex), Number(secondApex), angle});
        isRestStale_ = true;
    }

    void SetSnaps(const Collider& body, std::span<const Snap> snaps) override
    {
        Check(snaps);
        body_ = &static_cast<const ColliderImpl&>(body);
        snaps_.clear();
        Change().ties.clear();
        std::ranges::copy_if(snaps, std::back_inserter(snaps_),
                             [&](const Snap& snap) { return AreVertices({snap.vertex}); });
    }

    void AddSnaps(const Cloth& other, std::span<const Snap> snaps) override
    {
        Check(snaps);
        const ClothImpl& cloth = static_cast<const ClothImpl&>(other);
        for (const auto& [vertex, face, weights, height, strength, distance] : snaps)
        {
            const Triangle* const triangle =
                numeric::geometry::FindTriangle(cloth.triangles_, face, cloth.GetVerticesNum());
            if (!triangle || !AreVertices({vertex}) || &cloth == this)
                continue;
            const int number = Number(vertex);
            const float least = GetClothDistance(state_.materials[number]);
            Change().ties.push_back(
                {number, &cloth.state_, Map([&](int corner) { return cloth.Number(corner); }, *triangle),
                 ToLanes(weights),
                 state_.LiesOver(cloth.state_) ? std::max(height, least) : std::min(height, -least), strength,
                 distance});
        }
    }

    void SetFasteners(std::span<const Edge> pairs) override
    {
        Change().fasteners.clear();
        for (const auto& [first, second] : pairs)
            if (AreVertices({first, second}))
                state_.fasteners.push_back({Number(first), Number(second)});
        isRestStale_ = true;
    }

    void SetPositions(std::span<const Vector3> positions) override
    {
        CheckCount(positions.size(), GetVerticesNum());
        CheckRange(positions);
        for (const auto& body : bodies_)
            body->FinishJump();
        for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
            Put(Number(vertex), positions[vertex]);
        Stop();
    }

    void MoveVertex(int vertex, const Vector3& displacement) override
    {
        const int number = FindNumber(vertex);
        const Vector3 position = ToVector(simulation_.positions[state_.first + number]) + displacement;
        CheckRange(position);
        Put(number, position);
    }

    void PushVertex(int vertex, const Vector3& velocity) override
    {
        CheckRange(velocity);
        simulation_.Wake();
        simulation_.velocities[state_.first + FindNumber(vertex)] += ToLanes(velocity);
    }

    void Grip(int vertex, const GripSettings& settings) override
    {
        CheckRange(settings.minimumStrength, 0);
        CheckRange(settings.maximumStrength, 0);
        Change().Grip(FindNumber(vertex), settings, simulation_.positions.data() + state_.first);
    }

    void MoveGrip(const Vector3& position) override
    {
        CheckRange(position);
        if (state_.grip)
            Change().grip->target = ToLanes(position);
    }

    void ReleaseGrip() override { Change().grip.reset(); }

    void PutOver(const Cloth& inner) override
    {
        ClothState& other = const_cast<ClothState&>(static_cast<const ClothImpl&>(inner).state_);
        if (state_.LiesOver(other) || &other == &state_)
            return;
        std::erase(other.under, &state_);
        Change().under.push_back(&other);
    }

    std::vector<Load> GetLoads() const override
    {
        const std::vector<int> places = state_.GetLoadPlaces();
        std::vector<Load> loads;
        for (std::size_t load = 0; load < places.size(); ++load)
            if (const Vector3 force = ToVector(state_.loads[load]); force != Vector3{})
                loads.push_back({places[load], force});
        return loads;
    }

    void SetLoads(std::span<const Load> loads) override
    {
        for (const auto& [_, force] : loads)
            CheckRange(force);
        simulation_.KeepLoads();
        std::unordered_map<int, Lanes> forces;
        for (const auto& [place, force] : loads)
            forces[place] = ToLanes(force);
        const std::vector<int> places = state_.GetLoadPlaces();
        std::ranges::transform(places, state_.loads.begin(),
                               [&](int place)
                               {
                                   const auto force = forces.find(place);
                                   return force != forces.end() ? force->second : Lanes{};
                               });
    }

    void GetTensions(std::span<float> tensions) const override
    {
        const std::vector<float> values = state_.ComputeTensions(simulation_.positions.data() + state_.first);
        Fill(tensions, [&](int vertex) { return values[vertex]; });
    }

    void GetPressures(std::span<float> pressures) const override
    {
        Fill(pressures,
             [&](int vertex)
             {
                 const float inverseMass = state_.materials[vertex].inverseMass;
                 return inverseMass > 0 ? simulation_.pushes[state_.first + vertex] *
                                              tuning::kSurfaceDensity / inverseMass
                                        : 0;
             });
    }

    /// Brings what the simulation reads up to date for a step of this length.
    void Prepare(float seconds)
    {
        if (std::exchange(isRestStale_, false))
        {
            state_.SetRest(lengths_);
            for (int vertex = 0; vertex < state_.GetVerticesNum(); ++vertex)
                simulation_.positions[state_.first + vertex][3] = state_.GetInverseMass(vertex);
        }
        if (state_.grip)
            state_.grip->Advance(seconds);

        state_.targets.clear();
        for (const Snap& snap : snaps_)
        {
            const int vertex = Number(snap.vertex);
            // Cloth that lies under this one needs room as well, or both would tremble.
            const float height = std::max(snap.height, state_.GetLeastHeight(vertex));
            if (const auto place = body_->FindPlace(snap, height))
                state_.targets.push_back(
                    {vertex, ToLanes(place->first), ToLanes(place->second), snap.strength, snap.distance});
        }
    }

private:
    static void Check(std::span<const Snap> snaps)
    {
        for (const Snap& snap : snaps)
        {
            CheckRange(snap.weights);
            CheckRange(snap.height);
            CheckRange(snap.strength, 0);
            CheckRange(snap.distance, 0);
        }
    }

    int Number(std::size_t vertex) const { return state_.GetNumbers()[vertex]; }

    int FindNumber(int vertex) const
    {
        rt::bits::CheckIndex(static_cast<std::size_t>(vertex), GetVerticesNum());
        return Number(vertex);
    }

    bool AreVertices(std::initializer_list<int> vertices) const
    {
        return std::ranges::all_of(vertices, [&](int vertex) { return IsInside(vertex, GetVerticesNum()); });
    }

    /// The state, to be changed. What is at rest may have to move then.
    ClothState& Change()
    {
        simulation_.Wake();
        return state_;
    }

    void Put(int number, const Vector3& position)
    {
        simulation_.Wake();
        Lanes& place = simulation_.positions[state_.first + number];
        const float inverseMass = place[3];
        place = ToLanes(position);
        place[3] = inverseMass;
        simulation_.contacts[state_.first + number].LookEverywhere();
    }

    template <typename Value, typename Get>
    void Fill(std::span<Value> values, const Get& get) const
    {
        CheckCount(values.size(), GetVerticesNum());
        const std::span<const int> numbers = state_.GetNumbers();
        for (std::size_t vertex = 0; vertex < values.size(); ++vertex)
            values[vertex] = get(numbers[vertex]);
    }

    Simulation& simulation_;
    const Bodies& bodies_;
    const std::vector<Triangle> triangles_;
    ClothState state_;
    std::vector<float> lengths_;
    bool isRestStale_ = true;
    const ColliderImpl* body_ = nullptr;
    std::vector<Snap> snaps_;
};

class SolverImpl : public Solver
{
public:
    Collider& AddCollider(std::span<const Vector3> positions, std::span<const Triangle> triangles) override
    {
        CheckRange(positions);
        return *bodies_.emplace_back(std::make_unique<ColliderImpl>(simulation_, positions, triangles));
    }

    Cloth& AddCloth(std::span<const Vector3> positions, std::span<const Triangle> triangles) override
    {
        CheckRange(positions);
        auto cloth = std::make_unique<ClothImpl>(simulation_, bodies_, positions, triangles);
        for (const auto& other : cloths_)
            cloth->PutOver(*other);
        return *cloths_.emplace_back(std::move(cloth));
    }

    void SetParameters(const Parameters& parameters) override
    {
        CheckRange(parameters.gravity);
        CheckRange(parameters.wind);
        CheckRange(parameters.drag, 0);
        CheckRange(parameters.velocityLimit, 0);
        if (parameters.floor)
        {
            CheckRange(parameters.floor->point);
            CheckRange(parameters.floor->normal);
        }
        parameters_ = parameters;
        // It would hold all cloth, wherever that is.
        if (parameters.floor && parameters.floor->normal == Vector3{})
            parameters_.floor.reset();
    }

    const Parameters& GetParameters() const override { return parameters_; }

    float GetVelocityLimit() const override { return parameters_.velocityLimit + bodySpeed_; }

    void Step(float seconds) override
    {
        if (!IsTimeStep(seconds))
            ORVAN_RAISE(rt::diag::ArgumentError, "time step is invalid", rt::diag::ValueInfo<float>(seconds));
        simulation_.timings = {};
        const int count = static_cast<int>(std::ceil(seconds / tuning::kStep * 0.9999f));
        for (int index = 0; index < count; ++index)
            Advance(seconds / static_cast<float>(count));
    }

    const Timings& GetTimings() const override { return simulation_.timings; }

private:
    void Advance(float seconds)
    {
        const auto start = std::chrono::steady_clock::now();
        std::vector<const BodySurface*> surfaces;
        float longestWay = 0;
        for (const auto& body : bodies_)
        {
            if (body->Advance(seconds))
            {
                simulation_.Follow(body->GetSurface());
                body->Rest();
            }
            // Cloth may hang on one that doesn't push it.
            longestWay = std::max(longestWay, body->GetSurface().GetLongestWay());
            if (body->Collides())
                surfaces.push_back(&body->GetSurface());
        }
        bodySpeed_ = longestWay / seconds;
        if (longestWay > 0)
            simulation_.Wake();
        for (const auto& cloth : cloths_)
            cloth->Prepare(seconds);
        simulation_.timings.other += std::chrono::steady_clock::now() - start;
        simulation_.Step(seconds, parameters_, GetVelocityLimit(), surfaces);
    }

    Parameters parameters_;
    /// Of the fastest vertex of all bodies, in the last step.
    float bodySpeed_ = 0;
    Simulation simulation_;
    Bodies bodies_;
    std::vector<std::unique_ptr<ClothImpl>> cloths_;
};

} // namespace

bool JumpDetector::Detect(std::span<const Vector3> start, std::span<const Vector3> end, float seconds)
{
    CheckCount(end.size(), start.size());
    const float longest = std::max(tuning::kJump, tuning::kJumpSpeed * seconds);
    velocities_.resize(start.size());
    for (std::size_t vertex = 0; vertex < start.size(); ++vertex)
    {
        const Vector3 way = end[vertex] - start[vertex];
        const Vector3 expected = velocities_[vertex] * seconds;
        // It may stop, or go twice as fast: frames of the same length are one step or two, as time adds up.
        const Vector3 change = way - expected;
        if (Dot(change, change) > longest * longest && Length(change) > Length(expected) + longest)
        {
            velocities_.clear();
            return true;
        }
        velocities_[vertex] = way * (1 / seconds);
    }
    return false;
}

std::unique_ptr<Solver> CreateSolver()
{
    return std::make_unique<SolverImpl>();
}

} // namespace orvan::physics::solver
