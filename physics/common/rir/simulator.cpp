/*
 * Implements the cloth simulation interface on the engine's own solver. Each restored chunk
 * becomes one entry, which holds its body and the offsets at which its vertices, faces, fasteners,
 * pleats and connections lie in arrays that run through all materials. QV_Initialize sets the
 * number of materials, then QV_RestoreMaterials adds them one at a time. Setters of vertex
 * properties, connections, fasteners and pleats only write to an entry, and the change reaches the
 * solver through a QV_Update call, QV_Prepare or QV_Simulate, which also moves the colliders
 * before it steps. Errors come back as a status, with their text queued for GetNextMessage.
 */
#include "physics/common/rir/simulator.hpp"

#include "numeric/geometry/bounds.hpp"
#include "numeric/geometry/schema.hpp"
#include "physics/common/blur.hpp"
#include "physics/common/rir/connections.hpp"
#include "physics/common/rir/restored_body.hpp"
#include "physics/engine/vector_tree.hpp"
#include "runtime/bits/error/error.hpp"
#include "runtime/model/data/object.hpp"
#include "runtime/model/data/serializer.hpp"
#include "runtime/model/diagnostics/exception_record.hpp"

#include <chrono>
#include <deque>
#include <numeric>

namespace orvan::physics::rir
{

namespace geometry = numeric::geometry;

namespace
{

/// Weights all vertices by their masses. A body that nothing moves has the same mass everywhere.
struct Momentum
{
    Vector3 center = {};
    Vector3 velocity = {};
    /// About the centre.
    Vector3 angular = {};
    // The sum of mass times squared distance from the centre, thus one number for all axes.
    float inertia = 0;
};

// Goes over the vertices twice, because the arms and relative velocities of the second pass need
// the centre and mean velocity that the first one yields.
Momentum Measure(const RestoredBody& body)
{
    const std::vector<Vector3> positions = body.GetPositions();
    const std::vector<Vector3> velocities = body.GetVelocities();
    const auto massOf = [&](std::size_t vertex)
    {
        // An inverse mass of 4 gives 0.25. Pinned cloth vertices, whose inverse mass is 0, count
        // as 1, which also avoids a division by zero.
        const float inverse = body.GetMaterial().materials[vertex].inverseMass;
        return body.GetCloth() && inverse > 0 ? 1 / inverse : 1.0f;
    };
    Momentum result;
    float mass = 0;
    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        mass += massOf(vertex);
        result.center += positions[vertex] * massOf(vertex);
        result.velocity += velocities[vertex] * massOf(vertex);
    }
    // Without vertices there is nothing to divide by, and everything stays 0.
    if (mass == 0)
        return result;
    result.center = result.center / mass;
    result.velocity = result.velocity / mass;
    for (std::size_t vertex = 0; vertex < positions.size(); ++vertex)
    {
        const Vector3 arm = positions[vertex] - result.center;
        // The mean velocity is taken off, so plain drift gives no spin. Two vertices of mass 1 at
        // x = 1 and x = -1, moving at 2 and -2 along y, give 2 each, so 4 about z, with an inertia
        // of 2.
        result.angular += Cross(arm, velocities[vertex] - result.velocity) * massOf(vertex);
        result.inertia += Dot(arm, arm) * massOf(vertex);
    }
    return result;
}

// Raises instead of returning a result, so it has to run inside Try, which makes a failed status
// and a message of it.
void Check(bool isRight, const const_string& phrase)
{
    if (!isRight)
        ORVAN_RAISE(rt::diag::ArgumentError, phrase);
}

void CheckSize(std::size_t size, std::size_t expected)
{
    Check(size == expected, "number of elements is invalid");
}

void CheckNumbers(std::span<const float> values)
{
    // Lets neither NaN nor infinity through; an empty span passes.
    Check(std::ranges::all_of(values, [](float value) { return std::isfinite(value); }), "number is invalid");
}

void CheckNumbers(std::span<const Vector3> vectors)
{
    // Reads the vectors as one run of floats, three to each, which holds only while Vector3 is
    // three floats without padding.
    CheckNumbers(std::span(reinterpret_cast<const float*>(vectors.data()), 3 * vectors.size()));
}

/// How much there is of what is numbered through all materials.
struct Counts
{
    unsigned vertices = 0;
    unsigned faces = 0;
    unsigned buttons = 0;
    unsigned pleats = 0;
    unsigned connections = 0;
};

/// A body with its place in the total arrays, in which its connections are numbered, too.
struct Entry
{
    RestoredBody body;
    // The sums of all earlier entries: after materials of 100 and 50 vertices, the third begins at
    // 150.
    Counts first;
    Counts counts;
    // What callers read and write, with vertices numbered through all materials. The body doesn't
    // see changes until a QV_UpdateConnections call takes them over.
    std::vector<Connection> connections;
    /// Those that the solver works with.
    std::vector<Connection> applied;
    // Found together with the connections, and handed to TakeLengths with them.
    std::vector<int> sides;

    // Whoever writes through this has to mark the body stale or call the matching update, or the
    // solver keeps the old values.
    Material& Change() { return body.Change(); }

    /// The number through all materials that a vertex has. Documents may name some that aren't there: -1.
    int GetTotalVertex(int vertex) const
    {
        // With 100 vertices before this material, its vertex 3 becomes 103.
        return geometry::IsInside(vertex, counts.vertices) ? vertex + static_cast<int>(first.vertices) : -1;
    }
};

// Turns calls that number vertices, faces or fasteners through all materials into calls on single
// bodies. A Status of 0 means success; an exception inside Try becomes a 1 and a message. Bodies
// and gripped_ refer to objects of solver_, so none of them may be used after it is replaced.
class Simulator : public ClothSimLibInterface
{
public:
    Simulator() { Register(objects_, &configuration_); }

    Status QV_SetSimulationHardware(unsigned type) override
    {
        return Try([&] { Check(type == 0, "hardware is not supported"); });
    }

    Status CUDA_GetDeviceCount(int& count) override
    {
        // No devices is an answer and not an error, whereas the calls below that need a device
        // fail.
        count = 0;
        return kSuccess;
    }

    Status CUDA_GetDeviceCompatible(bool&, int) override { return FailWithoutDevice(); }

    Status CUDA_GetDeviceProperties(DeviceProperties&, int) override { return FailWithoutDevice(); }

    Status CUDA_SetDevice(int) override { return FailWithoutDevice(); }

    Status CUDA_SetDeviceFlags(unsigned) override { return FailWithoutDevice(); }

    // On any hardware, steps are done when they return.
    Status CUDA_SetSynchronization(bool) override { return kSuccess; }

    Status CUDA_StreamSynchronize() override { return kSuccess; }

    Status QV_ClearMaterialsInfo(MaterialsInfo& info) override
    {
        info = {};
        return kSuccess;
    }

