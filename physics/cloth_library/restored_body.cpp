/*
 * Brings a saved body back to life in the solver, either as cloth or as a collider. Vertices have
 * two numberings: state_ goes by the body's own, while materials_, places_ and the cached
 * positions and velocities go by the solver's, in which welded vertices are one. GetNumber and
 * GetVertex translate between them. Changed properties and places only set isStale_, and Update
 * hands them to the solver together. Caches last until they are marked stale, so MarkMoved has to
 * follow whatever moves the body in the solver.
 */
#include "physics/cloth_library/restored_body.hpp"

#include "physics/cloth_library/skinning.hpp"

namespace orvan::physics::rir
{

RestoredBody::RestoredBody(solver::Solver& solver, SavedBody state) : state_(std::move(state))
{
    if (!state_.IsCloth())
    {
        collider_ = &solver.AddCollider(state_.firstPositions, state_.triangles);
        collider_->Put(state_.positions);
        std::ranges::fill(state_.velocities, Vector3{}); // whoever moved it is gone
        return;
    }
    cloth_.emplace(solver, SewnVertices(state_.positions.size(), state_.weldings), state_.positions,
                   state_.triangles);
    // The cloth was just built from the saved positions, which may be stretched, so the lengths it
    // should have are given separately.
    cloth_->Get().SetEdgeLengths(state_.lengths);
    materials_.resize(cloth_->GetVertices().GetSources().size());
    places_.resize(materials_.size());
    for (unsigned vertex = 0; vertex < GetVerticesNum(); ++vertex)
    {
        // Welded vertices share a number, so the last one wins: if 3 and 7 are welded, the record
        // of 7 stays.
        materials_[GetNumber(vertex)] = state_.materials[vertex];
        places_[GetNumber(vertex)] = state_.snaps[vertex];
    }
    SetVelocities(state_.velocities);
    UpdatePleats();
    UpdateFasteners();

    // What touches cloth of infinite mass may carry more than the solver takes back, and soon does again.
    constexpr float kGreatest = 1e7f;
    std::vector<solver::Load> loads(state_.loads.begin(), state_.loads.end());
    // Written as a negation so that loads with NaN are dropped along with the too great ones.
    std::erase_if(loads, [](const solver::Load& load) { return !(Length(load.force) <= kGreatest); });
    cloth_->Get().SetLoads(loads);
}

SavedBody RestoredBody::Capture() const
{
    SavedBody state = state_;
    GetPositions(state.positions);
    GetVelocities(state.velocities);
    if (cloth_)
    {
        // Welded vertices all get the one record that the solver uses, even where state_ still
        // holds different ones for them.
        Spread<MaterialProperties>(materials_, state.materials);
        Spread<SnapRecord>(places_, state.snaps);
        const std::vector<solver::Load> loads = cloth_->Get().GetLoads();
        state.loads = Array<solver::Load>(loads.begin(), loads.end());
    }
    return state;
}

solver::Shape& RestoredBody::GetShape() const
{
    return cloth_ ? static_cast<solver::Shape&>(cloth_->Get()) : *collider_;
}

int RestoredBody::GetNumber(unsigned vertex) const
{
    rt::bits::CheckIndex(vertex, GetVerticesNum());
    return cloth_ ? cloth_->GetVertices().GetNumbers()[vertex] : static_cast<int>(vertex);
}

// For welded vertices this is the one that stands for all of them, so going through GetNumber and
// back may end at another vertex. Unlike there, the number isn't checked.
unsigned RestoredBody::GetVertex(int number) const
{
    return static_cast<unsigned>(cloth_ ? cloth_->GetVertices().GetSources()[number] : number);
}

std::span<const Vector3> RestoredBody::GetOwnPositions() const
{
    const solver::Shape& shape = GetShape();
    // The solver is asked only if the cache is stale, so repeated reads between two steps are
    // cheap.
    return positions_.Get(shape.GetVerticesNum(),
                          [&](std::span<Vector3> positions) { shape.GetPositions(positions); });
}

std::span<const Vector3> RestoredBody::GetOwnVelocities() const
{
    if (!cloth_)
        return state_.velocities;
    return velocities_.Get(materials_.size(),
                           [&](std::span<Vector3> velocities) { cloth_->Get().GetVelocities(velocities); });
}

void RestoredBody::GetMeasure(void (solver::Cloth::*get)(std::span<float>) const,
                              std::span<float> values) const
{
    // Only cloth has such measures; a collider reports zeros.
    if (cloth_)
        cloth_->Read(get, values);
    else
        std::ranges::fill(values, 0.0f);
}

void RestoredBody::MarkMoved()
{
    positions_.MarkStale();
    velocities_.MarkStale();
}

void RestoredBody::SetPositions(std::span<const Vector3> positions)
{
    if (cloth_)
        cloth_->SetPositions(positions);
    else
    {
        collider_->Move(positions, 0);
        // Otherwise Move would carry the body on from its new place at the old speed.
        std::ranges::fill(state_.velocities, Vector3{});
    }
    MarkMoved();
}

void RestoredBody::MoveVertex(unsigned vertex, const Vector3& displacement)
{
    const int number = GetNumber(vertex);
    // Reading through the cache also makes it fresh, which the write below relies on.
    const Vector3 position = GetOwnPositions()[number] + displacement;
    if (cloth_)
    {
        cloth_->Get().MoveVertex(number, displacement);
        // Many vertices may be moved one by one.
        positions_.Get(materials_.size(), [](std::span<Vector3>) {})[number] = position;
        return;
    }
    std::vector<Vector3> positions(GetVerticesNum());
    GetPositions(positions);
    positions[number] = position;
    collider_->Move(positions, 0);
    MarkMoved();
}

void RestoredBody::SetVelocities(std::span<const Vector3> velocities)
{
    if (!cloth_)
    {
        // A collider's speed is only remembered here, and Move applies it.
        std::ranges::copy(velocities, state_.velocities.begin());
        return;
    }
    // PushVertex adds to the present velocity, so the cloth must be at rest first for each push to
    // give exactly the wanted one.
    cloth_->Get().Stop();
    for (int number = 0; const Vector3& velocity : cloth_->GetVertices().Gather(velocities))
        cloth_->Get().PushVertex(number++, velocity);
    velocities_.MarkStale();
}

void RestoredBody::SetVelocity(unsigned vertex, const Vector3& velocity)
{
    const int number = GetNumber(vertex);
    if (!cloth_)
        return; // no push moves a vertex of something solid
    const Vector3 former = GetOwnVelocities()[number];
    // Only the difference is pushed: from 2 to 5 it takes a push of 3. The cache is then patched
    // as in MoveVertex.
    cloth_->Get().PushVertex(number, velocity - former);
    velocities_.Get(materials_.size(), [](std::span<Vector3>) {})[number] = velocity;
}

void RestoredBody::Stop()
{
    GetShape().Stop();
    std::ranges::fill(state_.velocities, Vector3{});
    velocities_.MarkStale();
}

void RestoredBody::EnableSimulation(bool isOn)
{
    // Cloth feels this at the next Update, through its masses, and a collider at its next Move.
    isSimulated_ = isOn;
    isStale_ = true;
}

void RestoredBody::SetProperties(const MaterialProperties& properties)
{
    state_.properties = properties;
    // Replaces whatever SetProperty has set for single vertices.
    std::ranges::fill(state_.materials, properties);
    std::ranges::fill(materials_, properties);
    isStale_ = true;
}

void RestoredBody::SetProperty(unsigned vertex, float MaterialProperties::*property, float value)
{
    float& present = state_.materials[vertex].*property;
    // An unchanged value leaves isStale_ alone, so setting a whole array again costs no update of
    // the solver.
    if (present == value)
        return;
    present = value;
    if (cloth_)
        materials_[GetNumber(vertex)].*property = value;
    isStale_ = true;
}

void RestoredBody::SetPlace(unsigned vertex, const SnapRecord& place)
{
    if (state_.snaps[vertex] == place)
        return;
    state_.snaps[vertex] = place;
    if (cloth_)
        places_[GetNumber(vertex)] = place;
    isStale_ = true;
}

void RestoredBody::SetLengths(std::span<const float> lengths)
{
    // Only for cloth. The solver comes first, so that lengths it throws at don't get into state_.
    cloth_->Get().SetEdgeLengths(lengths);
    std::ranges::copy(lengths, state_.lengths.begin());
}

// Hands over the whole list of closed fasteners, replacing the former one, so it has to be called
// after any change of fastenersStates. Only for cloth.
void RestoredBody::UpdateFasteners()
{
    std::vector<Edge> pairs;
    for (std::size_t fastener = 0; fastener < state_.fasteners.size(); ++fastener)
    {
        if (state_.fastenersStates[fastener])
            pairs.push_back(state_.fasteners[fastener]);
    }
    cloth_->SetFasteners(std::move(pairs));
}

void RestoredBody::UpdatePleats()
{
    std::vector<solver::Pleat> pleats;
    for (std::size_t pleat = 0; pleat < state_.pleats.size(); ++pleat)
    {
        const auto& [start, end, firstApex, secondApex] = state_.pleats[pleat];
        pleats.push_back({start, end, firstApex, secondApex, state_.pleatsAngles[pleat]});
    }
    cloth_->SetPleats(std::move(pleats));
}

// Moves a collider by its bones or, without any, by its remembered speed. It must not be called
// for cloth, which has no collider_.
void RestoredBody::Move(float seconds, std::span<const Matrix34> bones)
{
    const auto isMoving = [](const Vector3& velocity) { return velocity != Vector3{}; };
    const bool hasSpeed = std::ranges::any_of(state_.velocities, isMoving);
    if (!isSimulated_ || (bones.empty() && !hasSpeed))
        return;
    std::vector<Vector3> positions(GetVerticesNum());
    GetPositions(positions);
    if (!bones.empty())
    {
        // Starts from the source positions and not from the present ones, so errors don't add up
        // from step to step.
        MoveWithBones(positions, state_.sourcePositions, {state_.boneIndices, state_.boneWeights}, bones);
        std::ranges::fill(state_.velocities, Vector3{}); // or it would go on from there
    }
    else
        for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
            positions[vertex] += state_.velocities[vertex] * seconds;
    try
    {
        collider_->Move(positions, seconds);
    }
    catch (...)
    {
        Stop(); // or no later step would be made either
        throw;
    }
}

void RestoredBody::Update(const std::optional<Wearer>& wearer)
{
    // Clears the mark while testing it, so that cloth without changes costs nothing.
    if (!std::exchange(isStale_, false))
        return;
    // Switching off works on a copy: an inverse mass of 0 holds every vertex in place, while
    // materials_ keeps the real masses for when simulation is switched on again.
    std::vector<MaterialProperties> materials = materials_;
    if (!isSimulated_)
    {
        for (MaterialProperties& material : materials)
            material.inverseMass = 0;
    }
    cloth_->SetMaterials(materials, places_, wearer);
}

} // namespace orvan::physics::rir
