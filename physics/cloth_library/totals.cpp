/*
 * Reads and writes settings for the whole scene at once: one flat array holds the elements of all
 * bodies in turn, and ForEachPart hands each body its stretch. Whole arrays of the saved state go
 * through GetTotal and SetTotal, single floats of the materials through GetProperties and
 * SetProperties. Setting and applying are separate: properties and snap places wait for the update
 * that begins a step, while connections, fasteners and pleats wait for their QV_UpdateConnections
 * calls.
 */
#include "physics/cloth_library/library.hpp"

namespace orvan::physics::rir
{

// Reads the stored state and doesn't ask the solver, so it returns what was set last, whether or
// not a step has run since.
template <typename T>
Status Library::GetTotal(std::span<T> total, Array<T> SavedBody::*array)
{
    return Try(
        [&]
        {
            ForEachPart(total, &Counts::vertices,
                        [&](const RestoredBody& body, std::span<T> own, unsigned)
                        { std::ranges::copy(body.GetState().*array, own.begin()); });
        });
}

// Gives each body a new array as long as its part, so an array that was empty, such as the bone
// weights of a body without bones, afterwards has an element for each vertex.
template <typename T>
Status Library::SetTotal(std::span<const T> total, Array<T> SavedBody::*array)
{
    return Try(
        [&]
        {
            ForEachPart(total, &Counts::vertices,
                        [&](RestoredBody& body, std::span<const T> own, unsigned)
                        { body.Change().*array = Array<T>(own.begin(), own.end()); });
        });
}

Status Library::GetProperties(std::initializer_list<Property<float>> properties)
{
    return Try(
        [&]
        {
            // The pointer to a member serves as the function of the transform: it picks its float
            // out of each vertex's material.
            for (const auto& [total, member] : properties)
                ForEachPart(total, &Counts::vertices,
                            [&](const RestoredBody& body, std::span<float> own, unsigned)
                            { std::ranges::transform(body.GetState().materials, own.begin(), member); });
        });
}

Status Library::SetProperties(std::initializer_list<Property<const float>> properties)
{
    return Try(
        [&]
        {
            // All arrays are checked before the first is written. If the last of four frictions
            // fails, the three before it haven't been changed either.
            for (const auto& [total, _] : properties)
            {
                CheckSize(total.size(), GetVerticesNum());
                CheckNumbers(total);
            }
            for (const auto& [total, member] : properties)
                ForEachPart(total, &Counts::vertices,
                            [&](RestoredBody& body, std::span<const float> own, unsigned)
                            {
                                // Goes through SetProperty rather than Change(), because cloth
                                // also keeps materials for its vertices in the solver. Among
                                // welded vertices the last one set decides, which in this order is
                                // the highest: if 3 and 7 are welded, the value of 7 holds.
                                for (unsigned vertex = 0; vertex < own.size(); ++vertex)
                                    body.SetProperty(vertex, member, own[vertex]);
                            });
        });
}

Status Library::QV_GetBracesTotal(std::span<unsigned> distances, std::span<float> coefficients)
{
    const Status status = GetTotal(distances, &SavedBody::braceDistances);
    // Coefficients are fetched only if the distances were, and the first failure is the one
    // returned.
    return status == kSuccess ? GetTotal(coefficients, &SavedBody::braceCoefficients) : status;
}

Status Library::QV_SetBracesTotal(std::span<const unsigned> distances, std::span<const float> coefficients)
{
    const Status status = Try(
        [&]
        {
            // The coefficients are checked before the distances are stored, since the two are
            // written one after the other and a late refusal would leave new distances with old
            // coefficients.
            CheckSize(coefficients.size(), distances.size());
            CheckNumbers(coefficients);
        });
    if (status != kSuccess || SetTotal(distances, &SavedBody::braceDistances) != kSuccess)
        return kFailure;
    return SetTotal(coefficients, &SavedBody::braceCoefficients);
}

Status Library::QV_GetDampingsTotal(std::span<float> dampings)
{
    return GetProperties({{dampings, &MaterialProperties::damping}});
}

Status Library::QV_SetDampingsTotal(std::span<const float> dampings)
{
    return SetProperties({{dampings, &MaterialProperties::damping}});
}

Status Library::QV_GetThicknessesTotal(std::span<float> thicknesses)
{
    return GetProperties({{thicknesses, &MaterialProperties::thickness}});
}

Status Library::QV_SetThicknessesTotal(std::span<const float> thicknesses)
{
    return SetProperties({{thicknesses, &MaterialProperties::thickness}});
}

Status Library::QV_GetSpaceFrictionsTotal(std::span<float> frictions)
{
    return GetProperties({{frictions, &MaterialProperties::spaceFriction}});
}

Status Library::QV_SetSpaceFrictionsTotal(std::span<const float> frictions)
{
    return SetProperties({{frictions, &MaterialProperties::spaceFriction}});
}

Status Library::QV_GetVerticesFrictionsTotal(std::span<float> dynamic, std::span<float> statics,
                                             std::span<float> dynamicAmplify, std::span<float> staticAmplify)
{
    return GetProperties({{dynamic, &MaterialProperties::frictionDynamic},
                          {statics, &MaterialProperties::frictionStatic},
                          {dynamicAmplify, &MaterialProperties::frictionDynamicAmplify},
                          {staticAmplify, &MaterialProperties::frictionStaticAmplify}});
}

Status Library::QV_SetVerticesFrictionsTotal(std::span<const float> dynamic, std::span<const float> statics,
                                             std::span<const float> dynamicAmplify,
                                             std::span<const float> staticAmplify)
{
    // One call for all four, so that they are checked together and a bad array keeps the others
    // from being written, too.
    return SetProperties({{dynamic, &MaterialProperties::frictionDynamic},
                          {statics, &MaterialProperties::frictionStatic},
                          {dynamicAmplify, &MaterialProperties::frictionDynamicAmplify},
                          {staticAmplify, &MaterialProperties::frictionStaticAmplify}});
}

Status Library::QV_GetSnappingsTotal(std::span<float> distances, std::span<float> coefficients)
{
    return GetProperties({{distances, &MaterialProperties::snappingDistance},
                          {coefficients, &MaterialProperties::snappingCoefficient}});
}

Status Library::QV_SetSnappingsTotal(std::span<const float> distances, std::span<const float> coefficients)
{
    return SetProperties({{distances, &MaterialProperties::snappingDistance},
                          {coefficients, &MaterialProperties::snappingCoefficient}});
}

Status Library::QV_SetVerticesSnapTotal(std::span<const SnapRecord> snaps, std::span<const float> heights)
{
    // The height is a property of the material, while the rest of a snap is in its record. Heights
    // go first, and if they are refused, no place is changed.
    const Status status = SetProperties({{heights, &MaterialProperties::snappingHeight}});
    if (status != kSuccess)
        return status;
    return Try(
        [&]
        {
            ForEachPart(snaps, &Counts::vertices,
                        [&](RestoredBody& body, std::span<const SnapRecord> own, unsigned)
                        {
                            // As with properties, the last of several welded vertices decides on
                            // the place.
                            for (unsigned vertex = 0; vertex < own.size(); ++vertex)
                                body.SetPlace(vertex, own[vertex]);
                        });
        });
}

Status Library::GetPropertyTotal(float MaterialProperties::*property, std::span<float> values)
{
    return GetProperties({{values, property}});
}

Status Library::SetPropertyTotal(float MaterialProperties::*property, std::span<const float> values)
{
    return SetProperties({{values, property}});
}

Status Library::QV_GetConnectionsTotal(std::span<Connection> connections)
{
    return Try(
        [&]
        {
            // A body's part lists its connections in the order of its bonds, and
            // QV_SetConnectionsTotal expects them back in that order.
            ForEachPart(connections, &Counts::connections,
                        [&](const RestoredBody&, std::span<Connection> own, unsigned material)
                        { std::ranges::copy(bonds_[material].all, own.begin()); });
        });
}

Status Library::QV_SetConnectionsTotal(std::span<const Connection> connections)
{
    return Try(
        [&]
        {
            // This pass only compares and the next one writes, so a mismatch in the last body
            // leaves the connections of the first as they were.
            ForEachPart(connections, &Counts::connections,
                        [&](const RestoredBody&, std::span<const Connection> own, unsigned material)
                        {
                            for (std::size_t index = 0; index < own.size(); ++index)
                            {
                                const Connection& former = bonds_[material].all[index];
                                // Covers the stiffness and the number that follows it in
                                // Connection, so these two must stay neighbours there.
                                CheckNumbers(std::span(&own[index].stiffness, 2));
                                // Connections are matched by index. A caller may change their
                                // numbers, but swapping two entries that join different vertices
                                // is refused, even though the set stays the same.
                                Check(own[index].vertexA == former.vertexA &&
                                          own[index].vertexB == former.vertexB &&
                                          own[index].kind == former.kind,
                                      "connections can't change their places");
                            }
                        });
            // Only stores them. The cloth takes them up with QV_UpdateConnectionsStiffness and
            // QV_UpdateConnectionsLengths.
            ForEachPart(connections, &Counts::connections,
                        [&](const RestoredBody&, std::span<const Connection> own, unsigned material)
                        { std::ranges::copy(own, bonds_[material].all.begin()); });
        });
}

// Visits bodies that are cloth and skips the rest, but passes the body's index in the whole scene,
// which is also its index in bonds_ and numbering_.
Status Library::ForEachCloth(const std::function<void(RestoredBody&, unsigned)>& visit)
{
    return Try(
        [&]
        {
            for (unsigned material = 0; material < bodies_.size(); ++material)
            {
                if (bodies_[material].GetCloth())
                    visit(bodies_[material], material);
            }
        });
}

Status Library::QV_UpdateConnectionsStiffness()
{
    return ForEachCloth(
        [this](RestoredBody& body, unsigned material)
        {
            Bonds& bonds = bonds_[material];
            // Gets both the connections applied last and those wanted now, along with the number
            // of the body's first vertex in the scene.
            TakeStiffness(body, bonds.applied, bonds.all,
                          numbering_.GetRun(material, &Counts::vertices).first);
            // Has to follow the call above, which would otherwise get the same connections twice.
            bonds.applied = bonds.all;
        });
}

Status Library::QV_UpdateConnectionsLengths()
{
    // Done once for the scene, before any cloth takes its new lengths.
    blur_.Reset();
    return ForEachCloth([this](RestoredBody& body, unsigned material)
                        { TakeLengths(body, bonds_[material].all, bonds_[material].sides); });
}

/// Fasteners are the only braces that bear anything.
Status Library::QV_UpdateConnectionsBraces()
{
    // Makes the states stored by QV_SetButtonsStatesTotal take effect.
    return ForEachCloth([](RestoredBody& body, unsigned) { body.UpdateFasteners(); });
}

Status Library::QV_UpdateConnectionsPleats()
{
    // Until this call, angles from QV_SetPleatsAnglesTotal are merely stored.
    return ForEachCloth([](RestoredBody& body, unsigned) { body.UpdatePleats(); });
}

Status Library::QV_SetButtonsStatesTotal(std::span<const unsigned char> states)
{
    return Try(
        [&]
        {
            // Writes into the existing array instead of replacing it, so there is still one state
            // for each fastener, as LoadBody requires of a saved body.
            ForEachPart(states, &Counts::buttons,
                        [](RestoredBody& body, std::span<const unsigned char> own, unsigned)
                        { std::ranges::copy(own, body.Change().fastenersStates.begin()); });
        });
}

Status Library::QV_GetPleatsAnglesTotal(std::span<float> angles)
{
    return Try(
        [&]
        {
            ForEachPart(angles, &Counts::pleats,
                        [](const RestoredBody& body, std::span<float> own, unsigned)
                        { std::ranges::copy(body.GetState().pleatsAngles, own.begin()); });
        });
}

Status Library::QV_SetPleatsAnglesTotal(std::span<const float> angles)
{
    return Try(
        [&]
        {
            // The whole array is checked before the first body gets its part.
            CheckNumbers(angles);
            ForEachPart(angles, &Counts::pleats,
                        [](RestoredBody& body, std::span<const float> own, unsigned)
                        { std::ranges::copy(own, body.Change().pleatsAngles.begin()); });
        });
}

Status Library::QV_SetBonesIndicesTotal(std::span<const numeric::sda::Vector<4, unsigned>> indices)
{
    using Indices = numeric::sda::Vector<4, unsigned>;
    return Try(
        [&]
        {
            ForEachPart(indices, &Counts::vertices,
                        [](RestoredBody& body, std::span<const Indices> own, unsigned)
                        {
                            auto& bones = body.Change().boneIndices;
                            // A body that had no bones gets zeros here, so that a vertex passed
                            // over below has an element, too.
                            bones.Resize(own.size(), Bytes4{});
                            for (std::size_t vertex = 0; vertex < own.size(); ++vertex)
                            {
                                const auto& [a, b, c, d] = own[vertex];
                                // Indices are stored as bytes. If one of the four is above 255,
                                // none of them is written: {3, 12, 300, 0} is passed over, where a
                                // plain cast would have turned 300 into bone 44.
                                if (std::max({a, b, c, d}) <= std::numeric_limits<unsigned char>::max())
                                    bones[vertex] =
                                        Map([](unsigned bone) { return static_cast<unsigned char>(bone); },
                                            own[vertex]);
                            }
                        });
        });
}

Status Library::QV_SetBonesWeightsTotal(std::span<const Vector4> weights)
{
    // A vertex whose four weights are all 0 isn't moved by MoveWithBones.
    return SetTotal(weights, &SavedBody::boneWeights);
}

Status Library::QV_SetBonesSourceVerticesTotal(std::span<const Vector3> positions)
{
    // MoveWithBones starts from these positions at each call, not from where the vertices are, so
    // the movement of bones doesn't add up from step to step.
    return SetTotal(positions, &SavedBody::sourcePositions);
}

Status Library::QV_SetBonesTotal(std::span<const Matrix34> bones)
{
    return Try(
        [&]
        {
            // There is one palette for the scene, and each guided body is moved with it, so its
            // size has to be exactly that of the scene's bones.
            CheckSize(bones.size(), bonesNum_);
            // Kept as a copy: later steps use the same bones until others are set.
            bones_.assign(bones.begin(), bones.end());
        });
}

} // namespace orvan::physics::rir