    // Adds to the info instead of replacing it, so clear it once and then call this for each
    // chunk. The material is loaded only to be counted, and a chunk that doesn't load changes
    // nothing.
    Status QV_EstimateDumpMemoryI(std::span<const char> chunk, MaterialsInfo& info) override
    {
        return Try(
            [&]
            {
                const Material material = LoadMaterial(chunk);
                ++info.materialsNum;
                info.particlesNum += static_cast<unsigned>(material.positions.size());
                info.facesNum += static_cast<unsigned>(material.triangles.size());
                // Has to follow the same rule as QV_RestoreMaterials, or the estimate would differ
                // from what is restored.
                if (material.IsCloth())
                    info.springConnectionsNum += static_cast<unsigned>(FindConnections(material).all.size());
                info.pleatsNum += static_cast<unsigned>(material.pleats.size());
                info.buttonsNum += static_cast<unsigned>(material.fasteners.size());
                ++info.layersNum;
            });
    }

    // Drops all materials and starts with an empty solver. The parameters, time step, bones and
    // the skinning switch set before it stay in force.
    Status QV_Initialize(const MaterialsInfo& info) override
    {
        return Try(
            [&]
            {
                auto solver = solver::CreateSolver();
                solver->SetParameters(parameters_);
                // Goes before the solver is replaced, since the bodies point into the former one.
                // A failure while the new solver is made leaves everything as it was.
                entries_.clear();
                solver_ = std::move(solver);
                totals_ = {};
                capacity_ = info.materialsNum;
                collisions_.clear();
                areLayersArranged_ = false;
                // The cloth it pointed to went with the former solver.
                gripped_ = nullptr;
                stepsNum_ = 0;
            });
    }

    Status QV_RestoreMaterials(std::span<const char> chunk) override
    {
        return Try(
            [&]
            {
                // Also refuses any material before QV_Initialize, as the capacity is 0 until then.
                Check(entries_.size() < capacity_, "there is no room for another material");
                Material material = LoadMaterial(chunk);
                auto [connections, sides] = material.IsCloth() ? FindConnections(material) : Connections();
                // Counted now, because the material is moved into its body below.
                const Counts counts = {static_cast<unsigned>(material.positions.size()),
                                       static_cast<unsigned>(material.triangles.size()),
                                       static_cast<unsigned>(material.fasteners.size()),
                                       static_cast<unsigned>(material.pleats.size()),
                                       static_cast<unsigned>(connections.size())};
                for (Connection& connection : connections)
                {
                    // FindConnections numbers vertices within the material, while callers see
                    // total numbers: with 100 vertices before it, 0 and 5 become 100 and 105.
                    connection.vertexA += totals_.vertices;
                    connection.vertexB += totals_.vertices;
                }
                // totals_ still leaves this material out, so it is the offset at which the entry
                // begins; it is raised only afterwards.
                entries_.push_back({RestoredBody(*solver_, std::move(material)), totals_, counts, connections,
                                    connections, std::move(sides)});
                for (const auto count : kCounts)
                    totals_.*count += counts.*count;
                // The table's row length is the number of materials, so it is laid out anew and
                // states set earlier are lost. Set them once all materials are in.
                collisions_.assign(entries_.size() * entries_.size(), CollisionState());
                // The mesh for blurring covers all materials, and this one isn't in it yet.
                blur_.reset();
            });
    }

    Status QV_SetNumBones(unsigned count) override
    {
        // Only the count that QV_SetBonesTotal then demands; no bones are made here.
        return Try([&] { bonesNum_ = count; });
    }

    Status QV_Verify() override
    {
        return Try([&] { Check(entries_.size() == capacity_, "materials are missing"); });
    }

    Status QV_Prepare(unsigned) override
    {
        // Hands over what is stale without taking a step, so the next QV_Simulate finds less to
        // do.
        return Try([&] { UpdateCloths(); });
    }

    Status QV_SetTimeStep(float seconds) override
    {
        return Try(
            [&]
            {
                Check(solver::IsTimeStep(seconds), "time step is invalid");
                timeStep_ = seconds;
            });
    }

    // All passes over the cloth are of one kind, whose number is that of the constrained ones. The others are
    // told in a dump.
    Status QV_SetGlobalSolverFreeIterations(int count) override
    {
        freeIterations_ = count;
        return kSuccess;
    }

    Status QV_SetGlobalSolverConstrainedIterations(int count) override
    {
        return ChangeParameters([&](solver::Parameters& parameters) { parameters.iterations = count; });
    }

    Status QV_SetGlobalSolverConstrainedFrictionIterations(int count) override
    {
        frictionIterations_ = count;
        return kSuccess;
    }

    Status QV_SetVelocityLimit(float limit) override
    {
        return ChangeParameters([&](solver::Parameters& parameters) { parameters.velocityLimit = limit; });
    }

    /// Fasteners close slowly, whatever the limit is.
    Status QV_SetButtonVelocityLimit(float limit) override
    {
        return Try(
            [&]
            {
                // A comparison with NaN is false, so NaN is refused, too; infinity passes.
                Check(limit >= 0, "number is invalid");
                buttonVelocityLimit_ = limit;
            });
    }

    Status QV_SetGravityVector(const Vector3& gravity) override
    {
        return ChangeParameters([&](solver::Parameters& parameters) { parameters.gravity = gravity; });
    }

    Status QV_SetWind(const Vector3& velocity, float drag, float lift) override
    {
        return ChangeParameters(
            [&](solver::Parameters& parameters)
            {
                // Lift isn't handed to the solver but only kept for QV_GetWind and the dump, so it
                // is checked here.
                CheckNumbers(std::span(&lift, 1));
                // The solver gets the opposite direction, and QV_GetWind turns it back.
                parameters.wind = velocity * -1;
                // A drag of 0 selects the solver's default, while drag_ keeps the 0 so that
                // QV_GetWind returns what was set.
                parameters.drag = drag == 0 ? solver::Parameters().drag : drag;
                drag_ = drag;
                lift_ = lift;
            });
    }

    Status QV_GetWind(Vector3& velocity, float& drag, float& lift) override
    {
        velocity = parameters_.wind * -1;
        drag = drag_;
        lift = lift_;
        return kSuccess;
    }

    Status QV_SetSimpleFloor(const Vector3& point, const Vector3& normal) override
    {
        return ChangeParameters(
            [&](solver::Parameters& parameters) {
                parameters.floor = solver::Floor{point, normal};
            });
    }

    Status QV_EnableProfiling(bool isOn) override
    {
        // Timings are not switched off in the solver; QV_GetPerfomanceCounters just stops reading
        // them.
        isProfiled_ = isOn;
        return kSuccess;
    }

    Status QV_EnableSelfCollisionDetection(bool isOn) override
    {
        return ChangeParameters([&](solver::Parameters& parameters) { parameters.selfCollision = isOn; });
    }

    Status QV_ClearMaterialProperties(MaterialProperties& properties) override
    {
        properties = {};
        return kSuccess;
    }

    Status QV_GetMaterialProperties(unsigned material, MaterialProperties& properties) override
    {
        // Those set for the material as a whole. Values given to single vertices since then don't
        // show here.
        return Try([&] { properties = At(material).body.GetMaterial().properties; });
    }

