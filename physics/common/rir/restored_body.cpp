/*
 * Keeps a restored material and its counterpart in the solver in step: cloth for a cloth material,
 * a collider for anything else. Callers speak of the material's vertices, while the solver holds
 * welded ones once, so what goes in is gathered through vertices_ and what comes out is scattered
 * back. Setters that alter the material's properties only mark it stale, and Update hands them
 * over before a step. A collider's velocities live in the material, and Move applies them.
 */
#include "physics/common/rir/restored_body.hpp"

#include "physics/common/rir/skinning.hpp"

namespace orvan::physics::rir
{

namespace
{

template <typename Elements>
auto ToArray(const Elements& elements)
{
    return Array<std::ranges::range_value_t<Elements>>(elements.begin(), elements.end());
}

} // namespace

// The material is moved in first, because vertices_ is built from its positions and weldings; the
// members must stay declared in that order.
RestoredBody::RestoredBody(solver::Solver& solver, Material material)
    : material_(std::move(material)), vertices_(material_.positions.size(), material_.weldings)
{
    if (!material_.IsCloth())
    {
        // A collider is made from its first positions and then put where the material has it at
        // present.
        body_ = &solver.AddCollider(material_.firstPositions, material_.triangles);
        body_->Put(material_.positions);
        std::ranges::fill(material_.velocities, Vector3{}); // whoever moved it is gone
        return;
    }
    std::vector<Triangle> triangles;
    for (const Triangle& triangle : material_.triangles)
        triangles.push_back(vertices_(triangle));
    cloth_ = &solver.AddCloth(vertices_.Gather<Vector3>(material_.positions), triangles);
    SetVelocities(material_.velocities);
    UpdateLengths();
    UpdatePleats();
    UpdateFasteners();
}

Material RestoredBody::Capture() const
{
    Material material = material_;
    material.positions = ToArray(GetPositions());
    material.velocities = ToArray(GetVelocities());
    return material;
}

int RestoredBody::GetNumber(unsigned vertex) const
{
    rt::bits::CheckIndex(vertex, GetVerticesNum());
    return cloth_ ? vertices_.GetNumbers()[vertex] : static_cast<int>(vertex);
}

// Gives back the first of the welded vertices; the number isn't checked here, so it has to come
// from the solver.
unsigned RestoredBody::GetVertex(int number) const
{
    return static_cast<unsigned>(cloth_ ? vertices_.GetSources()[number] : number);
}

std::vector<Vector3> RestoredBody::GetOwn(void (solver::Shape::*get)(std::span<Vector3>) const) const
{
    std::vector<Vector3> own(GetShape().GetVerticesNum());
    (GetShape().*get)(own);
    return own;
}

std::vector<Vector3> RestoredBody::GetPositions() const
{
    std::vector<Vector3> own = GetOwn(&solver::Shape::GetPositions);
    if (!cloth_)
        return own;
    std::vector<Vector3> positions(GetVerticesNum());
    vertices_.Scatter<Vector3>(own, positions);
    return positions;
}

std::vector<Vector3> RestoredBody::GetVelocities() const
{
    if (!cloth_)
        return {material_.velocities.begin(), material_.velocities.end()};
    std::vector<Vector3> velocities(GetVerticesNum());
    vertices_.Scatter<Vector3>(GetOwn(&solver::Shape::GetVelocities), velocities);
    return velocities;
}

std::vector<float> RestoredBody::GetMeasure(void (solver::Cloth::*get)(std::span<float>) const) const
{
    // The values start as zeros, which is what a collider returns.
    std::vector<float> values(GetVerticesNum());
    if (cloth_)
    {
        std::vector<float> own(cloth_->GetVerticesNum());
        (cloth_->*get)(own);
        vertices_.Scatter<float>(own, values);
    }
    return values;
}

void RestoredBody::SetPositions(std::span<const Vector3> positions)
{
    if (cloth_)
        return cloth_->SetPositions(vertices_.Gather<Vector3>(positions));
    body_->Move(positions, 0);
    std::ranges::fill(material_.velocities, Vector3{});
}

void RestoredBody::MoveVertex(unsigned vertex, const Vector3& displacement)
{
    const int number = GetNumber(vertex);
    if (cloth_)
        return cloth_->MoveVertex(number, displacement);
    // A collider is given its positions as a whole, so one vertex is moved in a copy of them all.
    std::vector<Vector3> positions = GetPositions();
    positions[number] += displacement;
    body_->Move(positions, 0);
}

void RestoredBody::SetVelocities(std::span<const Vector3> velocities)
{
    if (!cloth_)
    {
        std::ranges::copy(velocities, material_.velocities.begin());
        return;
    }
    // PushVertex adds to the speed a vertex has, so the cloth is stopped first for the pushes to
    // set it outright.
    cloth_->Stop();
    const std::vector<Vector3> own = vertices_.Gather<Vector3>(velocities);
    for (int number = 0; const Vector3& velocity : own)
        cloth_->PushVertex(number++, velocity);
}

void RestoredBody::SetVelocity(unsigned vertex, const Vector3& velocity)
{
    const int number = GetNumber(vertex);
    // Only the difference is pushed: at speed 2, a wish for 5 pushes 3.
    if (cloth_)
        cloth_->PushVertex(number, velocity - GetOwn(&solver::Shape::GetVelocities)[number]);
    else
        material_.velocities[vertex] = velocity;
}

void RestoredBody::Stop()
{
    GetShape().Stop();
    std::ranges::fill(material_.velocities, Vector3{});
}

void RestoredBody::EnableSimulation(bool isOn)
{
    isSimulated_ = isOn;
    // Cloth learns of it in Update, which sets inverse masses to 0; a collider's Move reads the
    // flag itself.
    isStale_ = true;
}

void RestoredBody::SetProperties(const MaterialProperties& properties)
{
    material_.properties = properties;
    // Overwrites what single vertices had been given.
    std::ranges::fill(material_.materials, properties);
    isStale_ = true;
}

void RestoredBody::UpdateLengths()
{
    cloth_->SetEdgeLengths(material_.lengths);
}

void RestoredBody::UpdateFasteners()
{
    std::vector<numeric::Edge> pairs;
    for (const auto& [pair, isClosed] : material_.fasteners)
    {
        const numeric::Edge own = vertices_(pair);
        // Open fasteners are left out, and so are those whose two ends were welded into one
        // vertex, which have nothing to pull together.
        if (isClosed && own.x != own.y)
            pairs.push_back(own);
    }
    cloth_->SetFasteners(pairs);
}

void RestoredBody::UpdatePleats()
{
    std::vector<solver::Pleat> pleats;
    for (const auto& [start, end, firstApex, secondApex, angle] : material_.pleats)
        pleats.push_back(
            {vertices_(start), vertices_(end), vertices_(firstApex), vertices_(secondApex), angle});
    cloth_->SetPleats(pleats);
}

void RestoredBody::Move(float seconds, std::span<const Matrix34> bones)
{
    const auto isMoving = [](const Vector3& velocity) { return velocity != Vector3{}; };
    const bool hasSpeed = std::ranges::any_of(material_.velocities, isMoving);
    // Bones outrank velocities, and a collider with neither stays untouched.
    if (!isSimulated_ || (bones.empty() && !hasSpeed))
        return;
    std::vector<Vector3> positions = GetPositions();
    if (!bones.empty())
        MoveWithBones(positions, material_.sourcePositions, {material_.boneIndices, material_.boneWeights},
                      bones);
    else
        for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
            positions[vertex] += material_.velocities[vertex] * seconds;
    body_->Move(positions, seconds);
}

void RestoredBody::Update(const RestoredBody* wearer, unsigned firstFace)
{
    if (!std::exchange(isStale_, false))
        return;
    // Of vertices that are welded together, the last one tells, as that of the later component.
    std::vector<MaterialProperties> own(cloth_->GetVerticesNum());
    for (std::size_t vertex = 0; vertex < material_.materials.size(); ++vertex)
        own[vertices_.GetNumbers()[vertex]] = material_.materials[vertex];
    std::vector<solver::Material> materials(own.size());
    std::ranges::transform(own, materials.begin(), MakeSolverMaterial);
    if (!isSimulated_)
    {
        // An inverse mass of 0 stands for endless mass, so the solver can't move these vertices.
        for (solver::Material& material : materials)
            material.inverseMass = 0;
    }
    cloth_->SetMaterials(materials);
    if (!wearer)
        return;

    std::vector<solver::Snap> snaps;
    for (int number = 0; const int vertex : vertices_.GetSources())
    {
        // The snap is that of the first welded vertex, while own holds the properties of the last.
        const auto& [face, second, third, height] = material_.snaps[vertex];
        // Faces before the wearer's wrap round to huge numbers and fail the size test: with
        // firstFace 100, face 40 becomes 4294967236.
        const unsigned triangle = face - firstFace;
        // One NaN or infinity among the three spoils their sum, so one test covers them all.
        if (IsHeld(own[number]) && triangle < wearer->material_.triangles.size() &&
            std::isfinite(second + third + height))
            snaps.push_back(MakeSnap({.vertex = number,
                                      .triangle = static_cast<int>(triangle),
                                      .weights = {1 - second - third, second, third},
                                      .height = height,
                                      .strength = 0,
                                      .distance = 0},
                                     own[number]));
        // Has to run for skipped vertices as well, or later snaps would go to wrong numbers.
        ++number;
    }
    cloth_->SetSnaps(*wearer->body_, snaps);
}

} // namespace orvan::physics::rir