    Status QV_SetMaterialProperties(unsigned material, const MaterialProperties& properties) override
    {
        return Try(
            [&]
            {
                Entry& entry = At(material);
                // Checks the fields from inverseMass through snappingHeight as one run of floats,
                // so no field of another type may be put between them.
                CheckNumbers({&properties.inverseMass, &properties.snappingHeight + 1});
                // The body was made for its type when it was restored, as cloth or collider, and
                // isn't made again.
                Check(properties.bodyType == entry.body.GetMaterial().properties.bodyType,
                      "body type can't change");
                entry.body.SetProperties(properties);
                // Both lists get the new stiffness, so that it doesn't look like a pending change
                // to QV_UpdateConnectionsStiffness. Stiffness set for single connections is
                // overwritten, and whatever isn't kStretch takes the bending one.
                for (auto* const connections : {&entry.connections, &entry.applied})
                    for (Connection& connection : *connections)
                        connection.stiffness = connection.kind == Connection::kStretch
                                                   ? properties.stretchStiffness
                                                   : properties.bendingStiffness;
            });
    }

    Status QV_EnableSimulation(unsigned material, bool isOn) override
    {
        return Try([&] { At(material).body.EnableSimulation(isOn); });
    }

    Status QV_EnableCollision(unsigned material, bool isOn) override
    {
        return Try([&] { At(material).body.GetShape().EnableCollisions(isOn); });
    }

    Status QV_EnableSelfCollision(unsigned material, bool isOn) override
    {
        return Try(
            [&]
            {
                // Nothing else can reach itself.
                if (solver::Cloth* const cloth = At(material).body.GetCloth())
                    cloth->EnableSelfCollisions(isOn);
            });
    }

    Status QV_GetCollisionGlobal(unsigned layer, unsigned other, CollisionState& state) override
    {
        return Try([&] { state = CollisionOf(layer, other); });
    }

    Status QV_SetCollisionGlobal(unsigned layer, unsigned other, const CollisionState& state) override
    {
        return Try(
            [&]
            {
                // The state alone changes nothing in the solver until
                // QV_EnableCollisionFromCollisionState was called; from then on each change
                // arranges the layers again.
                CollisionOf(layer, other) = state;
                if (areLayersArranged_)
                    ArrangeLayers();
            });
    }

    Status QV_EnableCollisionFromCollisionState() override
    {
        return Try(
            [&]
            {
                // Stays on until the next QV_Initialize.
                areLayersArranged_ = true;
                ArrangeLayers();
            });
    }

    Status QV_FreezeMaterial(unsigned material) override
    {
        // Takes away the speed only; the material isn't pinned and may move again in the next
        // step.
        return Try([&] { At(material).body.Stop(); });
    }

    Status QV_GetBracesTotal(std::span<unsigned> distances, std::span<float> coefficients) override
    {
        return Try(
            [&]
            {
                GetTotal(distances, &Material::braceDistances);
                GetTotal(coefficients, &Material::braceCoefficients);
            });
    }

    Status QV_SetBracesTotal(std::span<const unsigned> distances,
                             std::span<const float> coefficients) override
    {
        return Try(
            [&]
            {
                // Comes before the first write, so bad coefficients don't leave new distances
                // behind.
                CheckSize(coefficients.size(), totals_.vertices);
                CheckNumbers(coefficients);
                SetTotal(distances, &Material::braceDistances);
                SetTotal(coefficients, &Material::braceCoefficients);
            });
    }

    Status QV_GetDampingsTotal(std::span<float> dampings) override
    {
        return GetProperties({{dampings, &MaterialProperties::damping}});
    }

    Status QV_SetDampingsTotal(std::span<const float> dampings) override
    {
        return SetProperties({{dampings, &MaterialProperties::damping}});
    }

    Status QV_GetThicknessesTotal(std::span<float> thicknesses) override
    {
        return GetProperties({{thicknesses, &MaterialProperties::thickness}});
    }

    Status QV_SetThicknessesTotal(std::span<const float> thicknesses) override
    {
        return SetProperties({{thicknesses, &MaterialProperties::thickness}});
    }

    Status QV_GetSpaceFrictionsTotal(std::span<float> frictions) override
    {
        return GetProperties({{frictions, &MaterialProperties::spaceFriction}});
    }

    Status QV_SetSpaceFrictionsTotal(std::span<const float> frictions) override
    {
        return SetProperties({{frictions, &MaterialProperties::spaceFriction}});
    }

    Status QV_GetVerticesFrictionsTotal(std::span<float> dynamic, std::span<float> statics,
                                        std::span<float> dynamicAmplify,
                                        std::span<float> staticAmplify) override
    {
        return GetProperties({{dynamic, &MaterialProperties::frictionDynamic},
                              {statics, &MaterialProperties::frictionStatic},
                              {dynamicAmplify, &MaterialProperties::frictionDynamicAmplify},
                              {staticAmplify, &MaterialProperties::frictionStaticAmplify}});
    }

    Status QV_SetVerticesFrictionsTotal(std::span<const float> dynamic, std::span<const float> statics,
                                        std::span<const float> dynamicAmplify,
                                        std::span<const float> staticAmplify) override
    {
        return SetProperties({{dynamic, &MaterialProperties::frictionDynamic},
                              {statics, &MaterialProperties::frictionStatic},
                              {dynamicAmplify, &MaterialProperties::frictionDynamicAmplify},
                              {staticAmplify, &MaterialProperties::frictionStaticAmplify}});
    }

    Status QV_GetSnappingsTotal(std::span<float> distances, std::span<float> coefficients) override
    {
        return GetProperties({{distances, &MaterialProperties::snappingDistance},
                              {coefficients, &MaterialProperties::snappingCoefficient}});
    }

    Status QV_SetSnappingsTotal(std::span<const float> distances,
                                std::span<const float> coefficients) override
    {
        return SetProperties({{distances, &MaterialProperties::snappingDistance},
                              {coefficients, &MaterialProperties::snappingCoefficient}});
    }

    Status QV_SetVerticesSnapTotal(std::span<const SnapRecord> snaps, std::span<const float> heights) override
    {
        // The heights are vertex properties and the rest are snap records, so they are stored in
        // two places; bad heights end the call before a record is touched.
        const Status status = SetProperties({{heights, &MaterialProperties::snappingHeight}});
        if (status != kSuccess)
            return status;
        return Try(
            [&]
            {
                SetTotal(snaps, &Material::snaps);
                // Faces are numbered through all materials. The range is tested first, for Owner
                // raises on a number beyond the last face, and such a record is allowed here.
                const auto isOnCloth = [this](const SnapRecord& snap)
                { return snap.face < totals_.faces && Owner(snap.face, &Counts::faces).body.GetCloth(); };
                // The records are stored all the same, and the call succeeds; one message is left
                // however many there are.
                if (std::ranges::any_of(snaps, isOnCloth))
                    AddMessage("vertices that belong on cloth are not held there");
            });
    }

    Status QV_GetConnectionsTotal(std::span<Connection> connections) override
    {
        return Try(
            [&]
            {
                // Gives what was set last, even if no update has applied it yet.
                ForRuns(connections, &Counts::connections,
                        [](Entry& entry, std::span<Connection> own)
                        { std::ranges::copy(entry.connections, own.begin()); });
            });
    }

    Status QV_SetConnectionsTotal(std::span<const Connection> connections) override
    {
        return Try(
            [&]
            {
                // The first round only checks, and the second copies, so one bad connection leaves
                // all materials as they were.
                ForRuns(connections, &Counts::connections,
                        [](const Entry& entry, std::span<const Connection> own)
                        {
                            for (std::size_t index = 0; index < own.size(); ++index)
                            {
                                const Connection& former = entry.connections[index];
                                // Covers stiffness and the float right after it.
                                CheckNumbers(std::span(&own[index].stiffness, 2));
                                // The ends and the kind are fixed when the material is restored;
                                // only the floats may change.
                                Check(own[index].vertexA == former.vertexA &&
                                          own[index].vertexB == former.vertexB &&
                                          own[index].kind == former.kind,
                                      "connections can't change their places");
                            }
                        });
                ForRuns(connections, &Counts::connections,
                        [](Entry& entry, std::span<const Connection> own)
                        { std::ranges::copy(own, entry.connections.begin()); });
            });
    }

    Status QV_UpdateConnectionsStiffness() override
    {
        return Try(
            [&]
            {
                for (Entry& entry : entries_)
                {
                    // Is given both the applied and the new list, so applied may be replaced only
                    // afterwards. The offset is passed along because connections carry total
                    // vertex numbers.
                    TakeStiffness(entry.Change(), entry.applied, entry.connections, entry.first.vertices);
                    entry.applied = entry.connections;
                    entry.body.MarkStale();
                }
            });
    }

    Status QV_UpdateConnectionsLengths() override
    {
        return Try(
            [&]
            {
                for (Entry& entry : entries_)
                {
                    // Colliders have no connections, and UpdateLengths would call a cloth that
                    // isn't there.
                    if (!entry.body.GetCloth())
                        continue;
                    TakeLengths(entry.Change(), entry.connections, entry.sides);
                    entry.body.UpdateLengths();
                }
                // The mesh for blurring contains the lengths that were just changed.
                blur_.reset();
            });
    }

    /// Fasteners are the only braces that bear anything.
    Status QV_UpdateConnectionsBraces() override { return UpdateCloths(&RestoredBody::UpdateFasteners); }

    // Applies angles from QV_SetPleatsAnglesTotal, which by itself only writes them to the
    // material.
    Status QV_UpdateConnectionsPleats() override { return UpdateCloths(&RestoredBody::UpdatePleats); }

    Status QV_SetButtonsStatesTotal(std::span<const unsigned char> states) override
    {
        return Try(
            [&]
            {
                // Only writes the states; QV_UpdateConnectionsBraces hands them to the solver. Any
                // value but 0 is closed.
                ForRuns(states, &Counts::buttons,
                        [](Entry& entry, std::span<const unsigned char> own)
                        {
                            for (std::size_t index = 0; index < own.size(); ++index)
                                entry.Change().fasteners[index].isClosed = own[index] != 0;
                        });
            });
    }

    Status QV_GetPleatsAnglesTotal(std::span<float> angles) override
    {
        return Try(
            [&]
            {
                ForRuns(angles, &Counts::pleats,
                        [](const Entry& entry, std::span<float> own) {
                            std::ranges::transform(entry.body.GetMaterial().pleats, own.begin(),
                                                   &solver::Pleat::angle);
                        });
            });
    }

    Status QV_SetPleatsAnglesTotal(std::span<const float> angles) override
    {
        return Try(
            [&]
            {
                CheckNumbers(angles);
                ForRuns(angles, &Counts::pleats,
                        [](Entry& entry, std::span<const float> own)
                        {
                            for (std::size_t index = 0; index < own.size(); ++index)
                                entry.Change().pleats[index].angle = own[index];
                        });
            });
    }

    Status QV_SetBonesIndicesTotal(std::span<const numeric::sda::Vector<4, unsigned>> indices) override
    {
        return Try(
            [&]
            {
                ForRuns(indices, &Counts::vertices,
                        [](Entry& entry, std::span<const numeric::sda::Vector<4, unsigned>> own)
                        {
                            auto& bones = entry.Change().boneIndices;
                            // A material may have come without bones, so the array is brought to
                            // one element for each vertex first.
                            bones.Resize(own.size(), Bytes4{});
                            for (std::size_t vertex = 0; vertex < own.size(); ++vertex)
                            {
                                const auto& [a, b, c, d] = own[vertex];
                                // Indices are stored as bytes. If one of the four exceeds 255, the
                                // vertex keeps what it had, since a cast would turn 300 into 44
                                // and name another bone.
                                if (std::max({a, b, c, d}) <= std::numeric_limits<unsigned char>::max())
                                    bones[vertex] =
                                        Map([](unsigned bone) { return static_cast<unsigned char>(bone); },
                                            own[vertex]);
                            }
                        });
            });
    }

    Status QV_SetBonesWeightsTotal(std::span<const Vector4> weights) override
    {
        return Try([&] { SetTotal(weights, &Material::boneWeights); });
    }

    Status QV_SetBonesSourceVerticesTotal(std::span<const Vector3> positions) override
    {
        return Try([&] { SetTotal(positions, &Material::sourcePositions); });
    }

    Status QV_SetBonesTotal(std::span<const Matrix34> bones) override
    {
        return Try(
            [&]
            {
                // The count has to be that of QV_SetNumBones, which is 0 until it is called.
                CheckSize(bones.size(), bonesNum_);
                // Copied, so the caller's array isn't needed afterwards; the bones serve every
                // step until they are replaced.
                bones_.assign(bones.begin(), bones.end());
            });
    }

    Status QV_EnableSkinning(bool isOn) override
    {
        // While this is off, guided colliders move by their velocities instead of by bones.
        isSkinned_ = isOn;
        return kSuccess;
    }

    Status QV_EnableSnapping(bool isOn) override
    {
        return ChangeParameters([&](solver::Parameters& parameters) { parameters.snapping = isOn; });
    }

    Status QV_Simulate() override
    {
        return Try(
            [&]
            {
                // Pending changes go in before the step, and colliders are moved before it too, so
                // cloth meets them where they will be at its end.
                UpdateCloths();
                for (Entry& entry : entries_)
                {
                    // An empty span makes Move fall back on velocities. That also happens if
                    // skinning is on but no bones were set.
                    const bool hasBones = isSkinned_ && entry.body.GetMaterial().IsGuided();
                    if (!entry.body.GetCloth())
                        entry.body.Move(timeStep_, hasBones ? bones_ : std::span<const Matrix34>());
                }
                solver_->Step(timeStep_);
                // Not reached when the step fails, so only finished steps are counted.
                ++stepsNum_;
            });
    }

    Status QV_GetPerfomanceCounters(unsigned& solver, unsigned& cd, unsigned& cr, unsigned& other) override
    {
        using Duration = solver::Timings::Duration;
        // With profiling off, all four counters come from a default Timings.
        const solver::Timings timings = isProfiled_ ? solver_->GetTimings() : solver::Timings();
        // Fractions of a microsecond are cut off.
        const auto count = [](Duration duration) {
            return static_cast<unsigned>(
                std::chrono::duration_cast<std::chrono::microseconds>(duration).count());
        };
        solver = count(timings.cloth);
        cd = count(timings.findingContacts);
        cr = count(timings.contacts);
        other = count(timings.other);
        return kSuccess;
    }

    Status QV_GetVerticesTotal(std::span<Vector3> positions) override
    {
        return GetTotal(positions, &RestoredBody::GetPositions);
    }

    Status QV_GetVelocitiesTotal(std::span<Vector3> velocities) override
    {
        return GetTotal(velocities, &RestoredBody::GetVelocities);
    }

    Status QV_GetVelocitiesOverLimitTotal(std::span<Vector3> velocities) override
    {
        const Status status = QV_GetVelocitiesTotal(velocities);
        for (Vector3& velocity : velocities)
        {
            const float speed = Length(velocity);
            // Leaves only the part above the limit, in the same direction: at speed 5 with a limit
            // of 4, the factor is 0.2 and the rest has length 1.
            velocity = speed > parameters_.velocityLimit ? velocity * (1 - parameters_.velocityLimit / speed)
                                                         : Vector3{};
        }
        return status;
    }

    Status QV_GetVerticesTensionAvg(std::span<float> tensions) override
    {
        return GetTotal(tensions, [](const RestoredBody& body)
                        { return body.GetMeasure(&solver::Cloth::GetTensions); });
    }

    Status QV_GetVerticesPressuresAvg(std::span<float> pressures) override
    {
        return GetTotal(pressures, [](const RestoredBody& body)
                        { return body.GetMeasure(&solver::Cloth::GetPressures); });
    }

    Status QV_BlurVerticesMap(std::span<float> values, float distance, unsigned iterations) override
    {
        return Try(
            [&]
            {
                CheckSize(values.size(), totals_.vertices);
                // Made at the first use and again after a material is added or lengths are
                // updated, for both of these reset blur_.
                if (!blur_)
                {
                    mesh_ = MakeMesh();
                    blur_ = CreateBlurAlgorithm(objects_);
                }
                TagTree parameters;
                DocComposer{parameters}("HeatmapBlurDistance", distance)("HeatmapBlurIterations", iterations);
                blur_->Configure(parameters);
                // Works in place: the values are both input and result.
                blur_->Run(values, mesh_);
            });
    }

    Status QV_SetVelocities(unsigned material, std::span<const Vector3> velocities) override
    {
        return Try(
            [&]
            {
                // RestoredBody doesn't check sizes, so a wrong one has to be stopped here.
                CheckSize(velocities.size(), At(material).counts.vertices);
                CheckNumbers(velocities);
                At(material).body.SetVelocities(velocities);
            });
    }

    Status QV_GetPositionWhole(Vector3& position) override
    {
        // Every cloth vertex of the solver counts once and alike, whatever it weighs, unlike in
        // QV_GetPosition; the result is 0 without cloth.
        return Try([&] { position = GetMeanOfCloth(&solver::Shape::GetPositions); });
    }

    Status QV_GetLinearVelocityWhole(Vector3& velocity) override
    {
        return Try([&] { velocity = GetMeanOfCloth(&solver::Shape::GetVelocities); });
    }

    Status QV_GetVertex(unsigned material, unsigned vertex, Vector3& position) override
    {
        return Try(
            [&]
            {
                const RestoredBody& body = At(material).body;
                // Raises if the vertex is out of range. Positions are read by solver number, in
                // which welded vertices share an element.
                const int number = body.GetNumber(vertex);
                position = body.GetOwn(&solver::Shape::GetPositions)[number];
            });
    }

    Status QV_GetVertexGlobal(unsigned vertex, Vector3& position) override
    {
        return Try(
            [&]
            {
                const Entry& entry = Owner(vertex, &Counts::vertices);
                // The body knows only its own vertices, so the offset is taken off: total vertex
                // 103 in a material that begins at 100 is its vertex 3.
                const int number = entry.body.GetNumber(vertex - entry.first.vertices);
                position = entry.body.GetOwn(&solver::Shape::GetPositions)[number];
            });
    }

    Status QV_GetVertices(unsigned material, std::span<Vector3> positions) override
    {
        return Try(
            [&]
            {
                CheckSize(positions.size(), At(material).counts.vertices);
                std::ranges::copy(At(material).body.GetPositions(), positions.begin());
            });
    }

    Status QV_SetVertices(unsigned material, std::span<const Vector3> positions) override
    {
        return Try(
            [&]
            {
                CheckSize(positions.size(), At(material).counts.vertices);
                At(material).body.SetPositions(positions);
            });
    }

    Status QV_MoveVertex(unsigned material, unsigned vertex, const Vector3& displacement) override
    {
        return Try([&] { At(material).body.MoveVertex(vertex, displacement); });
    }

    Status QV_GetVelocity(unsigned material, unsigned vertex, Vector3& velocity) override
    {
        return Try(
            [&]
            {
                const RestoredBody& body = At(material).body;
                // GetVelocities has an element for each vertex of the material, so the vertex
                // itself is the index, and needs its own check.
                rt::bits::CheckIndex(vertex, body.GetVerticesNum());
                velocity = body.GetVelocities()[vertex];
            });
    }

    Status QV_SetVelocity(unsigned material, unsigned vertex, const Vector3& velocity) override
    {
        return Try(
            [&]
            {
                CheckNumbers(std::span(&velocity, 1));
                At(material).body.SetVelocity(vertex, velocity);
            });
    }

    Status QV_GetFacesReferenced(unsigned material, std::span<Triangle> faces) override
    {
        return Try(
            [&]
            {
                CheckSize(faces.size(), At(material).counts.faces);
                // The numbers in these triangles are the material's own, while QV_GetFaceGlobal
                // gives total ones.
                std::ranges::copy(At(material).body.GetMaterial().triangles, faces.begin());
            });
    }

    Status QV_GetFaceGlobal(unsigned face, Triangle& vertices) override
    {
        return Try(
            [&]
            {
                const Entry& entry = Owner(face, &Counts::faces);
                // A corner that names no vertex of the material comes out as -1.
                vertices = Map([&](int vertex) { return entry.GetTotalVertex(vertex); },
                               entry.body.GetMaterial().triangles[face - entry.first.faces]);
            });
    }

    // Each material is one layer.
    Status QV_GetVertexLayerGlobal(unsigned vertex, unsigned& layer) override
    {
        return Try([&] { layer = LayerOf(Owner(vertex, &Counts::vertices)); });
    }

    Status QV_GetVertexLayerGlobal(unsigned material, unsigned vertex, unsigned& layer) override
    {
        return Try(
            [&]
            {
                rt::bits::CheckIndex(vertex, At(material).counts.vertices);
                layer = material;
            });
    }

    Status GetFaceLayerGlobal(unsigned face, unsigned& layer) override
    {
        return Try([&] { layer = LayerOf(Owner(face, &Counts::faces)); });
    }

    Status QV_GetPosition(unsigned material, Vector3& position) override
    {
        return Try([&] { position = Measure(At(material).body).center; });
    }

    Status QV_GetLinearVelocity(unsigned material, Vector3& velocity) override
    {
        return Try([&] { velocity = Measure(At(material).body).velocity; });
    }

    Status QV_GetAngularVelocity(unsigned material, Vector3& velocity) override
    {
        return Try(
            [&]
            {
                const Momentum momentum = Measure(At(material).body);
                // If all vertices lie in one place, there is no inertia to divide by, and the
                // answer is 0. A momentum of 4 with an inertia of 2 gives 2.
                velocity = momentum.inertia > 0 ? momentum.angular / momentum.inertia : Vector3{};
            });
    }

    Status QV_GetAngularMomentum(unsigned material, Vector3& momentum) override
    {
        return Try([&] { momentum = Measure(At(material).body).angular; });
    }

    Status QV_GetInertialMomentum(unsigned material, float& momentum) override
    {
        return Try([&] { momentum = Measure(At(material).body).inertia; });
    }

    Status QV_GetMovementQuotient(unsigned material, float limit, const Vector3& direction,
                                  float directedLimit, unsigned mode, float& quotient,
                                  float& directedQuotient) override
    {
        return Try(
            [&]
            {
                const std::vector<Vector3> velocities = At(material).body.GetVelocities();
                const auto count = [&](const auto& isFast)
                {
                    const auto number = static_cast<float>(std::ranges::count_if(velocities, isFast));
                    // Mode 4 asks for the plain count, the others for a share: 1 fast vertex out
                    // of 4 is 1 or 0.25. Without vertices the count, 0, avoids a division by zero.
                    return mode == 4 || velocities.empty() ? number
                                                           : number / static_cast<float>(velocities.size());
                };
                // The limits are distances per step: speed 2 at a time step of 0.01 moves 0.02.
                quotient =
                    count([&](const Vector3& velocity) { return Length(velocity) * timeStep_ > limit; });
                // The direction isn't normalized, so its length scales what is compared; movement
                // against it is negative.
                directedQuotient = count([&](const Vector3& velocity)
                                         { return Dot(velocity, direction) * timeStep_ > directedLimit; });
            });
    }

    Status QV_GripVertexCatch(unsigned vertex, const GripOptions& options) override
    {
        return Try(
            [&]
            {
                const Entry& entry = Owner(vertex, &Counts::vertices);
                solver::Cloth* const cloth = entry.body.GetCloth();
                Check(cloth, "only cloth can be gripped");
                // Keeps the cast to int in range, as the distance is unsigned and may be huge.
                constexpr unsigned kMostRings = 1000;
                // The new grip comes first, so that if it fails gripped_ stays as it was.
                cloth->Grip(entry.body.GetNumber(vertex - entry.first.vertices),
                            {.rings = static_cast<int>(std::min(options.braceDistance, kMostRings)),
                             .minimumStrength = options.braceMinRatio,
                             .maximumStrength = options.braceMaxRatio});
                // Gripping the same cloth again must not release it, for that would drop the grip
                // just taken.
                if (gripped_ && gripped_ != cloth)
                    gripped_->ReleaseGrip();
                gripped_ = cloth;
            });
    }

    Status QV_GripVertexMove(const Vector3& position) override
    {
        return Try(
            [&]
            {
                Check(gripped_, "nothing is gripped");
                gripped_->MoveGrip(position);
            });
    }

    Status QV_GripVertexRelease() override
    {
        return Try(
            [&]
            {
                // With nothing gripped this succeeds and does nothing. The pointer is cleared
                // along with the release, so no later call uses it.
                if (gripped_)
                    std::exchange(gripped_, nullptr)->ReleaseGrip();
            });
    }

    Status QV_DumpMaterials(unsigned material, unsigned count, std::span<char> chunk) override
    {
        return Try(
            [&]
            {
                Check(count == 1, "materials are dumped one by one");
                // Capture puts in the positions and velocities of this moment, not those that were
                // restored.
                const Array<char> saved = SaveMaterial(At(material).body.Capture());
                // The size has to match GetMaterialsDumpSize exactly, so nothing may change
                // between the two calls.
                CheckSize(chunk.size(), saved.size());
                std::ranges::copy(saved, chunk.begin());
            });
    }

    Status QV_Dump(std::span<char> dump) override
    {
        return Try(
            [&]
            {
                const std::string state = Describe();
                // Must equal GetDumpSize, which builds the same bytes; a change in between may
                // alter their number.
                CheckSize(dump.size(), state.size());
                std::ranges::copy(state, dump.begin());
            });
    }

    Status QV_DumpGPU(std::span<char>) override { return FailWithoutDevice(); }

    // Returns how many messages are left after this one, so 0 can mean the last as well as none,
    // and only the text tells them apart. With two waiting, the calls return 1, then 0 with a
    // text, then 0 without.
    unsigned GetNextMessage(std::string& message) override
    {
        message.clear();
        if (messages_.empty())
            return 0;
        message = std::move(messages_.front());
        messages_.pop_front();
        return static_cast<unsigned>(messages_.size());
    }

    unsigned GetStepsNum() const override { return stepsNum_; }

    unsigned GetMaterialsNum() const override { return static_cast<unsigned>(entries_.size()); }

    unsigned GetVerticesNum() const override { return totals_.vertices; }

    unsigned GetFacesNum() const override { return totals_.faces; }

    unsigned GetLayersNum() const override { return GetMaterialsNum(); }

    unsigned GetConnectionsNum() const override { return totals_.connections; }

    unsigned GetButtonsNum() const override { return totals_.buttons; }

    unsigned GetPleatsNum() const override { return totals_.pleats; }

    // A material that isn't there gets a default Run, not an error.
    Run GetVertices(unsigned material) const override { return GetRun(material, &Counts::vertices); }

    Run GetFaces(unsigned material) const override { return GetRun(material, &Counts::faces); }

    Run GetLayers(unsigned material) const override
    {
        return material < entries_.size() ? Run{material, 1} : Run();
    }

    Run GetButtons(unsigned material) const override { return GetRun(material, &Counts::buttons); }

    Run GetPleats(unsigned material) const override { return GetRun(material, &Counts::pleats); }

    void GetVerticesSnaps(std::span<SnapRecord> snaps, std::span<float> heights) const override
    {
        // No sizes are checked, so both spans need room for GetVerticesNum elements.
        for (const Entry& entry : entries_)
        {
            const Material& material = entry.body.GetMaterial();
            std::ranges::copy(material.snaps, snaps.subspan(entry.first.vertices).begin());
            std::ranges::transform(material.materials, heights.subspan(entry.first.vertices).begin(),
                                   &MaterialProperties::snappingHeight);
        }
    }

    void GetButtonsStates(std::span<unsigned char> states) const override
    {
        for (const Entry& entry : entries_)
            std::ranges::transform(entry.body.GetMaterial().fasteners,
                                   states.subspan(entry.first.buttons).begin(), &Fastener::isClosed);
    }

    unsigned FindFace(unsigned, const Vector3& origin, const Vector3& direction) const override
    {
        const auto hit = CastRay(origin, direction);
        // The triangle is counted within the material, so its first face is added. kNone stands
        // for a ray that meets nothing.
        return hit.entry ? hit.entry->first.faces + static_cast<unsigned>(hit.hit.triangle) : kNone;
    }

    unsigned FindVertex(unsigned face, const Vector3& origin, const Vector3& direction) const override
    {
        const auto hit = CastRay(origin, direction);
        // The ray is cast again, and its nearest hit has to be the given face; if another face
        // lies in front, there is no vertex.
        if (!hit.entry || hit.entry->first.faces + static_cast<unsigned>(hit.hit.triangle) != face)
            return kNone;
        // The hit names the solver's vertex, and GetVertex leads back to the first of the
        // material's vertices that were welded into it.
        return hit.entry->first.vertices + hit.entry->body.GetVertex(hit.hit.vertex);
    }

    std::size_t GetMaterialsDumpSize(unsigned material, unsigned) const override
    {
        // Saves the whole material just to measure it, so it costs as much as the dump.
        return material < entries_.size() ? SaveMaterial(entries_[material].body.Capture()).size() : 0;
    }

    std::size_t GetDumpSize() const override { return Describe().size(); }

    std::size_t GetGpuDumpSize() const override { return 0; }

    std::span<const Vector3> GetMappedVertices() const override { return {}; }

    std::span<Matrix34> GetMappedBones(unsigned) override { return {}; }

private:
    static constexpr Status kSuccess = 0;
    // The one code for every failure; what went wrong is only in the message.
    static constexpr Status kFailure = 1;
    // QV_RestoreMaterials sums up through this list, so a member added to Counts has to be added
    // here, or its offsets stay 0.
    static constexpr unsigned Counts::*kCounts[] = {&Counts::vertices, &Counts::faces, &Counts::buttons,
                                                    &Counts::pleats, &Counts::connections};

    template <typename Function>
    Status Try(const Function& function)
    {
        // Catches everything, so that no exception from the function gets out to the interface's
        // caller.
        try
        {
            function();
            return kSuccess;
        }
        catch (...)
        {
            AddMessage(rt::diag::SummarizeException());
            return kFailure;
        }
    }

    void AddMessage(std::string message)
    {
        constexpr std::size_t kMostMessages = 100; // for nobody may read them
        // When the queue is full, the newest messages are dropped and the oldest kept.
        if (messages_.size() < kMostMessages)
            messages_.push_back(std::move(message));
    }

    Status FailWithoutDevice()
    {
        return Try([] { Check(false, "there is no graphics device"); });
    }

    template <typename Change>
    Status ChangeParameters(const Change& change)
    {
        return Try(
            [&]
            {
                // Works on a copy, which is kept only if the solver accepts it, so a refused
                // change leaves parameters_ as it was.
                solver::Parameters parameters = parameters_;
                change(parameters);
                solver_->SetParameters(parameters);
                parameters_ = parameters;
            });
    }

    // The reference holds only until another material is added, since entries_ may then move.
    Entry& At(unsigned material)
    {
        rt::bits::CheckIndex(material, entries_.size());
        return entries_[material];
    }

    /// Whose vertex or face it is.
    const Entry& Owner(unsigned number, unsigned Counts::*count) const
    {
        // After this check some entry must match, because the runs follow each other without gaps;
        // thus the result of find_if can be used untested.
        rt::bits::CheckIndex(number, totals_.*count);
        // The subtraction is unsigned, so a number before the entry's run wraps round and fails.
        // With runs of 100 and 50, number 120 fails at 120 < 100 and fits at 20 < 50.
        return *std::ranges::find_if(entries_, [&](const Entry& entry)
                                     { return number - entry.first.*count < entry.counts.*count; });
    }

    // Works by address, so the entry has to be the one in entries_ and not a copy.
    unsigned LayerOf(const Entry& entry) const { return static_cast<unsigned>(&entry - entries_.data()); }

    Run GetRun(unsigned material, unsigned Counts::*count) const
    {
        return material < entries_.size()
                   ? Run{entries_[material].first.*count, entries_[material].counts.*count}
                   : Run();
    }

    /// Calls visit(entry, own) with each material's part of a total array.
    template <typename T, typename Visit>
    void ForRuns(std::span<T> total, unsigned Counts::*count, const Visit& visit)
    {
        // Comes before any visit, so an array of the wrong size changes nothing.
        CheckSize(total.size(), totals_.*count);
        for (Entry& entry : entries_)
            visit(entry, total.subspan(entry.first.*count, entry.counts.*count));
    }

    // Copies an array kept in the material and raises on a wrong size, so it belongs inside Try.
    // The other overload asks the body for its present state and returns a Status.
    template <typename T>
    void GetTotal(std::span<T> total, Array<T> Material::*array)
    {
        ForRuns(total, &Counts::vertices,
                [&](const Entry& entry, std::span<T> own)
                { std::ranges::copy(entry.body.GetMaterial().*array, own.begin()); });
    }

    template <typename T, typename Get>
    Status GetTotal(std::span<T> total, const Get& get)
    {
        return Try(
            [&]
            {
                ForRuns(total, &Counts::vertices,
                        [&](const Entry& entry, std::span<T> own)
                        { std::ranges::copy(std::invoke(get, entry.body), own.begin()); });
            });
    }

    template <typename T>
    void SetTotal(std::span<const T> total, Array<T> Material::*array)
    {
        ForRuns(total, &Counts::vertices,
                [&](Entry& entry, std::span<const T> own)
                {
                    // Replaces the array as a whole, so it has one element for each vertex even if
                    // the material had none.
                    entry.Change().*array = Array<T>(own.begin(), own.end());
                    entry.body.MarkStale();
                });
    }

    template <typename T>
    struct Property
    {
        std::span<T> total;
        float MaterialProperties::*property;
    };

    Status GetProperties(std::initializer_list<Property<float>> properties)
    {
        return Try(
            [&]
            {
                for (const auto& [total, property] : properties)
                    ForRuns(total, &Counts::vertices,
                            [&](const Entry& entry, std::span<float> own) {
                                std::ranges::transform(entry.body.GetMaterial().materials, own.begin(),
                                                       property);
                            });
            });
    }

    Status SetProperties(std::initializer_list<Property<const float>> properties)
    {
        return Try(
            [&]
            {
                // All arrays are checked before the first is written; otherwise a bad fourth one
                // would leave three properties changed.
                for (const auto& [total, _] : properties)
                {
                    CheckSize(total.size(), totals_.vertices);
                    CheckNumbers(total);
                }
                for (const auto& [total, property] : properties)
                    ForRuns(total, &Counts::vertices,
                            [&](Entry& entry, std::span<const float> own)
                            {
                                for (std::size_t vertex = 0; vertex < own.size(); ++vertex)
                                    entry.Change().materials[vertex].*property = own[vertex];
                                entry.body.MarkStale();
                            });
            });
    }

    // Skips colliders, as the functions passed here use the cloth without testing for it.
    Status UpdateCloths(void (RestoredBody::*update)())
    {
        return Try(
            [&]
            {
                for (Entry& entry : entries_)
                {
                    if (entry.body.GetCloth())
                        (entry.body.*update)();
                }
            });
    }

    void UpdateCloths()
    {
        // The first guided material counts as the wearer for all cloth; further ones are ignored.
        const auto wearer = std::ranges::find_if(entries_, [](const Entry& entry)
                                                 { return entry.body.GetMaterial().IsGuided(); });
        for (Entry& entry : entries_)
        {
            // Snap records name faces by total number, so the number at which the wearer's faces
            // begin goes along. Bodies that aren't stale return at once.
            if (entry.body.GetCloth())
                entry.body.Update(wearer == entries_.end() ? nullptr : &wearer->body,
                                  wearer == entries_.end() ? 0 : wearer->first.faces);
        }
    }

    CollisionState& CollisionOf(unsigned layer, unsigned other)
    {
        rt::bits::CheckIndex(layer, entries_.size());
        rt::bits::CheckIndex(other, entries_.size());
        // Rows are layers: of 3 materials, layer 2 against 1 is element 3 * 2 + 1 = 7.
        return collisions_[entries_.size() * layer + other];
    }

    /// Later cloth lies over earlier one, unless one of the two states is that of a turned layer.
    void ArrangeLayers()
    {
        for (unsigned outer = 0; outer < entries_.size(); ++outer)
            for (unsigned inner = 0; inner < outer; ++inner)
            {
                solver::Cloth* const outerCloth = entries_[outer].body.GetCloth();
                solver::Cloth* const innerCloth = entries_[inner].body.GetCloth();
                if (!outerCloth || !innerCloth)
                    continue;
                // For materials 0 and 2, this reads row 0, column 2 for mode 1, and row 2, column
                // 0 for mode 2.
                const bool isOuterTurned = CollisionOf(inner, outer).mode == 1;
                const bool isInnerTurned = CollisionOf(outer, inner).mode == 2;
                // Two turns cancel out, so both or neither leave the later cloth outside; a single
                // one puts the earlier cloth over it.
                if (isOuterTurned == isInnerTurned)
                    outerCloth->PutOver(*innerCloth);
                else
                    innerCloth->PutOver(*outerCloth);
            }
    }

    Vector3 GetMeanOfCloth(void (solver::Shape::*get)(std::span<Vector3>) const) const
    {
        Vector3 sum = {};
        std::size_t count = 0;
        for (const Entry& entry : entries_)
        {
            if (!entry.body.GetCloth())
                continue;
            const std::vector<Vector3> own = entry.body.GetOwn(get);
            for (const Vector3& vector : own)
                sum += vector;
            count += own.size();
        }
        return count > 0 ? sum / static_cast<float>(count) : sum;
    }

    struct Hit
    {
        const Entry* entry = nullptr;
        solver::RayHit hit = {};
    };

    Hit CastRay(const Vector3& origin, const Vector3& direction) const
    {
        Hit nearest;
        constexpr float kFarthest = 1e6f; // beyond which the solver takes no ray
        // Written as a negation so that NaN lengths, which fail every comparison, are turned away
        // as well.
        if (!(Length(origin) < kFarthest && Length(direction) < kFarthest))
            return nearest;
        for (const Entry& entry : entries_)
        {
            const auto hit = entry.body.GetShape().CastRay(origin, direction);
            // Of equal distances, the earlier material wins.
            if (hit && (!nearest.entry || hit->distance < nearest.hit.distance))
                nearest = {&entry, *hit};
        }
        return nearest;
    }

    /// The mesh of all cloth, to blur values on.
    TagTree MakeMesh() const
    {
        std::vector<Triangle> triangles;
        std::vector<Triangle> welded;
        std::vector<float> lengths;
        std::vector<int> weldings(totals_.vertices);
        // Each vertex starts as its own welding, which stays so for colliders.
        std::iota(weldings.begin(), weldings.end(), 0);
        for (const Entry& entry : entries_)
        {
            const Material& material = entry.body.GetMaterial();
            if (!material.IsCloth())
                continue;
            for (std::size_t vertex = 0; vertex < material.weldings.size(); ++vertex)
                weldings[entry.first.vertices + vertex] = entry.GetTotalVertex(material.weldings[vertex]);
            // GetTotalVertex gives -1 for a missing corner, which must not be used as an index and
            // stays as it is.
            const auto weld = [&](int vertex)
            { return geometry::IsInside(vertex, weldings.size()) ? weldings[vertex] : vertex; };
            for (const Triangle& own : material.triangles)
            {
                triangles.push_back(Map([&](int vertex) { return entry.GetTotalVertex(vertex); }, own));
                welded.push_back(Map(weld, triangles.back()));
            }
            // Appended in the same order of materials as the triangles, so that lengths and
            // triangles go together.
            lengths.insert(lengths.end(), material.lengths.begin(), material.lengths.end());
        }
        TagTree mesh;
        const auto store = [&](const auto& path, const auto& elements)
        { std::ranges::copy(elements, FetchResized(mesh, path, elements.size()).begin()); };
        store(geometry::kPositions, std::vector<Vector3>(totals_.vertices));
        store(geometry::kWeldingMapping, weldings);
        store(geometry::kTriangles, triangles);
        store(geometry::kWeldedTriangles, welded);
        store(geometry::kEdgesLengths, lengths);
        return mesh;
    }

    std::string Describe() const
    {
        TagTree state;
        // Wind and drag are written as the solver has them: wind turned round, and a drag of 0
        // already replaced by the default.
        DocComposer{state}("Steps", stepsNum_)("TimeStep", timeStep_)("Iterations", parameters_.iterations)(
            "FreeIterations", freeIterations_)("FrictionIterations", frictionIterations_)(
            "VelocityLimit", parameters_.velocityLimit)("ButtonVelocityLimit", buttonVelocityLimit_)(
            "Gravity", MakeVectorTree(parameters_.gravity))("Wind", MakeVectorTree(parameters_.wind))(
            "Drag", parameters_.drag)("Lift", lift_)("SelfCollision", parameters_.selfCollision)(
            "Snapping", parameters_.snapping)("Materials");
        // Each material is appended as a nameless child, so their order alone identifies them.
        for (const Entry& entry : entries_)
            Assign(Resolve(state, "Materials").Append("").tree, SaveMaterial(entry.body.Capture()));
        return std::move(rt::CreateDocSerializer()->Save(state, rt::DocFormat::Binary));
    }

    std::deque<std::string> messages_;
    // There is a solver from the start, so parameters may be set before QV_Initialize.
    std::unique_ptr<solver::Solver> solver_ = solver::CreateSolver();
    // Declared after solver_, and thus destroyed before it.
    std::vector<Entry> entries_;
    Counts totals_;
    std::size_t capacity_ = 0;
    unsigned stepsNum_ = 0;

    // What the solver accepted last; handed on to each new solver.
    solver::Parameters parameters_;
    float timeStep_ = 0.01f;
    int freeIterations_ = 0;
    int frictionIterations_ = 0;
    // Reads parameters_, which therefore has to be declared above it.
    float buttonVelocityLimit_ = parameters_.velocityLimit;
    // As the caller gave it, where parameters_ may hold the default in its place.
    float drag_ = 0;
    float lift_ = 0;
    bool isProfiled_ = true;

    /// For each layer, its relations to all of them.
    std::vector<CollisionState> collisions_;
    bool areLayersArranged_ = false;
    unsigned bonesNum_ = 0;
    std::vector<Matrix34> bones_;
    bool isSkinned_ = false;
    // Belongs to the solver; null while nothing is gripped.
    solver::Cloth* gripped_ = nullptr;

    /// What the blur is made with.
    TagTree configuration_;
    ObjectTree objects_;
    /// Of all cloth. Both are made when they are needed.
    TagTree mesh_;
    // Null means that mesh_ has to be made again, too.
    std::unique_ptr<BlurAlgorithm> blur_;
};

std::unique_ptr<ClothSimLibInterface> CreateSimulator()
{
    return std::make_unique<Simulator>();
}

} // namespace

// The class is hidden in an unnamed namespace, so other code makes a simulator through this
// pointer.
std::unique_ptr<ClothSimLibInterface> (*createClothSimLib)() = CreateSimulator;

} // namespace orvan::physics::rir
